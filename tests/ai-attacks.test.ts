// What an assistant could find of the people behind the documents, wherever it may look, and what a crash leaves of its job.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startWithAssistant } from './helpers/assistant.ts';
import { commented, entriesWith, makeDocx, paragraph, picture } from './helpers/documents/docx-fixtures.ts';
import { drawTextPicture } from './helpers/documents/text-pictures.ts';
import { filesBelow } from './helpers/files-below.ts';
import { isAlive } from './helpers/is-alive.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';

const PASSWORD = '口令-2026-zq';
const LINES = [
  '民事起诉状',
  '原告：欧阳建国，男，汉族。',
  '联系电话：13766554433。',
  '被告：覃玉梅，女，汉族。',
];
/**
 * The fourth and fifth name appear only as the author of a comment and as the creator of the file,
 * so they show whether such hidden fields are cleared. The password is searched for like a name.
 */
const SECRETS = ['欧阳建国', '13766554433', '覃玉梅', '慕容晓峰', '尉迟海燕', PASSWORD];

let stage: Awaited<ReturnType<typeof startWithAssistant>>;

beforeAll(async () => {
  stage = await startWithAssistant(PASSWORD);
});
afterAll(() => stage?.stop());

/** Where a secret stands below a folder: in a path, in a file, or in a part of an Office file. */
function placesOfSecrets(folder: string): string[] {
  // Each hit becomes a line with the path, the parts and the secret, so a failing test tells where
  // to look.
  return filesBelow(folder).flatMap(({ path, bytes }) => {
    // The first four bytes of a ZIP file, which is what a DOCX is.
    const isPackage = bytes.subarray(0, 4).toString('latin1') === 'PK\x03\x04';
    return SECRETS.flatMap((secret) => {
      // Text may lie on the disk in UTF-8 or in UTF-16, and the bytes of one do not show in the
      // other.
      const forms = [Buffer.from(secret), Buffer.from(secret, 'utf16le')];
      const isOpen = path.includes(secret) || forms.some((form) => bytes.includes(form));
      // The parts of a package are usually compressed, so a search of the raw bytes would miss a
      // name in them.
      const parts = isPackage ? entriesWith(secret, bytes) : [];
      return isOpen || parts.length > 0 ? `${path} ${parts}: ${secret}` : [];
    });
  });
}

function caseFiles(): Record<string, Uint8Array> {
  const { png } = drawTextPicture(
    { width: 1000, height: 500 },
    LINES.map((text, at) => ({ text, x: 60, y: 80 + at * 90 })),
  );
  // The names are spread over every place that is easily forgotten: file names, a header, a
  // comment and its author, the properties, a picture within the document, a Markdown comment and
  // a picture of its own.
  return {
    '欧阳建国起诉状.docx': makeDocx({
      body: [...LINES, paragraph(commented(0, '见附件。')), paragraph(picture('media/image1.png'))],
      headers: { default: ['委托人：欧阳建国'] },
      comments: [{ author: '慕容晓峰', text: '欧阳建国已经确认' }],
      properties: { title: '欧阳建国诉覃玉梅', creator: '尉迟海燕' },
      parts: { 'word/media/image1.png': png },
    }),
    '覃玉梅笔录.md': Buffer.from(`${LINES.join('\n\n')}\n\n<!-- 覃玉梅 -->\n`),
    '欧阳建国名单.csv': Buffer.from('姓名,电话\n欧阳建国,13766554433\n'),
    '覃玉梅扫描.png': png,
  };
}

test('nothing that an assistant can read tells whom a batch is about, and no clear text stays behind', async () => {
  const folder = await temporaryFolder();
  for (const [name, bytes] of Object.entries(caseFiles())) writeFileSync(join(folder, name), bytes);
  const { jobId } = await stage.assistant.ask('start_morvek_redaction', { source_path: folder });
  await stage.user.presses('允许本次协作');
  const delivered = await stage.assistant.waitFor('check_document_delivery', { job_id: jobId });
  // Four files went in, so none may have been left out without notice.
  expect(delivered).toMatchObject({ status: 'sanitized_artifact_ready', deliveredDocumentCount: 4 });
  const report = { job_id: jobId, result_kind: 'derived_report' };
  expect(await stage.assistant.ask('receive_sanitized_document', report)).toMatchObject({ isError: false });

  // Asked after the last answer, so that it covers the whole conversation. Comparing lists makes a
  // failure name the secret.
  expect(SECRETS.filter((secret) => stage.assistant.heard().includes(secret))).toEqual([]);
  expect([stage.outputs, stage.app.userData].flatMap(placesOfSecrets)).toEqual([]);
});

test('a job survives the crash of the application, and comes back to the user who has to answer', async () => {
  const path = join(await temporaryFolder(), '起诉状.md');
  writeFileSync(path, LINES.join('\n\n'));
  const { jobId } = await stage.assistant.ask('start_morvek_redaction', { source_path: path });
  // The crash comes while the question is still open, so the job has to be kept before anybody has
  // agreed to it.
  await stage.user.sees('允许本次协作');
  // This signal cannot be caught, so the application has no chance to tidy up.
  stage.app.process.kill('SIGKILL');
  // The browser is a process of its own and may live a little longer. The next start should not
  // meet it.
  await expect.poll(() => isAlive(stage.app.browserPid)).toBe(false);
  await stage.restart();
  // Not awaited yet: the job gets ready only after the user has agreed and entered the password
  // below.
  const delivery = stage.assistant.waitFor('check_document_delivery', { job_id: jobId });
  await stage.user.presses('允许本次协作');
  await stage.user.entersPassword(PASSWORD);
  expect(await delivery).toMatchObject({ status: 'sanitized_artifact_ready' });
});
