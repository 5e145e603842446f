import { environment } from '#platform/environment.ts';
import type { PIIMatchMeta } from '#shared/entities/pii-match.ts';

const DEBUG = environment.DEBUG_MASK === '1';

/** Explains a match to whoever works on the rules; without `DEBUG_MASK` it costs and adds nothing. */
export function debugData(patternMatch: string | undefined, reasoning: () => string[]): PIIMatchMeta {
  if (!DEBUG) return {};
  const [headline, ...facts] = reasoning();
  const data: PIIMatchMeta = { reasoning: [`MustRedactRules: ${headline}`, ...facts], timestamp: Date.now() };
  if (patternMatch !== undefined) data.patternMatch = patternMatch;
  return data;
}
