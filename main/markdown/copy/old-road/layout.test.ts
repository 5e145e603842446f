/*
 * Renders made-up lines through renderLegacyLayout and compares the Markdown, from single lines
 * over tables and paragraphs to text without places. Where pages matter, the spans are checked
 * too, by cutting the result with them.
 */
import { expect, test } from 'vitest';
import { documentOfLines, LINE_LENGTH, type TextLine } from '#tests/helpers/documents/canonical-lines.ts';
import { renderLegacyLayout } from './layout.ts';

const markdownOf = (lines: readonly (string | TextLine)[]) =>
  renderLegacyLayout(documentOfLines(lines), '').markdown;
/**
 * Cells start 150 apart, too far to be joined into one.
 */
const row = (texts: readonly string[], y: number) => texts.map((text, at) => ({ text, x: 72 + 150 * at, y }));

test.each([
  ['第一章 总 则', '# 第一章总则'],
  ['1.2 Scope', '## 1\\.2 Scope'],
  ['- word', '- word'],
  ['(3) word', '- word'],
  ['甲 方 （ 买方 ） ： Acme', '甲方（买方）：Acme'],
])('%s', (text, markdown) => {
  expect(markdownOf([text])).toBe(markdown);
});

test('rows with the same columns are a table, also where only bars divide them', () => {
  // The last row has two cells, not three, so it ends the table and is read as text.
  const lines = [...row(['甲', '乙', '丙'], 100), ...row(['1', '2|3', '4'], 120), ...row(['丁', '戊'], 140)];
  expect(markdownOf(lines)).toBe('| 甲 | 乙 | 丙 |\n| --- | --- | --- |\n| 1 | 2\\|3 | 4 |\n\n丁戊');
  expect(markdownOf(['姓名 | 张三', '职务 ｜ 经理'])).toBe('| 姓名 | 张三 |\n| --- | --- |\n| 职务 | 经理 |');
});

test('a paragraph goes on over lines and pages', () => {
  // A full line reaches the right margin, which lets the paragraph go on even over the page break.
  const line = '甲'.repeat(LINE_LENGTH);
  const { markdown, pageSpans } = renderLegacyLayout(
    documentOfLines([line, line, { text: '乙方。', page: 2 }]),
    '',
  );
  expect(markdown).toBe(`${line}${line}乙方。`);
  expect(pageSpans.map(({ start, end }) => markdown.slice(start, end))).toEqual([line + line, '乙方。']);
});

test('without places the text is taken as it is', () => {
  // Without a rectangle there are no rows, so document.text is used, and the fallback only when
  // that is empty.
  const document = documentOfLines([{ text: '甲', hasRect: false }], { text: ' 甲\r\n\r\n\r\n乙 ' });
  expect(renderLegacyLayout(document, '丙').markdown).toBe('甲\n\n乙');
  expect(renderLegacyLayout({ ...document, text: '' }, '丙')).toMatchObject({
    markdown: '丙',
    pageSpans: [{ pageNumber: 1, start: 0, end: 1 }],
  });
});
