import { expect, test } from 'vitest';
import { matchAt, matchIn, places, textsOf } from '#tests/helpers/placed-match.ts';
import { findFaculties, withFaculties } from './faculties.ts';

test.each([
  ['感谢贵校数理学院李青禾同学', ['数理学院@4']],
  ['由计算机学院 李青禾负责', ['计算机学院@1']],
  ['我们学院李青禾同学，二级学院李青禾', []],
  ['学院李青禾', []],
])('%s says where somebody studies', (text, found) => {
  expect(places(findFaculties(text, [matchIn(text, '李青禾')]))).toEqual(found);
});

test('a faculty that stands beside its university or in a form is one wherever it stands', () => {
  const text =
    '青岚大学水利工程学院获奖名单\n水利工程学院：李青禾\n所在院系：桥梁与隧道学部　推荐学院：二级学院\n桥梁与隧道学部，《水利工程学院学报》';
  const found = [matchIn(text, '青岚大学水利工程学院', {}, 'org_name'), matchAt('org_name', '桥梁与', 51)];
  expect(textsOf(withFaculties(text, found))).toEqual([
    '青岚大学水利工程学院',
    '桥梁与隧道学部',
    '桥梁与隧道学部',
    '水利工程学院',
  ]);
});

test('so is a branch of a firm', () => {
  const text =
    '砺岚机械有限公司北岭分公司，砺岚银行股份有限公司青岗支行；北岭分公司的员工到青岗支行，分公司各支行';
  const found = ['砺岚机械有限公司北岭分公司', '砺岚银行股份有限公司青岗支行'];
  const matches = found.map((name) => matchIn(text, name, {}, 'org_name'));
  expect(textsOf(withFaculties(text, matches))).toEqual([...found, '北岭分公司', '青岗支行']);
});
