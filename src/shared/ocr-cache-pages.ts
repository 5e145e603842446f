// Recognised pages in the form that a workspace keeps, and back. Malformed input is made plain, never refused.

import type { Point } from './geometry/boxes.ts';
import type { PlacedOcrLine, ReadPicture } from './ocr-page.ts';
import { type Fields, isRecord, textOf } from './unknown-values.ts';

export interface OcrCachePage {
  pageNumber: number;
  ocrText?: string;
  pageWidth: number;
  pageHeight: number;
  lines: PlacedOcrLine[];
  pictures?: ReadPicture[];
}

export function serializeOcrCachePages(pages: unknown): OcrCachePage[] {
  return recordsOf(pages)
    .map((page) => plainPage(page, {}))
    .filter(({ pageNumber }) => Number.isFinite(pageNumber));
}

export function restoreOcrCachePages(stored: unknown): OcrCachePage[] {
  return recordsOf(stored).map((page) => plainPage(page, { confidence: 0 }));
}

function plainPage(page: Fields, withoutConfidence: { confidence?: number }): OcrCachePage {
  // One without a list of lines must not pass for a picture that says nothing.
  const pictures = recordsOf(page.pictures).flatMap(({ key, lines }) =>
    Array.isArray(lines) ? { key: textOf(key), lines: plainLines(lines, withoutConfidence) } : [],
  );
  return {
    pageNumber: Number(page.pageNumber),
    ...(typeof page.ocrText === 'string' && { ocrText: page.ocrText }),
    pageWidth: numeric(page.pageWidth),
    pageHeight: numeric(page.pageHeight),
    lines: plainLines(page.lines, withoutConfidence),
    ...(pictures.length > 0 && { pictures }),
  };
}

function plainLines(lines: unknown, withoutConfidence: { confidence?: number }): PlacedOcrLine[] {
  return recordsOf(lines).map((line) => {
    const { x, y, width, height } = isRecord(line.bbox) ? line.bbox : ({} as Fields);
    const confidence = Number(line.confidence);
    const charBoxes = recordsOf(line.charBoxes).map(({ char, bbox }) => ({
      char: textOf(char),
      bbox: Array.isArray(bbox)
        ? bbox.map((point) => (Array.isArray(point) ? [...point] : point) as Point)
        : [],
    }));
    return {
      text: textOf(line.text),
      bbox: { x: numeric(x), y: numeric(y), width: numeric(width), height: numeric(height) },
      ...(Number.isFinite(confidence) ? { confidence } : withoutConfidence),
      ...(charBoxes.length > 0 && { charBoxes }),
      ...(line.isPrint === true && { isPrint: true }),
    };
  });
}

function recordsOf(list: unknown): Fields[] {
  return Array.isArray(list) ? list.map((item) => (isRecord(item) ? item : {})) : [];
}

function numeric(value: unknown): number {
  const number = Number(value);
  return Number.isFinite(number) ? number : 0;
}
