import { expect, test } from 'vitest';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { newPseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { entryViewOf } from './policy-list.ts';

test('a sum in a cell shows what is written there, and why that may be only stars', () => {
  const display = amountDisplayOf({ pseudonym: { amountTier: { mode: 'semantic' } } });
  const policy = {
    ...{ selective: true, allowMask: false, allowAmountFuzz: false },
    ...{ display, isNamePart: () => false },
  };
  const shown = [
    ['468万元', '约500万元'],
    ['4680000', '********'],
  ].map(([text, written]) => {
    const entry = {
      ...newPseudonymEntry(`contract_amount:${text}`, written, 1),
      action: 'pseudonym' as const,
    };
    const { value, notes } = entryViewOf(entry, policy);
    return [value, notes.length];
  });
  expect(shown).toEqual([
    ['约500万元', 1],
    ['********', 2],
  ]);
});
