/*
 * Pins down which tables checkDocxHtmlTables accepts and which problem it names for the others.
 * Accepted samples follow a line of text, so their tables don't start at offset 0. Cells of 5010
 * and 5011 characters mark the two sides of the length limit.
 */
import { expect, test } from 'vitest';
import { checkDocxHtmlTables } from './html-table-gate.ts';

const cell = (text: string) => `<table><tr><td>${text}</td></tr></table>`;

test.each([
  ['merged cells', '<table><tr><td colspan="2">甲</td></tr><tr><td>乙</td><td>丙</td></tr></table>'],
  ['a bar, a break and an entity', cell('甲|乙<br>&lt;丙&gt;')],
  ['the longest cell', cell('字'.repeat(5010))],
  ['an empty last row', '<table><tr><td>甲</td></tr><tr></tr></table>'],
  ['code', '```\n<table>\n```\n\n~~~~\n<table>\n~~~\n'],
  ['another tag', '<tablet>'],
  ['a text about tables', '用 \\<table> 标签'],
])('lets pass %s', (_, markdown) => {
  expect(() => checkDocxHtmlTables(`正文\n\n${markdown}`)).not.toThrow();
});

// The two signature cases change when rewritten: a head row with a plain cell moves to the body,
// and a row after an empty one moves up. The last case shows that a fence shields only the table
// inside it.
test.each([
  ['unclosed-table', '<TABLE><tr><td>甲'],
  ['unbalanced-table:2/1', cell(cell('甲'))],
  ['empty-table', '<table></table>'],
  ['cell-text-over-limit', cell('字'.repeat(5011))],
  ['nested-table-in-cell', cell('&lt;table')],
  ['roundtrip-signature', '<table><thead><tr><td>甲</td></tr></thead></table>'],
  ['roundtrip-signature', '<table><tr></tr><tr><td>甲</td></tr></table>'],
  ['unclosed-table', '```\n<table>\n```\n\n<table>'],
])('refuses with %s', (problem, markdown) => {
  expect(() => checkDocxHtmlTables(markdown)).toThrow(`docx_html_table_gate_failed:${problem}`);
});
