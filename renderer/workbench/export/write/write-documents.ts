// Writes confirmed documents one after the other. What goes wrong with one never stops the others.

import type { ApplyFailure, ApplySuccess, DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import { type BatchItem, pageDraftOf } from '#renderer/workbench/documents/batch-item.ts';
import { exportModeLabel } from '#renderer/workbench/documents/export-modes.ts';
import { uncheckedMarksOf } from '#renderer/workbench/documents/unchecked-parts.ts';
import { writeTable } from '#renderer/workbench/export/tables/write-table.ts';
import {
  type ExportPlan,
  entityStatsOf,
  isSameReview,
  nonCoveredMaskNotice,
} from '#renderer/workbench/kinds/export/export-plan.ts';
import {
  COPY_FORMATS,
  type CopyFormat,
  reviewSnapshotOf,
} from '#renderer/workbench/kinds/export/text-copies.ts';
import type { TablePlan } from '#renderer/workbench/kinds/tables/table-plan.ts';
import { codedError, codeOf } from '#shared/errors.ts';
import { isObject } from '#shared/unknown-values.ts';
import {
  copyNoticesOf,
  exportNoticesOf,
  otherNameNoticesOf,
  unlocatedNoticesOf,
} from '../result/export-notices.ts';
import { type BatchExportFailure, type ExportedDocument, withCopy } from '../result/export-result.ts';
import { countLeftReadable, leftReadableNoticesOf } from '../result/left-readable.ts';
import { keptWatermarkNoticesOf, unexaminedNoticesOf } from '../result/unexamined.ts';
import type { Version } from '../settings/versions.ts';
import { classifyExportFailure, failedPlaceOf } from './export-failure.ts';
import { useExportProgress } from './export-progress.ts';
import { noteIssuedPseudonyms } from './issued-pseudonyms.ts';
import { folderOf } from './output-names.ts';
import type { Outcomes, OutputTarget } from './output-target.ts';
import { useUnconfirmedWrite, WRITE_UNCONFIRMED } from './unconfirmed-write.ts';

/** One file. A document that leaves in several versions is there once for each. */
export interface ConfirmedDocument extends Pick<Version, 'suffix' | 'copy'> {
  item: BatchItem;
  plan: ExportPlan | TablePlan;
}

/** One table for the pseudonyms of all documents, saved already. */
export interface ProjectTable {
  tableName: string;
  filePath: string;
  /** What the table calls each document. */
  sourceNames: ReadonlyMap<BatchItem, string>;
  /** The tokens of each document that are in the table for good. */
  savedTokens: ReadonlyMap<BatchItem, string[]>;
}

export interface WriteRun extends Outcomes {
  stoppedBy: 'cancel' | 'unconfirmed' | null;
  /** From the one on that was in hand when the run was stopped. */
  untried: readonly ConfirmedDocument[];
  /** Written by exports that have failed or were cancelled. */
  leftPaths: readonly string[];
}

export async function writeDocuments(
  confirmed: readonly ConfirmedDocument[],
  target: OutputTarget,
  route: 'single' | 'batch',
  projectTable: ProjectTable | null = null,
): Promise<WriteRun> {
  const progress = useExportProgress();
  const { applyOnce } = useUnconfirmedWrite();
  const outcomes: Outcomes = { items: [], failedItems: [] };
  const documents = [...new Set(confirmed.map(({ item }) => item))];
  /** Whose originals are in a pseudonym table already. */
  const savedTokens = new Map(projectTable?.savedTokens);
  const leftPaths: string[] = [];
  const stop = (stoppedBy: WriteRun['stoppedBy'], at: number) => ({
    ...outcomes,
    stoppedBy,
    untried: confirmed.slice(at),
    leftPaths,
  });

  for (const [index, { item, plan, suffix, copy }] of confirmed.entries()) {
    // In a batch a document that could not leave in its own format is not there to have a copy.
    if (copy && route === 'batch' && outcomes.failedItems.some(({ id }) => id === item.id)) continue;
    const position = {
      fileName: item.file.name,
      number: documents.indexOf(item) + 1,
      total: documents.length,
    };
    progress.beginDocument(route === 'batch' ? position : null);
    const version = copy ? undefined : versionNameOf(item, plan, confirmed);
    const startedAt = Date.now();
    const lastPath = outcomes.items.at(-1)?.outputPath;
    const existingFolder = target.root ?? (lastPath && folderOf(lastPath));
    try {
      if ('tableRequest' in plan) {
        assertUnchanged(item, plan);
        const tableRequest = {
          ...plan.tableRequest,
          existingFolder,
          ...(projectTable && {
            tableName: projectTable.tableName,
            pseudonymSourceName: projectTable.sourceNames.get(item),
          }),
        };
        const { items, failedItems, canceled } = await writeTable(item, { ...plan, tableRequest }, target);
        if (items.length > 0) noteIssuedPseudonyms(item, plan.matches);
        outcomes.items.push(...items);
        outcomes.failedItems.push(...failedItems);
        if (canceled) return stop('cancel', index);
        continue;
      }
      const place = await target.placeOf(item, suffix, copy && COPY_FORMATS[copy].extension);
      const uncheckedMarks = await uncheckedMarksOf(item);
      // Saving the review gives its documents new references.
      const { sourceRef } = item.file;
      if (!sourceRef) throw codedError('SOURCE_INPUT_REQUIRED', `缺少 sourceRef: ${item.file.name}`);
      const request: DesensitizationApplyRequest = {
        ...plan.request,
        ...place,
        existingFolder,
        sourceRef,
        emptyIntersectionContext: {
          route,
          ...(route === 'batch' && { session: item.detectSessionId ? 'fresh_import' : 'restored' }),
        },
        ...(projectTable && {
          pseudonymTableName: projectTable.tableName,
          pseudonymTableScope: 'project',
          pseudonymSourceName: projectTable.sourceNames.get(item),
        }),
      };
      if (copy === 'markdown') request.reviewSnapshot = await reviewSnapshotOf(request);
      if (progress.cancelRequested) return stop('cancel', index);
      assertUnchanged(item, plan);

      const known = savedTokens.get(item) ?? [];
      const tokens = Object.keys(request.reviewedPseudonymPlan?.restores ?? {});
      if (tokens.every((token) => known.includes(token))) request.skipInternalPseudonymMappingSave = true;
      const answer = await progress.followRequest((requestId) => applyOnce(request, requestId));
      if (!answer.success) leftPaths.push(...(answer.leftPaths ?? []));
      if (answer.success) {
        noteIssuedPseudonyms(item, plan.matches);
        if (answer.pseudonymMappingPath) savedTokens.set(item, [...known, ...tokens]);
        const row = exportedRowOf(item, plan, answer, Date.now() - startedAt, uncheckedMarks, copy);
        if (place.outputPath && place.replaceExisting)
          row.notices.unshift(...otherNameNoticesOf(place.outputPath, answer.outputPath));
        addRow(outcomes.items, row, copy !== undefined);
      } else if (answer.canceled && copy && !progress.cancelRequested)
        outcomes.failedItems.push(declinedRowOf(item, copy));
      else if (answer.canceled) return stop('cancel', index);
      else outcomes.failedItems.push({ ...refusedRowOf(item, answer, copy, request.outputPath), version });
    } catch (error) {
      if (codeOf(error) === WRITE_UNCONFIRMED) return stop('unconfirmed', index);
      outcomes.failedItems.push({ ...failedRowOf(item, error, copy), version });
    }
  }
  return stop(null, confirmed.length);
}

/** Pages may leave twice, and one of the two may fail. */
function versionNameOf(
  item: BatchItem,
  { mode }: ConfirmedDocument['plan'],
  confirmed: readonly ConfirmedDocument[],
): string | undefined {
  const versions = confirmed.filter((other) => other.item === item && !other.copy);
  return versions.length > 1 ? exportModeLabel(mode, true) : undefined;
}

/** A copy stands in the row of its document, when there is one. */
function addRow(rows: ExportedDocument[], row: ExportedDocument, isCopy: boolean): void {
  const at = isCopy ? rows.findLastIndex(({ id }) => id === row.id) : -1;
  if (at < 0) rows.push(row);
  else rows[at] = withCopy(rows[at], row);
}

function assertUnchanged(item: BatchItem, { review }: ConfirmedDocument['plan']): void {
  if (isSameReview(item, review)) return;
  throw codedError('REVIEW_CHANGED', '确认后审查内容或识别状态发生变化，本次未导出；请重新核对导出范围');
}

const nameOf = ({ file }: BatchItem) => file.relativePath ?? file.name;

function exportedRowOf(
  item: BatchItem,
  plan: ExportPlan,
  { result, outputPath, pseudonymMappingPath }: ApplySuccess,
  processingTime: number,
  uncheckedMarks: string,
  copy?: CopyFormat,
): ExportedDocument {
  const { uncheckedImages, unmaskedFindings, markdownReport } = result;
  const leftReadable = countLeftReadable(item, plan.paintsMasks);
  return {
    id: item.id,
    fileName: nameOf(item),
    outputPath,
    mappingPath: pseudonymMappingPath,
    mode: plan.mode,
    modeLabel: exportModeLabel(plan.mode, plan.paintsMasks),
    maskStyle: plan.paintsMasks ? plan.request.maskStyle : undefined,
    sensitiveCount: plan.matches.length,
    entityStats: entityStatsOf(plan.matches),
    notices: [
      ...unexaminedNoticesOf(item, uncheckedMarks),
      ...unlocatedNoticesOf(plan.unlocated.length),
      ...exportNoticesOf(result),
      ...(copy
        ? copyNoticesOf(item.canonicalDocument?.warnings ?? [], pageDraftOf(item)?.deletedPageNumbers ?? [])
        : keptWatermarkNoticesOf(item)),
      ...leftReadableNoticesOf(leftReadable),
    ],
    markdownReport,
    starMaskedNonCoveredNotice: plan.paintsMasks ? undefined : nonCoveredMaskNotice(plan.matches),
    report: {
      fileName: item.file.name,
      fileType: item.file.type,
      success: true,
      matches: plan.matches.map(({ type, masked, confidence, meta }) => {
        // The report lies beside the pages, and what is black on them must not be half readable in it.
        const isBlack = plan.paintsMasks && !meta?.pseudonym;
        return { type, masked: isBlack ? '█' : masked, confidence };
      }),
      processingTime,
      uncheckedImages,
      unmaskedFindings,
      leftReadable,
    },
  };
}

function failedRowOf(item: BatchItem, error: unknown, copy?: CopyFormat): BatchExportFailure {
  const { code, message, diagnostic } = classifyExportFailure(error);
  const place = isObject(error) ? failedPlaceOf(error.targetFolder, code) : undefined;
  return { id: item.id, fileName: nameOf(item), copy, code, reason: message, place, diagnostic };
}

/** The user was asked what to do about an existing file, and chose not to save this one. */
function declinedRowOf(item: BatchItem, copy: CopyFormat): BatchExportFailure {
  return { id: item.id, fileName: nameOf(item), copy, code: 'SAVE_DECLINED', reason: '已取消保存' };
}

function refusedRowOf(
  item: BatchItem,
  answer: ApplyFailure,
  copy?: CopyFormat,
  outputPath?: string,
): BatchExportFailure {
  const { error, errorCode, unclassifiedCode, targetFolder, markdownReport, markdownDraft } = answer;
  const targets = answer.markdownReviewTargets?.filter(({ entityId }) => entityId.trim());
  const row = failedRowOf(item, { code: errorCode, message: error, unclassifiedCode, targetFolder }, copy);
  return {
    ...row,
    reason: markdownReport?.message || row.reason,
    markdownReport,
    markdownReviewTargets: targets,
    ...(markdownDraft?.trim() &&
      outputPath && {
        markdownDraft: { content: markdownDraft, outputPath, issueCount: targets?.length || 1 },
      }),
  };
}
