// What an entry makes of a match on its way to the back end.

import { isCodeAmount, maskedTextForAction } from '#renderer/review/policy/mask-actions.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { textOf } from '#shared/unknown-values.ts';
import type { ExcelReviewEntity } from '#shared/workspace/drafts.ts';
import { PSEUDONYM_IDENTITY_POLICY, type StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import {
  AMOUNT_TIER_MIXED_ACTION,
  type AmountDisplay,
  amountActionKind,
  amountDisplayOf,
  isAmountFuzzAction,
  renderAmountByAction,
} from '../amounts/render-amount.ts';
import { pseudonymEntryValue } from './pseudonym-entry.ts';

const ONLY_ASTERISKS = /^\*+$/;

export function applyPseudonymEntryToMatch<Match extends PIIMatch>(
  match: Match,
  entry: Pick<StoredPseudonymEntry, 'action' | 'currentValue' | 'autoValue'> | null | undefined,
  token = '',
  display: AmountDisplay = amountDisplayOf(),
): Match {
  if (!entry) return match;
  const action = entry.action ?? 'pseudonym';
  const restoreOriginal = textOf(match.meta.restoreOriginal);
  const original = match.original || match.text || '';
  const tokenInForce = token || pseudonymEntryValue(entry);
  const leavingAs = (masked: string, meta: PIIMatchMeta) => ({
    ...match,
    masked,
    meta: { ...match.meta, ...meta },
  });

  if (normalizeEntityType(match.type) === 'contract_amount') {
    if (isCodeAmount(action, display)) return leavingAs(tokenInForce, { pseudonym: true });
    const tier = amountActionKind(action);
    const { text, fallback, unchanged } = renderAmountByAction(
      original || restoreOriginal,
      tier,
      match.meta,
      display,
    );
    return leavingAs(text, {
      pseudonym: false,
      mixedAction: AMOUNT_TIER_MIXED_ACTION[tier],
      amountTier: tier,
      ...(fallback && { amountTierFallback: true }),
      ...(unchanged && { amountTierUnchanged: true }),
    });
  }
  if (isAmountFuzzAction(action)) {
    if (!tokenInForce || ONLY_ASTERISKS.test(tokenInForce)) {
      throw new Error('该金额无法可靠模糊化，请先生成普通假名后重试');
    }
    return leavingAs(tokenInForce, {
      pseudonym: true,
      pseudonymToken: tokenInForce,
      mixedAction: 'pseudonym',
      amountFuzzFallback: true,
    });
  }
  // Without a token, every action but the stars would write the original.
  const canReplace = token || action === 'partial_star' || action === 'full_star';
  const replacement =
    canReplace && maskedTextForAction(action, match.type, restoreOriginal || original, token);
  return replacement
    ? leavingAs(replacement, { pseudonym: true, mixedAction: action })
    : leavingAs(match.masked, { pseudonym: false, mixedAction: 'mask' });
}

/** The marks of a spreadsheet that leave as pseudonyms, in the form from which the reviewed plan is built. */
export function excelPseudonymMatches(
  marks: readonly (ExcelReviewEntity & { subjectId?: string })[],
): Omit<PIIMatch, 'confidence'>[] {
  return marks
    .filter(({ deleted, selected, target }) => !deleted && selected !== false && target !== 'image')
    .filter(({ action, replacement }) => action === 'pseudonym' && !ONLY_ASTERISKS.test(replacement))
    .map(({ type, text, replacement, start, end, subjectId, sheetId, cellRef, target }) => ({
      type,
      original: text,
      masked: replacement,
      position: { start, end },
      meta: {
        pseudonym: true,
        pseudonymToken: replacement,
        mixedAction: 'pseudonym',
        subjectId,
        identityPolicy: PSEUDONYM_IDENTITY_POLICY,
        sourceFile: `${sheetId}:${cellRef}:${target}`,
      },
    }));
}
