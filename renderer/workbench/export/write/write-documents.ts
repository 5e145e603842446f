// Writes confirmed documents one after the other. What goes wrong with one never stops the others.

import type { ApplyFailure, ApplySuccess } from '#bridge/contract/export.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { uncheckedMarksOf, unreadKeptPagesOf } from '#renderer/workbench/documents/unchecked-parts.ts';
import type { TablePlan } from '#renderer/workbench/tables/table-plan.ts';
import { writeTable } from '#renderer/workbench/tables/write-table.ts';
import { codedError, codeOf } from '#shared/errors.ts';
import { exportModeLabel } from '../export-modes.ts';
import {
  type ExportPlan,
  entityStatsOf,
  findingsSignature,
  nonCoveredMaskNotice,
} from '../plan/export-plan.ts';
import { exportNoticesOf, pageNoticesOf } from '../result/export-notices.ts';
import type { BatchExportFailure, ExportedDocument } from '../result/export-result.ts';
import { classifyExportFailure } from './export-failure.ts';
import { useExportProgress } from './export-progress.ts';
import type { Outcomes, OutputTarget } from './output-target.ts';
import { useUnconfirmedWrite, WRITE_UNCONFIRMED } from './unconfirmed-write.ts';

export interface ConfirmedDocument {
  item: BatchItem;
  plan: ExportPlan | TablePlan;
  /** Tells apart the versions of one document that leave together. */
  suffix?: string;
}

export interface WriteRun extends Outcomes {
  /** Why documents were left untried. */
  stoppedBy: 'cancel' | 'unconfirmed' | null;
}

export async function writeDocuments(
  confirmed: readonly ConfirmedDocument[],
  target: OutputTarget,
  route: 'single' | 'batch',
): Promise<WriteRun> {
  const progress = useExportProgress();
  const { applyOnce } = useUnconfirmedWrite();
  const outcomes: Outcomes = { items: [], failedItems: [] };

  for (const [index, { item, plan, suffix }] of confirmed.entries()) {
    const position = { fileName: item.file.name, number: index + 1, total: confirmed.length };
    progress.beginDocument(route === 'batch' ? position : null);
    const startedAt = Date.now();
    try {
      if ('tableRequest' in plan) {
        assertUnchanged(item, plan);
        const { items, failedItems, canceled } = await writeTable(item, plan, target);
        outcomes.items.push(...items);
        outcomes.failedItems.push(...failedItems);
        if (canceled) return { ...outcomes, stoppedBy: 'cancel' };
        continue;
      }
      const place = await target.placeOf(item, suffix);
      const uncheckedMarks = await uncheckedMarksOf(item);
      if (progress.cancelRequested) return { ...outcomes, stoppedBy: 'cancel' };
      assertUnchanged(item, plan);
      // Saving the review gives its documents new references.
      const { sourceRef } = item.file;
      if (!sourceRef) throw codedError('SOURCE_INPUT_REQUIRED', `缺少 sourceRef: ${item.file.name}`);
      const request = { ...plan.request, ...place, sourceRef };
      const answer = await progress.followRequest((requestId) => applyOnce(request, requestId));
      if (answer.success)
        outcomes.items.push(exportedRowOf(item, plan, answer, Date.now() - startedAt, uncheckedMarks));
      else if (answer.canceled) return { ...outcomes, stoppedBy: 'cancel' };
      else outcomes.failedItems.push(refusedRowOf(item, answer));
    } catch (error) {
      if (codeOf(error) === WRITE_UNCONFIRMED) return { ...outcomes, stoppedBy: 'unconfirmed' };
      outcomes.failedItems.push(failedRowOf(item, error));
    }
  }
  return { ...outcomes, stoppedBy: null };
}

function assertUnchanged(item: BatchItem, { signature }: ConfirmedDocument['plan']): void {
  if (findingsSignature(item) === signature) return;
  throw codedError('REVIEW_CHANGED', '确认后审查内容或识别状态发生变化，本次未导出；请重新核对导出范围');
}

const nameOf = ({ file }: BatchItem) => file.relativePath ?? file.name;

function exportedRowOf(
  item: BatchItem,
  plan: ExportPlan,
  { result, outputPath }: ApplySuccess,
  processingTime: number,
  uncheckedMarks: string,
): ExportedDocument {
  const { uncheckedImages, unmaskedFindings, markdownReport } = result;
  return {
    id: item.id,
    fileName: nameOf(item),
    outputPath,
    mode: plan.mode,
    modeLabel: exportModeLabel(plan.mode, plan.paintsMasks),
    paintsMasks: plan.paintsMasks,
    sensitiveCount: plan.matches.length,
    entityStats: entityStatsOf(plan.matches),
    notices: [
      ...pageNoticesOf(plan.unlocated.length, unreadKeptPagesOf(item), uncheckedMarks),
      ...exportNoticesOf(result),
    ],
    markdownReport,
    starMaskedNonCoveredNotice: plan.paintsMasks ? undefined : nonCoveredMaskNotice(plan.matches),
    report: {
      fileName: item.file.name,
      fileType: item.file.type,
      success: true,
      matches: plan.matches.map(({ type, masked, confidence }) => ({ type, masked, confidence })),
      processingTime,
      uncheckedImages,
      unmaskedFindings,
    },
  };
}

function failedRowOf(item: BatchItem, error: unknown): BatchExportFailure {
  const { code, message, diagnostic } = classifyExportFailure(error);
  return { id: item.id, fileName: nameOf(item), code, reason: message, diagnostic };
}

function refusedRowOf(item: BatchItem, answer: ApplyFailure): BatchExportFailure {
  const { error, errorCode, unclassifiedCode, markdownReport, markdownReviewTargets } = answer;
  return {
    ...failedRowOf(item, { code: errorCode, message: error, unclassifiedCode }),
    markdownReport,
    markdownReviewTargets: markdownReviewTargets?.filter(({ entityId }) => entityId.trim()),
  };
}
