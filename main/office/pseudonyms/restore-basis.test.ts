/*
 * Checks that `restoreBasisOf` accepts a short form only when the full name qualifies for it.
 */
import { expect, it } from 'vitest';
import { restoreBasisOf } from './restore-basis.ts';

it('tells a short form that the document defines from a name', () => {
  expect(restoreBasisOf({ meta: { fullName: '北京星河科技有限公司' } }, '星河科技')).toBe('definedAlias');
  expect(restoreBasisOf({ meta: { fullName: '目标公司' } }, '目标')).toBe('original');
});
