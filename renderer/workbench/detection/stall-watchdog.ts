import { CodedError } from '#shared/errors.ts';

const CHECK_MS = 5000;
const SILENT_LIMIT_MS = 120_000;

export interface StallWatchdog {
  /** Fires, with the failure as its reason, when the back end has said nothing for too long. */
  signal: AbortSignal;
  markProgressSignal(): void;
  stop(): void;
}

/** Counts checks instead of reading the clock, so that a machine that slept is not taken for a stalled run. */
export function startStallWatchdog(): StallWatchdog {
  const controller = new AbortController();
  let silentChecks = 0;
  const timer = setInterval(() => {
    if (silentChecks++ * CHECK_MS < SILENT_LIMIT_MS) return;
    clearInterval(timer);
    const text = '识别长时间无进展，已停止等待；可重试（缓存会保留已完成部分）';
    controller.abort(new CodedError('OCR_RESULT_SILENT', text));
  }, CHECK_MS);
  return {
    signal: controller.signal,
    markProgressSignal: () => {
      silentChecks = 0;
    },
    stop: () => clearInterval(timer),
  };
}
