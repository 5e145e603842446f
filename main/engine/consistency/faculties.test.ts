import { expect, test } from 'vitest';
import { matchIn, places } from '#tests/helpers/placed-match.ts';
import { findFaculties } from './faculties.ts';

test.each([
  ['感谢贵校数理学院李青禾同学', ['数理学院@4']],
  ['由计算机学院 李青禾负责', ['计算机学院@1']],
  ['我们学院李青禾同学，二级学院李青禾', []],
  ['学院李青禾', []],
])('%s says where somebody studies', (text, found) => {
  expect(places(findFaculties(text, [matchIn(text, '李青禾')]))).toEqual(found);
});
