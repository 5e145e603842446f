import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { splitGroupedFinding } from './grouped-findings.ts';
import { applyOrgRules, checkFinalOrg } from './org-granular-rules.ts';
import type { SplitDocumentType } from './split-document-type.ts';

/**
 * Cuts a match of several organisations into the single ones that a reviewer confirms one by one. An empty answer drops
 * the match.
 */
export function splitMatchToGranular(
  match: PIIMatch,
  text: string,
  documentType: SplitDocumentType,
): PIIMatch[] {
  if (isSureFinding(match)) return [match];
  if (match.meta?.source === 'table_engine_docx' || isPlacedVisualTableMatch(match)) return [match];
  if (match.type !== 'org_name') return splitGroupedFinding(match, text, documentType);
  const outcome = applyOrgRules(match, text, documentType === 'contract');
  return Array.isArray(outcome) ? outcome : checkFinalOrg(outcome, text);
}

function isPlacedVisualTableMatch({ meta, bbox, bboxes }: PIIMatch): boolean {
  if (meta?.visualTable !== true) return false;
  return Boolean(bbox ?? meta.bbox) || Boolean(bboxes?.length) || Boolean(meta.bboxes?.length);
}
