// One process of a recognition script, and what it says of one image.
import { constants } from 'node:os';
import { basename, dirname } from 'node:path';
import { runProcess } from '#main/base/child-process.ts';
import { appendCrashLog, crashLogCode } from '#main/base/crash-log.ts';
import { codedError, messageOf } from '#shared/errors.ts';
import { textOf } from '#shared/unknown-values.ts';
import type { OcrImageResult, OcrRecognizeOptions } from '../ocr-result.ts';
import { buildOcrChildEnv } from './child-env.ts';
import { decodeOcrOutput } from './garbled-text.ts';
import { throwIfOcrAborted } from './ocr-abort.ts';
import { LEAST_OCR_MS } from './ocr-timeout.ts';
import { readOcrResult } from './result-checks.ts';
import { isOnnxScript, type OcrProgram } from './runner-setup.ts';
import { parseJsonRecord, parseProgressLine } from './script-protocol.ts';

export const MAX_ANSWER_BYTES = 400 * 1024 * 1024;
/**
 * Only the end of stderr is kept, and `describeExit` searches just that.
 */
const KEPT_LOG_BYTES = 1024 * 1024;
const GRACE_MS = 1000;

const OUT_OF_MEMORY = /MemoryError|out of memory/i;
const GPU_FAILURE = /CUDAError|CUDA error|cudaError/;
const NOT_IMPLEMENTED = /Unimplemented|NotImplementedError/;
const LOAD_FAILURE =
  /DLL load failed|ImportError|ModuleNotFoundError|msvcp140|找不到指定的模块|ERR_MODULE_NOT_FOUND|ERR_DLOPEN_FAILED/;

interface ScriptOutput {
  timedOut: boolean;
  code: number;
  stdout: string;
  stderr: string;
}

export type LoadFailureListener = (reason: string, stderr: string) => void;

/**
 * An explicit false wins over the default, which is on for the ONNX scripts and `paddle_ocr.py`
 * but off for `paddle_ocr_27.py`.
 */
export function wantsCharBoxes(script: string, options: OcrRecognizeOptions): boolean {
  return options.charBoxes ?? (isOnnxScript(script) || basename(script) === 'paddle_ocr.py');
}

/**
 * Throws on a time-out, a non-zero exit, output that is no JSON and an answer without `success`.
 * An answer with `success` but otherwise of the wrong shape doesn't throw: `readOcrResult` makes a
 * failed result of it.
 */
export async function runOcrOnce(
  program: OcrProgram,
  imagePath: string,
  options: OcrRecognizeOptions,
  onLoadFailure: LoadFailureListener,
): Promise<OcrImageResult> {
  const timeoutMs = options.timeoutMs ?? LEAST_OCR_MS;
  const output = await runScript(program, [imagePath], { ...options, timeoutMs }, 'OCR SUBPROCESS ERROR');
  // Must come before the exit code: a process killed at its limit can have code 137 too, which
  // `describeExit` would put down to memory.
  if (output.timedOut) {
    throw codedError(
      'OCR_TIMEOUT',
      `OCR超时（${timeoutMs / 1000}秒）。可能原因：1) CPU性能不足  2) 图片过大  3) 内存不足。建议：关闭其他程序释放资源，或降低图片分辨率后重试。`,
    );
  }
  if (output.code !== 0) throw codedError('OCR_FAILED', describeExit(output, onLoadFailure));
  let answer: { success?: unknown; error?: unknown } | null;
  try {
    answer = JSON.parse(output.stdout);
  } catch (error) {
    throw new Error(`Failed to parse OCR output: ${messageOf(error)}`);
  }
  if (!answer?.success) throw codedError('OCR_FAILED', textOf(answer?.error) || 'OCR识别失败');
  return readOcrResult(answer, imagePath);
}

/** `images`: one path, or `--images` and a list of them. */
export async function runScript(
  { interpreter, script, modelDir }: OcrProgram,
  images: readonly string[],
  options: OcrRecognizeOptions,
  logLabel: string,
): Promise<ScriptOutput> {
  const { lang, cancelSignal, onProgress } = options;
  const args = [script, ...images];
  if (modelDir) args.push('--model-dir', modelDir);
  if (lang) args.push('--lang', lang);
  if (wantsCharBoxes(script, options)) args.push('--char-boxes');
  // Progress comes over stderr, which leaves stdout to the JSON answer. Other lines are passed
  // over here but stay in the log that `describeExit` searches.
  const onLine = (line: string) => {
    const progress = parseProgressLine(line);
    if (progress) onProgress?.(progress);
  };
  const { ending, exitCode, exitSignal, stdout, stderr, startError } = await runProcess(interpreter, args, {
    cwd: dirname(script),
    env: buildOcrChildEnv(),
    limitMs: options.timeoutMs,
    graceMs: GRACE_MS,
    signal: cancelSignal,
    stdout: { maxBytes: MAX_ANSWER_BYTES },
    stderr: { keepLastBytes: KEPT_LOG_BYTES, onLine },
  });
  // A cancelled process may also end abnormally, so the signal is asked before the ending is read
  // as a failure.
  throwIfOcrAborted(cancelSignal);
  if (startError) {
    appendCrashLog(`${logLabel}: ${crashLogCode(startError)}`);
    throw codedError('OCR_RUNTIME_UNAVAILABLE', startError.message, { cause: startError });
  }
  // With a signal and no exit code, SIGTERM gives 128 + 15 = 143. With neither, SIGKILL is
  // assumed.
  return {
    timedOut: ending === 'time-limit',
    // As a shell counts: a process that the system killed has 137.
    code: exitCode ?? 128 + constants.signals[exitSignal ?? 'SIGKILL'],
    stdout: decodeOcrOutput(stdout),
    stderr: decodeOcrOutput(stderr),
  };
}

/**
 * The first match wins, so the order matters: exit code 137 with `out of memory` in stderr gets
 * the advice to close other programs, and without it the text on a killed process.
 */
function describeExit({ code, stdout, stderr }: ScriptOutput, onLoadFailure: LoadFailureListener): string {
  const base = `OCR识别失败（退出码: ${code}）`;
  if (OUT_OF_MEMORY.test(stderr)) return `${base}\n原因：内存不足。建议：关闭其他程序后重试。`;
  if (code === 137 || code === 9) return `${base}\n原因：进程被系统强制终止（可能是内存不足）。`;
  if (GPU_FAILURE.test(stderr)) return `${base}\n原因：GPU/CUDA 运行时错误，已尝试 CPU 模式。`;
  if (NOT_IMPLEMENTED.test(stderr)) return `${base}\n原因：OCR 引擎内部错误，请重试。`;
  // Only code 1 goes on to the load check and the script's own error; another code gets the bare
  // text.
  if (code !== 1) return base;
  if (LOAD_FAILURE.test(stderr)) {
    // The runner starts a diagnostic report from this and doesn't wait for it. The reason reads
    // `exit_code_1_dll_import`.
    onLoadFailure(`exit_code_${code}_dll_import`, stderr);
    return [
      'OCR 组件初始化失败\n',
      '可能原因：安装不完整或系统环境异常。',
      '请尝试以下步骤：',
      '1. 从官方渠道获取安装包，在原位置重新安装；无需先删除审查文件',
      '2. 检查杀毒软件是否拦截了本应用的进程',
      '3. 如仍无法解决，请联系技术支持并提供此错误码\n',
      `错误码: OCR-INIT-${code}`,
    ].join('\n');
  }
  const answer = parseJsonRecord(stdout);
  const kind = answer?.error_type ? `[${answer.error_type}] ` : '';
  // The limit of 200 characters includes the bracketed kind. Stdout that isn't one JSON object
  // leaves the detail empty.
  const detail =
    answer?.error && !answer.success ? `\n错误详情：${`${kind}${answer.error}`.slice(0, 200)}` : '';
  return `OCR 识别出错（内部错误 ${code}）${detail}\n请重试，如反复出现请联系技术支持。`;
}
