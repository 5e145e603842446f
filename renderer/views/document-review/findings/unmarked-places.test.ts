import { expect, it } from 'vitest';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { unmarkedPlacesOf } from './unmarked-places.ts';

const at = (start: number, text: string, more: Partial<ReviewEntity> = {}) =>
  ({
    id: `e${start}`,
    type: 'name_cn',
    text,
    startOffset: start,
    endOffset: start + text.length,
    meta: {},
    ...more,
  }) as ReviewEntity;
const gone = { deleted: true };
const inHeader = { region: 'header_footer' };

it.each<[string, string, ReviewEntity[], number[], number[]]>([
  [
    'a deleted place stays, one that nobody looked at is masked',
    '张三，张三，张三',
    [at(0, '张三'), at(3, '张三', gone)],
    [3],
    [6],
  ],
  [
    'a header has no single places',
    '[页眉] 张三，张三',
    [at(5, '张三', inHeader), at(8, '张三', { ...inHeader, ...gone })],
    [],
    [8],
  ],
  [
    'the main text reaches comments, not headers',
    '张三\n[页眉] 张三\n[批注] 张三',
    [at(0, '张三')],
    [],
    [16],
  ],
  ['a longer finding has taken the place', '张三，张三公司', [at(0, '张三'), at(3, '张三公司')], [], []],
  [
    'a longer finding leaves the end of another, which is masked',
    '建国于，王建国于',
    [at(1, '国于'), at(4, '王建国')],
    [],
    [6],
  ],
  ['the ends of two other words are no name', 'landom, Holland omits', [at(0, 'landom')], [], []],
  [
    'a full stop is no part of a name, nor a point in a number',
    'A Ltd.，A Ltd。见附件3。5万元与3.5万元',
    [at(0, 'A Ltd.'), at(7, 'A Ltd', gone), at(22, '3.5万元')],
    [7],
    [],
  ],
  [
    'an amount leaves other figures alone',
    '100\n第100条',
    [at(0, '100', { type: 'contract_amount' })],
    [5],
    [],
  ],
  [
    'two cells are no short number, unless it has a blank there itself',
    '12\n\n1\n\n2\n\nB 2\n\nB\n\n2',
    [at(0, '12', { type: 'contract_amount' }), at(10, 'B 2', { type: 'address' })],
    [],
    [15],
  ],
  [
    'nor are they a sum, but the cells of a form are, with one digit each',
    '12500000\n\n1250\n\n0000\n\n1\n\n2\n\n5\n\n0\n\n0\n\n0\n\n0\n\n0',
    [at(0, '12500000', { type: 'contract_amount' })],
    [],
    [22],
  ],
  [
    'two cells are no short text either, but a long one',
    '浙E7R295，13800138000\n\n浙E\n\n7R295\n\n138001\n\n38000',
    [at(0, '浙E7R295'), at(8, '13800138000')],
    [],
    [32],
  ],
])('%s', (_, text, entities, kept, echoes) => {
  const places = unmarkedPlacesOf(
    entities.filter(({ deleted }) => !deleted),
    entities,
    text,
  );
  expect(places.kept.map(({ start }) => start)).toEqual(kept);
  expect(places.echoes.map(({ startOffset }) => startOffset)).toEqual(echoes);
});

it.each([
  ['A Ltd.，A Ltd。', [at(0, 'A Ltd.')], 'A Ltd.', 7],
  ['A Ltd.，A Ltd，A Ltd。', [at(0, 'A Ltd.'), at(7, 'A Ltd')], 'A Ltd', 13],
])(
  'in %s the last is masked like the finding that is nearest, and comes back as written',
  (text, entities, as, start) => {
    const { echoes } = unmarkedPlacesOf(entities, entities, text);
    expect(echoes).toMatchObject([{ text: as, startOffset: start, endOffset: start + 5 }]);
    expect(echoes[0].original ?? echoes[0].text).toBe('A Ltd');
  },
);
