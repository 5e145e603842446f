// Recognised lines made by hand: every character 20 pixels wide and high.
import type { OcrLine } from '#main/ocr/ocr-result.ts';
import type { ScannedPageContext } from '#main/ocr/pages/match-location.ts';
import type { OcrItem } from '#main/ocr/pages/ocr-items.ts';
import { buildScannedPdfOcrPageText } from '#main/ocr/pages/page-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import { matchAt } from '../placed-match.ts';

const SIZE = 20;

export function plainLine(text: string, x: number, y: number, width = SIZE * text.length): OcrLine {
  return { text, confidence: 0.9, bbox: cornersOf({ x, y, width, height: SIZE }) };
}

export function speltLine(text: string, x: number, y: number): OcrLine {
  const charBoxes = [...text].map((char, at) => ({ char, bbox: plainLine(char, x + SIZE * at, y).bbox }));
  return { ...plainLine(text, x, y), charBoxes };
}

export function pageContext(...items: OcrItem[]): ScannedPageContext {
  const cropBox = { cropBoxX: 0, cropBoxY: 0, cropBoxWidthPts: 480, cropBoxHeightPts: 672 };
  return {
    ...buildScannedPdfOcrPageText(items),
    items,
    rotation: 0,
    page: { pageNumber: 1, width: 1000, height: 1400, ...cropBox },
    coordinateWidth: 1000,
    coordinateHeight: 1400,
  };
}

/** The last occurrence in the text. */
export function lastMatch(text: string, original: string, type = 'name_cn'): PIIMatch {
  return matchAt(type, original, text.lastIndexOf(original));
}
