// The steps and pages of a recognition run, and its wait for the OCR back end.

import type { SealProgress } from '#bridge/contract/detection.ts';
import { normalizePageNumberList } from '#shared/geometry/mask-geometry.ts';

const OCR_BACKEND_HOLD_LIMIT_MS = 120_000;

const PREPARING_STAGES = ['warmup', 'init', 'parse', 'read'];
const FINISHING_STAGES = ['render', 'finalize', 'finalizing'];
const LISTED_PAGES = 6;

type Pages = readonly number[];

export function recognitionStepOfStage(stage = ''): 1 | 2 | 3 {
  const name = stage.trim().toLowerCase();
  if (PREPARING_STAGES.includes(name)) return 1;
  return FINISHING_STAGES.includes(name) ? 3 : 2;
}

export function mergeCompletedOcrPages(
  completed: Pages,
  targets: Pages,
  outcome?: { completedPageNumbers?: Pages; failures?: readonly { pageNumber: number }[] } | null,
): number[] {
  const done = new Set([...completed, ...(outcome?.completedPageNumbers ?? [])]);
  for (const { pageNumber } of outcome?.failures ?? []) done.delete(pageNumber);
  return normalizePageNumberList(targets).filter((page) => done.has(page));
}

export function pendingRecognitionPages(
  completed: Pages,
  targets: Pages,
  totalPages: number | null | undefined,
  deleted: Pages = [],
  targetsOnly = false,
): number[] {
  let pages = normalizePageNumberList(targets);
  if (pages.length === 0 && !targetsOnly)
    pages = Array.from({ length: totalPages ?? 0 }, (_, index) => index + 1);
  const settled = new Set([...completed, ...deleted]);
  return pages.filter((page) => !settled.has(page));
}

export function incompletePagesNotice(pages: Pages): string {
  if (pages.length === 0) return '';
  return `第 ${pages.join('、')} 页未完成自动识别。这些页面仅应用已有遮盖，其余内容保留原样，请人工检查。`;
}

export function pageListLabel(pages: Pages): string {
  const distinct = normalizePageNumberList(pages);
  return distinct.slice(0, LISTED_PAGES).join('、') + (distinct.length > LISTED_PAGES ? '等' : '');
}

/** Of a search for seals that no further one can complete; empty for any other. */
export function largePagesNote(
  { completedPageNumbers, oversizePageNumbers = [] }: SealProgress,
  totalPages: number,
  deleted?: Pages,
): string {
  const open = pendingRecognitionPages(completedPageNumbers, [], totalPages, deleted);
  if (open.length === 0 || !open.every((page) => oversizePageNumbers.includes(page))) return '';
  return `第 ${pageListLabel(open)} 页幅面过大，无法自动检查印章，请人工检查`;
}

export function decideOcrBackendHold(wait: {
  status: { state: string };
  holdSinceMs?: number | null;
  now: number;
}): {
  action: 'proceed' | 'hold' | 'retryable-timeout';
  waitedMs: number;
} {
  const waitedMs = Math.max(0, wait.now - (wait.holdSinceMs ?? wait.now));
  if (wait.status.state === 'ready') return { action: 'proceed', waitedMs };
  return { action: waitedMs < OCR_BACKEND_HOLD_LIMIT_MS ? 'hold' : 'retryable-timeout', waitedMs };
}

export function isOcrPageFailedCode(code: string | undefined): boolean {
  return code === 'OCR_PAGE_FAILED';
}

export function ocrBackendWaitDiagnostic(wait: {
  status: { state: string };
  waitedMs: number;
  imageLike?: boolean;
  pageCount?: number;
  retryCount?: number;
}) {
  const whole = (value = 0) => Math.max(0, Math.trunc(value) || 0);
  return {
    ocrBackendState: wait.status.state,
    waitedMs: whole(wait.waitedMs),
    imageLike: wait.imageLike === true,
    ...(Number.isFinite(wait.pageCount) && { pageCount: whole(wait.pageCount) }),
    retryCount: whole(wait.retryCount),
  };
}
