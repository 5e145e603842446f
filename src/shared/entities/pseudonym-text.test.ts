import { expect, it } from 'vitest';
import { pseudonymOf, restoreCandidates, restoreOriginalOf } from './pseudonym-text.ts';

it('knows the pseudonym and the original of a finding', () => {
  expect(pseudonymOf({ masked: '【姓名001】', meta: { pseudonym: false } })).toBe('【姓名001】');
  expect(pseudonymOf({ masked: ' 甲某 ', meta: { pseudonym: true } })).toBe('甲某');
  expect(pseudonymOf({ masked: '张*', meta: {} })).toBe('');
  expect(restoreOriginalOf({ original: ' 张三 ', meta: { restoreOriginal: '***' } })).toBe('张三');
  const meta = { restoreOriginal: '星河（北京）公司' };
  expect(restoreCandidates({ original: '星河(北京) 公司', text: '星河', meta })).toEqual([
    '星河（北京）公司',
    '星河',
  ]);
});
