// What a document keeps of its text recognition.

import {
  demand,
  demandBox,
  demandNumber,
  demandNumbers,
  demandText,
  isAbsentOr,
  isAbsentOrOneOf,
  isIntegerIn,
  isList,
  isText,
} from '../demand.ts';
import type { OcrCachePage } from '../ocr-cache-pages.ts';
import { isOneOf, isRecord } from '../unknown-values.ts';
import { type PdfOcrProgress, type RecognitionProgress, VISUAL_MARKS } from './documents.ts';

export function validateOcrCachePages(pages: unknown): asserts pages is OcrCachePage[] {
  demand(isList(pages), 'ocrCachePages must be an array');
  for (const page of pages) {
    demand(isRecord(page), 'ocrCachePages page must be an object');
    demandNumbers(page, 'pageNumber', 'pageWidth', 'pageHeight');
    demand(isAbsentOr(page.ocrText, isText), 'ocrCachePages page.ocrText must be a string if present');
    checkLines(page.lines, 'page');
    const { pictures = [] } = page;
    demand(isList(pictures), 'ocrCachePages page.pictures must be an array if present');
    for (const picture of pictures) {
      demand(isRecord(picture) && isText(picture.key), 'ocrCachePages picture must have a key');
      checkLines(picture.lines, 'picture');
    }
  }
}

function checkLines(lines: unknown, owner: string): void {
  demand(isList(lines), `ocrCachePages ${owner}.lines must be an array`);
  for (const line of lines) {
    demand(isRecord(line), 'ocrCachePages line must be an object');
    demandBox(line.bbox);
    demand(isAbsentOr(line.charBoxes, isList), 'ocrCachePages line.charBoxes must be an array if present');
  }
}

export function validatePdfOcrProgress(progress: unknown): asserts progress is PdfOcrProgress {
  demand(isRecord(progress), 'pdfOcrProgress must be an object');
  demand(progress.schemaVersion === 1, 'pdfOcrProgress schemaVersion is unsupported');
  demand(isOneOf(progress.status, ['incomplete', 'complete']), 'pdfOcrProgress status is invalid');
  const totalPages = demandNumber(progress, 'totalPages');
  demand(isIntegerIn(totalPages, 1), 'pdfOcrProgress totalPages must be a positive integer');
  demand(
    isAbsentOrOneOf(progress.controlState, ['running', 'paused', 'skipped', 'complete']),
    'pdfOcrProgress controlState is invalid',
  );
  demand(isAbsentOrOneOf(progress.mode, ['supplement', 'required']), 'pdfOcrProgress mode is invalid');
  const isPage = (number: unknown) => isIntegerIn(number, 1, totalPages);
  const { targetPageNumbers = [], completedPageNumbers, repeatedImageGroups = [] } = progress;
  demand(isList(targetPageNumbers), 'pdfOcrProgress targetPageNumbers must be an array');
  demand(targetPageNumbers.every(isPage), 'pdfOcrProgress target page number is invalid');
  demand(isList(completedPageNumbers), 'pdfOcrProgress completedPageNumbers must be an array');
  demand(completedPageNumbers.every(isPage), 'pdfOcrProgress completed page number is invalid');
  const { recognizedPageNumbers: recognized = [] } = progress;
  demand(isList(recognized) && recognized.every(isPage), 'pdfOcrProgress recognized page number is invalid');
  demand(isList(repeatedImageGroups), 'pdfOcrProgress repeatedImageGroups must be an array');
  checkImageGroups(repeatedImageGroups, isPage);
  demandText(progress, 'updatedAt');
}

function checkImageGroups(groups: unknown[], isPage: (number: unknown) => boolean): void {
  const ids = new Set<string>();
  for (const group of groups) {
    demand(isRecord(group), 'pdfOcrProgress repeated image group must be an object');
    const id = demandText(group, 'id');
    demand(id !== '' && !ids.has(id), 'pdfOcrProgress repeated image group id is invalid');
    ids.add(id);
    const [pageWidth, pageHeight] = demandNumbers(group, 'pageWidth', 'pageHeight');
    demand(pageWidth > 0 && pageHeight > 0, 'pdfOcrProgress repeated image page size is invalid');
    const { pageNumbers, bbox } = group;
    demand(
      isList(pageNumbers) && pageNumbers.length >= 2,
      'pdfOcrProgress repeated image pageNumbers are invalid',
    );
    demand(
      pageNumbers.every(isPage) && new Set(pageNumbers).size === pageNumbers.length,
      'pdfOcrProgress repeated image page number is invalid',
    );
    demand(
      pageNumbers.includes(demandNumber(group, 'representativePageNumber')),
      'pdfOcrProgress repeated image representative page is invalid',
    );
    demandBox(bbox);
    const { x, y, width, height } = bbox;
    demand(
      x >= 0 && y >= 0 && width > 0 && height > 0 && x + width <= pageWidth && y + height <= pageHeight,
      'pdfOcrProgress repeated image bbox is invalid',
    );
  }
}

/** A checked copy, without any field that the record doesn't have. */
export function normalizePdfOcrProgress(progress: unknown): PdfOcrProgress {
  validatePdfOcrProgress(progress);
  const { status, controlState, mode, totalPages, targetPageNumbers, updatedAt } = progress;
  const repeatedImageGroups = (progress.repeatedImageGroups ?? []).map(({ bbox, ...group }) => ({
    id: group.id,
    pageNumbers: [...group.pageNumbers],
    representativePageNumber: group.representativePageNumber,
    pageWidth: group.pageWidth,
    pageHeight: group.pageHeight,
    bbox: { x: bbox.x, y: bbox.y, width: bbox.width, height: bbox.height },
  }));
  return {
    schemaVersion: 1,
    status,
    ...(controlState && { controlState }),
    ...(mode && { mode }),
    totalPages,
    ...(targetPageNumbers && { targetPageNumbers: [...targetPageNumbers] }),
    completedPageNumbers: [...progress.completedPageNumbers],
    ...(progress.recognizedPageNumbers && { recognizedPageNumbers: [...progress.recognizedPageNumbers] }),
    ...(repeatedImageGroups.length > 0 && { repeatedImageGroups }),
    updatedAt,
  };
}

export function validateRecognitionProgress(progress: unknown): asserts progress is RecognitionProgress {
  demand(isRecord(progress), 'recognitionProgress must be an object');
  const { status, stopReason, warnings = [], uncheckedVisualTypes: unchecked = [] } = progress;
  demand(progress.schemaVersion === 1, 'recognitionProgress schemaVersion is unsupported');
  demand(isOneOf(status, ['pending', 'incomplete', 'complete']), 'recognitionProgress status is invalid');
  demand(isAbsentOrOneOf(stopReason, ['user-cancel']), 'recognitionProgress stopReason is invalid');
  demand(
    !stopReason || status !== 'complete',
    'recognitionProgress cannot be complete after user cancellation',
  );
  const processedPages = demandNumber(progress, 'processedPages');
  demand(isIntegerIn(processedPages, 0), 'recognitionProgress processedPages must be a non-negative integer');
  demand(
    progress.totalPages === null ||
      isIntegerIn(demandNumber(progress, 'totalPages'), Math.max(1, processedPages)),
    'recognitionProgress totalPages is invalid',
  );
  demand(
    isList(warnings) && warnings.every((warning) => warning === 'seal_manual_review_required'),
    'recognitionProgress warnings are invalid',
  );
  demand(
    isList(unchecked) && unchecked.every((type) => isOneOf(type, VISUAL_MARKS)),
    'recognitionProgress uncheckedVisualTypes are invalid',
  );
  demandText(progress, 'updatedAt');
}
