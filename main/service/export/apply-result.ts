import type {
  AmountAction,
  ApplyResult,
  DesensitizationApplyRequest,
  OrgExemptionLedgerEntry,
} from '#bridge/contract/export.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { AMOUNT_POLICY_VERSION, normalizeAmountDisplayOptions } from '#shared/export-gate/amount-display.ts';

function isAmount({ type }: PIIMatch): boolean {
  return type === 'contract_amount' || !!type?.startsWith('contract_amount:');
}

/** How the amounts of an export were treated; nothing for one without amounts. */
export function summarizeAmounts(
  matches: readonly PIIMatch[],
  display: DesensitizationApplyRequest['amountTierDisplay'],
): ApplyResult['amountTierPolicy'] {
  const amounts = matches.filter(isAmount);
  if (amounts.length === 0 && !display) return undefined;
  const action: Record<AmountAction, number> = { full_star: 0, amount_range: 0, amount_fuzz: 0 };
  for (const { meta } of amounts) {
    const tier = String(meta?.amountTier || 'amount_range');
    if (Object.hasOwn(action, tier)) action[tier as AmountAction] += 1;
  }
  return {
    policyVersion: AMOUNT_POLICY_VERSION,
    action,
    display: normalizeAmountDisplayOptions(display),
    summary: {
      count: amounts.length,
      fallbackCount: amounts.filter(({ meta }) => meta?.amountTierFallback).length,
      unchangedCount: amounts.filter(({ meta }) => meta?.amountTierUnchanged).length,
    },
  };
}

/** Which organisations the user chose to leave readable. */
export function summarizeExemptions(
  ledger: readonly OrgExemptionLedgerEntry[] | undefined,
): ApplyResult['orgExemption'] {
  if (!ledger?.length) return undefined;
  const categories = new Map<string, { entities: number; occurrences: number }>();
  let totalKept = 0;
  for (const { category, occurrences } of ledger) {
    const kept = occurrences || 1;
    const name = String(category);
    const counted = categories.get(name) ?? { entities: 0, occurrences: 0 };
    categories.set(name, { entities: counted.entities + 1, occurrences: counted.occurrences + kept });
    totalKept += kept;
  }
  return { policyVersion: 'orgcat-v2', totalKept, byCategory: Object.fromEntries(categories) };
}
