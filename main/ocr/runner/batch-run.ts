// A list of images without the daemon: spread over some processes, and what failed there given to the fallback.
// For callers outside the application.
import { codedError } from '#shared/errors.ts';
import { getOcrPerfSetup } from '../engines/resource-tiers.ts';
import { failedOcrResult, type OcrImageResult, type OcrRecognizeOptions } from '../ocr-result.ts';
import { rethrowCancellation, throwIfOcrAborted } from './ocr-abort.ts';
import { LEAST_OCR_MS } from './ocr-timeout.ts';
import { isUsableResult, validateBatchResults } from './result-checks.ts';
import { fallbackProgram, mainProgram, type OcrProgram, type OcrSetup } from './runner-setup.ts';
import { runScript } from './script-run.ts';

/** Every process loads the models, which fewer images don't pay for. */
const IMAGES_PER_GROUP = 4;
const MIN_IMAGES_TO_SPLIT = 8;
/** Windows starts no program with more than 32,767 characters behind it, and each quotation mark counts twice. */
const MAX_LIST_LENGTH = 20_000;
const NO_FALLBACK_CODE = 'OCR_FALLBACK_UNAVAILABLE';
const NO_FALLBACK_TEXT = `[${NO_FALLBACK_CODE}] 图片文字识别未完成：ONNX 识别引擎本次没有给出可用结果，且本版本不再附带旧版识别引擎兜底。请重试；若反复出现，请联系技术支持。`;

/** `read`: what the daemon has answered for all images, if it did. */
export async function completeBatch(
  setup: OcrSetup,
  imagePaths: readonly string[],
  read: OcrImageResult[] | undefined,
  options: OcrRecognizeOptions,
): Promise<OcrImageResult[]> {
  let results = read;
  let failure: unknown;
  try {
    results ??= await runOcrBatchParallel(mainProgram(setup), imagePaths, options);
  } catch (error) {
    rethrowCancellation(error, options.cancelSignal);
    failure = error;
  }
  throwIfOcrAborted(options.cancelSignal);
  if (results?.every(isUsableResult)) return results;
  if (setup.cpuFallbackClosed) {
    if (!results) throw failure ?? new Error(NO_FALLBACK_TEXT);
    return results.map((result, index) =>
      result.success && !isUsableResult(result)
        ? failedOcrResult(imagePaths[index], NO_FALLBACK_TEXT, NO_FALLBACK_CODE)
        : result,
    );
  }
  const fallback = fallbackProgram(setup);
  if (fallback) return readOpenImages(fallback, imagePaths, results, options);
  if (!results) throw failure ?? new Error('批量OCR未完成');
  return results;
}

async function readOpenImages(
  fallback: OcrProgram,
  imagePaths: readonly string[],
  results: OcrImageResult[] | undefined,
  options: OcrRecognizeOptions,
): Promise<OcrImageResult[]> {
  const open = imagePaths.filter((_path, index) => !results || !isUsableResult(results[index]));
  let second: OcrImageResult[];
  try {
    second = (await runOcrBatch(fallback, open, options)).map((result) =>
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

/** As many processes at once as this machine's tier allows. The results are in the order of the images. */
export async function runOcrBatchParallel(
  program: OcrProgram,
  imagePaths: readonly string[],
  options: OcrRecognizeOptions,
): Promise<OcrImageResult[]> {
  const { batchConcurrency } = getOcrPerfSetup().params;
  const count = Math.min(batchConcurrency, Math.ceil(imagePaths.length / IMAGES_PER_GROUP));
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

/** One process for all images, or several in turn for more paths than a command line holds. */
export async function runOcrBatch(
  program: OcrProgram,
  imagePaths: readonly string[],
  options: OcrRecognizeOptions,
): Promise<OcrImageResult[]> {
  throwIfOcrAborted(options.cancelSignal);
  if (imagePaths.length === 0) return [];
  const list = JSON.stringify(imagePaths);
  if (list.length > MAX_LIST_LENGTH && imagePaths.length > 1) {
    const middle = Math.ceil(imagePaths.length / 2);
    const first = await runOcrBatch(program, imagePaths.slice(0, middle), options);
    return [...first, ...(await runOcrBatch(program, imagePaths.slice(middle), options))];
  }
  const timeoutMs = options.timeoutMs ?? LEAST_OCR_MS * imagePaths.length;
  const { timedOut, code, stdout, stderr } = await runScript(
    program,
    ['--images', list],
    { ...options, timeoutMs, onProgress: undefined },
    'OCR BATCH ERROR',
  );
  if (timedOut) {
    throw codedError('OCR_TIMEOUT', `批量OCR超时（${timeoutMs / 1000}秒，共 ${imagePaths.length} 张图片）`);
  }
  if (code !== 0) throw new Error(`批量OCR进程退出码: ${code}\n${stderr.slice(0, 400)}`);
  try {
    return validateBatchResults(JSON.parse(stdout), imagePaths);
  } catch (cause) {
    throw new Error('批量OCR结果解析失败：组件未返回完整的逐页结果', { cause });
  }
}
