// What the list of pseudonyms shows for its entries.
import type { ChoiceOption } from '#renderer/design/control-types.ts';
import {
  type AmountDisplay,
  amountActionKind,
  isAmountFuzzAction,
  renderAmountByAction,
} from '#renderer/review/model/amounts/render-amount.ts';
import {
  type PseudonymPanelEntry,
  pseudonymEntryValue,
  typePriorityOf,
} from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { isCodeAmount, maskedTextForAction } from '#renderer/review/policy/mask-actions.ts';
import { entityTypeLabel, normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { NamePartTest } from '#shared/entities/name-parts.ts';
import { groupBy } from '#shared/group-by.ts';
import type { PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';
import type { TypeGroup } from './type-group.ts';

export const LONGEST_TOKEN = 30;

const TEXT_ACTIONS: ChoiceOption<PseudonymTypeAction>[] = [
  { value: 'mask', label: '仅遮罩' },
  { value: 'pseudonym', label: '假名化' },
  { value: 'partial_star', label: '半 * 号' },
  { value: 'full_star', label: '全 * 号' },
];
const AMOUNT_ACTIONS: ChoiceOption<PseudonymTypeAction>[] = [
  { value: 'pseudonym', label: '代号' },
  { value: 'full_star', label: '完全遮蔽' },
  { value: 'amount_range', label: '区间化' },
  { value: 'amount_fuzz', label: '保量级' },
];

export interface ListPolicy {
  /** Each entry follows its own action. */
  selective: boolean;
  allowMask: boolean;
  allowAmountFuzz: boolean;
  display: AmountDisplay;
  isNamePart: NamePartTest;
}

export type PolicyGroup = TypeGroup<PseudonymPanelEntry>;

export function groupTypeOf({ entityType }: PseudonymPanelEntry): string {
  return entityType === 'image' ? 'image' : normalizeEntityType(entityType);
}

export function policyGroupsOf(entries: readonly PseudonymPanelEntry[]): PolicyGroup[] {
  return [...groupBy(entries, groupTypeOf)]
    .map(([type, members]) => ({
      type,
      label: type === 'image' ? '图片' : entityTypeLabel(type),
      entries: members.sort((a, b) => b.occurrences - a.occurrences),
      count: members.length,
    }))
    .sort((a, b) => typePriorityOf(a.type) - typePriorityOf(b.type));
}

function effectiveAction(
  { action = 'pseudonym' }: PseudonymPanelEntry,
  policy: ListPolicy,
): PseudonymTypeAction {
  if (!policy.selective || (action === 'mask' && !policy.allowMask)) return 'pseudonym';
  return isAmountFuzzAction(action) ? 'amount_fuzz' : action;
}

const hasAmountButtons = (type: string, policy: ListPolicy) =>
  type === 'contract_amount' && policy.allowAmountFuzz;

export function actionOptionsOf(type: string, policy: ListPolicy): ChoiceOption<PseudonymTypeAction>[] {
  if (hasAmountButtons(type, policy)) return AMOUNT_ACTIONS.slice(policy.display.tierMode === 'code' ? 0 : 1);
  return TEXT_ACTIONS.slice(policy.allowMask ? 0 : 1);
}

/** The button that is pressed for all of the entries; none when they differ. */
export function pressedActionOf(
  entries: readonly PseudonymPanelEntry[],
  policy: ListPolicy,
): PseudonymTypeAction | null {
  const [first, ...others] = new Set(
    entries.map((entry) => {
      const action = effectiveAction(entry, policy);
      const isFigure = hasAmountButtons(groupTypeOf(entry), policy) && !isCodeAmount(action, policy.display);
      return isFigure ? amountActionKind(action) : action;
    }),
  );
  return others.length === 0 ? (first ?? null) : null;
}

export interface EntryView {
  value: string;
  isEditable: boolean;
  notes: { text: string; tone: 'neutral' | 'success' | 'warning' }[];
}

export function entryViewOf(entry: PseudonymPanelEntry, policy: ListPolicy): EntryView {
  const action = effectiveAction(entry, policy);
  const token = pseudonymEntryValue(entry);
  if (groupTypeOf(entry) !== 'contract_amount') {
    const value =
      maskedTextForAction(action, entry.entityType, entry.normalized, token, policy.isNamePart) ?? '';
    return { value, isEditable: action === 'pseudonym', notes: [] };
  }
  if (isCodeAmount(action, policy.display)) {
    return { value: token, isEditable: true, notes: [{ text: '可回填', tone: 'success' }] };
  }
  const notes: EntryView['notes'] = [{ text: '不可逆', tone: 'neutral' }];
  // Outside the mixed mode the entry's own text is what gets written.
  if (!policy.selective) return { value: token, isEditable: false, notes };
  const occurrences = entry.amountFuzzOccurrences ?? [
    { original: entry.normalized, meta: entry.amountFuzzMeta },
  ];
  const rendered = occurrences.map(({ original, meta }) =>
    renderAmountByAction(original, amountActionKind(action), meta, policy.display),
  );
  if (rendered.some(({ fallback }) => fallback))
    notes.push({ text: '无法可靠解析，已降完全遮蔽', tone: 'warning' });
  else if (rendered.some(({ unchanged }) => unchanged))
    notes.push({ text: '数值未改变，仅添加约数', tone: 'warning' });
  // In the cells of a table it is so in the mixed mode, too.
  const isOwnText = action === 'pseudonym' && !policy.allowAmountFuzz;
  const texts = isOwnText ? [token] : rendered.map(({ text }) => text);
  return { value: [...new Set(texts)].join(' / '), isEditable: false, notes };
}
