// Documents leave with a Markdown copy beside their own format. Nothing that was reviewed is readable in it, and what
// comes back from an AI tool gets its names again.
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TestApp } from './app.ts';
import { makeDocx } from './helpers/documents/docx-fixtures.ts';
import { drawChinese, makePdf } from './helpers/documents/pdf-fixtures.ts';
import { drawTextPicture } from './helpers/documents/text-pictures.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { startWithPassword, type User } from './helpers/user.ts';

/**
 * Exports documents with Markdown copies and checks that the copies hide the reviewed name and
 * number, that one of them can be turned back, and what happens when a picture has no text. Both
 * tests use the same application, started once with a password. The first writes the same four
 * lines as Word, PDF and picture, so that one expectation fits the three copies.
 */
const PASSWORD = '口令 2026';
const LINES = [
  '民事起诉状',
  '原告：欧阳建国，男，汉族。',
  '联系电话：13766554433。',
  '双方约定按期支付租金。',
];
const REVIEWED = /欧阳建国|13766554433/;
let app: TestApp;
let user: User;

beforeAll(async () => {
  ({ app, user } = await startWithPassword(PASSWORD));
});
afterAll(() => app?.stop());

/**
 * The lines stand 80 pixels apart, beginning at 140. An empty list gives a blank picture, which
 * the second test needs.
 */
const drawPicture = (lines: string[]) =>
  drawTextPicture(
    { width: 1000, height: 600 },
    lines.map((text, at) => ({ text, x: 100, y: 140 + 80 * at, size: 32 })),
  ).png;

async function writeSources(folder: string): Promise<void> {
  const pdf = await makePdf((tools) => {
    for (const [at, line] of LINES.entries())
      drawChinese(tools, line, { x: 100, y: 700 - 40 * at, size: 16 });
  });
  mkdirSync(folder);
  // The Word file and the PDF share the stem 起诉状, so their Markdown copies would collide if the
  // names did not tell the formats apart.
  writeFileSync(join(folder, '起诉状.docx'), makeDocx({ body: LINES }));
  writeFileSync(join(folder, '起诉状.pdf'), pdf);
  writeFileSync(join(folder, '照片.png'), drawPicture(LINES));
}

test('a Word file, a PDF and a picture leave in a batch with Markdown, and one of the texts comes back', async () => {
  const folder = await temporaryFolder();
  const outputs = join(folder, '导出');
  mkdirSync(outputs);
  await writeSources(join(folder, '案卷'));
  await dropOnPage(app.page, join(folder, '案卷'));
  await user.presses('进入批量审查');
  await user.presses('开始审查');
  await user.presses('进入审查');
  await user.presses('进入人工审查');
  // An export must not begin while a document is still being recognised, or its names could be
  // missing from the marks.
  await expect.poll(user.screenText).not.toMatch(/识别中|排队中|等待/);

  await user.presses('脱敏导出');
  for (const group of [0, 1]) await user.choosesPseudonyms(group);
  await user.presses('附加 Markdown');
  app.dialogs.answer([outputs]);
  await user.presses('导出这 3 份');
  await user.sees('批量导出完成');
  await user.presses('不保存');

  const copies = readdirSync(outputs, { recursive: true, encoding: 'utf8' }).filter((name) =>
    name.endsWith('.md'),
  );
  // sort() also reorders `copies` itself, and the restoring below relies on that: copies[0] is
  // then the copy of the picture. Both kinds of slash are split, so the check holds on Windows
  // too.
  expect(copies.sort().map((name) => name.split(/[\\/]/).at(-1))).toEqual([
    '照片_已脱敏.md',
    '起诉状_DOCX_已脱敏.md',
    '起诉状_PDF_已脱敏.md',
  ]);
  for (const name of copies) {
    const text = readFileSync(join(outputs, name), 'utf8');
    // The rent sentence must have survived beside the two pseudonyms. This rules out an empty
    // copy, which would satisfy the next check.
    expect(text).toMatch(/【欧阳某】，男，汉族。.+【联系001】.+按期支付租金/s);
    expect(text).not.toMatch(REVIEWED);
  }

  const restored = join(folder, '回填.md');
  // All three hold the same text, and each has a table of its own.
  await user.restores([join(outputs, copies[0])], restored, { password: PASSWORD, table: '照片_假名表' });
  expect(readFileSync(restored, 'utf8')).toMatch(/欧阳建国，男，汉族。.+13766554433/s);
});

test('a picture without a text leaves alone, as chosen before the preview, and the result says why', async () => {
  const folder = await temporaryFolder();
  const source = join(folder, '空白.png');
  writeFileSync(source, drawPicture([]));
  await user.reviews(source);
  await user.presses('脱敏导出');
  // The Markdown choice is made before the preview exists and must still apply to the export that
  // follows it.
  await user.presses('同时导出 Markdown');
  await user.presses('假名脱敏');
  await user.presses('仅遮盖敏感内容');
  // This first confirmation leads to the preview and writes no file, so the answer for the folder
  // dialog is prepared only before the second one.
  await user.presses('确认导出');
  await user.sees('已生成假名预览');
  await user.presses('脱敏导出');
  app.dialogs.answer([folder]);
  await user.presses('确认导出');
  await user.sees('导出完成，Markdown 文档未生成');
  expect(await user.screenText()).toContain('文档中没有可导出的文字内容');
  // The source lies in the same folder, so two names are expected: the source and the masked
  // picture, with no Markdown file, not even an empty one.
  expect(readdirSync(folder).sort()).toEqual(['空白.png', '空白_遮盖假名化.png']);
  await user.presses('返回审查');
  await user.noLongerSees('导出完成');
});
