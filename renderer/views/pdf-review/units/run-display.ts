// What the user is told about a detection that still runs, or that left something open.
import type { PdfImageOcrState } from '#renderer/review/components/sidebar/image-ocr-rows.ts';
import type { PdfReviewProps } from '#renderer/review/pages/page-review-contract.ts';
import { clamp } from '#shared/numbers.ts';
import { isOneOf } from '#shared/unknown-values.ts';

const OCR_STAGES = ['ocr', 'supplement', 'ocr-plan', 'ocr-prepare'];

type Run = Omit<PdfReviewProps, 'fileName'>;

const isOcrHalted = ({ pdfOcrControlState }: Run) => isOneOf(pdfOcrControlState, ['paused', 'skipped']);

function streamText({ entityStreamActive, streamProcessedPages = 0, streamTotalPages = 0 }: Run): string {
  if (!entityStreamActive || streamTotalPages < 1) return '';
  return `正在识别并高亮显示第 ${clamp(streamProcessedPages, 1, streamTotalPages)} / ${streamTotalPages} 页敏感信息`;
}

/** Empty when there is no banner. */
export function processingBannerOf(run: Run): string {
  if (run.recognition) return '';
  if (run.sealSupplementActive) return run.sealSupplementStatus || '正在补检印章，已有审查结果保留';
  if (isOcrHalted(run) && isOneOf(run.processingStage, OCR_STAGES)) return '';
  return run.processingBannerText?.trim() || streamText(run);
}

export function isSealCheckDeferred({
  sealProgress,
  entityStreamActive,
  sealSupplementActive,
}: Run): boolean {
  return sealProgress?.status === 'deferred' && !entityStreamActive && !sealSupplementActive;
}

export function imageOcrNoticeOf(run: Run): PdfImageOcrState | null {
  return isOcrHalted(run) && run.pdfOcrProgress && run.pdfOcrProgress.remainingCount > 0
    ? run.pdfOcrProgress
    : null;
}
