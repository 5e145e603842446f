// One recognition of a spreadsheet. The user reviews meanwhile, and whatever ends the run, what it found stays.
import type { TableDetectRequest, TableDetectResult, TableRecognitionEvent } from '#bridge/contract/excel.ts';
import type { AmountDisplay } from '#renderer/review/model/amounts/render-amount.ts';
import { classifyTableOperationFailure } from '#renderer/review/tables/operation-failure.ts';
import { successOf } from '#renderer/review/tables/run-operation.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { mergeDetectedExcelEntities } from '#renderer/views/sheet-review/draft/marks.ts';
import { syncExcelPseudonymEntries } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import {
  applyRecognitionUpdate,
  failRecognitionProgress,
  IncrementalProgressReceiver,
  reopenRecognition,
} from '#renderer/views/sheet-review/draft/recognition-updates.ts';
import type { ExcelReviewDraft } from '#renderer/views/sheet-review/sheet-review-contract.ts';
import { type BatchItem, sheetDraftOf } from '#renderer/workbench/documents/batch-item.ts';
import { formatExcelRecognitionProgress } from '#renderer/workbench/documents/recognition-text.ts';
import type { ExcelRecognitionProgress } from '#shared/tables/recognition-progress.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { loadExcelDocument } from './table-session.ts';

/** Every new draft costs as much as it has marks, so updates that follow each other closely are taken together. */
const SHOW_EVERY_MS = 300;
/** The more there is to show, the more seldom: most of the time has to stay the user's. */
const SHOWN_TIME_SHARE = 1 / 15;
const SHOW_AT_LEAST_EVERY_MS = 10_000;

export interface TableRun {
  item: BatchItem;
  request: Pick<TableDetectRequest, 'ruleSetSnapshot' | 'workspaceCorrections'> & { requestId: string };
  /** For a table that has none yet; a draft keeps its own. */
  enabledTypes: string[];
  amounts: AmountDisplay;
  /** Once it has fired, the record is not written any more. */
  signal: AbortSignal;
  edit(change: (draft: ExcelReviewDraft) => ExcelReviewDraft): void;
  onViewable(): void;
  onPercent(percent: number): void;
}

/** Answers the failure of a table that has been under review, unless the user stopped it. Throws any other. */
export async function recogniseTable(run: TableRun): Promise<unknown> {
  const { item, request, signal } = run;
  const { excel } = pelno();
  const earlier = sheetDraftOf(item);
  const { sessionId, book } =
    item.excelDocument ?? (await loadExcelDocument(item, earlier?.csvDelimiter, signal));
  signal.throwIfAborted();
  const enabledTypes = earlier?.enabledTypes ?? run.enabledTypes;
  const resumeProgress =
    earlier?.recognitionProgress?.status === 'complete' ? undefined : earlier?.recognitionProgress;
  run.edit((draft) => ({
    ...reopenRecognition(draft),
    ...(book.csvDelimiter && { csvDelimiter: book.csvDelimiter }),
    activeSheetId: draft.activeSheetId || book.sheets[0].id,
    enabledTypes,
  }));
  item.streamMessage = '正在识别表格文字，图片请人工标记';
  run.onViewable();

  const updates = followUpdates(run, sessionId);
  const cancel = () => void excel.cancelDetection({ sessionId }).catch(() => {});
  signal.addEventListener('abort', cancel);
  try {
    const answer = await excel
      .detect({ ...request, sessionId, enabledTypes, resumeProgress })
      .finally(updates.end);
    signal.throwIfAborted();
    const result = successOf(answer, '表格识别未完成');
    item.missingRulePacks = result.missingRulePacks ?? [];
    run.edit((draft) => withResult(draft, result, run.amounts));
    return null;
  } catch (error) {
    // A table under review stays on screen: only there can it be saved, and its session recovered.
    if (signal.aborted || !(updates.hasBegun() || earlier?.recognitionProgress)) throw error;
    const { code } = classifyTableOperationFailure(error);
    const isStopped = code === 'TABLE_OPERATION_CANCELLED';
    run.edit((draft) => {
      const ended = failRecognitionProgress(draft, isStopped);
      const progress = ended.recognitionProgress;
      return { ...ended, recognitionProgress: progress && { ...progress, failureCode: code } };
    });
    return isStopped ? null : error;
  } finally {
    signal.removeEventListener('abort', cancel);
  }
}

function withResult(
  draft: ExcelReviewDraft,
  { entities, progress, automaticDetectionIncomplete }: TableDetectResult,
  amounts: AmountDisplay,
): ExcelReviewDraft {
  const ended = { ...draft, recognitionProgress: progress, automaticDetectionIncomplete };
  const merged = mergeDetectedExcelEntities(ended, entities, !automaticDetectionIncomplete).draft;
  return syncExcelPseudonymEntries(
    automaticDetectionIncomplete ? failRecognitionProgress(merged, false) : merged,
    amounts,
  );
}

/** The receiver goes on writing into its lists, and a draft may be saved at any time. */
function copyOf({ ranges, checkpoint, ...progress }: ExcelRecognitionProgress): ExcelRecognitionProgress {
  return {
    ...progress,
    ranges: [...ranges],
    ...(checkpoint && { checkpoint: { ...checkpoint, chunks: [...checkpoint.chunks] } }),
  };
}

function followUpdates({ item, request, amounts, signal, edit, onPercent }: TableRun, sessionId: string) {
  const { excel } = pelno();
  const receiver = new IncrementalProgressReceiver();
  let waiting: TableEntity[][] = [];
  let revision = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let pause = SHOW_EVERY_MS;

  function hear(event: TableRecognitionEvent): void {
    if (event.sessionId !== sessionId || event.requestId !== request.requestId) return;
    try {
      receiver.receive(event.progress);
    } catch {
      // The answer carries the whole record and all marks.
      return;
    }
    revision = event.progress.delta?.revision ?? 0;
    waiting.push(event.entities);
    timer ??= setTimeout(show, pause);
  }

  function show(): void {
    clearTimeout(timer);
    timer = undefined;
    if (!receiver.current || waiting.length === 0 || signal.aborted) return;
    const progress = copyOf(receiver.current);
    const { processedCells, totalCells } = progress;
    const marks = waiting.flat();
    waiting = [];
    const startedAt = performance.now();
    const timing = { addedEntities: 0, entityCount: 0, mergeMs: 0, aliasMs: 0 };
    edit((before) => {
      const { draft, added } = applyRecognitionUpdate(before, progress, marks);
      timing.mergeMs = performance.now() - startedAt;
      const synced = added.length > 0 ? syncExcelPseudonymEntries(draft, amounts, added) : draft;
      timing.aliasMs = performance.now() - startedAt - timing.mergeMs;
      timing.addedEntities = added.length;
      timing.entityCount = synced.entities.length;
      item.streamMessage = formatExcelRecognitionProgress(synced);
      return synced;
    });
    if (totalCells > 0) onPercent(Math.floor((processedCells / totalCells) * 100));
    const totalMs = performance.now() - startedAt;
    // Behind what the new draft makes the page draw.
    setTimeout(() => {
      const wanted = (performance.now() - startedAt) / SHOWN_TIME_SHARE;
      pause = Math.min(SHOW_AT_LEAST_EVERY_MS, Math.max(SHOW_EVERY_MS, wanted));
    });
    const figures = {
      ...timing,
      revision,
      processedCells,
      totalCells,
      incomingEntities: marks.length,
      snapshotMs: 0,
      totalMs,
    };
    // Only a log line depends on it.
    excel.reportRecognitionTiming({ sessionId, ...figures }).catch(() => {});
  }

  const unsubscribe = excel.onRecognitionProgress(hear);
  return {
    hasBegun: () => receiver.current !== undefined,
    end(): void {
      unsubscribe();
      show();
    },
  };
}
