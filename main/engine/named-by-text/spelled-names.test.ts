import { expect, test } from 'vitest';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { findSpelledNames } from './spelled-names.ts';

test.each([
  ['证书\nlinxiaozhou\n身份证号', '林晓舟', ['linxiaozhou']],
  ['林晓舟(Lin Xiaozhou)', '林晓舟', ['Lin Xiaozhou']],
  ['证书\nzengwei\n', '曾伟', ['zengwei']],
  ['证书\nXiaozhouLin\n', '林晓舟', ['XiaozhouLin']],
  ['证书\nlinxiaozhou\n', '郑晓舟', []],
  ['出生地\nHenan\n', '何宁', []],
  ['证书\nlikeable\n', '李克', []],
  ['邮箱 linxiaozhou@aster.com', '林晓舟', []],
])('in %j, %s is spelled %j', (text, name, expected) => {
  const whole = `姓名：${name}\n${text}`;
  expect(findSpelledNames(whole, [matchAt('name_cn', name, 3)]).map(({ original }) => original)).toEqual(
    expected,
  );
});

test('beside somebody in Latin letters a joined name needs no Chinese one', () => {
  const find = (text: string) =>
    findSpelledNames(text, [matchAt('name_cn', 'Yu Lan', 0)]).map(({ original }) => original);
  expect(find('Yu Lan\nXiaozhouLin\nPageSize\n')).toEqual(['XiaozhouLin']);
});
