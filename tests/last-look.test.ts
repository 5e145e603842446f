// Each document leaves as its preview showed it last, also when the application was killed in between.
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { makeDocx, readDocx } from './helpers/documents/docx-fixtures.ts';
import { drawChinese, makePdf } from './helpers/documents/pdf-fixtures.ts';
import { dropOnPage, recoverableReview } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { type User, userOf } from './helpers/user.ts';

/**
 * Takes four documents of a case through preview, a forced kill, restoring and a batch export,
 * then compares the name and phone number shown in the previews with those in the exported files.
 * LOOKS gives the order for writing the sources, opening the previews and checking the results, so
 * positions must agree throughout. The variables `app` and `user` are replaced by start(), because
 * the second half of the test runs in a new process on the same user data.
 */
const PASSWORD = '口令 2026';
const LINES = ['民事起诉状', '原告：欧阳建国，男，汉族。', '联系电话：13766554433。'];
/** What is chosen in each preview; in the first, nothing. */
const LOOKS = [
  ['1 起诉状.docx', ''],
  ['2 笔录.md', '全 * 号脱敏'],
  ['3 证据.pdf', '自定假名'],
  ['4 当事人.csv', '半 * 号脱敏'],
] as const;

let app: TestApp;
let user: User;
async function start(userData?: string): Promise<void> {
  app = await startTestApp({ userData });
  user = userOf(app);
}

async function writeSources(folder: string): Promise<void> {
  mkdirSync(folder);
  const pdf = await makePdf((tools) => {
    for (const [at, text] of LINES.entries())
      drawChinese(tools, text, { x: 100, y: 700 - 40 * at, size: 16 });
  });
  // Matched to LOOKS by position: Word, Markdown, PDF, CSV. Reordering one list alone would write
  // a content under the wrong extension.
  const contents = [makeDocx({ body: LINES }), LINES.join('\n\n'), pdf, '姓名,电话\n欧阳建国,13766554433\n'];
  for (const [at, [name]] of LOOKS.entries()) writeFileSync(join(folder, name), contents[at]);
}

/**
 * Tags, backslashes and a bold marker directly before 【 are removed first, so that XML, Markdown
 * and preview text read alike; asterisks that mask a name stay. 原告：【甲】，男，汉族。联系电话：【乙】。 gives 【甲】
 * and 【乙】, and a text without a match gives an empty list.
 */
const partyIn = (text: string) =>
  /原告：(.+?)，男.*?联系电话：(.+?)。/s.exec(text.replace(/<[^>]*>|\\|\*\* ?(?=【)/g, ''))?.slice(1) ?? [];

/** The name and the number, as the preview shows them. */
function shownParty(name: string): Promise<string[]> {
  // Elements that are not HTML, such as SVG text, have no innerText; textContent serves for them.
  const read = (selector: string) =>
    app.page.$$eval(selector, (elements) =>
      elements.map((element) => (element as HTMLElement).innerText ?? element.textContent),
    );
  if (name.endsWith('.pdf')) return read('.pseudonym-text');
  if (name.endsWith('.csv')) return read('[data-ref=A2], [data-ref=B2]');
  return read('[role=document]').then(([text = '']) => partyIn(text));
}

function writtenParty(folder: string, name: string): string[] {
  const [stem, extension] = name.split('.');
  const wanted = extension === 'pdf' ? 'md' : extension;
  // The PDF is judged by its Markdown copy, so for 3 证据.pdf this finds a path that contains 3 证据
  // and ends with md.
  const path = readdirSync(folder, { recursive: true, encoding: 'utf8' }).find(
    (each) => each.includes(stem) && each.endsWith(wanted),
  );
  const data = readFileSync(join(folder, path!));
  if (extension === 'csv') return data.toString().split(/\r?\n/)[1].split(',');
  return partyIn(extension === 'docx' ? readDocx(data).text('word/document.xml') : data.toString());
}

test.each([
  ['独立识别', 'selective_pseudonym'],
  ['统一识别', 'custom_pseudonym'],
])('%s', async (numbering, firstWay) => {
  const folder = await temporaryFolder();
  await start();
  // The callback reads `app` when the test ends, so it stops the application started after the
  // kill.
  onTestFinished(() => app.stop());
  await user.sees('文档脱敏');
  await app.page.evaluate((password) => window.pelno!.auth.setPassword(password), PASSWORD);
  await writeSources(join(folder, '案卷'));
  await dropOnPage(app.page, join(folder, '案卷'));
  await user.reviewsBatch();
  await expect.poll(user.screenText).not.toMatch(/识别中|排队中|等待/);
  if (numbering === '统一识别') await user.presses(numbering);

  const shown: string[][] = [];
  for (const [name, way] of LOOKS) {
    await user.presses(name.split('.')[0]);
    await user.waitsForReview();
    await user.presses('脱敏设置并预览');
    if (way) await user.presses(way);
    // Fragments are tested instead of the whole values, because half masking may leave the ends
    // readable. Requiring two entries keeps a preview that is still empty from passing.
    const isMasked = (party: string[]) => party.length === 2 && !/建国|655443/.test(party.join());
    await expect.poll(async () => isMasked(await shownParty(name))).toBe(true);
    shown.push((await shownParty(name)).sort());
    await user.presses('返回审查');
  }
  const keptWays = async () =>
    (await recoverableReview(app.page))?.documents.map(({ exportState }) => exportState.mode);
  // Killing the process before the recovery point holds the fourth choice would lose it, so the
  // test waits until the modes of the four documents are there.
  await expect
    .poll(keptWays, { interval: 500 })
    .toEqual([firstWay, 'full_star', 'custom_pseudonym', 'default_star']);
  app.process.kill('SIGKILL');
  await app.stop({ keepData: true });
  await start(app.userData);
  await user.presses('恢复审查');
  await user.entersPassword(PASSWORD);

  const outputs = join(folder, '导出');
  mkdirSync(outputs);
  await user.presses('脱敏导出');
  await user.presses('附加 Markdown');
  app.dialogs.answer([outputs]);
  await user.presses('导出这 4 份');
  await user.sees('批量导出完成');
  expect(LOOKS.map(([name]) => writtenParty(outputs, name).sort())).toEqual(shown);
});
