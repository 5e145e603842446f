// Whether what an export wrote counts as delivered, and whether a document may leave at all.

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
  keepsError: (error: unknown) => boolean,
  accepts?: (result: Result) => boolean,
): Promise<{ result: Result; visualFallback: boolean }> {
  try {
    const result = await runMarkdown();
    if (accepts && !accepts(result)) throw new Error('Markdown 未通过完整交付检查');
    return { result, visualFallback: false };
  } catch (error) {
    // An unconfirmed export may have been written after all; a second one would stand beside it.
    if (!runVisual || keepsError(error) || codeOf(error) === 'APPLY_RESULT_UNCONFIRMED') throw error;
    return { result: await runVisual(), visualFallback: true };
  }
}

export function isDeliverableMarkdownResult(
  report: Pick<MarkdownExportReport, 'status' | 'issueCode' | 'format'> | null | undefined,
  force = false,
): boolean {
  if (force || report?.status === 'success') return true;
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

export function hasRestorableEntities(summary: {
  entityCount?: number;
  irreversibleCount?: number;
  irreversibleAmountCount?: number;
}): boolean {
  const irreversible = summary.irreversibleCount ?? summary.irreversibleAmountCount ?? 0;
  return summary.entityCount !== 0 && summary.entityCount !== irreversible;
}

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

export interface DeliveryCandidate {
  fileKind: string;
  documentText: string;
  canonicalDocument: { units: readonly unknown[] } | null;
  /** Of a spreadsheet. */
  sheetDraft: { automaticDetectionIncomplete?: boolean } | null;
  /** Pages that stay in the document, but whose text could not be recognised. */
  unreadPages: readonly number[];
}

function reasonAgainstDelivery(item: DeliveryCandidate): string | undefined {
  if (item.sheetDraft?.automaticDetectionIncomplete) {
    return '表格尚未完成自动识别，请先人工审查；本文件不自动交付 AI';
  }
  if (item.fileKind !== 'pdf' && item.fileKind !== 'image') return undefined;
  if (!item.documentText.trim() || !item.canonicalDocument?.units.length) {
    return '未取得完整的可审查文本，本文件不自动交付 AI';
  }
  if (item.fileKind === 'image' && item.unreadPages.length > 0)
    return '图片不够清晰，文字未能可靠识别，本文件不交付 AI';
  return item.unreadPages.length > 0 ? 'PDF 仍有未完成 OCR 的页面，本文件不交付 AI' : undefined;
}

export function assessAiDeliveryReadiness(
  item: DeliveryCandidate,
): { ready: true } | { ready: false; reason: string } {
  const reason = reasonAgainstDelivery(item);
  return reason ? { ready: false, reason } : { ready: true };
}
