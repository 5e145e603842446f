// One recognition of a spreadsheet. The user reviews meanwhile, and whatever ends the run, what it found stays.
import type { TableDetectRequest, TableDetectResult, TableRecognitionEvent } from '#bridge/contract/excel.ts';
import type { AmountDisplay } from '#renderer/review/model/amounts/render-amount.ts';
import { classifyTableOperationFailure } from '#renderer/review/tables/operation-failure.ts';
import { successOf } from '#renderer/review/tables/run-operation.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { doInSlices } from '#renderer/shell/yield-to-page.ts';
import { mergeDetectedExcelEntities } from '#renderer/views/sheet-review/draft/marks.ts';
import { syncingWork } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import {
  failRecognitionProgress,
  IncrementalProgressReceiver,
  reopenRecognition,
} from '#renderer/views/sheet-review/draft/recognition-updates.ts';
import type { ExcelReviewDraft } from '#renderer/views/sheet-review/sheet-review-contract.ts';
import { type BatchItem, sheetDraftOf } from '#renderer/workbench/documents/batch-item.ts';
import { formatExcelRecognitionProgress } from '#renderer/workbench/documents/recognition-text.ts';
import { encodeAhead, withEncodedJson } from '#shared/encoded-json.ts';
import type { LongWork } from '#shared/long-work.ts';
import type { ExcelRecognitionProgress } from '#shared/tables/recognition-progress.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { editInSlices, type SlicedEditor } from './edit-in-slices.ts';
import { loadExcelDocument } from './table-session.ts';

/** Every new draft costs as much as it has marks, so updates that follow each other closely are taken together. */
const SHOW_EVERY_MS = 300;
/** The more there is to show, the more seldom: most of the time has to stay the user's. */
const SHOWN_TIME_SHARE = 1 / 15;
const SHOW_AT_LEAST_EVERY_MS = 10_000;

export interface TableRun extends SlicedEditor {
  item: BatchItem;
  request: Pick<TableDetectRequest, 'ruleSetSnapshot' | 'workspaceCorrections' | 'acceptsRulesAlone'> & {
    requestId: string;
  };
  /** For a table that has none yet; a draft keeps its own. */
  enabledTypes: string[];
  amounts: AmountDisplay;
  signal: AbortSignal;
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
  const resumeProgress = await readyToSend(
    earlier?.recognitionProgress?.status === 'complete' ? undefined : earlier?.recognitionProgress,
  );
  signal.throwIfAborted();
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
      .detect({ ...request, sessionId, enabledTypes, resumeProgress, keepsUpdates: true })
      .finally(updates.end);
    signal.throwIfAborted();
    const result = successOf(answer, '表格识别未完成');
    item.missingRulePacks = result.missingRulePacks ?? [];
    item.hasOnlyRules = result.hasOnlyRules === true;
    const whole = updates.complete(result);
    const isIncomplete = whole.automaticDetectionIncomplete;
    await editInSlices(run, (draft) => withFindings(draft, whole, run.amounts, !isIncomplete));
    signal.throwIfAborted();
    if (isIncomplete) run.edit((draft) => failRecognitionProgress(draft, false));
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

/** A checkpoint may have tens of megabytes. */
async function readyToSend(progress: ExcelRecognitionProgress | undefined) {
  if (!progress?.checkpoint) return progress;
  const chunks = withEncodedJson(progress.checkpoint.chunks) as typeof progress.checkpoint.chunks;
  await doInSlices(encodeAhead(chunks));
  return { ...progress, checkpoint: { ...progress.checkpoint, chunks } };
}

/** What a run writes. The view may be moved meanwhile, and the user may decide about marks. */
type RunFields = Pick<
  ExcelReviewDraft,
  | 'entities'
  | 'pseudonymEntries'
  | 'nextImageNumber'
  | 'formulaConsent'
  | 'recognitionProgress'
  | 'automaticDetectionIncomplete'
>;

function* withFindings(
  draft: ExcelReviewDraft,
  { entities: found, progress, automaticDetectionIncomplete }: TableDetectResult,
  amounts: AmountDisplay,
  isWhole: boolean,
): LongWork<RunFields> {
  const merged = yield* mergeDetectedExcelEntities(draft, found, isWhole);
  const { entities, pseudonymEntries, nextImageNumber, formulaConsent } = yield* syncingWork(
    merged.draft,
    amounts,
    // What lay under a mark that is gone has to come back.
    isWhole ? undefined : merged.added,
  );
  return {
    ...{ entities, pseudonymEntries, nextImageNumber, formulaConsent },
    ...{ automaticDetectionIncomplete, recognitionProgress: progress },
  };
}

/** The receiver goes on writing into its lists, and a draft may be saved at any time. */
function copyOf({ ranges, checkpoint, ...progress }: ExcelRecognitionProgress): ExcelRecognitionProgress {
  return {
    ...progress,
    ranges: [...ranges],
    ...(checkpoint && { checkpoint: { ...checkpoint, chunks: [...checkpoint.chunks] } }),
  };
}

function followUpdates(run: TableRun, sessionId: string) {
  const { item, request, amounts, signal, onPercent } = run;
  const { excel } = pelno();
  const receiver = new IncrementalProgressReceiver();
  /** In the order in which they came. */
  const found: TableEntity[] = [];
  let shownCount = 0;
  let isNew = false;
  let hasEnded = false;
  let failure: unknown;
  let revision = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let showing = Promise.resolve();
  let pause = SHOW_EVERY_MS;

  function hear(event: TableRecognitionEvent): void {
    if (event.sessionId !== sessionId || event.requestId !== request.requestId) return;
    try {
      receiver.receive(event.progress);
    } catch (error) {
      failure ??= error;
      return;
    }
    revision = event.progress.delta?.revision ?? 0;
    for (const entity of event.entities) found.push(entity);
    isNew = true;
    showSoon();
  }

  function showSoon(): void {
    timer ??= setTimeout(() => {
      showing = show().then(() => {
        timer = undefined;
        if (isNew && !hasEnded) showSoon();
      });
    }, pause);
  }

  async function show(): Promise<void> {
    if (!receiver.current || !isNew || signal.aborted) return;
    const progress = copyOf(receiver.current);
    const { processedCells, totalCells, status } = progress;
    const marks = found.slice(shownCount);
    [shownCount, isNew] = [found.length, false];
    const startedAt = performance.now();
    const update = { entities: marks, progress, automaticDetectionIncomplete: status !== 'complete' };
    await editInSlices(run, (draft) => withFindings(draft, update, amounts, false));
    const shown = sheetDraftOf(item);
    if (signal.aborted || !shown) return;
    item.streamMessage = formatExcelRecognitionProgress(shown);
    if (totalCells > 0) onPercent(Math.floor((processedCells / totalCells) * 100));
    const totalMs = performance.now() - startedAt;
    // Behind what the new draft makes the page draw.
    setTimeout(() => {
      const wanted = (performance.now() - startedAt) / SHOWN_TIME_SHARE;
      pause = Math.min(SHOW_AT_LEAST_EVERY_MS, Math.max(SHOW_EVERY_MS, wanted));
    });
    const figures = {
      ...{ revision, processedCells, totalCells, totalMs },
      ...{ incomingEntities: marks.length, addedEntities: marks.length, entityCount: shown.entities.length },
      ...{ mergeMs: totalMs, aliasMs: 0, snapshotMs: 0 },
    };
    // Only a log line depends on it.
    excel.reportRecognitionTiming({ sessionId, ...figures }).catch(() => {});
  }

  const unsubscribe = excel.onRecognitionProgress(hear);
  return {
    /** Fails when an update was lost: no mark must be missing, nor stand for another. */
    complete({ places, ...result }: TableDetectResult): TableDetectResult {
      if (!places) return result;
      if (failure) throw failure;
      const progress = receiver.current && copyOf(receiver.current);
      return { ...result, progress, entities: places.map((place) => found[place]) };
    },
    hasBegun: () => receiver.current !== undefined,
    async end(): Promise<void> {
      hasEnded = true;
      unsubscribe();
      clearTimeout(timer);
      await showing;
      await show();
    },
  };
}
