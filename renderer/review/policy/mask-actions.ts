// In the mixed mode each type, and each entry, has its own way of leaving the document.
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { maskBesideOthers } from '#shared/entities/masked-text.ts';
import type { NamePartTest } from '#shared/entities/name-parts.ts';
import { starsFor } from '#shared/entities/type-masks.ts';
import {
  AMOUNT_ACTIONS,
  PSEUDONYM_TYPE_ACTIONS,
  type PseudonymTypeAction,
} from '#shared/profiles/desensitization-profile.ts';
import { fieldsOf, isOneOf } from '#shared/unknown-values.ts';
import type { AmountMeta } from '../model/amounts/amount-context.ts';
import {
  type AmountDisplay,
  amountActionKind,
  isAmountFuzzAction,
  renderAmountByAction,
} from '../model/amounts/render-amount.ts';

export type TypeActions = Record<string, PseudonymTypeAction>;

/** What a stored draft or a profile says, without the actions that its types can't have. */
export function normalizeTypeActions(actions: unknown, allowsAmountActions = true): TypeActions {
  const cleaned: TypeActions = {};
  for (const [writtenType, action] of Object.entries(fieldsOf(actions))) {
    const type = normalizeEntityType(writtenType);
    if (!isOneOf(action, PSEUDONYM_TYPE_ACTIONS)) continue;
    if (isOneOf(action, AMOUNT_ACTIONS) && !(allowsAmountActions && type === 'contract_amount')) continue;
    cleaned[type] = isAmountFuzzAction(action) ? 'amount_fuzz' : action;
  }
  return cleaned;
}

export function typeActionOf(
  actions: Partial<TypeActions> | null | undefined,
  type: string,
): PseudonymTypeAction {
  const folded = normalizeEntityType(type);
  const action = actions?.[folded] ?? 'pseudonym';
  if (!isAmountFuzzAction(action)) return action;
  return folded === 'contract_amount' ? 'amount_fuzz' : 'pseudonym';
}

/** Whether an amount leaves as a token that can be restored, and not as a range, a rough figure or stars. */
export function isCodeAmount(
  action: PseudonymTypeAction | undefined,
  display?: AmountDisplay | null,
): boolean {
  return display?.tierMode === 'code' && (action ?? 'pseudonym') === 'pseudonym';
}

/** The text that takes a finding's place; null when it is painted over. */
export function maskedTextForAction(
  action: PseudonymTypeAction | undefined,
  type: string,
  text: string,
  token: string,
  isNamePart: NamePartTest,
  context?: AmountMeta | null,
  display?: AmountDisplay | null,
): string | null {
  if (action === 'mask') return null;
  const folded = normalizeEntityType(type);
  if (folded === 'contract_amount' && !isCodeAmount(action, display)) {
    return renderAmountByAction(text, amountActionKind(action), context, display).text;
  }
  if (action === 'partial_star') return maskBesideOthers({ type, text }, isNamePart);
  if (action === 'full_star') return starsFor(text);
  return isAmountFuzzAction(action) ? token : token || text;
}
