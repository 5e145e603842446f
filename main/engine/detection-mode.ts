/**
 * Two ways to read a text: with the NER model over the whole of it (the default), or with the older chain of
 * rules that works without the model. Asked anew at every call.
 */
export function isLegacyRuleMode(): boolean {
  return process.env.NER_DIRECT === '0';
}
