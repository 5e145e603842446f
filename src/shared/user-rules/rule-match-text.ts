/** Two rule texts, or a rule text and a match, mean the same when these forms are equal. */
export function normalizeRuleMatchText(text: string): string {
  return text.replace(/\s+/g, ' ').trim().toLowerCase();
}
