// Pages whose findings can't be relied on, in the words in which the review and the export name them.

import { entityPageNumber } from '#renderer/review/model/entities/pages/unlocated.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { pageListLabel } from '#renderer/review/policy/recognition-progress.ts';
import { fieldsOf } from '#shared/unknown-values.ts';
import { sanitizePageNumbers } from '../geometry/page-numbers.ts';

/** "page-3:native_visual_text_conflict" */
const TEXT_CONFLICT = /^page-(\d+):native_visual_text_conflict$/;

/** Where the file's own text and what OCR read differ. */
export function uncertainOcrPages(
  warnings: readonly string[],
  masked: () => readonly ReviewEntity[],
): number[] {
  const named = sanitizePageNumbers(warnings.map((warning) => TEXT_CONFLICT.exec(warning)?.[1]));
  if (named.length === 0) return [];
  const isUncertain = (entity: ReviewEntity) =>
    [entity, entity.meta].some((fields) => fieldsOf(fields).pdfSourceRole === 'uncertain_ocr');
  const holding = new Set(masked().filter(isUncertain).map(entityPageNumber));
  return named.filter((page) => holding.has(page));
}

const noteFor = (text: string) => (pages: readonly number[]) =>
  pages.length > 0 ? `第 ${pageListLabel(pages)} 页${text}` : '';

/** The user turned them, and with that the marks went. */
export const turnedPagesNote = noteFor('旋转后未重新识别，请手动补录需要遮盖的敏感信息');
export const uncertainPagesNote = noteFor('的文字识别存在差异，请对照原页重点核对候选信息');
