// What the user is told about a detection that still runs, or that left something open.
import type { PdfImageOcrState } from '#renderer/review/components/sidebar/image-ocr-rows.ts';
import { entityPageNumber } from '#renderer/review/model/entities/pages/unlocated.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { sanitizePageNumbers } from '#renderer/review/pages/geometry/page-numbers.ts';
import type { PdfReviewProps } from '#renderer/review/pages/page-review-contract.ts';
import { clamp } from '#shared/numbers.ts';
import { fieldsOf, isOneOf } from '#shared/unknown-values.ts';

const OCR_STAGES = ['ocr', 'supplement', 'ocr-plan', 'ocr-prepare'];
/** "page-3:native_visual_text_conflict" */
const TEXT_CONFLICT = /^page-(\d+):native_visual_text_conflict$/;
const MOST_NAMED_PAGES = 6;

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

/** Where the file's own text and what OCR read differ. */
export function uncertainOcrPages(warnings: readonly string[], masked: readonly ReviewEntity[]): number[] {
  const named = sanitizePageNumbers(warnings.map((warning) => TEXT_CONFLICT.exec(warning)?.[1]));
  if (named.length === 0) return [];
  const isUncertain = (entity: ReviewEntity) =>
    [entity, entity.meta].some((fields) => fieldsOf(fields).pdfSourceRole === 'uncertain_ocr');
  const holding = new Set(masked.filter(isUncertain).map(entityPageNumber));
  return named.filter((page) => holding.has(page));
}

export function namedPages(pages: readonly number[]): string {
  return `${pages.slice(0, MOST_NAMED_PAGES).join('、')}${pages.length > MOST_NAMED_PAGES ? '等' : ''}`;
}
