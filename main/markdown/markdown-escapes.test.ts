/*
 * Escapes a text either as a block of its own or as the content of a heading, reads the result
 * back as Markdown, and expects the very text that went in.
 */
import { expect, test } from 'vitest';
import { markdownVerificationText } from './copy/checks/verification-text.ts';
import { escapeBlockText, escapeInlineText } from './markdown-escapes.ts';

test.each([
  '# 甲\n## 乙',
  '甲\n---\n乙\n===\n丙\n:-:\n丁',
  '- 甲\n+ 乙\n* 丙\n-\n\n2024. 丁\n\n2024) 戊\n\n12.',
  '>50% 的股权',
  '3~5天，7~9天',
  '甲\n--- -\n见 https://a.cn/甲_乙* 或 www.a.cn/甲_乙',
  '| 甲 | 乙 |\n|---|---|\n| 丙 | 丁 |',
  '[甲](乙) ![丙](丁) [^1]\n\n[戊]: 己',
  '<b>甲</b> <!-- 乙 --> &lt; &amp; &#24352;',
  '甲方：**，乙方：**。~~丙~~ _丁_ `戊`',
  '甲\n\n\\*乙\\\n丙',
  '```\n甲\n```\n\n~~~\n乙\n~~~',
])('%j is read as it stands', (text) => {
  // Blank lines between blocks need not survive the reading, so runs of line ends count as one on
  // both sides.
  expect(markdownVerificationText(escapeBlockText(text)).replace(/\n+/g, '\n')).toBe(
    text.replace(/\n+/g, '\n'),
  );
});

test.each(['1. 甲 #', '#', '- 甲 ##'])('%j is a heading as it stands', (text) => {
  expect(markdownVerificationText(`## ${escapeInlineText(text)}`)).toBe(text);
});
