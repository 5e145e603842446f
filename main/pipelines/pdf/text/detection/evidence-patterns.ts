// Forms and payment records name people by labelled fields, where running text has none.
import {
  detectFormPatternMatches,
  isFormLikeText,
  isPaymentOrInsuranceText,
} from '#main/entities/fields/form-fields.ts';
import type { StructuredTextOptions } from '#main/entities/must-redact/options.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

const WRITTEN_TYPES = ['contract', 'judgment', 'complaint', 'reply', 'official_letter'];
const SURE_TYPE = 0.5;

export function applyEvidenceScreenshotPatterns(
  text: string,
  matches: PIIMatch[],
  detection: { type: string; confidence: number },
  { structuredLayoutContext, hint }: { structuredLayoutContext?: StructuredTextOptions; hint?: string } = {},
): { matches: PIIMatch[]; hinted: boolean } {
  const isWritten = WRITTEN_TYPES.includes(detection.type) && detection.confidence >= SURE_TYPE;
  const isEvidence = !isWritten && (isFormLikeText(text) || isPaymentOrInsuranceText(text));
  if (hint !== 'screenshot' && !isEvidence) return { matches, hinted: false };
  return { matches: detectFormPatternMatches(text, matches, structuredLayoutContext), hinted: true };
}
