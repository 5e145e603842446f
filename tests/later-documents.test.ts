// What a review has settled also holds for the documents that are added to it.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { makeDocx } from './helpers/documents/docx-fixtures.ts';
import { drawChinese, makePdf } from './helpers/documents/pdf-fixtures.ts';
import { workbookOf } from './helpers/documents/xlsx-fixtures.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { type User, userOf } from './helpers/user.ts';

/**
 * Settles two names in a Word document, adds a Markdown, a PDF and an Excel file with the same
 * three lines, and checks what carries over. 李小明 is deleted everywhere and must stay unmarked in
 * the added documents; 覃玉梅 loses one mark, which must not affect them.
 */
const LINES = ['补充意见', '收款人：覃玉梅，女，汉族。', '证人李小明到庭，李小明称覃玉梅在场。'];

let app: TestApp;
let user: User;

beforeAll(async () => {
  app = await startTestApp();
  user = userOf(app);
});
afterAll(() => app?.stop());

test('a name that was deleted everywhere stays readable in later documents, and the user is told; one place says nothing', async () => {
  const folder = await temporaryFolder();
  const pdf = await makePdf((tools) => {
    for (const [at, line] of LINES.entries()) drawChinese(tools, line, { x: 60, y: 700 - 40 * at, size: 12 });
  });
  // One line becomes one row, its text inline in column A, so the workbook needs no shared
  // strings.
  const rows = LINES.map(
    (text, at) => `<row r="${at + 1}"><c r="A${at + 1}" t="inlineStr"><is><t>${text}</t></is></c></row>`,
  );
  const later = Object.entries({
    '2 笔录.md': LINES.join('\n\n'),
    '3 证据.pdf': pdf,
    '4 名单.xlsx': workbookOf({ rows: rows.join('') }),
  });
  const first = join(folder, '1 意见.docx');
  writeFileSync(first, makeDocx({ body: LINES }));
  for (const [name, content] of later) writeFileSync(join(folder, name), content);

  await user.reviews(first);
  // Both occurrences stand in the third line.
  await user.seesMarks('李小明', 2);
  await user.clicksText('李小明', 0, 'right');
  await user.presses('批量删除');
  await user.presses('确认删除');
  await user.seesMarks('李小明', 0);
  await user.deletesMark('覃玉梅', 1);

  app.dialogs.answer(later.map(([name]) => join(folder, name)));
  await user.presses('继续添加材料');
  await user.presses('进入审查');
  await user.sees('将保留原文：李小明');
  // An entry whose status text is not there yet gives undefined, which keeps the poll waiting.
  const counts = () =>
    app.page.$$eval('[aria-label=批量审查文档列表] > li', (listed) =>
      listed.map(({ textContent }) => /(\d)处 · 可人工审查/.exec(textContent ?? '')?.[1]),
    );
  // 覃玉梅 occurs twice in the lines. The first document has one of those marks left after the
  // deletion, and the added ones have both; a 3 or 4 would mean that 李小明 was marked again.
  await expect.poll(counts).toEqual(['1', '2', '2', '2']);
});
