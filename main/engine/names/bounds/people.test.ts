import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { settlePeople, withoutWordsBehind } from './people.ts';

test('the whole name that a text states takes the place of what was found of it', () => {
  const stated = [matchAt('name_cn', '费孝先', 4), matchAt('name_cn', '江河', 10)];
  const found = [matchAt('name_cn', '费孝', 4), matchAt('address', '江河路8号', 10)];
  expect(textsOf(settlePeople(found, stated))).toEqual(['费孝先', '江河路8号']);
});

test.each([
  ['李树打电话，后来李树付款，李树签字，李树到场', ['李树', '李树', '李树', '李树']],
  // His son stands before a mark.
  ['李树发，李树付款，李树签字，李树到场', ['李树发', '李树', '李树', '李树']],
  ['李树打电话，李树付款', ['李树打', '李树']],
])('a verb behind a name that the text often holds is none of it: %s', (text, names) => {
  const found = [...text.matchAll(/李树[打发]?/g)].map(({ 0: name, index }) =>
    matchAt('name_cn', name, index),
  );
  expect(textsOf(withoutWordsBehind(text, found))).toEqual(names);
});

test('whoever the name model is sure of keeps his whole name beside somebody with a shorter one', () => {
  const ner = { supported: true, type: 'name_cn', score: 1 };
  const found = ['王小川', '王小', '王小', '王小'].map((name, index) => {
    const match = matchAt('name_cn', name, index * 10);
    return { ...match, meta: { ...match.meta, source: 'ner_direct' as const, ner } };
  });
  expect(textsOf(withoutWordsBehind('王小川驾驶该车。', found))[0]).toBe('王小川');
});
