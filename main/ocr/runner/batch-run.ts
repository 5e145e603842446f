// A list of images without the daemon: spread over some processes, and what failed there given to the fallback.
import { failedOcrResult, type OcrImageResult, type OcrRecognizeOptions } from '../ocr-result.ts';
import { rethrowCancellation, throwIfOcrAborted } from './ocr-abort.ts';
import { isUsableResult } from './result-checks.ts';
import { fallbackProgram, type OcrProgram, type OcrSetup } from './runner-setup.ts';
import { runOcrBatch } from './script-run.ts';

/** Every process loads the models, which fewer images don't pay for. */
const IMAGES_PER_GROUP = 4;
const MIN_IMAGES_TO_SPLIT = 8;
const NO_FALLBACK_CODE = 'OCR_FALLBACK_UNAVAILABLE';
const NO_FALLBACK_TEXT = `[${NO_FALLBACK_CODE}] 图片文字识别未完成：ONNX 识别引擎本次没有给出可用结果，且本版本不再附带旧版识别引擎兜底。请重试；若反复出现，请联系技术支持。`;

/** Results for all images, or why there are none. */
export interface PrimaryOutcome {
  results?: OcrImageResult[];
  error?: unknown;
}

export async function runOcrBatchParallel(
  program: OcrProgram,
  imagePaths: readonly string[],
  options: OcrRecognizeOptions,
  concurrency: number,
): Promise<OcrImageResult[]> {
  const count = Math.min(concurrency, Math.ceil(imagePaths.length / IMAGES_PER_GROUP));
  if (count <= 1 || imagePaths.length < MIN_IMAGES_TO_SPLIT) return runOcrBatch(program, imagePaths, options);
  const groups = await Promise.allSettled(
    Array.from({ length: count }, (_, group) =>
      runOcrBatch(
        program,
        imagePaths.filter((_path, index) => index % count === group),
        options,
      ),
    ),
  );
  throwIfOcrAborted(options.cancelSignal);
  if (groups.every((group) => group.status === 'rejected')) throw groups[0].reason;
  return imagePaths.map((path, index) => {
    const group = groups[index % count];
    return group.status === 'fulfilled'
      ? group.value[Math.floor(index / count)]
      : failedOcrResult(path, '批量OCR该组未完成');
  });
}

export async function completeWithFallback(
  setup: OcrSetup,
  imagePaths: readonly string[],
  { results, error }: PrimaryOutcome,
  options: OcrRecognizeOptions,
): Promise<OcrImageResult[]> {
  if (results?.every(isUsableResult)) return results;
  if (setup.cpuFallbackClosed) {
    if (!results) throw error ?? new Error(NO_FALLBACK_TEXT);
    return results.map((result, index) =>
      result.success && !isUsableResult(result)
        ? failedOcrResult(imagePaths[index], NO_FALLBACK_TEXT, NO_FALLBACK_CODE)
        : result,
    );
  }
  const program = fallbackProgram(setup);
  if (!program) {
    if (!results) throw error ?? new Error('批量OCR未完成');
    return results;
  }
  const open = imagePaths.filter((_, index) => !results || !isUsableResult(results[index]));
  let second: OcrImageResult[];
  try {
    second = (await runOcrBatch(program, open, options)).map((result) =>
      isUsableResult(result)
        ? result
        : { ...result, success: false, error: result.error || 'CPU兜底未返回可用识别结果' },
    );
  } catch (cause) {
    rethrowCancellation(cause, options.cancelSignal);
    if (!results) throw new Error('主OCR和CPU兜底均未完成，请重试', { cause });
    const failure = {
      success: false,
      error: 'CPU兜底未完成，该页识别失败，请重试',
      error_type: 'OCR_FALLBACK_FAILED',
    };
    return results.map((result) => (isUsableResult(result) ? result : { ...result, ...failure }));
  }
  let next = 0;
  return results?.map((result) => (isUsableResult(result) ? result : second[next++])) ?? second;
}
