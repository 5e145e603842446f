// Follows the pen from glyph to glyph, as the library does when it draws. With the text of a page it reports one width
// for a whole piece, and a wrong one where the scale changes within the piece.
import type { Point } from '../geometry/boxes.ts';
import { compactText } from './compact-text.ts';
import { applyTransform, type PdfMatrix } from './page-geometry.ts';

/** In text space, unless a name says otherwise. */
export interface TextPen {
  fontSize: number;
  /** Of the font size, one unit in which the font measures its glyphs. */
  glyphUnit: number;
  /** In a vertical font each character stands below the one before it. */
  isVertical: boolean;
  /** How much wider the characters are drawn than the font has them. */
  stretch: number;
  charSpacing: number;
  wordSpacing: number;
  leading: number;
  rise: number;
  x: number;
  y: number;
  lineStart: Point;
  /** Taken to a place of its own since it last drew, and not just moved on. */
  isPlaced: boolean;
}

/** The format measures kerning so, whatever the font does. */
const USUAL_UNIT = 1 / 1000;

export const NEW_PEN: Readonly<TextPen> = {
  fontSize: 0,
  glyphUnit: USUAL_UNIT,
  isVertical: false,
  stretch: 1,
  charSpacing: 0,
  wordSpacing: 0,
  leading: 0,
  rise: 0,
  x: 0,
  y: 0,
  lineStart: [0, 0],
  isPlaced: false,
};

interface Glyph {
  unicode?: string;
  width?: number;
  /** Of a vertical font: how far it moves on (downwards is negative), and its origin. */
  vmetric?: number[];
  isSpace?: boolean;
}

/** Where a character begins and where it ends on its line, in units of the file. */
export type CharacterPlace = [from: Point, to: Point];

function startLineAt(pen: TextPen, x: number, y: number): void {
  pen.lineStart = [x, y];
  [pen.x, pen.y] = pen.lineStart;
  pen.isPlaced = true;
}

export function movePen(pen: TextPen, name: string, args: ArrayLike<unknown>): void {
  const [first, second] = [Number(args[0]) || 0, Number(args[1]) || 0];
  const [lineX, lineY] = pen.lineStart;
  switch (name) {
    case 'beginText':
    case 'setTextMatrix':
      startLineAt(pen, 0, 0);
      break;
    case 'moveText':
      startLineAt(pen, lineX + first, lineY + second);
      break;
    case 'setLeadingMoveText':
      pen.leading = -second;
      startLineAt(pen, lineX + first, lineY + second);
      break;
    case 'nextLine':
      startLineAt(pen, lineX, lineY - pen.leading);
      break;
    case 'setLeading':
      pen.leading = first;
      break;
    case 'setTextRise':
      pen.rise = first;
      break;
    case 'setHScale':
      pen.stretch = first / 100 || 1;
      break;
    case 'setCharSpacing':
      pen.charSpacing = first;
      break;
    case 'setWordSpacing':
      pen.wordSpacing = first;
      break;
  }
}

/** Moves the pen over the glyphs. One place for each code unit of their compact text. */
export function drawGlyphs(pen: TextPen, matrix: Readonly<PdfMatrix>, glyphs: unknown): CharacterPlace[] {
  const { isVertical, charSpacing, wordSpacing } = pen;
  const direction = Math.sign(pen.fontSize) || 1;
  const fontSize = Math.abs(pen.fontSize);
  const [stepX, stepY] = isVertical ? [0, -1] : [pen.stretch * direction, 0];
  const pointAt = (passed: number) =>
    applyTransform(matrix, pen.x + passed * stepX, pen.y + pen.rise + passed * stepY);
  // Down the page, the format counts adjustments the other way.
  const sign = isVertical ? -1 : 1;
  const places: CharacterPlace[] = [];
  let passed = 0;
  for (const glyph of (Array.isArray(glyphs) ? glyphs : []) as (Glyph | number | null)[]) {
    if (typeof glyph === 'number') passed -= sign * glyph * USUAL_UNIT * fontSize;
    if (!glyph || typeof glyph === 'number') continue;
    const advance = isVertical ? -(glyph.vmetric?.[0] ?? -1 / pen.glyphUnit) : Number(glyph.width) || 0;
    const width = advance * pen.glyphUnit * fontSize;
    const { length } = compactText(glyph.unicode ?? '');
    for (let unit = 0; unit < length; unit++) {
      places.push([
        pointAt(passed + (width * unit) / length),
        pointAt(passed + (width * (unit + 1)) / length),
      ]);
    }
    passed += width + sign * direction * (charSpacing + (glyph.isSpace ? wordSpacing : 0));
  }
  pen.x += passed * stepX;
  pen.y += passed * stepY;
  pen.isPlaced = false;
  return places;
}
