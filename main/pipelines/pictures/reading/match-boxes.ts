// Gives the matches on a picture's text their boxes, in its pixels. One that can't be placed is marked, so that the
// user draws its box by hand.

import { weightedTextWidth } from '#main/canonical/document-tables/layout/char-widths.ts';
import type { OcrTextDocument, OcrTextLine, OcrTextPage } from '#main/canonical/ocr-canonical-text.ts';
import { completeDocumentEntityOccurrences } from '#main/entities/document-occurrences.ts';
import { CODE_LIKE_ENTITY_TYPES } from '#shared/entities/occurrence-boundaries.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isValidRect } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { estimatedBoxOf, preciseBoxesOf } from './line-boxes.ts';

const DEFAULT_PAGE_WIDTH = 1587;
const LABEL_WORDS = new Set(['姓名', '名称', '地址', '电话', '联系人', '注册地址', '实际经营地址']);
/** They often stand close to their label, and get less padding. */
const IDENTIFIER_TYPES = new Set([...CODE_LIKE_ENTITY_TYPES, 'mobile', 'case_number']);
/** In heights of a character: a higher box holds several lines. */
const MAX_LINE_HEIGHT = 2.5;
const CUT_LINE_HEIGHT = 1.6;
/** "， " */
const ONLY_PUNCTUATION = /^[\s，。,.]*$/;
/** li.si@example.com */
const EMAIL = /[a-z0-9._%+-]+@[a-z0-9.-]+\.[a-z]{2,}/gi;

const REASONS = {
  tableCell: 'visual_table_cell',
  nowhere: 'OCR 中没有可验证的位置',
  block: '未定位（大段/表格文字），请手动框选',
  estimated: 'OCR 单行框通过字符比例插值估算',
  partlyEstimated: 'OCR 多行框部分通过字符比例插值估算',
};

interface Placement {
  anchorStatus: 'ok' | 'approximate' | 'missing';
  anchorReason?: string;
  /** One for each line, several where it slants. */
  boxes: Rect[];
}

interface Piece {
  line: OcrTextLine;
  /** In the line's text. */
  span: TextSpan;
}

const missing = (anchorReason: string): Placement => ({ anchorStatus: 'missing', anchorReason, boxes: [] });

/** The spans of the matches are in `fullText`. Those that got a box come first. */
export function mapMatchesToBBox(matches: PIIMatch[], ocrText: OcrTextDocument): PIIMatch[] {
  const [page] = ocrText.pages;
  if (!page) return [];
  const placed = completeDocumentEntityOccurrences(page.fullText, matches)
    .filter(({ original }) => !LABEL_WORDS.has(original))
    .map((match) => placeMatch(match, page));
  return [...placed.filter(({ meta }) => meta.bbox), ...placed.filter(({ meta }) => !meta.bbox)];
}

function placeMatch(found: PIIMatch, page: OcrTextPage): PIIMatch {
  const { visualTableBBox: cell, visualTableBboxes: cells = [] } = found.meta ?? {};
  const { start, end } = found.position;
  // The box of a cell ends at its border, which in a photo may lie across the text.
  if (cell && withoutSpace(page.fullText.slice(start, end)) !== withoutSpace(found.original)) {
    const boxes = cells.length > 1 ? cells : [cell];
    const padded = boxes.length > 1 ? boxes.map(padder(page, false)) : boxes;
    const match = withPlacement(
      found,
      { anchorStatus: 'ok', anchorReason: REASONS.tableCell, boxes: padded },
      cell,
    );
    return { ...match, bbox: cell, ...(boxes.length > 1 && { bboxes: boxes }) };
  }
  const match = anchored(found, page.lines);
  const pieces = piecesOf(match.position, page.lines);
  const placement =
    pieces.length > 1
      ? overLines(pieces)
      : pieces[0]
        ? inOneLine(match, pieces[0])
        : missing(REASONS.nowhere);
  const [first] = placement.boxes;
  const bbox = first && padder(page, IDENTIFIER_TYPES.has(match.type))(first);
  return withPlacement(match, { ...placement, boxes: placement.boxes.map(padder(page, false)) }, bbox);
}

/** Boxes that a match brings along are those of the occurrence that it was copied from. */
function withPlacement(match: PIIMatch, { boxes, ...anchor }: Placement, bbox: Rect | undefined): PIIMatch {
  const { bbox: _bbox, bboxes: _bboxes, ...rest } = match;
  const { bbox: _metaBbox, bboxes: _metaBboxes, ...meta } = match.meta ?? {};
  if (!bbox) return { ...rest, meta: { ...meta, ...anchor, ocrSpanCoverage: { complete: false } } };
  const inImage = (box: Rect) => ({ ...box, coordinateSpace: 'image' });
  return {
    ...rest,
    meta: {
      ...meta,
      ...anchor,
      ocrTextStart: match.position.start,
      ocrTextEnd: match.position.end,
      bbox: inImage(bbox),
      ...(boxes.length > 1 && { bboxes: boxes.map(inImage) }),
    },
  };
}

function padder(page: OcrTextPage, isIdentifier: boolean): (box: Rect) => Rect {
  const unit = Math.round(0.012 * (page.bbox?.width ?? DEFAULT_PAGE_WIDTH));
  const shares = isIdentifier ? [0.12, 0.12] : [0.2, 0.15];
  const [across, down] = shares.map((share) => Math.max(1, Math.round(share * unit)));
  return ({ x, y, width, height }) => ({
    x: Math.max(0, Math.round(x - across)),
    y: Math.max(0, Math.round(y - down)),
    width: Math.round(width + 2 * across),
    height: Math.round(height + 2 * down),
  });
}

/** A match whose span lies in no line moves to its text, if that stands in the picture just once. */
function anchored(match: PIIMatch, lines: readonly OcrTextLine[]): PIIMatch {
  const { original, position } = match;
  if (piecesOf(position, lines).length > 0 || !original.trim()) return match;
  const [line, ...others] = lines.filter(({ text }) => text.includes(original));
  if (!line || others.length > 0 || line.text.split(original).length > 2) return match;
  const start = line.charOffsets[0] + line.text.indexOf(original);
  const meta = { ...match.meta, bboxAnchorRecovered: true };
  return { ...match, position: { start, end: start + original.length }, meta };
}

/** Without a first or last piece that is only punctuation. */
function piecesOf(position: TextSpan, lines: readonly OcrTextLine[]): Piece[] {
  const pieces: Piece[] = [];
  for (const line of lines) {
    const [from, to] = line.charOffsets;
    if (from >= position.end) break;
    const start = Math.max(position.start, from) - from;
    const end = Math.min(position.end, to) - from;
    if (start < end) pieces.push({ line, span: { start, end } });
  }
  const isEmpty = ({ line, span }: Piece) => ONLY_PUNCTUATION.test(line.text.slice(span.start, span.end));
  if (pieces.length > 1 && isEmpty(pieces[0])) pieces.shift();
  if (pieces.length > 1 && isEmpty(pieces[pieces.length - 1])) pieces.pop();
  return pieces;
}

function inOneLine({ type, original }: PIIMatch, { line, span: given }: Piece): Placement {
  const span = type === 'email' ? emailSpanOf(line.text, original, given) : given;
  const precise = preciseBoxesOf(line, span);
  if (precise) return { anchorStatus: 'ok', boxes: precise };
  if (!isValidRect(line.bbox as unknown)) return missing(REASONS.nowhere);
  const characterHeight = (box: Rect, text: string) => box.width / (weightedTextWidth(text) / 2);
  const isBlock = line.bbox.height > MAX_LINE_HEIGHT * characterHeight(line.bbox, line.text);
  if (isBlock && !line.charBoxes?.length) return missing(REASONS.block);

  const { middle, ...box } = estimatedBoxOf(line, span);
  const size = characterHeight(box, original);
  if (size > 0 && box.height > Math.max(10, MAX_LINE_HEIGHT * size)) {
    // Two lines were read as one: its first half is the upper.
    if (middle > 0.5) box.y += box.height - CUT_LINE_HEIGHT * size;
    box.height = CUT_LINE_HEIGHT * size;
  }
  return { anchorStatus: 'approximate', anchorReason: REASONS.estimated, boxes: [box] };
}

function overLines(pieces: readonly Piece[]): Placement {
  const precise = pieces.map(({ line, span }) => preciseBoxesOf(line, span));
  const boxes = pieces.flatMap(({ line, span }, index) => precise[index] ?? estimatedBoxOf(line, span));
  if (!boxes.every(isValidRect)) return missing(REASONS.nowhere);
  if (precise.every(Boolean)) return { anchorStatus: 'ok', boxes };
  return { anchorStatus: 'approximate', anchorReason: REASONS.partlyEstimated, boxes };
}

/** The whole address in the line that the match means. OCR confuses I, l and 1. */
function emailSpanOf(text: string, original: string, span: TextSpan): TextSpan {
  const fold = (address: string) => address.toUpperCase().replace(/[IL]/g, '1');
  const wanted = fold(original.match(EMAIL)?.[0] ?? original);
  const addresses = [...text.matchAll(EMAIL)].map(({ 0: address, index: start }) => {
    const folded = fold(address);
    const end = start + address.length;
    const likeness = folded === wanted ? 3 : folded.includes(wanted) || wanted.includes(folded) ? 2 : 0;
    // A line may hold an address twice, and each match has to cover its own.
    const isInPlace = start < span.end && span.start < end;
    return { start, end, score: likeness + (isInPlace ? 4 : 0) };
  });
  const [best] = addresses.sort((a, b) => b.score - a.score);
  return best?.score ? { start: best.start, end: best.end } : span;
}
