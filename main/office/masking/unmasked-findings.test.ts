/*
 * Pins down where a confirmed name that survives the masking is reported. Each case builds an
 * original and an output document, takes the allowances from the original and compares the places
 * found in the output with the expected ones. One table uses a Chinese name, the other a Latin one
 * in capitals.
 */
import { expect, test } from 'vitest';
import {
  bold,
  type DocxContent,
  hyperlink,
  makeDocx,
  paragraph,
  textBox,
} from '#tests/helpers/documents/docx-fixtures.ts';
import { findUnmaskedFindings, readAllowances } from './unmasked-findings.ts';

const NAME = { type: 'name_cn', text: '张三丰', replacement: '张**', region: 'body' };
const ORIGINAL = { body: ['张三丰'] };
const TWICE = { body: ['张三丰'], footnotes: ['张三丰'] };
/**
 * With a string pattern, replace changes the first match only, so the box's other copy keeps the
 * name.
 */
const halfMaskedBox = paragraph(textBox('张三丰').replace('张三丰', '张**'));
/**
 * The visible text is masked; the target holds the name only as percent escapes, which the search
 * must decode.
 */
const link = paragraph(hyperlink(encodeURI('https://a.cn/张三丰'), '张**'));

test.each<[string, DocxContent, DocxContent, string[]]>([
  ['replaced', ORIGINAL, { body: ['张**'] }, []],
  ['left over two runs', ORIGINAL, { body: [paragraph('张 三', bold('丰'))] }, ['body']],
  ['left over two paragraphs', { body: ['张', '三丰'] }, { body: ['张', '三丰'] }, ['body']],
  ['kept by the user elsewhere', TWICE, { ...TWICE, body: ['张**'] }, []],
  ['replaced in the wrong place', TWICE, { ...TWICE, footnotes: ['张**'] }, ['body']],
  ['left in the older copy of a box', ORIGINAL, { body: [halfMaskedBox] }, ['hidden']],
  ['left in the target of a link', ORIGINAL, { body: [link] }, ['hidden']],
  ['left in an unknown part', ORIGINAL, { body: [], parts: { 'x/y.xml': '<a>张三丰</a>' } }, ['hidden']],
])('a confirmed name, %s', (_, input, output, places) => {
  const left = findUnmaskedFindings(makeDocx(output), readAllowances(makeDocx(input), [NAME]));
  expect(left.map(({ place }) => place)).toEqual(places);
});

test.each([
  ['left in capitals where nobody sees it', [], ['hidden']],
  ['kept in capitals by the user', ['HOLDING LUMORA'], []],
])('a confirmed Latin name, %s', (_, others, places) => {
  // Longer than ten characters on purpose: shorter ASCII texts aren't searched for out of sight.
  const finding = { type: 'org_name', text: 'Holding Lumora', replacement: '*', region: 'body' };
  const allowances = readAllowances(makeDocx({ body: [finding.text, ...others] }), [finding]);
  const output = makeDocx({ body: ['*', ...others], parts: { 'x/y.xml': '<a>HOLDING LUMORA</a>' } });
  expect(findUnmaskedFindings(output, allowances).map(({ place }) => place)).toEqual(places);
});
