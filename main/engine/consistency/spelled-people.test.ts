import { expect, test } from 'vitest';
import { matchIn, textsOf } from '#tests/helpers/placed-match.ts';
import { withSpelledPeople } from './spelled-people.ts';

test.each([
  ['LIN Qinghe, Lin Qing-he; Lin, Q.H.; Q. H. Lin', ['LIN Qinghe', 'Lin Qing-he', 'Lin, Q.H.', 'Q. H. Lin']],
  ['LIN\nQinghe, Qing He LIN, Q. Lin, Lin Q H', ['LIN\nQinghe', 'Qing He LIN', 'Q. Lin', 'Lin Q H']],
  ['Lin Xiaozhou, Mo Qinghe, Linda Quinn, Lin Q, Linqinghe', []],
])('林青禾 is also meant by %s', (letters, names) => {
  const text = `林青禾 ${letters}`;
  const [, ...spelled] = withSpelledPeople(text, [matchIn(text, '林青禾')]);
  expect(textsOf(spelled)).toEqual(names);
});

test('what was found of such a name goes with it, and a place stays readable', () => {
  const text = '何安，何南：He Nan, HE An';
  const found = ['何安', '何南', 'HE'].map((name) => matchIn(text, name));
  expect(textsOf(withSpelledPeople(text, found))).toEqual(['何安', '何南', 'HE An']);
});
