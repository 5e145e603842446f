// An outside assistant may ask for a scan right after the start of the application, while the engine that reads it is
// still loading. Nobody is there to try again, so the document waits, and the assistant learns why.

import type { OcrDaemonStatus } from '#bridge/contract/ocr.ts';
import { awakeNow } from '#renderer/review/model/units/task-power-clock.ts';
import {
  decideOcrBackendHold,
  isOcrPageFailedCode,
  ocrBackendWaitDiagnostic,
} from '#renderer/review/policy/recognition-progress.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import type { AiCollabFailureCode } from '#shared/aicollab/failure-messages.ts';
import { codedError, codeOf } from '#shared/errors.ts';
import type { BatchItem } from '../documents/batch-item.ts';
import { withinTime } from '../documents/within-time.ts';
import { useAiJob } from '../job/ai-job.ts';

const POLL_MS = 2000;
const STATUS_LIMIT_MS = 5000;
const REPORT_EVERY_MS = 10_000;
const TIMEOUT_CODE = 'OCR_BACKEND_TIMEOUT';

interface Hold {
  since: number;
  reportedAt: number;
  /** Runs that were broken off by the engine. */
  retryCount: number;
  failedWith?: string;
}

const holds = new WeakMap<BatchItem, Hold>();

const newHold = (): Hold => ({ since: awakeNow(), reportedAt: 0, retryCount: 0 });

const isImageLike = ({ fileKind, pages }: BatchItem) => fileKind === 'image' || pages.pdfType === 'scanned';

/** An engine that cannot be asked is no reason to wait. */
async function engineStatus(): Promise<OcrDaemonStatus> {
  const status = await withinTime(pelno().ocr.daemonStatus(), STATUS_LIMIT_MS).catch(() => undefined);
  return status ?? { state: 'ready' };
}

function diagnosticOf(item: BatchItem, status: OcrDaemonStatus) {
  const { since = awakeNow(), retryCount = 0 } = holds.get(item) ?? {};
  return {
    ...ocrBackendWaitDiagnostic({
      status,
      waitedMs: awakeNow() - since,
      imageLike: isImageLike(item),
      pageCount: item.pages.totalPages || undefined,
      retryCount,
    }),
    ocrBackendState: status.state,
  };
}

function report(item: BatchItem, jobId: string, status: OcrDaemonStatus): void {
  const own = holds.get(item);
  if (!own || awakeNow() - own.reportedAt < REPORT_EVERY_MS) return;
  own.reportedAt = awakeNow();
  pelno()
    .aiCollab.holdRecognition({ jobId, hold: diagnosticOf(item, status) })
    .catch(() => {});
}

function pause(signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const done = () => {
      clearTimeout(timer);
      signal.removeEventListener('abort', done);
      resolve();
    };
    const timer = setTimeout(done, POLL_MS);
    signal.addEventListener('abort', done);
  });
}

/** Only documents of a job wait; in the user's own work a failure is shown at once. */
export async function waitForOcrEngine(item: BatchItem, signal: AbortSignal): Promise<void> {
  const job = useAiJob().findAiJobDocument(item);
  if (!job || !(isImageLike(item) || holds.has(item))) return;
  // Somebody has the document read again after all.
  if (holds.get(item)?.failedWith) holds.set(item, newHold());
  let status = await engineStatus();
  if (status.state === 'unavailable') {
    // Its answer comes when the engine stands, which is what is waited for below.
    void pelno()
      .ocr.warmupDaemon()
      .catch(() => {});
    status = await engineStatus();
  }
  for (;;) {
    signal.throwIfAborted();
    const wait = { status, holdSinceMs: holds.get(item)?.since, now: awakeNow() };
    const { action, waitedMs } = decideOcrBackendHold(wait);
    if (action === 'proceed') return;
    if (action === 'retryable-timeout') {
      throw codedError(
        TIMEOUT_CODE,
        '识别引擎未就绪（等待超时），请稍后重试；本文件未判识别失败，任务会在引擎就绪后继续',
      );
    }
    const seconds = Math.max(1, Math.round(waitedMs / 1000));
    item.streamMessage = `识别引擎尚未就绪（已等待约 ${seconds} 秒），就绪后自动继续`;
    if (!holds.has(item)) holds.set(item, newHold());
    report(item, job.jobId, status);
    await pause(signal);
    status = await engineStatus();
  }
}

/** Whether a run failed only because the engine went away, and is worth another one. */
export async function waitsAgain(item: BatchItem, error: unknown): Promise<boolean> {
  const job = useAiJob().findAiJobDocument(item);
  if (!job || !isOcrPageFailedCode(codeOf(error))) return false;
  const status = await engineStatus();
  const wait = { status, holdSinceMs: holds.get(item)?.since, now: awakeNow() };
  if (decideOcrBackendHold(wait).action !== 'hold') return false;
  const own = holds.get(item) ?? newHold();
  holds.set(item, { ...own, retryCount: own.retryCount + 1 });
  report(item, job.jobId, status);
  return true;
}

export function endOcrWait(item: BatchItem, error?: unknown): void {
  const own = holds.get(item);
  if (!own) return;
  if (error) {
    own.failedWith = codeOf(error);
    return;
  }
  holds.delete(item);
  const job = useAiJob().findAiJobDocument(item);
  if (!job) return;
  pelno()
    .aiCollab.clearRecognitionHold({ jobId: job.jobId })
    .catch(() => {});
}

/** What the assistant is told of a document that was not recognised. */
export function recognitionFailureCodeOf(item: BatchItem): AiCollabFailureCode {
  const code = holds.get(item)?.failedWith;
  return code === TIMEOUT_CODE || isOcrPageFailedCode(code)
    ? 'RECOGNITION_BACKEND_NOT_READY'
    : 'RECOGNITION_INCOMPLETE';
}

export const ocrWaitDiagnosticOf = async (item: BatchItem) => diagnosticOf(item, await engineStatus());
