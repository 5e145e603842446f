import { expect, test } from 'vitest';
import { normalizeTypeActions, typeActionOf } from './mask-actions.ts';

test('only amounts take the actions of amounts', () => {
  const stored = {
    mobile: 'full_star',
    contract_amount: 'amount_fuzz_fine',
    name_cn: 'amount_range',
    email: 'delete',
  };
  expect(normalizeTypeActions(stored)).toEqual({ phone: 'full_star', contract_amount: 'amount_fuzz' });
  expect(normalizeTypeActions(stored, false)).toEqual({ phone: 'full_star' });
  expect(normalizeTypeActions(['mask'])).toEqual({});
  expect(typeActionOf({ name_cn: 'amount_fuzz' }, 'name')).toBe('pseudonym');
});
