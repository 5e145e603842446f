/*
 * Runs the application as a user would, in a home folder of its own, with variables set that would
 * steer a development or test run. It must name them in its log and otherwise act as in
 * production. Two documents are then detected and exported through the page, the second with a
 * name inside a picture. Only after the run has stopped are its temporary and configuration
 * folders searched for that name, so that what is written on the way out counts too.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import type { ApplySuccess } from '#bridge/contract/export.ts';
import { makeDocxWithTextPicture, readTextPicture } from './helpers/documents/word-pictures.ts';
import { filesBelow } from './helpers/files-below.ts';
import { registerFile } from './helpers/page-calls.ts';
import { startUsersRun } from './helpers/users-run.ts';

const DOCUMENT = join(import.meta.dirname, 'documents', 'word', '起诉状.docx');
const NAME = '覃玉梅';

function write(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}

/**
 * Compares raw bytes, with the text encoded as UTF-8, and returns the paths so that a failed
 * comparison with the empty list shows where the text lies.
 */
function filesWith(text: string, folder: string): string[] {
  return filesBelow(folder)
    .filter(({ bytes }) => bytes.includes(text))
    .map(({ path }) => path);
}

test.skipIf(process.platform !== 'linux')(
  'it ignores the hooks, and leaves no text of a document',
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'tavrin-user-'));
    // These callbacks run in reverse order: the run, registered later, is stopped before its home
    // folder is removed.
    onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 10 }));
    const [temp, hooks] = [join(home, 'tmp'), join(home, 'hooks')];
    // Stands for what an earlier run left in its cache. It contains the name, so the search at the
    // end would find it if the application didn't clear it away.
    const leftOver = join(temp, '.morvek-cache', '0123456789abcdef', 'canonical-document.json');
    write(leftOver, NAME);
    // Gives the documents folder a name other than the usual one. The default output folder that
    // is asked for below must follow it.
    write(join(home, '.config', 'user-dirs.dirs'), 'XDG_DOCUMENTS_DIR="$HOME/文档"');
    // Under a test's control it would have started a browser with a debugging port, and given no link.
    const { page, stop } = await startUsersRun(home, {
      TMPDIR: temp,
      MORVEK_TEST_CONTROL: hooks,
      MORVEK_DEV_USER_DATA_PATH: hooks,
      MORVEK_DEV_TASK_TITLE: 'test',
      MORVEK_RESOURCES_PATH: hooks,
      MORVEK_DIST: hooks,
      MORVEK_APP_ROOT: temp,
      DEBUG_MASK: '1',
      NER_DIRECT: '0',
    });
    onTestFinished(stop);
    // The label stays empty although `MORVEK_DEV_TASK_TITLE` is set to `test`.
    expect(await page.evaluate(() => window.pelno!.getEnv())).toMatchObject({
      mode: 'production',
      devTaskLabel: '',
    });
    const log = readFileSync(join(home, '.config', 'morvek-tavrin', 'crash.log'), 'utf8');
    // With the `m` flag `$` matches at the end of a line, so more may follow in the log. The two
    // names without the common prefix must come last, in this order.
    expect(log).toMatch(/variables ignored: .*MORVEK_TEST_CONTROL.* DEBUG_MASK NER_DIRECT$/m);
    await expect(
      page.evaluate(() => window.pelno!.desensitization.getResourceDiagnostics()),
    ).rejects.toThrow();

    // Made up of the folder from `user-dirs.dirs` and a subfolder of the application. It lies
    // outside the folders searched at the end, as do the source documents.
    const outputDir = join(home, '文档', 'Tavrin输出');
    expect(await page.evaluate(() => window.pelno!.desensitization.getDefaultOutputDir())).toMatchObject({
      outputDir,
    });
    const sourceRef = await registerFile(page, DOCUMENT);
    const { matches } = await page.evaluate(
      (request) => window.pelno!.desensitization.detectOnly(request) as Promise<DetectOnlyResult>,
      { sourceRef, enabledRules: [] },
    );
    // Makes sure that the name was really found in the document; otherwise finding no trace of it
    // later would prove nothing.
    expect(matches.map(({ original }) => original)).toContain(NAME);
    const answer = await page.evaluate((request) => window.pelno!.desensitization.apply(request), {
      requestId: 'apply',
      sourceRef,
      matches,
      outputDir,
    });
    expect(answer).toMatchObject({ success: true, result: { _formatPreserved: true } });

    // This run has to mask the picture too, although the page never asked for its text.
    const illustrated = join(home, '收条.docx');
    // The name stands both in the text and in the picture. The picture's second line holds nothing
    // personal and serves as the counter-check.
    writeFileSync(
      illustrated,
      makeDocxWithTextPicture(`收款人：${NAME}`, [`收款人：${NAME}`, '货款已经全部结清']),
    );
    const illustratedRef = await registerFile(page, illustrated);
    const withPicture = await page.evaluate(
      async (request) => {
        // Detection and export run in one call within the page; `request` is spread into both, so
        // they work on the same source.
        const { detectOnly, apply } = window.pelno!.desensitization;
        const { matches } = (await detectOnly(request)) as DetectOnlyResult;
        return apply({ ...request, matches });
      },
      { requestId: 'picture', sourceRef: illustratedRef, enabledRules: [], outputDir },
    );
    expect(withPicture).toMatchObject({ success: true, result: { _formatPreserved: true } });
    const pictureText = await readTextPicture(readFileSync((withPicture as ApplySuccess).outputPath), home);
    // The brackets make a character class of the three characters: not even one of them may still
    // be readable. The next check rules out that the picture was simply blackened as a whole.
    expect(pictureText).not.toMatch(new RegExp(`[${NAME}]`));
    expect(pictureText).toContain('货款已经全部结清');
    // The check of the packaged files would have complained here.
    expect(await page.$('dialog[open]')).toBeNull();

    // The clearing isn't tied to a step that could be awaited, so it is polled for, while the
    // application still runs.
    await expect.poll(() => existsSync(leftOver)).toBe(false);
    await stop();
    // Several variables pointed to this folder, which the test itself never makes. If it exists
    // now, one of them was obeyed.
    expect(existsSync(hooks)).toBe(false);
    expect(existsSync(join(home, '.config', 'morvek-tavrin', 'debug_logs'))).toBe(false);
    for (const folder of [temp, join(home, '.config')]) expect(filesWith(NAME, folder)).toEqual([]);
  },
);
