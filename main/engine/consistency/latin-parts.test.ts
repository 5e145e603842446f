import { expect, test } from 'vitest';
import { matchIn, places } from '#tests/helpers/placed-match.ts';
import { findLatinParts } from './latin-parts.ts';

test.each([
  ['青禾大学LUMO协会', '前LUMO会长到场，与LUMO相约，LUMOS', ['LUMO@12', 'LUMO@22']],
  ['青禾大学LUMO协会', '换了LUMO灯', []],
  ['青禾大学ACM协会', 'ACM成员参加ACM竞赛', []],
])('%s is also called by its letters: %s', (club, text, found) => {
  const whole = `${club}\n${text}`;
  expect(places(findLatinParts(whole, [matchIn(whole, club, {}, 'org_name')]))).toEqual(found);
});
