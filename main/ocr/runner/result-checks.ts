// Whether a script's answer is a result at all, and whether it is good enough to keep.
import { codeOf, messageOf } from '#shared/errors.ts';
import { isRecord, numberOf, textOf } from '#shared/unknown-values.ts';
import { failedOcrResult, type OcrImageResult } from '../ocr-result.ts';
import { repairGarbledOcrResult } from './garbled-text.ts';

const MIN_CONFIDENCE = 0.01;

function shouldFallback({ success, texts, meta }: OcrImageResult): boolean {
  return (
    !success ||
    !texts?.some(({ text }) => text.trim()) ||
    numberOf(meta?.total_chars) <= 0 ||
    numberOf(meta?.avg_confidence) <= MIN_CONFIDENCE
  );
}

/** An image without text is a good result too. */
export function isUsableResult(result: OcrImageResult): boolean {
  return result.success && (result.texts.length === 0 || !shouldFallback(result));
}

export function readOcrResult(answer: unknown, imagePath: string): OcrImageResult {
  const isWhole =
    isRecord(answer) &&
    typeof answer.success === 'boolean' &&
    isRecord(answer.meta) &&
    Array.isArray(answer.texts) &&
    answer.texts.every((line) => typeof line?.text === 'string');
  if (isWhole) return repairGarbledOcrResult(answer as unknown as OcrImageResult);
  const reason = isRecord(answer) && answer.success === false ? textOf(answer.error) : '';
  return failedOcrResult(imagePath, reason || 'OCR未返回有效页面结果');
}

export function validateBatchResults(answer: unknown, imagePaths: readonly string[]): OcrImageResult[] {
  if (!Array.isArray(answer) || answer.length !== imagePaths.length) throw new Error('OCR逐页结果数量不匹配');
  return answer.map((item, index) => readOcrResult(item, imagePaths[index]));
}

const RESOURCE_GATE = 'OCR_RESOURCE_GATE';

/** Why this machine reads no pictures at all; nothing for a failure of another kind. */
export function resourceGateReason(error: unknown): string | undefined {
  return codeOf(error) === RESOURCE_GATE ? messageOf(error).replace(/^\[\S+\] /, '') : undefined;
}

export function resourceGateFailureResult(
  imagePath: string,
  gate: { reasonCode?: string; message?: string },
): OcrImageResult {
  const message = gate.message || 'OCR 资源门槛不满足，已降级为仅文本层（跳过重 OCR）';
  return failedOcrResult(imagePath, `[${RESOURCE_GATE}:${gate.reasonCode}] ${message}`, RESOURCE_GATE);
}
