import { describe, expect, it } from 'vitest';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { expandDocxEntitiesToOccurrences, occurrenceFinder } from './occurrences.ts';

const TEXT = '张三，张三，张三。\n[脚注 2] 张三\n[图片OCR] 张三';
const at = (id: string, startOffset: number, more: Partial<ReviewEntity> = {}): ReviewEntity => ({
  id,
  type: 'name_cn',
  text: '张三',
  startOffset,
  endOffset: startOffset + 2,
  meta: {},
  ...more,
});
const idsOf = (entities: ReviewEntity[], text = '张三，张三，张三。') =>
  expandDocxEntitiesToOccurrences(entities, text).map(({ id, meta }) =>
    meta.invalidOccurrence ? `${id}!` : id,
  );

describe('expandDocxEntitiesToOccurrences', () => {
  it('copies a finding to every place outside pictures, naming the story of each', () => {
    const expanded = expandDocxEntitiesToOccurrences([at('a', 3, { deleted: true })], TEXT);
    expect(expanded.map(({ id }) => id)).toEqual(['a__occ_0_0', 'a', 'a__occ_6_1', 'a__occ_17_2']);
    expect(expanded.every(({ deleted }) => deleted)).toBe(true);
    expect(expanded[3]).toMatchObject({ region: 'footnote', meta: { noteId: 2, syntheticOccurrence: true } });
  });

  it('keeps an amount where it was detected, even without a currency beside it, and makes no copy', () => {
    expect(idsOf([at('a', 0, { type: 'contract_amount', text: '50' })], '50\n金额50元')).toEqual(['a']);
  });

  it.each([
    ["the user's own is neither moved nor copied", [at('entity-manual-1', 1)], ['entity-manual-1']],
    ['a record too many is invalid', [at('a', 0), at('b', 1), at('c', 3), at('d', 6)], ['a', 'b!', 'c', 'd']],
    [
      'two regions share a free place',
      [at('a', 0), at('b', 3, { region: 'table' })],
      ['a', 'b', 'a__occ_6_1'],
    ],
    [
      'a face does not end the body',
      [at('f', 0, { region: 'image_ocr', text: '人脸' }), at('a', 0), at('b', 3), at('c', 6)],
      ['a', 'f', 'b', 'c'],
    ],
  ])('%s', (_, entities, ids) => {
    expect(idsOf(entities)).toEqual(ids);
  });
});

it('finds a text across blanks and in either width of punctuation', () => {
  const find = occurrenceFinder('甲（北\u200b京）\n公司，甲', ['甲(北京)公司', '甲']);
  expect(find('甲(北京)公司')).toMatchObject([{ start: 0, end: 9, contextAfter: '，甲' }]);
  expect(find('甲').map(({ start }) => start)).toEqual([0, 10]);
});
