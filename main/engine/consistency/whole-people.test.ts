import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { withWholePeople } from './whole-people.ts';

/** The people of a text in which ⟦ ⟧ stand around what the model has found, with the whole name that a rule has cut there. */
function people(marked: string, cutFrom: string): string[] {
  const meta = cutFrom ? { boundaryNormalizedFrom: cutFrom } : {};
  const text = marked.replace(/[⟦⟧]/g, '');
  const found = [...marked.matchAll(/⟦([^⟧]+)⟧/g)].map(({ 1: name, index }, at) =>
    matchAt('name_cn', name, index - 2 * at, meta),
  );
  return textsOf(withWholePeople(text, found));
}

test.each([
  ['搭载⟦赵文⟧均由东门驶入，⟦赵文⟧均受伤', '赵文均', ['赵文均', '赵文均']],
  ['申请人⟦欧阳文⟧均由其父陪同', '欧阳文均', ['欧阳文均']],
  // A mark shows where the name ends, whoever else has the shorter one.
  ['⟦赵文⟧均受伤，证人⟦赵文均⟧，⟦赵文⟧离开', '', ['赵文均', '赵文均', '赵文']],
  ['搭载⟦赵文⟧\n均由东门驶入，⟦赵文均⟧，男', '', ['赵文\n均', '赵文均']],
  // 负 has been left out.
  ['⟦赵文⟧均责测试工作，⟦钱康⟧全责', '', ['赵文均', '钱康']],
  // What belongs to the sentence stays outside.
  ['⟦赵文⟧应于三日内付款，⟦赵文⟧应当赔偿', '赵文应', ['赵文', '赵文']],
  ['⟦赵文⟧均受伤，⟦赵文⟧离开', '赵文均', ['赵文', '赵文']],
  ['⟦赵文⟧应付货款，⟦赵文⟧应担运费', '赵文应', ['赵文', '赵文']],
  ['钱康与⟦赵文⟧均到庭', '赵文均', ['赵文']],
  ['造成钱康、⟦赵文⟧均受伤，⟦赵文⟧均无责任', '赵文均', ['赵文均', '赵文均']],
  // A cell holds nothing but the name, and neither does the place between two numbers.
  ['⟦钱康⟧\n\n⟦赵文⟧均\n\n男', '', ['钱康', '赵文均']],
  ['12⟦赵文⟧均100元13⟦钱康⟧付200元', '', ['赵文均', '钱康']],
  ['书记员 ⟦赵文⟧附：本案适用的法律', '赵文附', ['赵文']],
  ['随后⟦沈某⟧便离开', '沈某便', ['沈某']],
])('%s names each person as the whole text does', (marked, cutFrom, names) => {
  expect(people(marked, cutFrom)).toEqual(names);
});
