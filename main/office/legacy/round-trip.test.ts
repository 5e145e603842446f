/*
 * Checks what the round-trip comparison sees and what it passes over. The first table feeds small
 * pieces of XML to the text extraction; the second changes one whole document in one or two places
 * and compares the snapshots before and after. Both kinds of snapshot have to name the same parts.
 */
import { expect, test } from 'vitest';
import {
  type DocxContent,
  field,
  makeDocx,
  paragraph,
  picture,
  table,
  textBox,
} from '#tests/helpers/documents/docx-fixtures.ts';
import { libreOfficeSnapshot } from './libreoffice-forms.ts';
import { differingParts, docxRoundTripSnapshot, fieldAwareDocxText } from './round-trip.ts';

// The fourth field never ends, so its 3 stays, although a finished PAGE field would lose it. In
// the fifth, REF sits within the instruction of IF: its result is handed to a field that isn't in
// its result yet, and is dropped.
test.each([
  [paragraph('第', field('page \\* roman', 'iii'), '页'), '第页'],
  [paragraph(field('HYPERLINK "http://a.cn"', '官网'), field('PAGEREF a', '3')), '官网3'],
  [
    '<w:fldSimple w:instr=\'NUMPAGES\'><w:t>9</w:t></w:fldSimple><w:fldSimple w:instr="IF a > b"><w:t>是</w:t></w:fldSimple>',
    '是',
  ],
  [field('PAGE', '3').replace('"end"', '"lost"'), '3'],
  [field('IF', '外').replace('</w:instrText>', `</w:instrText>${field('REF a', '内')}`), '外'],
  ['<w:t>Ａ&#x20;&#20013;\u200b&amp;lt;</w:t><w:tab/><w:t/>外<w:delText>删</w:delText>', 'A中&lt;'],
])('the text of %s is %s', (xml, text) => {
  expect(fieldAwareDocxText(xml)).toBe(text);
});

const WHOLE: DocxContent = {
  body: [table(['甲']), paragraph(textBox('框'), picture('media/a.png'))],
  headers: { default: ['一'], first: ['二'] },
  footers: { default: ['脚'] },
  footnotes: ['注'],
  endnotes: ['尾'],
  comments: [{ author: 'a', text: '批' }],
};

// Each change replaces whole properties of WHOLE. The second thus loses the default header too,
// and the last keeps the text 甲 but not its table, so only the structures differ.
test.each<[Partial<DocxContent>, string[]]>([
  [{ headers: { first: ['二'], default: ['一'] } }, []],
  [{ headers: { first: ['二'] }, endnotes: ['变'] }, ['页眉', '尾注']],
  [{ footers: {}, footnotes: undefined, comments: [] }, ['页脚', '脚注', '批注']],
  [{ body: [table(['甲']), paragraph(textBox('变'), picture('media/a.png'))] }, ['正文、表格或文本框']],
  [{ body: [table(['甲']), paragraph(textBox('框'))] }, ['表格、文本框或图片结构']],
  [{ body: ['甲', WHOLE.body[1]] }, ['表格、文本框或图片结构']],
])('change %# is noticed in either form of the check', (change, labels) => {
  for (const snapshot of [docxRoundTripSnapshot, libreOfficeSnapshot]) {
    expect(differingParts(snapshot(makeDocx(WHOLE)), snapshot(makeDocx({ ...WHOLE, ...change })))).toEqual(
      labels,
    );
  }
});
