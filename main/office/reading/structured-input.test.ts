/*
 * These tests build small Word files in memory and follow their text through the readers of this
 * folder. Most of them take a document's bytes, read the body or its notes, and compare the units,
 * lines or regions that come out, with offsets checked against the very text they point into. The
 * first test runs the whole path to the structured record. The later ones look at single steps:
 * splitting the body, labelling notes, telling tables and text boxes from body text, and cutting
 * line labels off matches.
 */
import { expect, test } from 'vitest';
import { extractDocxTableCells } from '#main/canonical/document-tables/word/docx-tables.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import {
  makeDocx,
  packDocx,
  paragraph,
  run,
  table,
  textBox,
} from '#tests/helpers/documents/docx-fixtures.ts';
import { matchIn } from '#tests/helpers/placed-match.ts';
import { extractDocxText } from './docx-text.ts';
import { docxNoteLocation, readDocxComments, readDocxHeaderFooterText, readDocxNotes } from './notes.ts';
import {
  correctTableRegions,
  findDocxTableSpans,
  findDocxTextboxSpans,
  markTextboxMatches,
} from './regions.ts';
import { assembleScannedText, withoutLinePrefixes } from './scanned-text.ts';
import { buildDocxBodyUnits, buildDocxStructuredInput, readDocxPartUnits } from './structured-input.ts';
import { normalizeDocxText } from './text-form.ts';

/**
 * Offsets in these tests count in this normalised form, not in the text as typed: 乙 方 has become
 * 乙方 before anything is searched.
 */
const bodyOf = async (bytes: Uint8Array) => normalizeDocxText((await extractDocxText(bytes)).text);

// One document holds text in each kind of place, so the expected list also fixes the order of the
// units: body, table cells, parts, text boxes, picture lines. The cell 格 comes twice, once as a
// body paragraph and once as a table cell.
test('the structured record lists every story of the document', async () => {
  const bytes = makeDocx({
    body: ['甲方', '乙 方', table(['格']), paragraph('正文', textBox('框一', '框二'))],
    headers: { default: ['页眉', textBoxParagraph('眉框')] },
    footers: { default: ['页脚'] },
    footnotes: ['脚注'],
    endnotes: ['尾注'],
    comments: [{ author: '王', text: '批注' }],
  });
  // The same string goes into the builder and into the slice check below, since the body units'
  // offsets hold only for the text they were built from.
  const bodyText = await bodyOf(bytes);
  const input = buildDocxStructuredInput({
    partUnits: readDocxPartUnits(bytes),
    tableCells: extractDocxTableCells(bytes),
    bodyText,
    hasHeaderFooter: true,
    imageText: '[图片OCR] 张三 李四',
    imageRegionStart: 100,
    ocrImageInfos: [
      { path: 'word/media/a.png', width: 1, height: 1, lines: [] },
      {
        path: 'word/media/b.png',
        width: 1,
        height: 1,
        lines: [
          { text: ' ', bbox: [] },
          { text: '李 四', bbox: [[1, 2]] },
          { text: '王五', bbox: [] },
        ],
      },
    ],
    unreadImageCount: 2,
  });
  // The parts share one counter, hence header-1, footer-2, footnote-3. The box in the header is
  // part of the header's text and gets no textbox unit. The first picture has no lines and gives
  // no unit but still takes number 1, and the blank line of the second doesn't use up a line
  // number.
  expect(input.units.map(({ unitId, text }) => [unitId, text])).toEqual([
    ['body-0', '甲方'],
    ['body-1', '乙方'],
    ['body-2', '格'],
    ['body-3', '正文'],
    ['body-4', '框一'],
    ['body-5', '框二'],
    ['table-0-0-0', '格'],
    ['header-1', '页眉 眉框'],
    ['footer-2', '页脚'],
    ['footnote-3', '脚注'],
    ['endnote-4', '尾注'],
    ['comment-5', '批注'],
    ['textbox-1', '框一 框二'],
    ['image-2-0', '李四'],
    ['image-2-1', '王五'],
  ]);
  // Only body units are compared with the body text; the offsets of picture lines count in the
  // whole scanned text, and parts have none.
  for (const { text, start, end, sourceRegion } of input.units) {
    if (sourceRegion === 'body') expect(bodyText.slice(start, end)).toBe(text);
  }
  // 李四 stands at 11 in the picture text, behind the label and 张三, and the region begins at 100:
  // 111 to 113. 王五 isn't in that text and so is missing.
  expect(input.units.at(-2)).toMatchObject({ anchorStatus: 'ok', start: 111, end: 113 });
  expect(input.units.at(-1)).toMatchObject({ anchorStatus: 'missing' });
  // Footnotes and endnotes have units but no notice. The picture notice comes from the two unread
  // pictures.
  expect(input.unsupportedRegions.map(({ region }) => region)).toEqual([
    'header',
    'footer',
    'comment',
    'textbox',
    'image',
  ]);
  expect(input.diagnostics).toMatchObject({ unitCount: 15, textboxCount: 1, regionCounts: { body: 6 } });
});

function textBoxParagraph(text: string): string {
  return paragraph(textBox(text));
}

// The second line starts at 2 with a blank, which the unit leaves out, so 乙 starts at 3.
test('body units of a text without blank lines are its lines', () => {
  expect(buildDocxBodyUnits('甲\n 乙').map(({ text, start }) => [text, start])).toEqual([
    ['甲', 0],
    ['乙', 3],
  ]);
});

// Paragraphs of one header are joined by a blank, while gaps inside a spread-out word vanish. The
// lines are sorted on both sides because the order of the headers isn't part of what is tested.
test('what stands around the body comes as one line each, with its paragraphs apart', () => {
  const bytes = makeDocx({
    body: ['正文'],
    headers: { default: ['张三', '李四'], first: ['甲公司   采购合同', '乙 公 司\t张　　　三'] },
    footers: { default: ['第1页'] },
    footnotes: [`${run('甲')}${run(' 公司')}`, ''],
    comments: [{ author: '王', text: '请确认' }],
  });
  expect(readDocxHeaderFooterText(bytes).split('\n').sort()).toEqual(
    ['[页眉] 张三 李四', '[页眉] 甲公司 采购合同 乙公司张三', '[页脚] 第1页'].sort(),
  );
  // The second, empty footnote leaves no line, and two runs of one word are joined without a gap.
  expect(readDocxNotes(bytes, 'footnote')).toBe('[脚注 1] 甲公司');
  expect(readDocxNotes(bytes, 'endnote')).toBe('');
  expect(readDocxComments(bytes)).toBe('[批注] 请确认');
  // The XML here is cut off and its note has no number: the text is still read, under a label
  // without one.
  expect(readDocxNotes(packDocx({ 'word/endnotes.xml': '<w:endnotes><w:endnote><w:t>乙' }), 'endnote')).toBe(
    '[尾注] 乙',
  );
  expect(readDocxNotes(Buffer.from('x'), 'footnote')).toBe('');
});

// The occurrence index counts within one note and ignores spacing, so 张 三 is the second 张三 of
// footnote 2. The endnote's label has no number, so no noteId is given.
test('a place in a note is told by its line', () => {
  const text = '正文\n[页眉] 张三\n[脚注 2] 张三与张 三\n[尾注] 张三\n[图片OCR] 张三';
  const places = [...text.matchAll(/张 ?三/g)].map(({ index }) => docxNoteLocation(text, index, '张三'));
  expect(places).toEqual([
    { region: 'header_footer' },
    { region: 'footnote', noteId: 2, noteOccurrenceIndex: 0 },
    { region: 'footnote', noteId: 2, noteOccurrenceIndex: 1 },
    { region: 'endnote', noteOccurrenceIndex: 0 },
    { region: 'image_ocr' },
  ]);
  expect(docxNoteLocation(text, 1)).toEqual({ region: 'body' });
});

test('matches learn whether they stand in a table or a text box', async () => {
  const bytes = makeDocx({
    body: [
      '张三',
      table(['张三', '李四']),
      paragraph('张三', textBox('张三')),
      table([[textBoxParagraph('王五')]]),
    ],
  });
  const body = await bodyOf(bytes);
  const matches = [...body.matchAll(/张三|李四|王五/g)].map(
    ({ 0: original, index }): PIIMatch => ({
      type: 'name_cn',
      original,
      masked: '',
      position: { start: index, end: index + 2 },
      confidence: 1,
      meta: { region: 'body' },
    }),
  );
  // A wrong region is planted on the first match, to be taken back as the one tableToBody.
  matches[0].meta.region = 'table';
  // Text boxes are marked before tables are corrected. 王五 sits in a box inside a table cell and
  // remains a textbox match, so only 张三 and 李四 of the first table count as bodyToTable.
  expect(markTextboxMatches(matches, findDocxTextboxSpans(bytes, body).spans)).toBe(2);
  const { spans, bodyIntervals, missedAtomCount } = findDocxTableSpans(bytes, body);
  expect(missedAtomCount).toBe(0);
  expect(correctTableRegions(matches, spans, bodyIntervals)).toEqual({ bodyToTable: 2, tableToBody: 1 });
  expect(matches.map(({ meta }) => meta.region)).toEqual([
    'body',
    'table',
    'table',
    'body',
    'textbox',
    'textbox',
  ]);
});

// The body's own [页脚] is ordinary text and stays in its match. A match made of nothing but a label
// is dropped, and one that begins with a label is shortened, its position moving along with the
// text.
test('what is written before a header or a note is never part of a finding', () => {
  const scanned = assembleScannedText({
    body: '[页脚] 张三',
    headerFooter: '[页眉] 某某公司',
    footnotes: '[脚注 2] 见李四',
    endnotes: '',
    comments: '',
    drawings: '',
    images: '',
  });
  const found = ['[页脚] 张三', '[页眉]', '[页眉] 某某公司', '脚注 2] ', '李四'].map((original) =>
    matchIn(scanned.text, original),
  );
  const left = withoutLinePrefixes(found, scanned);
  expect(left.map(({ original }) => original)).toEqual(['[页脚] 张三', '某某公司', '李四']);
  expect(left.map(({ position }) => scanned.text.slice(position.start, position.end))).toEqual(
    left.map(({ original }) => original),
  );
});

// The document's first paragraph isn't in the text, and 张三 stands there twice, so the first table
// could be at 0 or at 4 and gets no span. 结尾 stands once, and the 李四 behind it is placed at 12 to
// 14.
test('a table paragraph whose place is uncertain claims none', () => {
  const bytes = makeDocx({ body: ['不在文中', table(['张三']), '张三', '结尾', table(['李四'])] });
  const report = findDocxTableSpans(bytes, '张三\n\n张三\n\n结尾\n\n李四');
  expect(report).toMatchObject({
    missedAtomCount: 1,
    ambiguousSpanCount: 1,
    spans: [{ start: 12, end: 14 }],
  });
});
