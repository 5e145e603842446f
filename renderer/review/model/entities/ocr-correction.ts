// The user may correct what OCR read. The finding stays where it is, and both readings stay with it.

import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import type { OcrTextCorrection } from '#shared/entities/pii-match.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { normalizePattern } from '#shared/workspace/correction-patterns.ts';
import type { ReviewEntity } from '../review-entity.ts';

const TEXT_SOURCES = ['pdf_native_text', 'pdf_image_ocr', 'page_ocr'] as const;
type EntityTextSource = (typeof TEXT_SOURCES)[number];
type PdfType = 'text' | 'scanned' | 'hybrid' | null | undefined;
type Read = Partial<ReviewEntity>;

export interface OcrCorrectionRequest {
  recognizedText: string;
  correctedText: string;
  targetType: string;
  source: OcrTextCorrection['source'];
  correctedAt?: string;
}

export function getOcrTextCorrection(entity: Read): OcrTextCorrection | null {
  // It may come from a stored review, whose corrections nobody has checked.
  const stored: Partial<OcrTextCorrection> | undefined =
    entity.meta?.ocrTextCorrection ?? entity.ocrTextCorrection;
  const recognizedText = stored?.recognizedText?.trim();
  const correctedText = stored?.correctedText?.trim();
  if (!stored || !recognizedText || !correctedText) return null;
  const type = entity.type || 'other';
  return {
    recognizedText,
    correctedText,
    originalType: stored.originalType || type,
    correctedType: stored.correctedType || type,
    source: stored.source === 'manual-draw' ? 'manual-draw' : 'highlight-context-menu',
    correctedAt: stored.correctedAt ?? '',
  };
}

export function getRecognizedEntityText(entity: Read): string {
  const uncorrected = entity.meta?.recognizedText || entity.recognizedText || entity.original || entity.text;
  return getOcrTextCorrection(entity)?.recognizedText ?? uncorrected?.trim() ?? '';
}

/** The text by which the finding is searched, exempted and exported. */
export function getEffectiveEntityText(entity: Read): string {
  return getOcrTextCorrection(entity)?.correctedText ?? (entity.text || entity.original || '').trim();
}

export function isSameRecognizedEntity(entity: Read, recognizedText: string, targetType: string): boolean {
  return (
    !hasOnlyLabel({ ...entity, type: entity.type ?? '' }) &&
    normalizePattern(getRecognizedEntityText(entity)) === normalizePattern(recognizedText) &&
    normalizeEntityType(entity.type) === normalizeEntityType(targetType)
  );
}

function hasOcrSigns({ region, meta = {} }: Read): boolean {
  return (
    isOneOf(meta.source, ['text_pdf_image_ocr', 'ocr']) ||
    meta.region === 'image_ocr' ||
    region === 'image_ocr' ||
    meta.sourceTextSpace === 'normalized_ocr' ||
    (meta.ocrImageWidth !== undefined && meta.ocrImageHeight !== undefined)
  );
}

function resolveEntityTextSource(entity: Read, pdfType?: PdfType): EntityTextSource {
  if (pdfType === 'text') return 'pdf_native_text';
  if (pdfType === 'scanned') return 'page_ocr';
  const stated = entity.meta?.textSource;
  if (isOneOf(stated, TEXT_SOURCES)) return stated;
  if (!hasOcrSigns(entity)) return 'pdf_native_text';
  return pdfType === 'hybrid' ? 'pdf_image_ocr' : 'page_ocr';
}

export function isOcrDerivedEntity(entity: Read, options: { pdfType?: PdfType } = {}): boolean {
  if ('pdfType' in options) return resolveEntityTextSource(entity, options.pdfType) !== 'pdf_native_text';
  return !!getOcrTextCorrection(entity) || hasOcrSigns(entity);
}

/** Answers with the corrected entity; the one given stays as it is. */
export function applyOcrTextCorrection<T extends ReviewEntity>(entity: T, request: OcrCorrectionRequest): T {
  const recognizedText = request.recognizedText.trim();
  const text = request.correctedText.trim();
  if (!recognizedText || !text) return entity;
  const type = request.targetType.trim() || entity.type || 'other';
  const folded = normalizeEntityType(type);
  const earlierState = entity.meta.reviewState;
  const meta: ReviewEntity['meta'] = {
    ...entity.meta,
    recognizedText,
    normalizedText: normalizePattern(text),
    ocrTextCorrection: {
      recognizedText,
      correctedText: text,
      originalType: getOcrTextCorrection(entity)?.originalType ?? entity.type,
      correctedType: type,
      source: request.source,
      correctedAt: request.correctedAt ?? new Date().toISOString(),
    },
    operationSource: 'user',
    reviewState: {
      ...earlierState,
      entityId: entity.id,
      status: earlierState?.status === 'user-added' ? 'user-added' : 'confirmed',
      operationSource: 'user',
      editedText: text,
      editedType: type,
      note: '用户修改OCR识别文字',
    },
  };
  if (folded === 'org_name') meta.fullName = text;
  const corrected: T = { ...entity, type, text, meta, confirmed: true, deleted: false };
  if (entity.masked !== undefined) corrected.masked = generateMaskedText(type, text);
  return corrected;
}

/** How many places a correction or addition beyond the one place touches. */
export function reviewAddedCount(counts: {
  source: OcrTextCorrection['source'];
  uncoveredCount: number;
  manualCurrentCount?: number;
  sameEntityCount?: number;
}): number {
  const present = counts.source === 'manual-draw' ? counts.manualCurrentCount : counts.sameEntityCount;
  return Math.max(0, counts.uncoveredCount) + (present ?? 0);
}

export function distinctCorrectionTexts(recognizedText: string, correctedText: string): string[] {
  const texts = [recognizedText.trim(), correctedText.trim()].filter(Boolean);
  return texts.length === 2 && normalizePattern(texts[0]) === normalizePattern(texts[1]) ? [texts[0]] : texts;
}
