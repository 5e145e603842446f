import type { ConfirmDetail } from '#renderer/shell/confirm-store.ts';
import { normalizeRuleEntityType } from '#shared/user-rules/rule-entity-type.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import type { RuleEntryV1, RuleSetV1 } from '#shared/user-rules/rule-set.ts';

const NAMED = 5;
const LIST_NAMES = { forceDetect: '黑名单', forceSkip: '白名单' };

const keyOf = ({ kind, entityType, pattern }: RuleEntryV1) =>
  [kind, normalizeRuleEntityType(entityType), normalizeRuleMatchText(pattern)].join('|');

/** The texts that one version of a list has and the other lacks, for the user. */
function onlyIn({ entries }: RuleSetV1, other: RuleSetV1, change: string): ConfirmDetail[] {
  const known = new Set(other.entries.filter(({ enabled }) => enabled).map(keyOf));
  const own = entries.filter((entry) => entry.enabled && !known.has(keyOf(entry)));
  return (['forceDetect', 'forceSkip'] as const).flatMap((kind) => {
    const texts = own.flatMap((entry) => (entry.kind === kind ? entry.pattern : []));
    if (texts.length === 0) return [];
    const more = texts.length > NAMED ? `等 ${texts.length} 项` : '';
    return { label: `${change}${LIST_NAMES[kind]}`, value: `${texts.slice(0, NAMED).join('、')}${more}` };
  });
}

/** Empty when both say the same. */
export const ruleSetChanges = (before: RuleSetV1, now: RuleSetV1): ConfirmDetail[] => [
  ...onlyIn(now, before, '加入'),
  ...onlyIn(before, now, '移出'),
];
