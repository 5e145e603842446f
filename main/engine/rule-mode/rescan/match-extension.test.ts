import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { consolidateOrgVariants, extendTruncatedNames } from './match-extension.ts';

function matchIn(text: string, type: string, original: string): PIIMatch {
  const start = text.indexOf(original);
  const position = { start, end: start + original.length };
  return { type, original, masked: '', position, confidence: 0.9, meta: {} };
}

test('cut names grow to the longer name that stands there', () => {
  const text = '欧阳明月到场。欧阳明月签字。欧阳明到场';
  const matches = [
    matchIn(text, 'name_cn', '欧阳明月'),
    { ...matchIn(text, 'name_cn', '欧阳明'), position: { start: 7, end: 10 } },
    { ...matchIn(text, 'name_cn', '欧阳明月'), position: { start: 7, end: 11 } },
    { ...matchIn(text, 'name_cn', '欧阳明'), position: { start: 14, end: 17 } },
  ];
  expect(
    extendTruncatedNames(matches, text).map(({ original, position }) => original + position.start),
  ).toEqual(['欧阳明月0', '欧阳明月7', '欧阳明14']);
});

test('variants of an organisation grow to the full name around them', () => {
  const text = '北京甲乙科技有限公司与甲乙科技有限公司，付款人北京甲乙科技有限公司';
  const full = matchIn(text, 'org_name', '北京甲乙科技有限公司');
  const variant = (start: number) => ({
    ...matchIn(text, 'org_name', '甲乙科技有限公司'),
    position: { start, end: start + 8 },
  });
  const found = consolidateOrgVariants([full, variant(11), variant(text.lastIndexOf('甲乙'))], text);
  expect(found.map(({ original, position }) => original + position.start)).toEqual([
    '北京甲乙科技有限公司0',
    '甲乙科技有限公司11',
    '北京甲乙科技有限公司23',
  ]);
});
