/*
 * Sends short, hand-written text lines through detection, merging and settling, and checks which
 * amounts come out and what the user would still be asked. The line helper gives each character a
 * box 10 wide, so the place of an amount follows from its index, and found cuts a result down to
 * pairs of text and reason. An undefined reason stands for an amount that needs no question.
 * Detection merges by itself, so split lines, doubles and conflicts take the same path as single
 * lines.
 */
import { expect, it } from 'vitest';
import type { RegionAmountCandidate } from '#shared/pdf/region-amount-candidate.ts';
import { charBoxFromRect } from '#shared/pdf/region-amount-rules.ts';
import {
  detectRegionAmounts,
  mergeRegionAmountCandidates,
  type RegionTextLine,
  resolveRegionAmountCandidates,
} from './region-amounts.ts';

const REGION = { x: 0, y: 0, width: 300, height: 100 };

/** A line in which each character is 10 wide; OCR lines know where each stands. */
function line(text: string, more: Partial<RegionTextLine> & { x?: number; y?: number } = {}): RegionTextLine {
  // What is left in more overrides the defaults, so charBoxes: undefined takes the boxes away
  // again.
  const { x = 10, y = 10, ...fields } = more;
  return {
    text,
    bbox: { x, y, width: text.length * 10, height: 12 },
    confidence: 1,
    source: 'native',
    charBoxes: [...text].map((char, index) =>
      charBoxFromRect(char, { x: x + index * 10, y, width: 10, height: 12 }),
    ),
    ...fields,
  };
}

const found = (...lines: RegionTextLine[]): (string | undefined)[][] =>
  detectRegionAmounts(lines, REGION).map(({ text, reason }) => [text, reason]);

it.each<[string, RegionTextLine, (string | undefined)[][]]>([
  ['an amount', line('合计人民币1,234.56元'), [['人民币1,234.56元', undefined]]],
  ['an amount in capitals', line('壹万贰仟元整'), [['壹万贰仟元整', undefined]]],
  ['an amount before a comma', line('金额1,234.56，已付'), [['1,234.56', undefined]]],
  ['an amount in dollars', line('价款US$1,234.00'), [['$1,234.00', undefined]]],
  [
    'a whole line without character boxes',
    line('(1,000)元', { charBoxes: undefined }),
    [['(1,000)元', undefined]],
  ],
  ['part of such a line', line('合计100元', { charBoxes: undefined }), [['100元', 'geometry']]],
  ['an unsure reading', line('100元', { confidence: 0.85, source: 'crop' }), [['100元', 'confidence']]],
  ['a broken digit group', line('1,00,0元'), [['1,00,0元', 'format']]],
  ['a long number', line('123456789'), [['123456789', 'format']]],
  ['an amount on the edge', line('1234元', { x: 270 }), [['1234元', 'boundary']]],
  ['a date', line('2023年5月'), []],
  ['an account number', line('账号： 62220212'), []],
  ['a share and an area', line('12%和30㎡'), []],
  ['a watermark', line('100元', { role: 'watermark' }), []],
])('judges %s', (_case, input, expected) => {
  expect(found(input)).toEqual(expected);
});

it('reads an amount whole that OCR split', () => {
  const parts = [line('1,234', { source: 'crop' }), line(',567元', { x: 61, source: 'crop' })];
  // The first piece ends at 60 and the second begins at 61: a gap of 1, within the 0.18 × 12 =
  // 2.16 that joining allows.
  expect(found(...parts)).toEqual([['1,234,567元', undefined]]);
  // The blank keeps 12 and 34 apart, and 56 lies 30 lower, where joining allows 1.8 at this
  // height.
  expect(found(line('12 34'), line('56', { y: 40 }))).toHaveLength(3);
});

it('settles what a second look can settle', () => {
  const candidate = (text: string, more: Partial<RegionAmountCandidate>): RegionAmountCandidate => ({
    key: '',
    text,
    bbox: { x: 10, y: 10, width: 50, height: 12 },
    confidence: 0.95,
    source: 'crop',
    precise: true,
    ...more,
  });
  // The centre, at 305, lies past the right edge at 300, so this candidate is dropped.
  const outside = { x: 280, y: 10, width: 50, height: 12 };
  // Here the centre is at 285, inside, so the boundary no longer matters and confidence decides.
  const edge = { x: 260, y: 10, width: 50, height: 12 };
  const resolved = resolveRegionAmountCandidates(
    [
      candidate('123456789', { reason: 'format' }),
      candidate('123456789012345', { reason: 'format' }),
      candidate('100', { reason: 'boundary', bbox: outside }),
      candidate('200', { reason: 'boundary', bbox: edge }),
      candidate('300', { reason: 'boundary', bbox: edge, confidence: 0.5 }),
      candidate('1,00,0', { reason: 'format' }),
    ],
    REGION,
  );
  // Six go in and four come out: besides the one outside, the fifteen digits go as an identifier,
  // while nine digits pass.
  expect(resolved.map(({ text, reason }) => [text, reason])).toEqual([
    ['123456789', undefined],
    ['200', undefined],
    ['300', 'confidence'],
    ['1,00,0', 'format'],
  ]);
});

it('keeps one candidate for a place, and a conflict when exact readings differ', () => {
  const native = line('1,234元');
  const same = line('1，234元', { source: 'crop' });
  const other = line('1,284元', { source: 'crop' });
  // Between two equally good readings the first in order stays, and crop sorts before native.
  expect(found(native, same)).toEqual([['1，234元', undefined]]);
  expect(found(native, other)).toEqual([['1,284元', 'conflict']]);
  // The input is reversed to show that keys follow the place on the page, not the order of
  // arrival.
  const [first, second] = mergeRegionAmountCandidates(
    detectRegionAmounts([line('200元', { y: 40 }), line('100元')], REGION).reverse(),
  );
  expect([first.key, first.text, second.key]).toEqual(['amount-0', '100元', 'amount-1']);
});
