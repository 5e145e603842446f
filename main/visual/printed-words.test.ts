/*
 * Lays hand-made marks and read lines over each other and checks which marks the three filters
 * drop. Boxes are placed so that only the text, the characters' places or the mark's shape
 * decides.
 */
import { expect, test } from 'vitest';
import { withoutAwards, withoutHeadings, withoutUprightLabels } from './printed-words.ts';

const MARK = { x: 100, y: 100, width: 200, height: 50, format: 'Barcode' };
const UPRIGHT = { x: 100, y: 100, width: 30, height: 90 };

test.each([
  { text: '第九届大学生桥梁设计挑战赛', isCode: false, isSignature: true },
  { text: '二 等 奖', isCode: true, isSignature: false },
  { text: '聘书', isCode: true, isSignature: false },
  { text: '王二海', isCode: true, isSignature: true },
  // What recognition makes of a signature
  { text: '美满江', isCode: true, isSignature: true },
  { text: '6901234567892', isCode: true, isSignature: true },
])('under $text may lie a code: $isCode, a signature: $isSignature', ({ text, isCode, isSignature }) => {
  // The line holds the whole mark, well over the 35 % that counts as covered, so the text alone
  // decides.
  const lines = [{ text, box: { x: 90, y: 95, width: 220, height: 60 } }];
  expect([withoutHeadings([MARK], lines).length, withoutAwards([MARK], lines).length]).toEqual([
    Number(isCode),
    Number(isSignature),
  ]);
});

test('a code beside a heading that lies askew stays, and so does one that could be read', () => {
  const text = '深圳市南山区人民法院受理案件通知书';
  // The characters between x 100 and 300 have their tops at 180 to 155, below the mark, which ends
  // at 150. The box of the whole line still covers 200 × 40 of the mark's 200 × 50 pixels.
  const characters = [...text].map((_, at) => ({ x: 40 * at, y: 190 - 5 * at, width: 40, height: 20 }));
  const heading = { text, box: { x: 0, y: 110, width: 680, height: 100 } };
  expect(withoutHeadings([MARK], [heading])).toEqual([]);
  expect(withoutHeadings([MARK], [{ ...heading, characters }])).toEqual([MARK]);
  const read = { ...MARK, isRead: true };
  expect(withoutHeadings([read], [heading])).toEqual([read]);
});

test('an upright label of a form is no seal, a stamp and a name seal are', () => {
  const sealsUnder = (text: string, mark = UPRIGHT) => {
    const lines = [...text].map((character, at) => ({
      text: character,
      box: { x: 105, y: 105 + 15 * at, width: 15, height: 15 },
    }));
    return withoutUprightLabels([mark], lines).length;
  };
  expect(['销售方', '购买方信息', '王二海'].map((text) => sealsUnder(text))).toEqual([0, 0, 1]);
  // At 50 high and 200 wide the mark is no upright label, so its text is not even looked at.
  expect(sealsUnder('现金付讫', MARK)).toBe(1);
});
