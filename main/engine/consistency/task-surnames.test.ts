import { expect, test } from 'vitest';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { findTaskSurnames } from './task-surnames.ts';

test.each([
  ['参会：佘定邦、水明玉\n– 佘：测试\n– 水：文档\n架构设计（佘）：\n配色', ['佘：', '水：', '（佘']],
  ['∗赵：负责首页\n∗钱：负责社区\n需求文档（董）', ['赵：', '钱：', '（董']],
  ['佘定邦、水明玉\nS：佘，W：水，x：周，H：', ['：佘', '：水', '：周']],
  ['佘定邦、水明玉\n图例S：佘，W：水，G：绿', []],
  // Colours, measures and the parties of a hearing
  ['佘定邦到场\n– 黄：20米\n– 高：3米\n电缆（黄）', []],
  ['原告佘定邦、代明玉\n原：同意\n代：负责核实', []],
])('in %s the surnames alone are %j', (text, surnames) => {
  const people = ['佘定邦', '水明玉', '代明玉'].filter((name) => text.includes(name));
  const known = people.map((name) => matchAt('name_cn', name, text.indexOf(name)));
  expect(findTaskSurnames(text, known).map(({ original }) => original)).toEqual(surnames);
});
