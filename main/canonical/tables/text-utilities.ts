// Small operations on texts, pages and matches that detection shares with the pipelines above it.

import type { PlainBox } from '#main/base/number-helpers.ts';
import type { PdfPageMappingIndex } from '#main/pipelines/pipeline-services.ts';
import type { PageBox, PIIMatch } from '#shared/entities/pii-match.ts';
import { isValidRect } from '#shared/geometry/mask-geometry.ts';

const CONTEXT_LENGTH = 30;

// ---- texts ----

const AMOUNT_SIGN = /[0-9０-９¥￥零一二三四五六七八九十壹贰叁肆伍陆柒捌玖拾佰仟萬億]/;

export function hasAmountDigits(text: string): boolean {
  return AMOUNT_SIGN.test(text);
}

export function getMainChainContext(text: string, start: number, length: number): string {
  return text.slice(Math.max(0, start - CONTEXT_LENGTH), start + length + CONTEXT_LENGTH);
}

/** Undoes what OCR makes of 0 and 1, capital L included, so the result is for comparing only. */
export function normalizeNumericConfusables(text = ''): string {
  return text.replace(/[OoＯｏ〇○]/g, '0').replace(/[ILlｌ１丨|￨]/g, '1');
}

const IGNORED_SIGNS = /[\s｜，,、:：;；·•.．\-—_()（）【】[\]「」『』“”‘’"'《》<>〈〉{}！？!?]/g;

/** The form in which numbers and names read by OCR are compared. */
export function normalizeForMatching(text = ''): string {
  return normalizeNumericConfusables(text).replace(IGNORED_SIGNS, '');
}

export function maskKeepFirstChar(text: string): string {
  const [first, ...rest] = text;
  return rest.length === 0 ? '*' : first + '*'.repeat(rest.length);
}

// ---- pages of a joined text ----

/** One separator character stands between two pages of the joined text. */
export function buildPdfPageMappingIndex(
  pages: readonly { text: string }[],
  totalTextLength?: number,
): PdfPageMappingIndex {
  const pageOffsets: number[] = [];
  const pageEnds: number[] = [];
  let offset = 0;
  for (const { text } of pages) {
    pageOffsets.push(offset);
    pageEnds.push(offset + text.length);
    offset += text.length + 1;
  }
  const total = Number.isFinite(totalTextLength) ? totalTextLength! : (pageEnds.at(-1) ?? 0);
  return { pageOffsets, pageEnds, totalTextLength: total };
}

export function findPdfPageIndexForOffset(offset: number, index: PdfPageMappingIndex): number {
  const { pageOffsets, totalTextLength } = index;
  const wanted = Math.min(Math.max(Number(offset) || 0, 0), totalTextLength);
  let page = 0;
  let after = pageOffsets.length;
  while (after - page > 1) {
    const middle = (page + after) >> 1;
    if (pageOffsets[middle]! <= wanted) page = middle;
    else after = middle;
  }
  return page;
}

/** Width and height are those of the unrotated page. */
export function transformPointFromRotatedToOriginal(
  x: number,
  y: number,
  rotation: number,
  width: number,
  height: number,
): [number, number] {
  if (rotation === 90) return [y, height - x];
  if (rotation === 180) return [width - x, height - y];
  if (rotation === 270) return [width - y, x];
  return [x, y];
}

// ---- boxes ----

const FALLBACK_CHARACTER_WIDTH = 10;
const FALLBACK_HEIGHT = 20;

/** Somewhere visible on the page, for a match whose real place is unknown. */
export function generateDefaultBboxForPage(text: string, boxes: readonly Partial<PlainBox>[]): PageBox {
  const width = FALLBACK_CHARACTER_WIDTH * text.length;
  const isNumber = (value: unknown) => typeof value === 'number' && !Number.isNaN(value);
  const known = boxes.find((box) => [box.x, box.y, box.width, box.height].every(isNumber));
  if (!known) return { x: 120, y: 100, width, height: FALLBACK_HEIGHT };
  return { x: known.x! + 20, y: known.y!, width, height: known.height || FALLBACK_HEIGHT };
}

const WIDE_RANGES: readonly (readonly [number, number])[] = [
  [0x2e80, 0x9fff],
  [0xf900, 0xfaff],
  [0xfe30, 0xfe4f],
  [0xff01, 0xff60],
  [0xffe0, 0xffe6],
  [0x20000, 0x2fa1f],
];

export function isWideChar(character: string): boolean {
  const code = character.codePointAt(0) ?? 0;
  return WIDE_RANGES.some(([first, last]) => code >= first && code <= last);
}

/** Where a range of characters stands in a text block of which only the width is known. Counts characters. */
export function estimateCharRangeGeometry(
  text: string,
  start: number,
  end: number,
  blockWidth: number,
): { offset: number; width: number } {
  const units = Array.from(text, (character) => (isWideChar(character) ? 2 : 1));
  const sum = (part: readonly number[]) => part.reduce((total, value) => total + value, 0);
  const unitWidth = blockWidth / Math.max(1, sum(units));
  return { offset: sum(units.slice(0, start)) * unitWidth, width: sum(units.slice(start, end)) * unitWidth };
}

/** The share of a recognised line that a character takes, where OCR gave no character boxes. */
export function ocrCharacterWeight(character: string): number {
  if (/[\u3400-\u9fff]/.test(character)) return 1;
  return /\s/.test(character) ? 0.3 : 0.55;
}

// ---- matches ----

/** 0 for a match without a page. */
export function pageNumberOfMatch({ pageNumber, bbox, bboxes, meta }: PIIMatch): number {
  const page =
    pageNumber ??
    bbox?.pageNumber ??
    bboxes?.[0]?.pageNumber ??
    meta?.pageNumber ??
    meta?.bbox?.pageNumber ??
    0;
  return Number.isFinite(page) && page > 0 ? page : 0;
}

export function boxesOfMatch({ bbox, bboxes, meta }: PIIMatch): PageBox[] {
  const single = bbox ?? meta?.bbox;
  const lists = [bboxes, meta?.bboxes, single ? [single] : []];
  return lists.find((list) => list?.length)?.filter(isValidRect) ?? [];
}
