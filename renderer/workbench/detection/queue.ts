// Documents are detected one at a time, in the order of the list, while the user reviews those that are done.

import { createEventHook } from '@vueuse/core';
import { defineStore } from 'pinia';
import { ref } from 'vue';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { createAbortError } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type BatchItem, isBeingDetected, isSpreadsheet, isViewable } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { keptReviewFailure, recognitionFailureText, userTextOf } from '../documents/failure-texts.ts';
import { showToast } from '../documents/notices.ts';
import type { PageReading } from '../documents/page-reading.ts';
import { useSession } from '../documents/session.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { useAiJob } from '../job/ai-job.ts';
import { resolveItemProfile } from '../job/profile-in-force.ts';
import { DOCUMENT_KINDS, textKindOf } from '../kinds/document-kinds.ts';
import { releaseSpreadsheetSession } from '../kinds/tables/table-session.ts';
import { takeAskedOptions } from './asked/asked-options.ts';
import { detectOne } from './detect-one.ts';
import { useEntityScope } from './entity-scope.ts';
import { prepareJobSettings } from './job-settings.ts';
import { useOcrTrouble } from './ocr-trouble/ocr-trouble.ts';
import { endOcrWait, waitForOcrEngine, waitsAgain } from './ocr-wait.ts';
import { dropTextsDeletedInProject } from './project-deletions.ts';
import { moveFindings } from './readers/moved-findings.ts';
import { useDetectionRequests } from './requests.ts';

const DONE_MESSAGE_MS = 1800;
const TIMING_MS = 5000;

export const useDetectionQueue = defineStore('workbench-detection-queue', () => {
  const documents = useDocuments();
  const session = useSession();
  const review = useActiveReview();
  const scope = useEntityScope();
  const requests = useDetectionRequests();
  const ocrTrouble = useOcrTrouble();
  const aiJob = useAiJob();

  /** Of the document that is being detected, 0 to 100. */
  const progress = ref(0);
  const detected = createEventHook<BatchItem>();
  let current: { item: BatchItem; controller: AbortController; ended: Promise<void> } | null = null;
  let worker: Promise<void> | null = null;

  const nextQueuedItem = () => documents.batchItems.find(({ detectStatus }) => detectStatus === 'queued');

  /** Resolves when nothing is left in the queue. A document that is being detected is left alone. */
  function enqueue(items: readonly BatchItem[]): Promise<void> {
    for (const item of items.filter((candidate) => !isBeingDetected(candidate))) {
      setStatus(item, 'queued');
      item.streamStage = 'queued';
    }
    if (nextQueuedItem()) worker ??= work();
    return worker ?? Promise.resolve();
  }

  async function work(): Promise<void> {
    try {
      for (let item = nextQueuedItem(); item; item = nextQueuedItem()) {
        const controller = new AbortController();
        const run = isSpreadsheet(item) ? detectSpreadsheetItem : detect;
        current = { item, controller, ended: timed(item, run(item, controller.signal)) };
        await current.ended;
      }
    } finally {
      current = null;
      worker = null;
      progress.value = 0;
    }
    const { isBatch, batchItems } = documents;
    if (
      isBatch &&
      batchItems.length > 0 &&
      batchItems.every(({ detectStatus }) => detectStatus === 'error')
    ) {
      showToast('本批没有可审查的文档，请检查失败项或重新选择文件', 'warning');
    }
  }

  async function timed(item: BatchItem, run: Promise<void>): Promise<void> {
    const start = Date.now() - item.recognitionMs;
    const measure = () => {
      item.recognitionMs = Date.now() - start;
    };
    const timer = setInterval(measure, TIMING_MS);
    await run.finally(() => clearInterval(timer));
    measure();
  }

  async function detect(item: BatchItem, signal: AbortSignal): Promise<void> {
    const reader = textKindOf(item).detection;
    const isForAssistant = aiJob.findAiJobDocument(item) !== null;
    item.detectStatus = 'detecting';
    item.streamStage = 'init';
    item.streamMessage = reader.startMessage;
    progress.value = 0;
    try {
      if (isForAssistant) {
        await prepareJobSettings(item);
        await waitForOcrEngine(item, signal);
        signal.throwIfAborted();
      }
      const earlierText = item.documentText;
      const typeIds = scope.typeIdsFor(item);
      const idPrefix = documents.isBatch ? 'detectOnly_batch_doc' : 'detectOnly_review';
      const request = requests.requestFor(item, idPrefix, typeIds);
      // A text that the user adds to one document reaches the runs of all that share this id.
      request.sessionId = `session_${session.id}`;
      request.acceptsRulesAlone = !isForAssistant;
      Object.assign(request, reader.begin(item, request));
      if (!request.pageNumbers) item.searchedTypes = null;
      item.detectRequestId = request.requestId;
      item.detectSessionId = request.sessionId;
      const matches = await detectOne({
        item,
        reader,
        request,
        typeIds,
        signal,
        givesUpWhenSilent: !documents.isBatch,
        onPercent: (percent) => {
          progress.value = Math.max(progress.value, percent);
        },
        onFindings: (found) => showProvisional(item, found),
      });
      if (signal.aborted) return;
      if (request.recognizedPages) {
        documents.unasked(() =>
          review.editFindings(item, (draft) => ({
            ...draft,
            entities: moveFindings(draft.entities, earlierText, item.canonicalDocument),
          })),
        );
      }
      finish(item, matches, reader.doneMessage);
      if (isForAssistant) {
        endOcrWait(item);
        await takeAskedOptions(item);
      }
    } catch (error) {
      if (signal.aborted) return;
      if (isForAssistant) {
        const isWorthAnother = await waitsAgain(item, error);
        if (signal.aborted) return;
        if (isWorthAnother) return setStatus(item, 'queued');
        endOcrWait(item, error);
      }
      if (reader.keepsPartialResult(item)) finishPartly(item);
      else {
        const isShown = isViewable(item) && !isForAssistant;
        const unread = isShown && reader.unread(item);
        if (unread) finishUnread(item, unread, error);
        else fail(item, error);
      }
    }
  }

  async function detectSpreadsheetItem(item: BatchItem, signal: AbortSignal): Promise<void> {
    item.detectStatus = 'detecting';
    item.streamMessage = '正在读取表格';
    progress.value = 0;
    const isForAssistant = aiJob.findAiJobDocument(item) !== null;
    try {
      if (isForAssistant) await prepareJobSettings(item);
      const failure = await DOCUMENT_KINDS.excel.recognise({
        item,
        request: { ...requests.tableRequestFor(item), acceptsRulesAlone: !isForAssistant },
        // "其他" has no box to tick: it is what the user's own rules ask for.
        enabledTypes: [...scope.tableTypeIdsFor(item).map((id) => (id === 'name' ? 'name_cn' : id)), 'other'],
        amounts: amountDisplayOf(resolveItemProfile(item)),
        signal,
        edit: (change) => documents.unasked(() => review.editSheet(item, change)),
        settled: review.settled,
        onViewable: () => {
          item.detectStatus = 'streaming';
          void review.offerDocument(item);
        },
        onPercent: (percent) => {
          progress.value = percent;
        },
      });
      setStatus(item, 'ready');
      dropTextsDeletedInProject(item);
      if (isForAssistant) await takeAskedOptions(item);
      if (failure)
        showToast(
          `${item.file.name}：${userTextOf(failure, '表格识别未完成')}（已识别的内容已保留）`,
          'warning',
        );
    } catch (error) {
      if (!signal.aborted) fail(item, error);
    }
  }

  function showProvisional(item: BatchItem, matches: PIIMatch[]): void {
    const isFirst = item.detectStatus === 'detecting';
    if (!isFirst && matches.length === 0) return;
    item.detectStatus = 'streaming';
    documents.unasked(() => review.takeFindings(item, matches));
    if (isFirst) void review.offerDocument(item);
  }

  function finish(
    item: BatchItem,
    matches: PIIMatch[],
    doneMessage: string,
    pageNumbers?: readonly number[],
  ): void {
    item.detectedEntities = matches;
    item.detectStatus = 'ready';
    item.streamStage = 'done';
    item.streamMessage = item.detectError || doneMessage;
    documents.unasked(() => review.takeFindings(item, matches, { isFinal: true, pageNumbers }));
    dropTextsDeletedInProject(item);
    void review.offerDocument(item);
    void detected.trigger(item);
    setTimeout(() => {
      if (item.streamStage === 'done') item.streamMessage = '';
    }, DONE_MESSAGE_MS);
  }

  /** No page counts as read anew, so that all that was streamed stays. */
  function finishPartly(item: BatchItem): void {
    finish(item, [], '', []);
    showToast(item.detectError, 'warning');
  }

  /** The pages are on screen already, and can be masked by hand. */
  function finishUnread(item: BatchItem, pages: PageReading, error: unknown): void {
    item.pages = pages;
    item.detectError = explain(item, error);
    finish(item, [], '', []);
  }

  function fail(item: BatchItem, error: unknown): void {
    setStatus(item, 'error', explain(item, error));
  }

  /** Answers what stands beside the document. In a batch nothing else is shown: it would come back for each one. */
  function explain(item: BatchItem, error: unknown): string {
    if (documents.isBatch) return recognitionFailureText(error, true);
    if (ocrTrouble.explain(error)) return 'OCR 组件初始化失败，请按弹窗步骤检查组件。';
    if (item.reviewDraft) {
      const { text, code, timeoutMs } = keptReviewFailure(error);
      showToast(text, 'error', code, timeoutMs);
    }
    return recognitionFailureText(error, false);
  }

  /** The view's decisions are fetched first: with most of these states the view leaves the screen. */
  function setStatus(item: BatchItem, status: 'queued' | 'ready' | 'error' | 'canceled', error = ''): void {
    if (item === documents.activeBatchItem) review.syncActiveReviewIntoItem();
    item.detectStatus = status;
    item.detectError = error;
    item.streamStage = '';
    item.streamMessage = '';
    documents.unasked(() => documents.markChanged(item));
  }

  async function abortRunOf(items: readonly BatchItem[]): Promise<void> {
    if (!current || !items.includes(current.item)) return;
    current.controller.abort(createAbortError());
    await current.ended;
  }

  /** Takes effect at once; resolves when the back end has let go. What the user has decided stays for a new run. */
  async function stop(item: BatchItem): Promise<void> {
    if (item.detectStatus !== 'queued' && !isBeingDetected(item)) return;
    if (!isSpreadsheet(item) && textKindOf(item).detection.keepsPartialResult(item)) finishPartly(item);
    else setStatus(item, 'canceled');
    await abortRunOf([item]);
  }

  session.onRemove(async (items) => {
    // An import that is too late to cancel still opens its table.
    await abortRunOf(items);
    await Promise.all(items.map(releaseSpreadsheetSession));
  });

  return { progress, enqueue, stop, onDetected: detected.on };
});
