// Which texts of a page stand in which cell of its ruled tables.
import {
  boundingBoxOfBoxes,
  boundsOfPoints,
  centreXOf,
  centreYOf,
  rightOf,
} from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { groupBy } from '#shared/group-by.ts';
import type { PdfTextBlock, VectorTableCell } from '#shared/pdf/source-page.ts';
import { glyphBoxes } from '#shared/pdf/span-location.ts';

export type CellFinder = (block: Rect) => VectorTableCell | undefined;

/** For texts whose places are given in another picture of the same tables. */
export function cellsElsewhere(
  cellOf: CellFinder,
  there: (box: Rect) => Rect,
  back: (box: Rect) => Rect,
): CellFinder {
  // Whoever parts a line at a border asks whether two of its characters stand in the same cell.
  const known = new Map<VectorTableCell, VectorTableCell>();
  return (block) => {
    const cell = cellOf(there(block));
    if (!cell) return undefined;
    const { bbox, tableBBox } = cell;
    const own = known.get(cell) ?? {
      ...cell,
      ...(bbox && { bbox: back(bbox) }),
      ...(tableBBox && { tableBBox: back(tableBBox) }),
    };
    known.set(cell, own);
    return own;
  };
}

/** Gives each text its cell. What the library reads as one, though it stands in neighbouring cells, is parted. */
export function placeInCells<Block extends PdfTextBlock>(
  blocks: readonly Block[],
  cellOf: CellFinder,
): (Block & PdfTextBlock)[] {
  const placed: (Block & PdfTextBlock)[] = [];
  for (const block of blocks) {
    const before = placed.at(-1);
    if (before && goesOnBehindBorder(before, block)) {
      placed.push({ ...block, vectorTableCell: before.vectorTableCell });
      continue;
    }
    const vectorTableCell = cellOf(block);
    // Most of it may stand in one cell and its end in the next: "10,000.00 8"
    const isWithin = vectorTableCell?.bbox && rightOf(block) <= rightOf(vectorTableCell.bbox);
    const parts = isWithin ? [{ ...block, vectorTableCell }] : splitAtBorders(block, cellOf);
    placed.push(...parts.map(withoutBorders));
  }
  joinDigitBoxes(placed);
  return placed;
}

/** Recognised as [3.50, |860 and 1381234567|; but a bracket that is closed again is none. */
const BORDER_BEFORE = /^[[|丨](?=[\p{L}\d¥￥])(?![^\]]*\])/u;
const BORDER_BEHIND = /(?<=[\p{L}\d])(?:[[|丨]|(?<!\[.*)\])$/u;

function withoutBorders<Block extends PdfTextBlock>(block: Block): Block {
  const { text, sourceCharBoxes, vectorTableCell, qualitySource } = block;
  if (!vectorTableCell || qualitySource === 'native_text') return block;
  const [before, behind] = [BORDER_BEFORE, BORDER_BEHIND].map((border) => Number(border.test(text)));
  if (before + behind === 0) return block;
  return {
    ...block,
    text: text.slice(before, text.length - behind),
    sourceCharBoxes: sourceCharBoxes?.slice(before, sourceCharBoxes.length - behind),
  };
}

interface Character {
  char: string;
  rect: Rect;
}

function charactersOf(block: PdfTextBlock): Character[] {
  return (block.sourceCharBoxes ?? glyphBoxes(block)).map(({ char, bbox }) => ({
    char,
    rect: boundsOfPoints(bbox),
  }));
}

const BLANK_IN_NUMBER = /(?<=\d) (?=\d)/g;

interface CellPart {
  cell: VectorTableCell | undefined;
  from: number;
  end: number;
}

const IN_NUMBER = /[\d.,]/;
/** In steps from digit to digit. Between two cells there is more room. */
const MAX_STEP = 1.4;

/** 39.5 and 0: a digit at the edge of its cell may seem to stand behind the border. A voucher has a cell for each. */
function keepWholeNumbers(parts: CellPart[], characters: readonly Character[]): void {
  const lengthOf = ({ from, end }: CellPart) => end - from;
  const step = (at: number) => centreXOf(characters[at].rect) - centreXOf(characters[at - 1].rect);
  /** @param start Of the later part. @param inside Where one character of the number follows another in the same cell. */
  const isTorn = (start: number, inside: number) =>
    [start - 1, start, inside - 1, inside].every((at) => IN_NUMBER.test(characters[at].char)) &&
    step(start) <= MAX_STEP * step(inside);
  const [first, second] = parts;
  if (second && lengthOf(first) === 1 && lengthOf(second) > 1 && isTorn(second.from, second.from + 1)) {
    second.from = first.from;
    parts.shift();
  }
  const [before, last] = parts.slice(-2);
  if (last && lengthOf(last) === 1 && lengthOf(before) > 1 && isTorn(last.from, last.from - 1)) {
    before.end = last.end;
    parts.pop();
  }
}

function splitAtBorders<Block extends PdfTextBlock>(
  block: Block,
  cellOf: CellFinder,
): (Block & PdfTextBlock)[] {
  const { height, sourceCharBoxes } = block;
  const characters = charactersOf(block);
  const parts: CellPart[] = [];
  let last = characters[0];
  for (const [index, { char, rect }] of characters.entries()) {
    const part = parts.at(-1);
    const isBlank = char.trim() === '';
    // The boxes of recognised characters are too rough to tell what crosses a border, but their middles are right.
    const isInSame =
      part &&
      (isBlank ||
        (!sourceCharBoxes &&
          (runsOver(part.cell, last, height) || goesOnEvenly(part.cell, characters, index, height))));
    const core = sourceCharBoxes
      ? { ...rect, x: rect.x + rect.width / 4, width: rect.width / 2 }
      : { ...rect, width: Math.min(rect.width, height) };
    const cell = isInSame ? part.cell : (cellOf(core) ?? part?.cell);
    if (!isBlank) last = { char, rect };
    if (part && part.cell === cell) part.end = index + 1;
    else parts.push({ cell, from: index, end: index + 1 });
  }
  if (sourceCharBoxes) keepWholeNumbers(parts, characters);
  const read = characters.map(({ char }) => char).join('');
  // Where recognition has run the numbers of two cells together, blanks were put between them.
  const isSpelt = read === block.text || read === block.text.replace(BLANK_IN_NUMBER, '');
  if (parts.length < 2 || !isSpelt) {
    const vectorTableCell = cellOf({ ...block, width: Math.min(block.width, height) });
    return [vectorTableCell ? { ...block, vectorTableCell } : block];
  }
  return parts.map(({ cell, from, end }) => ({
    ...partOf(block, characters, from, end),
    vectorTableCell: cell,
  }));
}

function partOf<Block extends PdfTextBlock>(
  block: Block,
  characters: readonly Character[],
  from: number,
  end: number,
): Block {
  const own = characters.slice(from, end);
  const { x, width } = boundingBoxOfBoxes(own.map(({ rect }) => rect));
  const { advances, sourceCharBoxes } = block;
  return {
    ...block,
    text: own.map(({ char }) => char).join(''),
    x,
    width,
    advances: advances?.slice(from, end),
    ...(sourceCharBoxes && { sourceCharBoxes: sourceCharBoxes.slice(from, end) }),
  };
}

/** In heights of the text. */
const WIDTH = { letter: 0.5, ideograph: 0.9 };

/** A text may be longer than its cell and cross the border; between two texts, nothing does. */
function runsOver(cell: VectorTableCell | undefined, { char, rect }: Character, height: number): boolean {
  // The blank before the next text counts as a part of the character.
  const width = Math.min(rect.width, height * (char > '\u00FF' ? WIDTH.ideograph : WIDTH.letter));
  return cell?.bbox !== undefined && rect.x + width > rightOf(cell.bbox);
}

/** Digits and ideographs are all as wide as each other; before another text there is a gap, however small. */
const EVEN = /^(?:\d{3}|\p{Script=Han}{3})$/u;
const MAX_UNEVENNESS = 0.02;
/** The digits of a form that has a box for each stand further apart. */
const MAX_SPREAD = 1.3;

/** 中山西路12 and 88号: the border may run between two characters of a text that is longer than its cell. */
function goesOnEvenly(
  cell: VectorTableCell | undefined,
  characters: readonly Character[],
  index: number,
  height: number,
): boolean {
  const around = characters.slice(Math.max(0, index - 2), index + 1);
  if (!EVEN.test(around.map(({ char }) => char).join(''))) return false;
  const [first, second, third] = around.map(({ rect }) => rect.x);
  const width = height * (around[0].char > '\u00FF' ? WIDTH.ideograph : WIDTH.letter);
  // The cells of a report may have no padding: one number ends at the border, and the next one begins there.
  const isOfNextCell = cell?.bbox && Math.abs(third - rightOf(cell.bbox)) <= MAX_UNEVENNESS * width;
  return (
    !isOfNextCell &&
    Math.abs(third - second - (second - first)) <= MAX_UNEVENNESS * width &&
    third - second <= MAX_SPREAD * width
  );
}

/** In heights of the text. The cells of an office program leave more between their texts. */
const MAX_GAP = 0.15;
/** From a border to the text of its cell. */
const MAX_PADDING = 0.35;

/** 中山西路1288 and 号: what runs over a border changes its font at each number, and the library begins another text there. */
function goesOnBehindBorder(before: PdfTextBlock, block: PdfTextBlock): boolean {
  const { vectorTableCell: cell, qualitySource, height } = before;
  if (!cell?.bbox || qualitySource !== 'native_text' || block.qualitySource !== qualitySource) return false;
  const [border, end] = [rightOf(cell.bbox), rightOf(before)];
  const isWide = (character = '') => character > '\u00FF';
  // Where the next cell has a text of its own, the end of a longer one is hidden, and may just touch it.
  const isOfNextCell =
    block.x >= border - MAX_UNEVENNESS * height && block.x <= border + MAX_PADDING * height;
  return (
    Math.abs(block.x - end) <= MAX_GAP * height &&
    rightOf(block) > border &&
    !block.startsCell &&
    !isOfNextCell &&
    Math.abs(centreYOf(block) - centreYOf(before)) <= height / 2 &&
    isWide(before.text.at(-1)) !== isWide(block.text[0])
  );
}

/** Recognition may put two of them into one box. */
const DIGIT = /^[\dXx]{1,2}$/;
/** Shorter than any number that has to be found. */
const MIN_DIGITS = 6;

/** A form may have a box for each digit of a number: for whoever looks for the number, they are one cell. */
function joinDigitBoxes(blocks: readonly PdfTextBlock[]): void {
  const digits = blocks.filter(({ text, vectorTableCell }) => vectorTableCell && DIGIT.test(text.trim()));
  const rows = groupBy(digits, ({ vectorTableCell: cell }) => `${cell!.tableId}:${cell!.rowIndex}`);
  for (const row of rows.values()) {
    let run: PdfTextBlock[] = [];
    const columnOf = (block: PdfTextBlock) => block.vectorTableCell!.colIndex;
    const columnAfter = (block: PdfTextBlock) => columnOf(block) + block.text.trim().length;
    const finish = () => {
      const cells = run.map(({ vectorTableCell }) => vectorTableCell!);
      if (run.length >= MIN_DIGITS && cells.every(({ bbox }) => bbox)) {
        const bbox = boundingBoxOfBoxes(cells.map((cell) => cell.bbox!));
        const cell = { ...cells[0], colSpan: columnAfter(run.at(-1)!) - columnOf(run[0]), bbox };
        for (const block of run) block.vectorTableCell = cell;
      }
      run = [];
    };
    for (const block of row.sort((a, b) => a.x - b.x)) {
      const last = run.at(-1);
      if (last && columnOf(block) !== columnAfter(last)) finish();
      run.push(block);
    }
    finish();
  }
}
