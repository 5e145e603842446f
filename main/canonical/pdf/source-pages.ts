// Fuses what a PDF page says by itself with what OCR reads on it: native text stays, repetitions go, and
// contradictions are kept apart for the user to check.

import { createHash } from 'node:crypto';
import {
  boundingBoxOfBoxes,
  boundsOfPoints,
  boxOverlapRatio,
  rightOf,
  verticalOverlapRatio,
} from '#shared/geometry/box-math.ts';
import type { Point, Rect, SourceCharBox } from '#shared/geometry/boxes.ts';
import { textItemKey } from '#shared/geometry/mask-geometry.ts';
import { compactText } from '#shared/pdf/compact-text.ts';
import { ascentOf } from '#shared/pdf/ink-reach.ts';
import { boxOfLine, lineOfItem } from '#shared/pdf/item-line.ts';
import { applyTransform, PDF_SOURCE_PIPELINE_VERSION, type PdfMatrix } from '#shared/pdf/page-geometry.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import { withoutRadicals } from '#shared/pdf/radicals.ts';
import type {
  PdfSourcePage,
  PdfSourceRole,
  PdfSourceSegment,
  PdfTextBlock,
} from '#shared/pdf/source-page.ts';
import type { PdfStructureItem } from '#shared/pdf/text-item-roles.ts';
import { buildPageWatermarkFingerprint } from '#shared/pdf/watermark-fingerprint.ts';
import { assemblePdfTextLines } from './line-assembly.ts';
import { placeInRowAbove } from './row-above.ts';
import { type CellFinder, placeInCells } from './table-cells.ts';
import { groupPdfTextRows } from './text-rows.ts';
import { placeInUnruledCells } from './unruled-tables.ts';

/** A line that OCR read, in the space of the page. */
export interface PdfOcrLine {
  text: string;
  bbox: Rect;
  charBoxes?: SourceCharBox[];
  confidence?: number;
}

/** How far ink reaches below the baseline, in font heights: Chinese characters, and the tails of g, p or @. */
const DESCENT = { standard: 0.1, tailed: 0.24 };
const TAILED = /[gjpqyJQ@_()]/;
const SAME_PLACE = 0.65;
/** In line heights. */
const MAX_TEAR = 2;
/** A character that stands alone beside another. Two whole words may be neighbours in a table. */
const TEAR =
  /(?:^|\P{Script=Han})\p{Script=Han}\n\p{Script=Han}|\p{Script=Han}\n\p{Script=Han}(?:$|\P{Script=Han})/u;
const MIN_LENGTH_FOR_INSERTION = 8;
const CONFLICT_WARNING = 'native_visual_text_conflict';

// Letters and digits that OCR takes for one another.
const CONFUSABLES: Record<string, string> = { O: '0', I: '1', L: '1', '|': '1', S: '5', B: '8' };

/**
 * Capitals come first, as the table of lookalikes has no small letters, and the bar must turn into
 * 1 before the last step strips signs. ACC0UNT IOO and ACCOUNT 100 both end as ACC0UNT100.
 */
export function foldConfusables(text: string): string {
  return compactText(text)
    .toUpperCase()
    .replace(/[OIL|SB]/g, (character) => CONFUSABLES[character])
    .replace(/[^A-Z0-9\u3400-\u9FFF]/g, '');
}

/**
 * True for texts that are equal after folding, or where one has a single character more and the
 * shorter has at least 8. Between 1234567 and 12345678 the extra digit counts as a difference.
 */
export function isOcrTextEquivalent(first: string, second: string): boolean {
  const a = foldConfusables(first);
  const b = foldConfusables(second);
  if (a === b) return true;
  const [shorter, longer] = a.length < b.length ? [a, b] : [b, a];
  if (shorter.length < MIN_LENGTH_FOR_INSERTION || longer.length !== shorter.length + 1) return false;
  let same = 0;
  // Runs to the first difference. There the longer text must have its extra character, and what
  // follows must agree: for 12345678 and 123456789 it stops at 8, and both rests are empty.
  while (same < shorter.length && shorter[same] === longer[same]) same++;
  return shorter.slice(same) === longer.slice(same + 1);
}

export function pdfTextItemToBlock(
  item: PdfStructureItem,
  structure: Pick<PdfPageStructure, 'viewportTransform' | 'styles' | 'pageNumber'>,
): PdfTextBlock {
  const style = structure.styles[item.fontName];
  const line = lineOfItem(item, structure.viewportTransform as PdfMatrix);
  const ascent = ascentOf(item.str, style, item.ink);
  const tail = TAILED.test(item.str) ? DESCENT.tailed : DESCENT.standard;
  // In font heights. An ascent of 0.9 leaves 0.1 to fill one height, but tails or measured ink can
  // ask for more, so the box may be higher than the font.
  const descent = Math.max(1 - ascent, tail, item.ink?.below ?? 0);
  return {
    text: withoutRadicals(item.str),
    ...boxOfLine(line, ascent, descent),
    descent: descent * line.fontHeight,
    pageNumber: structure.pageNumber,
    fontHeight: line.fontHeight,
    fontName: item.fontName,
    fontFamily: style?.fontFamily,
    qualitySource: 'native_text',
    sourceId: item.sourceId,
    sourceDirection: line.direction,
    ...(line.slant > 0 && { slant: line.slant }),
    ...(item.advances && { advances: item.advances }),
    ...(item.startsCell && { startsCell: true }),
    sourceRole: item.role === 'watermark' ? 'watermark' : 'body',
  };
}

function ocrBlock(line: PdfOcrLine, pageNumber: number): PdfTextBlock {
  const { x, y, width, height } = line.bbox;
  // Rounding to tenths lets a line keep its id when it is read again with a shift too small to
  // change the tenth.
  const place = [x, y, width, height].map((value) => Math.round(value * 10) / 10);
  const hash = createHash('sha256')
    .update(JSON.stringify([compactText(line.text), ...place]))
    .digest('hex');
  return {
    text: line.text,
    x,
    y,
    width,
    height,
    pageNumber,
    qualitySource: 'ocr',
    sourceRole: 'body',
    sourceId: `p${pageNumber}:ocr:${hash.slice(0, 24)}`,
    ...(line.charBoxes && { sourceCharBoxes: line.charBoxes }),
  };
}

function isUsableLine({ text, bbox }: PdfOcrLine): boolean {
  // Sizes must be above 0, since goesOn later divides by the height of a line.
  return (
    text.trim() !== '' &&
    [bbox.x, bbox.y, bbox.width, bbox.height].every(Number.isFinite) &&
    bbox.width > 0 &&
    bbox.height > 0
  );
}

interface FusedText {
  body: PdfTextBlock[];
  /** OCR lines that contradict the native text under them. */
  conflicts: PdfTextBlock[];
}

/**
 * A usable line ends in one of three ways: dropped because the page has its text already, added to
 * the body where no native block lies under it, or kept as a conflict.
 */
function fuseOcrLines(native: PdfTextBlock[], lines: readonly PdfOcrLine[], pageNumber: number): FusedText {
  const body = [...native];
  const conflicts: PdfTextBlock[] = [];
  const accepted: PdfTextBlock[] = [];
  for (const line of lines) {
    if (!isUsableLine(line)) continue;
    const block = ocrBlock(line, pageNumber);
    const overlaps = (other: PdfTextBlock): boolean => boxOverlapRatio(other, block) > SAME_PLACE;
    const repeats = (other: PdfTextBlock): boolean =>
      overlaps(other) &&
      (compactText(other.text) === compactText(block.text) || isOcrTextEquivalent(other.text, block.text));
    if (native.some(repeats) || accepted.some(repeats)) continue;

    // This also remembers a line that turns out to be a conflict, or equal to several native
    // blocks together, so a second reading of that place is dropped.
    accepted.push(block);
    // Native text may cut a line into several blocks, so those under it are put together from left
    // to right before they are compared with it.
    const cover = native.filter(overlaps).sort((a, b) => a.x - b.x);
    if (cover.length === 0) {
      body.push(block);
    } else if (compactText(cover.map((part) => part.text).join('')) !== compactText(block.text)) {
      block.sourceRole = 'uncertain_ocr';
      conflicts.push(block);
    }
  }
  const whole = joinTornLines(conflicts, body);
  // An OCR piece that was taken into a conflict must leave the body, or its text would stand twice
  // on the page.
  const joined = new Set(whole.flat());
  return {
    body: body.filter((block) => !joined.has(block)),
    conflicts: whole.map((pieces) => (pieces.length === 1 ? pieces[0] : asOneLine(pieces, pageNumber))),
  };
}

/**
 * Recognition tears a line where its characters stand far apart, and half a name is none. Pieces that lie beside native
 * text would otherwise part from those that lie over it.
 */
function joinTornLines(conflicts: readonly PdfTextBlock[], body: readonly PdfTextBlock[]): PdfTextBlock[][] {
  if (conflicts.length === 0) return [];
  const lines: PdfTextBlock[][] = [];
  const read = [...conflicts, ...body.filter(({ qualitySource }) => qualitySource === 'ocr')];
  for (const block of read.sort((a, b) => a.x - b.x)) {
    // Pieces come from left to right, so a new one is held against the last piece of each line.
    const line = lines.find((pieces) => goesOn(pieces[pieces.length - 1], block));
    if (line) line.push(block);
    else lines.push([block]);
  }
  // Lines without a conflict are not returned, so their pieces stay in the body. The set is needed
  // because two conflicts in one line would name it twice.
  return [...new Set(conflicts.map((conflict) => lines.find((pieces) => pieces.includes(conflict))!))];
}

function goesOn(before: PdfTextBlock, after: PdfTextBlock): boolean {
  // In heights of the lower piece: from 110 to 125 at height 12 it is 1.25. The absolute value
  // below lets pieces overlap as far as they may stand apart.
  const gap = (after.x - rightOf(before)) / Math.min(before.height, after.height);
  // Both need character boxes: with one set missing, the joined boxes wouldn't spell the joined
  // text.
  return (
    Math.abs(gap) <= MAX_TEAR &&
    verticalOverlapRatio(before, after) > SAME_PLACE &&
    TEAR.test(`${before.text}\n${after.text}`) &&
    Boolean(before.sourceCharBoxes && after.sourceCharBoxes)
  );
}

function asOneLine(pieces: readonly PdfTextBlock[], pageNumber: number): PdfTextBlock {
  const line = {
    text: pieces.map(({ text }) => text).join(''),
    bbox: boundingBoxOfBoxes(pieces),
    charBoxes: pieces.flatMap(({ sourceCharBoxes = [] }) => sourceCharBoxes),
  };
  // The id is hashed anew from the joined text and box. The role must come last, as ocrBlock sets
  // body.
  return { ...ocrBlock(line, pageNumber), sourceRole: 'uncertain_ocr' };
}

/** The page text under construction: the body, then secondary texts, each a segment of its own. */
class PageText {
  /**
   * May only grow at its end, since blocks and segments hold offsets into it.
   */
  text: string;
  readonly blocks: PdfTextBlock[];
  readonly segments: PdfSourceSegment[] = [];

  /**
   * The array is kept, not copied, and append pushes into it. Its blocks must already carry their
   * offsets in bodyText.
   */
  constructor(bodyText: string, blocks: PdfTextBlock[]) {
    this.text = bodyText;
    this.blocks = blocks;
    if (bodyText) this.segments.push({ role: 'body', start: 0, end: bodyText.length, text: bodyText });
  }

  append(role: PdfSourceRole, blocks: PdfTextBlock[], text: string): void {
    if (text.trim() === '') return;
    if (this.text) this.text += '\n\n';
    const start = this.text.length;
    this.text += text;
    let cursor = 0;
    for (const block of blocks) {
      // Searching from the end of the last block gives equal texts in one group a place each. The
      // offset then gets start added: after a body of 10 characters and two line breaks, start is
      // 12.
      const found = text.indexOf(block.text, cursor);
      const blockStart = found >= 0 ? found : cursor;
      cursor = blockStart + block.text.length;
      this.blocks.push({ ...block, textStart: start + blockStart, textEnd: start + cursor });
    }
    this.segments.push({ role, start, end: this.text.length, text });
  }
}

/** Texts of watermark look that the page's source watermark doesn't account for, by text group. */
function looseWatermarks(structure: PdfPageStructure, knownKeys: ReadonlySet<string>): PdfTextBlock[][] {
  const groups = new Map<number, PdfTextBlock[]>();
  for (const item of structure.items) {
    if (item.role !== 'watermark' || knownKeys.has(textItemKey(item))) continue;
    const block = { ...pdfTextItemToBlock(item, structure), sourceGroup: item.textGroup };
    const group = groups.get(item.textGroup);
    if (group) group.push(block);
    else groups.set(item.textGroup, [block]);
  }
  return [...groups.values()];
}

/**
 * Fuses native and OCR text, places the blocks in table cells, and makes lines and rows of them.
 * Then it appends loose watermarks, conflicts and annotations, in that order. By default cellOf
 * knows no cells, and no table on a page above can be carried on.
 */
export function mergeOcrLinesIntoPdfPage(
  structure: PdfPageStructure,
  ocrLines: readonly PdfOcrLine[],
  cellOf: CellFinder = () => undefined,
  pageAbove: Pick<PdfSourcePage, 'textBlocks'> = { textBlocks: [] },
): PdfSourcePage {
  const { pageNumber } = structure;
  const watermarks = buildPageWatermarkFingerprint(structure);
  const native = structure.items
    .filter((item) => item.role === 'body')
    .map((item) => pdfTextItemToBlock(item, structure));
  const { body, conflicts } = fuseOcrLines(native, ocrLines, pageNumber);

  // The order matters: placeInRowAbove stops at blocks whose table has several rows, so the other
  // two steps must have set their cells before it.
  const placed = placeInRowAbove(placeInUnruledCells(placeInCells(body, cellOf)), pageAbove);
  const rows = groupPdfTextRows(assemblePdfTextLines(placed));
  const page = new PageText(
    rows.text,
    rows.ranges.map((range) => range.block),
  );
  for (const group of looseWatermarks(structure, new Set(watermarks.textItemKeys))) {
    page.append('watermark', group, group.map((block) => block.text).join(''));
  }
  for (const block of conflicts) page.append('uncertain_ocr', [block], block.text);
  for (const { text, bbox, sourceId } of structure.annotationTexts) {
    // Looks at the blocks added so far, earlier annotations among them, so a note that repeats a
    // text in the same place isn't added again.
    const standsAlready = page.blocks.some(
      (block) => compactText(block.text) === compactText(text) && boxOverlapRatio(block, bbox) > SAME_PLACE,
    );
    if (standsAlready) continue;
    const block: PdfTextBlock = {
      text,
      ...bbox,
      pageNumber,
      sourceId,
      sourceRole: 'annotation',
      qualitySource: 'native_text',
    };
    page.append('annotation', [block], text);
  }

  const warnings: string[] = structure.warnings.filter(
    (warning) => warning !== 'hidden_text_requires_visual_validation',
  );
  if (conflicts.length > 0) warnings.push(CONFLICT_WARNING);
  return {
    pageNumber,
    text: page.text,
    rawText: page.text,
    textBlocks: page.blocks,
    pageWidth: structure.width,
    pageHeight: structure.height,
    sourceSegments: page.segments,
    sourceVersion: PDF_SOURCE_PIPELINE_VERSION,
    sourceWarnings: [...new Set(warnings)],
    watermarks,
  };
}

/** Brings lines that were read on a turned picture back onto the unturned one of the given size. */
export function rotateOcrLinesToPage<T extends PdfOcrLine>(
  lines: readonly T[],
  rotation: number,
  width: number,
  height: number,
): T[] {
  // Uses the size of the unturned page. At 90 degrees x, y goes to y, height - x: with a height of
  // 200, x from 10 to 40 becomes y from 160 to 190.
  const turns: Record<number, PdfMatrix | undefined> = {
    90: [0, -1, 1, 0, 0, height],
    180: [-1, 0, 0, -1, width, height],
    270: [0, 1, -1, 0, width, 0],
  };
  const turn = turns[rotation];
  // An angle without an entry, 0 among them, returns the lines as they are, in a new array.
  if (!turn) return [...lines];
  const turnPoint = ([x, y]: Point): Point => applyTransform(turn, x, y);
  return lines.map((line) => {
    const { x, y, width: lineWidth, height: lineHeight } = line.bbox;
    // Two opposite corners are enough, since these turns keep the sides parallel to the axes, and
    // boundsOfPoints finds the new top left.
    const corners: Point[] = [
      [x, y],
      [x + lineWidth, y + lineHeight],
    ];
    return {
      ...line,
      bbox: boundsOfPoints(corners.map(turnPoint)),
      ...(line.charBoxes && {
        charBoxes: line.charBoxes.map((box) => ({ ...box, bbox: box.bbox.map(turnPoint) })),
      }),
    };
  });
}
