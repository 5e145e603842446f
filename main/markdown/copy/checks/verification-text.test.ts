/*
 * Checks that escapes, links, pictures and HTML are read as a reader sees them, for a whole text
 * and for a stretch of it.
 */
import { expect, test } from 'vitest';
import { markdownVerificationText, readMarkdown } from './verification-text.ts';

test.each([
  ['## 合同\\*书\n\n甲方：张&#19977;', '合同*书\n甲方：张三'],
  ['[张](https://a.cn/x "注")三在![图](a.png)场', '张三在场'],
  ['甲\n\n![图](a.png)乙\n\n[1]: https://a.cn', '甲\n乙'],
  ['| 甲 | 乙 |\n|---|---|\n| 张<b></b>三<br/>丁 | 丙 |', '甲\n乙\n张三\n丁\n丙'],
])('%j is read as %j', (markdown, text) => {
  expect(markdownVerificationText(markdown)).toBe(text);
});

test('a stretch shows what is seen of it, also when it begins within a paragraph', () => {
  const markdown = '# 一\n\n甲方\\*张三，**住北京**。\n\n乙方';
  const { textBetween } = readMarkdown({ markdown });
  // The cut falls within a paragraph, behind an escape, so source and visible positions differ
  // there.
  const middle = markdown.indexOf('三');
  expect(textBetween(0, middle)).toBe('一\n甲方*张');
  expect(textBetween(middle, markdown.length)).toBe('三，住北京。\n乙方');
  expect(textBetween(3, 4)).toBe('');
});
