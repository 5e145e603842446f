import type { TextSpan } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { foldRuleText, rulePlace } from '#shared/user-rules/folded-rule-text.ts';

/** Finds the occurrences of all rule texts in one pass, compared as `normalizeRuleMatchText` does. */
export function findRuleTexts(text: string, patterns: readonly string[]): Map<string, TextSpan[]> {
  const rules = new Map(patterns.map((pattern) => [pattern, foldRuleText(pattern)]));
  const folded = foldRuleText(text);
  const found = findPatternMatches(
    folded.form,
    [...rules.values()].map(({ form }) => form),
  );
  return new Map(
    [...rules].map(([pattern, rule]) => [
      pattern,
      (found.get(rule.form) ?? []).flatMap(({ start }) => rulePlace(folded, rule, start) ?? []),
    ]),
  );
}
