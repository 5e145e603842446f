// The cells of the ruled tables that a picture shows.
import { type CellFinder, cellsElsewhere } from '#main/canonical/pdf/table-cells.ts';
import { overlapFinder } from '#main/engine/text/overlap-finder.ts';
import { boundsOfPoints, centreXOf, centreYOf, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect, Size, SourceCharBox } from '#shared/geometry/boxes.ts';
import { median } from '#shared/numbers.ts';
import { findFlatLines } from './flat-lines.ts';
import { type Line, levelLines, slopeOf } from './picture-lines.ts';
import { ruledCellFinder, tablesOfLines } from './table-hints.ts';

/** The rows of a table that lies on its side would be taken for its columns, and one on its head read backwards. */
export function areUpright(lines: readonly { bbox: Rect; charBoxes?: readonly SourceCharBox[] }[]): boolean {
  const upright = lines.filter(({ bbox, charBoxes = [] }) => {
    const [first, last] = [charBoxes[0], charBoxes.at(-1)].map((box) => box && boundsOfPoints(box.bbox).x);
    return bbox.width > bbox.height && !(Number(first) > Number(last));
  });
  return upright.length > lines.length / 2;
}

const IDEOGRAPH = /\p{Script=Han}/u;

/** The others have no upright strokes as long as a row, or are one: 1 */
export function ideographsOf(lines: readonly { charBoxes?: readonly SourceCharBox[] }[]): Rect[] {
  return lines.flatMap(({ charBoxes = [] }) =>
    charBoxes.flatMap(({ char, bbox }) => (IDEOGRAPH.test(char) ? boundsOfPoints(bbox) : [])),
  );
}

/** Of a text's height, from above and below: a rule may touch its box there. */
const EDGE_OF_TEXT = 0.15;
/** In points: how far a blurred stroke may reach beyond the box. */
const BLUR = 2;
/** In heights of the type: a longer text fills no narrow cell, and where its row bends, its box covers real borders. */
const LONGEST_WORD = 20;

/** Without the strokes of a word that fills its narrow cell, as 第7节 does: in a blurred picture they run together to a rule. */
function withoutStrokes(level: readonly Line[], texts: readonly Rect[], scale: number): Line[] {
  // Where a row lies askew, the box of a long text is higher than its type, and covers borders.
  const short = texts.toSorted((a, b) => a.width - b.width).slice(0, Math.ceil(texts.length / 2));
  const typeHeight = median(short.map(({ height }) => height));
  const slope = slopeOf(level, scale);
  const textsAt = overlapFinder(texts, ({ y, height }) => ({ start: y, end: y + height }));
  return level.filter(({ start, end, acrossSum, runs }) => {
    const y = (acrossSum / runs + 0.5) / scale;
    const isIn = (text: Rect) => {
      const middle = centreYOf(text) + slope * ((start + end) / 2 / scale - centreXOf(text));
      return (
        text.width <= LONGEST_WORD * typeHeight &&
        Math.abs(y - middle) <= (0.5 - EDGE_OF_TEXT) * Math.min(text.height, typeHeight) &&
        text.x - BLUR <= start / scale &&
        rightOf(text) + BLUR >= end / scale
      );
    };
    return !textsAt({ start: y, end: y + 0.01 }).some(isIn);
  });
}

/** Of a character's width: between them it has strokes, and a border stands beside it. */
const [FROM, TO] = [0.15, 0.85];
/** Of a character's height. The box of a wider one holds the border beside it, too. */
const WIDEST = 1.25;
/** Of a line's length: a border may touch a character, or run through one that was placed badly. */
const LEAST_OF_STROKES = 0.5;
/** A line through more characters is a border: texts that were read across it have theirs placed badly in every row. */
const MOST_CROSSED = 3;

/** Without the upright strokes of characters that fill a low row, as in 总费用: with the borders above and below they run together. */
function withoutUprightStrokes(upright: readonly Line[], characters: readonly Rect[], scale: number): Line[] {
  const charactersAt = overlapFinder(characters, ({ x, width }) => ({ start: x, end: x + width }));
  return upright.filter((line) => {
    const [start, end] = [line.start / scale, line.end / scale];
    const [top, bottom] = [(line.acrossStart + 0.5) / scale, (line.acrossEnd + 0.5) / scale];
    const xAt = (y: number) => top + ((bottom - top) * (y - start)) / (end - start);
    const near = charactersAt({ start: Math.min(top, bottom), end: Math.max(top, bottom) + 0.01 });
    const crossed = near.filter((character) => {
      const y = centreYOf(character);
      const share = (xAt(y) - character.x) / character.width;
      const isWide = character.width > WIDEST * character.height;
      return !isWide && start < y && y < end && FROM < share && share < TO;
    });
    const strokes = crossed.reduce((sum, { height }) => sum + height, 0);
    return crossed.length > MOST_CROSSED || strokes < LEAST_OF_STROKES * (end - start);
  });
}

/** @param texts Of the picture. Like those whose cells are asked for, their places are given in points. @param scale Pixels for a point. */
export function pictureCellFinder(
  greys: Uint8Array,
  { width, height }: Size,
  scale: number,
  texts: readonly Rect[],
  characters: readonly Rect[],
  firstTableId?: number,
): CellFinder {
  const { found, sheet } = findFlatLines(greys, { width, height }, scale);
  const upright = withoutUprightStrokes(
    found.upright,
    sheet ? characters.map(sheet.toFlat) : characters,
    scale,
  );
  const level = withoutStrokes(found.level, sheet ? texts.map(sheet.toFlat) : texts, scale);
  const { lines, tilt } = levelLines({ level, upright }, { width, height }, scale);
  const tables = tablesOfLines(lines, { width: width / scale, height: height / scale });
  const cellOf = ruledCellFinder(tables, tilt, firstTableId);
  return sheet ? cellsElsewhere(cellOf, sheet.toFlat, sheet.fromFlat) : cellOf;
}
