// What the application puts on the disk of a document while it works, and what is left of it when it ends or dies.
import { execFileSync } from 'node:child_process';
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp, type TestAppOptions } from './app.ts';
import { convertWithOffice, makeDocx } from './helpers/documents/docx-fixtures.ts';
import { makeDocxWithTextPicture } from './helpers/documents/word-pictures.ts';
import { filesBelow } from './helpers/files-below.ts';
import { killTree } from './helpers/kill-tree.ts';
import { recordEvents, registerFile } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';

/**
 * The application works on documents that contain one known name, is killed or stopped at
 * different moments, and its folders are then searched for that name and for the inner path of a
 * Word archive. Each test gives it a temporary folder of its own, so whatever lies there comes
 * from this application. The cleaning after a kill is done by another program, so the tests first
 * wait until that one is running and afterwards poll for the result.
 */
const NAME = '司马云飞';
/** An archive shows the names of its parts, but not the text in them. */
const READABLE = [NAME, 'word/document.xml'];

/** Only a development run keeps texts, to look at. */
const readableFiles = (folder: string) =>
  filesBelow(folder)
    .filter(
      ({ path, bytes }) => !path.includes('.morvek-cache') && READABLE.some((text) => bytes.includes(text)),
    )
    .map(({ path }) => path);

/** With the program that cleans up after it should it be killed, which comes up a little later. */
async function startWithCleaner(options: TestAppOptions): Promise<TestApp> {
  const app = await startTestApp(options);
  // Registered before the wait below, so the application is stopped even if the cleaner does not
  // appear. A data folder that the caller handed in is kept, for another run may need it.
  onTestFinished(() => app.stop({ keepData: options.userData !== undefined }));
  // Without -ww the arguments could be cut to the width of a line, and the end of a long path
  // would be missing. The data folder in front of "orphan" tells this cleaner from that of another
  // instance.
  const programs = () => execFileSync('ps', ['-ww', '-A', '-o', 'args=']).toString();
  await expect.poll(programs).toContain(`${app.userData} orphan`);
  return app;
}

const workFoldersIn = (folder: string) =>
  readdirSync(folder).filter((name) => name.startsWith('tavrin-work-'));

test('killed or ended, it leaves nothing of a document', async () => {
  const [documents, userData, temporary] = [
    await temporaryFolder(),
    await temporaryFolder(),
    await temporaryFolder(),
  ];
  const workFolders = () => workFoldersIn(temporary);
  writeFileSync(join(documents, '收条.docx'), makeDocx({ body: [`收款人：${NAME}`] }));
  writeFileSync(join(documents, '记录.md'), `证人${NAME}\n`);
  const openDocuments = async () => {
    const app = await startWithCleaner({ userData, env: { TMPDIR: temporary } });
    for (const name of readdirSync(documents)) {
      const sourceRef = await registerFile(app.page, join(documents, name));
      await app.page.evaluate((request) => window.pelno!.desensitization.detectOnly(request), {
        sourceRef,
        enabledRules: [],
      });
    }
    // There must be a work folder while documents are open, otherwise finding none later would
    // prove nothing.
    expect(workFolders()).not.toEqual([]);
    expect([...readableFiles(userData), ...readableFiles(temporary)]).toEqual([]);
    return app;
  };

  const killed = await openDocuments();
  // SIGKILL cannot be caught, so the application has no chance to tidy up itself, and the wait
  // below is for the cleaner.
  killed.process.kill('SIGKILL');
  await expect.poll(workFolders).toEqual([]);
  // The data folder is kept because the next run starts on the same one.
  await killed.stop({ keepData: true });
  const next = await openDocuments();
  await next.stop({ keepData: true });
  // After an orderly end there is no polling: the folders must be gone by the time stop returns.
  expect(workFolders()).toEqual([]);
});

// The second value is the end of the name under which a copy lies in the temporary folder while
// the other program reads it.
test.each([
  ['收条.docx', 'img_1.png'],
  ['收条.doc', 'source.doc'],
])('killed with all its processes while another program reads %s, it leaves no %s', async (name, copy) => {
  const [documents, temporary] = [await temporaryFolder(), await temporaryFolder()];
  const file = join(documents, name);
  const lines = Array.from({ length: 30 }, (_, index) => `第${index}条 收款人：${NAME}`);
  writeFileSync(join(documents, '收条.docx'), makeDocxWithTextPicture(NAME, lines));
  // The Word file with a picture is made in both cases, and the older format is converted from it.
  if (name !== '收条.docx') await convertWithOffice(documents, '收条.docx', 'doc', documents);
  const app = await startWithCleaner({ env: { TMPDIR: temporary } });
  // Again and again until it is killed, for the copy is there only for a moment.
  const read = async () => {
    // The loop has no end of its own. It is left when a call fails because the application is
    // dead, and the catch below turns that expected failure into a normal end.
    for (;;) {
      const sourceRef = await registerFile(app.page, file);
      const request = { sourceRef, enabledRules: [], recognizeDocxImages: true };
      await app.page.evaluate((payload) => window.pelno!.desensitization.detectOnly(payload), request);
    }
  };
  const lost = read().catch(() => undefined);
  const handedOver = () =>
    readdirSync(temporary, { recursive: true }).filter((path) => String(path).endsWith(copy));
  // Polling every 5 milliseconds, since a longer pause could miss the moment in which the copy
  // exists.
  await expect.poll(handedOver, { interval: 5 }).not.toEqual([]);
  killTree(app.process.pid!);
  await lost;
  await expect.poll(handedOver).toEqual([]);
  expect(readableFiles(temporary)).toEqual([]);
});

test('killed while it masks a Word file, it leaves neither the file nor what is masked in it', async () => {
  const [documents, temporary] = [await temporaryFolder(), await temporaryFolder()];
  const source = join(documents, '收条.docx');
  // So many paragraphs keep the masking busy long enough for the kill to fall into the middle of
  // it.
  const body = Array.from({ length: 5000 }, (_, index) => `第${index}条 收款人：${NAME}`);
  writeFileSync(source, makeDocx({ body }));
  const app = await startWithCleaner({ env: { TMPDIR: temporary } });
  const sourceRef = await registerFile(app.page, source);
  const eventsOf = await recordEvents(app.page);
  // The position is that in the first paragraph: 第0条 收款人： takes the places 0 to 7, so the four
  // characters of the name run from 8 to 12, end exclusive.
  const match = { type: 'name_cn', original: NAME, masked: '司*', position: { start: 8, end: 12 } };
  const request = {
    requestId: 'killed',
    sourceRef,
    matches: [{ ...match, confidence: 1, meta: {} }],
    outputPath: join(documents, '脱敏.docx'),
  };
  // Not awaited here, because the kill has to come while it runs. The catch is attached at once,
  // so the broken call does not surface as an unhandled rejection.
  const lost = app.page
    .evaluate((payload) => window.pelno!.desensitization.apply(payload), request)
    .catch(() => undefined);
  const stages = async () => (await eventsOf('killed')).progress.map(({ message }) => message).join();
  await expect.poll(stages, { interval: 5 }).toContain('正在处理正文段落');
  // Held first, for what is left of it goes as soon as it is dead.
  app.process.kill('SIGSTOP');
  const [folders, readable] = [workFoldersIn(temporary), readableFiles(temporary)];
  app.process.kill('SIGKILL');
  await lost;
  // Shows that there was something to clean when the process was killed, which gives the last wait
  // its meaning.
  expect(folders).not.toEqual([]);
  // The masked copy may stay, whole or in part.
  expect(readable.filter((file) => !/masked-\d\.docx$|\.tmp$/.test(file))).toEqual([]);
  await expect.poll(() => workFoldersIn(temporary)).toEqual([]);
});
