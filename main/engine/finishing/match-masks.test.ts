import { expect, test } from 'vitest';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { withMasks } from './match-masks.ts';

const NUMBER = '110101199003071233';
const masksIn = (text: string, ...found: [type: string, original: string, from?: number][]) =>
  withMasks(
    found.map(([type, original, from]) => matchAt(type, original, text.indexOf(original, from))),
    text,
  ).map(({ masked }) => masked);

test.each([
  ['alone', `乙方身份证号${NUMBER}。`, '**************1233'],
  ['beside a birth date', `乙方1990年3月7日出生，${NUMBER}。`, '*'.repeat(18)],
  ['far from an address', `${NUMBER}${'。'.repeat(60)}某路8号`, '**************1233'],
  // In a table no word says so but the heading far above.
  ['beside an address', `${NUMBER}\n某路8号`, '*'.repeat(18)],
])('an identity number %s', (_where, text, mask) => {
  const address = text.includes('某路8号') ? [['address', '某路8号'] as [string, string]] : [];
  expect(masksIn(text, ['id_card', NUMBER], ...address)[0]).toBe(mask);
});

test('what one mask hides no other one shows', () => {
  const text = `宋知礼到场，知礼先生签字，${NUMBER}${'。'.repeat(60)}${NUMBER}，住址不详`;
  expect(
    masksIn(
      text,
      ['name_cn', '宋知礼'],
      ['name_cn', '知礼', 6],
      ['id_card', NUMBER],
      ['id_card', NUMBER, 40],
    ),
  ).toEqual(['宋**', '**', '*'.repeat(18), '*'.repeat(18)]);
});
