// Where recognised lines stand tells whether a finding goes on in another one.
import { expect, it } from 'vitest';
import { OcrTextDocument, type OcrTextItem } from '#main/canonical/ocr-canonical-text.ts';
import { lastMatch, speltLine } from '#tests/helpers/documents/ocr-lines.ts';
import { withoutJoinedCells } from './joined-cells.ts';
import { withoutNextLabels } from './next-labels.ts';
import { withRestOfAddresses } from './wrapped-addresses.ts';

/**
 * Goes through the real document, so that the lines have the offsets and boxes which the functions
 * under test rely on.
 */
const read = (texts: OcrTextItem[]) => OcrTextDocument.fromOCR([{ success: true, texts }], 'file').pages[0];

// The first line of the address stands at 700. What stands below it at 700 belongs to it, unless a
// label comes before it in its row. At 900 it is too far to the side.
it.each([
  ['楼305室', 700, ['青禾路12号4', '楼305室']],
  // The value of the next field has its label before it.
  ['李青禾', 700, ['青禾路12号4']],
  ['楼305室', 900, ['青禾路12号4']],
])('finds the second line of an address, %s at %i, beside another column', (below, x, expected) => {
  // The lines come row by row, so the left column's 纸张销售 stands in the text between the two halves
  // of the address.
  const page = read([
    speltLine('经营范围一般项目：图书销售；', 0, 100),
    speltLine('住所', 600, 100),
    speltLine('青禾路12号4', 700, 100),
    speltLine('纸张销售；文具销售；', 0, 126),
    ...(below === '李青禾' ? [speltLine('姓名', 620, 126)] : []),
    speltLine(below, x, 126),
  ]);
  const address = lastMatch(page.fullText, '青禾路12号4', 'address');
  const found = withRestOfAddresses([address], page.lines);
  expect(found.map(({ original }) => original)).toEqual(expected);
});

// The estate keeps its own match, and 号3幢 is added as a further one, without the bracket between
// them.
it('takes what stands before an estate that was found by itself', () => {
  const page = read([
    speltLine('住所', 600, 100),
    speltLine('青禾路12', 700, 100),
    speltLine('号3幢（远山小区）', 700, 126),
  ]);
  const matches = ['青禾路12', '远山小区'].map((text) => lastMatch(page.fullText, text, 'address'));
  const found = withRestOfAddresses(matches, page.lines);
  expect(found.map(({ original }) => original)).toEqual(['青禾路12', '远山小区', '号3幢']);
});

// The finding ends at 1, but its line goes on with 单, whose other half 元 opens the next line. The
// first match has to grow before the second is added.
it('takes the cut word at the end of the first line along', () => {
  const page = read([
    speltLine('住所', 600, 100),
    speltLine('青禾路12号1单', 700, 100),
    speltLine('元2层02号', 700, 126),
  ]);
  const address = lastMatch(page.fullText, '青禾路12号1', 'address');
  const found = withRestOfAddresses([address], page.lines);
  expect(found.map(({ original }) => original)).toEqual(['青禾路12号1单', '元2层02号']);
});

// The finding stops two characters early, at 办公. Both 楼 and the 1 that belongs to the next line's
// 楼 are taken in.
it('takes the number of a house that the end of the first line has cut', () => {
  const page = read([
    speltLine('住所', 600, 100),
    speltLine('青禾路青禾局办公楼1', 700, 100),
    speltLine('楼108-5房', 700, 126),
  ]);
  const address = lastMatch(page.fullText, '青禾路青禾局办公', 'address');
  const found = withRestOfAddresses([address], page.lines);
  expect(found.map(({ original }) => original)).toEqual(['青禾路青禾局办公楼1', '楼108-5房']);
});

// Each finding runs over the line break into a label, sometimes by just its first characters. The
// name must end before the break.
it.each([
  ['账号', '李青禾\n账', '李青禾'],
  ['社会信用代码（身份证号码）：', '李青禾\n社会', '李青禾'],
  ['共2页第1页', '李青禾\n共2页第1页', '李青禾'],
  ['院（系）：', '李青禾\n院', '李青禾'],
  // The rest of a name, though it looks like a label.
  ['管理局', '李青禾\n管理局', '李青禾\n管理局'],
])('ends a name before the label %s', (label, taken, name) => {
  const page = read([speltLine('李青禾', 0, 100), speltLine(label, 0, 200)]);
  const [match] = withoutNextLabels([lastMatch(page.fullText, taken, 'org_name')], page.lines);
  expect(match.original).toBe(name);
});

// 项目单价 leaves four letters beside the known name, which is the most a label may have, so that
// match goes. 有限公司 is just as long, but is known as the rest of a firm's name. A single letter
// after a person's name is left alone.
it.each([
  ['李青禾项目单价', false],
  // The end of a firm's name, and of a person's.
  ['李青禾有限公司', true],
  ['李青禾强', true],
])('keeps what a table has joined, %s: %s', (joined, isKept) => {
  // The rest stands in a line of its own. If one line held the joined text, `withoutJoinedCells`
  // would keep it for that reason alone.
  const page = read([speltLine('李青禾', 0, 100), speltLine(joined.slice(3), 0, 200)]);
  const name = lastMatch(page.fullText, '李青禾');
  const type = joined.length > 4 ? 'org_name' : 'name_cn';
  const cell = { ...name, type, original: joined, meta: { visualTable: true } };
  expect(withoutJoinedCells([name, cell], page.lines).includes(cell)).toBe(isKept);
});

// Without spaces, the line does contain 青禾有限公司公司, which would normally keep the match. The doubled
// 公司 is therefore tested earlier: cutting off two characters gives the firm that was found.
it('ends a firm before the label 公司税号', () => {
  const page = read([speltLine('青禾有限公司 公司税号', 0, 100)]);
  const firm = lastMatch(page.fullText, '青禾有限公司', 'org_name');
  const cell = { ...firm, original: '青禾有限公司公司', meta: { visualTable: true } };
  expect(withoutJoinedCells([firm, cell], page.lines)).toEqual([firm]);
});
