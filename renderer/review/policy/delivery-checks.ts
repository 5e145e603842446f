// Whether what an export wrote counts as delivered.

import type { MarkdownExportReport } from '#bridge/contract/export.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { leavesAsPseudonym } from '#shared/entities/pseudonym-marks.ts';
import { codeOf } from '#shared/errors.ts';
import { isOneOf } from '#shared/unknown-values.ts';

const HARMLESS_ISSUE_CODES = ['MD-W101', 'MD-W102', 'MD-W103'];
const CONTENT_ISSUES = ['content', 'page', 'duplicate-page', 'conflict-combined'];
const LOW_CONFIDENCE = 0.8;

export async function runWithVisualFallback<Result>(
  runMarkdown: () => Promise<Result>,
  runVisual: (() => Promise<Result>) | null | undefined,
  accepts: (result: Result) => boolean,
): Promise<{ result: Result; visualFallback: boolean }> {
  try {
    const result = await runMarkdown();
    if (!accepts(result)) throw new Error('Markdown 未通过完整交付检查');
    return { result, visualFallback: false };
  } catch (error) {
    // An unconfirmed export may have been written after all; a second one would stand beside it.
    if (!runVisual || codeOf(error) === 'APPLY_RESULT_UNCONFIRMED') throw error;
    return { result: await runVisual(), visualFallback: true };
  }
}

export function isDeliverableMarkdownResult(
  report?: Pick<MarkdownExportReport, 'status' | 'issueCode' | 'format'>,
): boolean {
  if (report?.status === 'success') return true;
  return (
    report?.status === 'degraded' &&
    isOneOf(report.issueCode, HARMLESS_ISSUE_CODES) &&
    (report.format?.contentCoverage ?? 0) >= 1 &&
    !report.format?.issues?.some((issue) => CONTENT_ISSUES.includes(issue))
  );
}

/** What leaves as stars or as a vague amount never leads back to its text. */
export function countRestorableEntities(matches: readonly Pick<PIIMatch, 'meta'>[]) {
  const irreversibleCount = matches.filter((match) => !leavesAsPseudonym(match)).length;
  return { entityCount: matches.length, irreversibleCount };
}

export const hasRestorableEntities = (matches: readonly Pick<PIIMatch, 'meta'>[]): boolean =>
  matches.some(leavesAsPseudonym);

export function countLowConfidenceEntities(entities: readonly { score?: number; confidence?: number }[]) {
  const known = entities
    .map(({ score, confidence }) => score ?? confidence ?? -1)
    .filter((value) => value >= 0 && value <= 1);
  return {
    entityCount: entities.length,
    lowConfidenceCount: known.filter((value) => value < LOW_CONFIDENCE).length,
    unknownConfidenceCount: entities.length - known.length,
  };
}
