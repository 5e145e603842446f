// Old Word and WPS files are converted while they are registered, which takes seconds each and reports nothing.
// The user gets an estimate that only counts down and a bar that only grows.
import { computed, onScopeDispose, shallowRef } from 'vue';

const TICK_MS = 250;
const GUESSED_FILE_MS = 2000;
const SHORTEST_FILE_MS = 500;
/** The rest of a file's share waits for its end. */
const GUESSED_SHARE = 0.9;
const OVERLAY_FILES = 3;
const OVERLAY_AFTER_MS = 2000;

export interface ConversionEstimate {
  total: number;
  completed: number;
  percent: number;
  startedAt: number;
  currentStartedAt: number;
  completedDurationMs: number;
  remainingMs: number;
  elapsedMs: number;
  currentFileName: string;
}

export interface ConversionStatus {
  title: string;
  eta: string;
  percent: number;
  fileName: string;
  /** The wait is long enough to cover the screen. */
  isLong: boolean;
}

function updateConversionEta(estimate: ConversionEstimate, now: number): ConversionEstimate {
  const { total, completed, completedDurationMs } = estimate;
  const perFile =
    completed > 0 ? Math.max(SHORTEST_FILE_MS, completedDurationMs / completed) : GUESSED_FILE_MS;
  const elapsedMs = Math.max(0, now - estimate.startedAt);
  const inCurrent = now - estimate.currentStartedAt;
  const hasFilesLeft = completed < total;
  const expected = hasFilesLeft ? Math.max(0, perFile - inCurrent) + (total - completed - 1) * perFile : 0;
  const countedDown = Math.max(0, estimate.remainingMs - Math.max(0, elapsedMs - estimate.elapsedMs));
  const share = hasFilesLeft ? Math.min(GUESSED_SHARE, inCurrent / perFile) : 0;
  return {
    ...estimate,
    elapsedMs,
    remainingMs: Math.min(countedDown, Math.round(expected)),
    percent: Math.max(estimate.percent, Math.round(((completed + share) / total) * 100)),
  };
}

function statusOf(estimate: ConversionEstimate): ConversionStatus {
  const { total, completed, remainingMs, elapsedMs, startedAt, currentStartedAt } = estimate;
  const seconds = (milliseconds: number) => Math.max(1, Math.ceil(milliseconds / 1000));
  return {
    title: `正在读取并解析 Word/WPS 文档（${Math.min(total, completed + 1)}/${total}）`,
    eta:
      remainingMs < 1000
        ? `当前文档已处理 ${seconds(startedAt + elapsedMs - currentStartedAt)} 秒，仍在转换和校验`
        : `预计还需 ${seconds(remainingMs)} 秒`,
    percent: estimate.percent,
    fileName: estimate.currentFileName,
    isLong: total >= OVERLAY_FILES || elapsedMs >= OVERLAY_AFTER_MS,
  };
}

export function useConversionEstimate() {
  const estimate = shallowRef<ConversionEstimate | null>(null);
  let timer: ReturnType<typeof setInterval> | undefined;

  function tick(changes?: Partial<ConversionEstimate>): void {
    if (estimate.value) estimate.value = updateConversionEta({ ...estimate.value, ...changes }, Date.now());
  }

  function start(fileNames: readonly string[]): void {
    stop();
    if (fileNames.length === 0) return;
    const now = Date.now();
    estimate.value = {
      total: fileNames.length,
      completed: 0,
      percent: 0,
      startedAt: now,
      currentStartedAt: now,
      completedDurationMs: 0,
      remainingMs: GUESSED_FILE_MS * fileNames.length,
      elapsedMs: 0,
      currentFileName: fileNames[0],
    };
    timer = setInterval(() => tick(), TICK_MS);
  }

  /** A conversion that fails has taken its time too. */
  async function measure<Result>(fileName: string, convert: () => Promise<Result>): Promise<Result> {
    const { startedAt: run } = estimate.value ?? {};
    const begin = Date.now();
    tick({ currentFileName: fileName, currentStartedAt: begin });
    try {
      return await convert();
    } finally {
      const current = estimate.value;
      if (current && current.startedAt === run) {
        tick({
          completed: Math.min(current.total, current.completed + 1),
          completedDurationMs: current.completedDurationMs + Date.now() - begin,
          currentStartedAt: Date.now(),
        });
      }
    }
  }

  function stop(): void {
    clearInterval(timer);
    estimate.value = null;
  }

  onScopeDispose(stop);
  return { status: computed(() => estimate.value && statusOf(estimate.value)), start, measure, stop };
}
