import { boundsOfPoints } from './geometry/box-math.ts';
import type { Point, Rect, SourceCharBox } from './geometry/boxes.ts';
import { compactText } from './pdf/compact-text.ts';

export interface OcrPageLine {
  text: string;
  confidence?: number;
  bbox?: Rect;
  charBoxes?: SourceCharBox[];
  /** It stands in a picture of its page, and its characters as they are printed there. */
  isPrint?: boolean;
}

export interface PlacedOcrLine extends OcrPageLine {
  bbox: Rect;
}

/** What was read in one picture of a page, so that a later run need not read it again. */
export interface ReadPicture {
  /** Of its pixels, and of the engine that has read them. */
  key: string;
  /** In the pixels of the picture. */
  lines: PlacedOcrLine[];
}

/** The recognised text of one page; its size and every box are in the pixels of the picture that was read. */
export interface OcrPage {
  pageNumber: number;
  ocrText?: string;
  pageWidth?: number;
  pageHeight?: number;
  lines: OcrPageLine[];
  words?: OcrPageLine[];
  /** Of a page with text of its own, whose lines don't tell what was read in a picture and what the file says. */
  pictures?: ReadPicture[];
}

/** Along the nearest axis. A page that was read turned is kept as it stands in the file, so its lines run any way. */
export function readingDirectionOf({ charBoxes = [] }: Pick<OcrPageLine, 'charBoxes'>): Point {
  const placed = charBoxes.filter(({ bbox }) => bbox?.length);
  if (placed.length < 2) return [1, 0];
  const [first, last] = [placed[0], placed[placed.length - 1]].map(({ bbox }) => boundsOfPoints(bbox));
  const [across, down] = [last.x - first.x, last.y - first.y];
  return Math.abs(down) > Math.abs(across) ? [0, Math.sign(down)] : [across < 0 ? -1 : 1, 0];
}

export interface DirectedText {
  text: string;
  direction: Point;
}

/** How far a page has to be turned clockwise until most of its characters are level. */
export function uprightTurnOf(lines: readonly DirectedText[]): number {
  const characters = [0, 0, 0, 0];
  for (const { text, direction } of lines) {
    const quarters = Math.round(Math.atan2(direction[1], direction[0]) / (Math.PI / 2));
    characters[(4 - quarters) % 4] += compactText(text).length;
  }
  return 90 * characters.indexOf(Math.max(...characters));
}
