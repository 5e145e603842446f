import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { maskFinally } from '../detection-order.ts';
import type { StageRun } from '../stages.ts';
import { maskMainChainEntity, withFinalMask } from './match-masks.ts';

test.each([
  // Beside a home address, and in a table
  ['id_card', '110101199003071233', '*'.repeat(18), '*'.repeat(18)],
  ['bank_card', '6222021234567890', '****', '****'],
  ['bank_card', '6222021234567890', '622202****567890', '6222****7890'],
  ['mobile', '13800138000', '', '138****8000'],
  // It has to follow the bounds of the name.
  ['name_cn', '张建国', '***', '张**'],
])('the final mask of the %s %s that was %s is %s', (type, original, masked, expected) => {
  expect(withFinalMask({ ...matchAt(type, original, 0), masked }).masked).toBe(expected);
});

test('a given name that stands alone is masked whole', () => {
  const text = '宋知礼到场，知礼先生签字';
  const matches = [matchAt('name_cn', '宋知礼', 0), matchAt('name_cn', '知礼', 6)];
  const masked = maskFinally(matches, { text } as StageRun) as PIIMatch[];
  expect(masked.map((match) => match.masked)).toEqual(['宋**', '**']);
});

test.each([
  ['name_cn', '张三丰', '张**'],
  ['email', 'a@qq.com', '*@q***.com'],
  ['email', 'abc@qq.com', 'ab***@q***.com'],
  ['phone', '13800138000', '138****8000'],
  ['phone', '138-0013-8000', '138****8000'],
  ['other', '一二三四五六七八九十', '********'],
])('the mask of a %s: %s', (type, text, mask) => {
  expect(maskMainChainEntity(type, text)).toBe(mask);
});
