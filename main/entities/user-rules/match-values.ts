import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { normalizeRuleEntityType } from '#shared/user-rules/rule-entity-type.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';

export function originalOf(match: PIIMatch): string {
  return match.original ?? match.text ?? '';
}

/** Equal for a rule and for the findings of which it speaks. */
export function valueKey(type: string, text: string): string {
  return `${normalizeRuleEntityType(type)}|${normalizeRuleMatchText(text)}`;
}
