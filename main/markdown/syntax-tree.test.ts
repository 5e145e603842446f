/*
 * Checks that reading a document in sections gives the same tree as parsing it in one go.
 * parseWhole serves as the yardstick for parseSyntaxTree, and a second test pins how parseWhole
 * itself reads a leading "---".
 */
import { expect, test } from 'vitest';
import { randomMarkdown } from '#tests/helpers/documents/random-markdown.ts';
import { parseSyntaxTree, parseWhole } from './syntax-tree.ts';

test('a document gives the same tree in sections as in one piece', () => {
  const sources = [
    // What holds empty lines, and names that are defined elsewhere.
    '---\na: 1\n\nb: 2\n---\n\n甲\n\n```\n乙\n\n丙\n```\n\n<!--\n丁\n\n戊 -->\n\n- 己\n\n  庚\n\n辛\n',
    '见[甲][1]、[^注]\n\n> 乙\n\n> 丙\n\n[1]: a.md\n\n正文\n\n[^注]: 丁\n\n    戊\n\n又见[甲][1]\n',
    // Lines that are no front matter.
    '# 甲\n\n---\n乙: 丙\n---\n\n丁\n\n---\n\n- 戊\n- 己\n',
    // Simple blocks, and what only looks like one.
    '## 甲 **乙**\n\n# 甲 #\n\n| 甲\\|乙 |  |\n| --- | --- |\n| **丙**<br/>丁 |\n| 一 | 二 | 三 |\n\n| 戊 |\n| --- | --- |\n\n| 己\n',
    '第1条 **赵**\\*\\*应当付款。\n\n**甲方（盖章）**：乙\n\n**（一）**付款\n\n1. 甲\n\n2024年\n\n甲 \n\n乙\n丙\n\n\\- 丁\n',
    '甲**乙**丙**丁**\n\n** 甲**\n\n**甲 **\n\n甲\\***乙**\n\nwww\\.a.cn\n\n甲\\@b.cn\n\n“甲” a*b*c\n\n**甲',
    ...Array.from({ length: 30 }, (_, index) =>
      [1, 2, 3].map((part) => randomMarkdown(3 * index + part)).join('\n'),
    ),
  ];
  for (const source of sources) {
    // The comparison goes through whole nodes, so differing positions fail too. The source is
    // passed as the message to show which document broke.
    expect(parseSyntaxTree(source, 20).children, JSON.stringify(source)).toEqual(parseWhole(source).children);
  }
});

// The same first line is a thematic break on its own, but front matter when a closing "---"
// follows.
test('a line at the start leaves the lists below it what they are', () => {
  const typesOf = (source: string) => parseWhole(source).children.map(({ type }) => type);
  expect(typesOf('---\n\n- 甲\n- 乙\n')).toEqual(['thematicBreak', 'list']);
  expect(typesOf('---\n甲: 乙\n---\n\n- 甲\n')).toEqual(['yaml', 'list']);
});
