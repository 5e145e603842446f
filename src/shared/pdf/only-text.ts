// Seals, signatures, faces and codes are looked for in the picture of a page, which takes far longer than all else that
// is done with a page of text. Here it is proved that a page can show none: whatever isn't known to be harmless counts
// against it.
import { boundsOfPoints } from '../geometry/box-math.ts';
import type { Rect } from '../geometry/boxes.ts';
import { type PdfOperatorCodes, type PdfOperatorList, placedOperators } from './operator-list.ts';
import type { PdfMatrix } from './page-geometry.ts';
import { readSubpaths, type Subpath } from './path-data.ts';
import { tileKeyOf } from './repeated-tiles.ts';
import type { TextRun } from './text-runs.ts';
import { isRectilinear } from './vector-content.ts';

/** They draw text, or nothing by themselves. */
const HARMLESS = [
  ...['save', 'restore', 'transform', 'paintFormXObjectBegin', 'paintFormXObjectEnd'],
  ...['dependency', 'clip', 'eoClip', 'setRenderingIntent', 'setFlatness'],
  ...['setLineCap', 'setLineJoin', 'setMiterLimit', 'setDash'],
  ...['setFillTransparent', 'setStrokeTransparent'],
  ...['beginText', 'endText', 'setFont', 'setTextRenderingMode', 'setTextMatrix', 'moveText', 'nextLine'],
  ...['setCharSpacing', 'setWordSpacing', 'setHScale', 'setTextRise', 'setLeading', 'setLeadingMoveText'],
  ...['showText', 'showSpacedText', 'nextLineShowText', 'nextLineSetSpacingShowText'],
  ...['markPoint', 'markPointProps', 'beginCompat', 'endCompat'],
  ...['beginMarkedContent', 'beginMarkedContentProps', 'endMarkedContent'],
];
const PICTURES = [
  ...['paintImageXObject', 'paintInlineImageXObject', 'paintImageMaskXObject'],
  ...['paintImageXObjectRepeat', 'paintImageMaskXObjectRepeat'],
  ...['paintInlineImageXObjectGroup', 'paintImageMaskXObjectGroup'],
];
/** What they draw depends on their arguments. */
const TELLING = ['setLineWidth', 'setFillRGBColor', 'setStrokeRGBColor', 'setGState', 'constructPath'];

/** A single character may be a picture: a seal or a signature as a font of its own. In points. */
const MAX_CHARACTER = 30;
const MAX_SYMBOL = 15;
const SYMBOL = /\p{Co}/u;
/** Such fonts have their few pictures in the places of letters. */
const LONE_SIGN = /^(?!\p{Script=Han})[\p{L}\p{S}]$/u;
/** Blocks and dots that make pictures, and what no font should say. */
const PICTURE_PART = /[\u2580-\u259f\u2800-\u28ff\p{Cc}\p{Cn}\p{Cs}\ufffd]/u;
/** In degrees. The text of a seal runs along its ring. */
const MAX_TILT = 1;
/**
 * The letters of a code font are squares, and touch those above them. The rows of a text never do, except by chance or
 * where it is written downwards. In line heights.
 */
const TOUCHING = { min: 0.3, max: 1.02 };
const MAX_TOUCHING = 60;

/** Lines are long, and joints as thin as the usual line. A shaded cell is large, and no square as those of a code. */
const LINE_PROPORTION = 10;
const MAX_JOINT = 0.55;
const MIN_SHADED_SIDE = 12;
const MIN_SHADED_PROPORTION = 1.2;
/** Rules of one height, so close together and so many, are a bar code. In points. */
const BAR_DISTANCE = 8;
const MOST_RULES = 20;
/** Of 255. A frame around a name is a seal when it has the colour of ink. */
const MAX_COLOURFULNESS = 60;
// #1f4e79
const HEX_COLOUR = /^#([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})$/i;

interface KnownPictures {
  /** Whether a page may have pictures too, at which somebody else has looked. */
  besidePictures?: boolean;
  /** Repeated pictures without writing. Nobody signs or seals a page so often. */
  emptyTiles?: ReadonlySet<string>;
}

/** @param operatorList With the annotations. */
export function showsOnlyText(
  operatorList: PdfOperatorList,
  ops: PdfOperatorCodes,
  toViewport: Readonly<PdfMatrix>,
  runs: readonly TextRun[],
  { besidePictures = false, emptyTiles }: KnownPictures = {},
): boolean {
  const harmless = besidePictures ? [...HARMLESS, ...PICTURES] : HARMLESS;
  const known = new Set([...harmless, ...TELLING].map((name) => ops[name]));
  const setPattern = [ops.setFillColorN, ops.setStrokeColorN];
  for (let index = 0; index < operatorList.fnArray.length; index++) {
    const code = operatorList.fnArray[index];
    if (known.has(code)) continue;
    const tile = setPattern.includes(code) && tileKeyOf(operatorList.argsArray[index], ops);
    if (!tile || !emptyTiles?.has(tile)) return false;
  }
  if (!runs.every(isPlainText) || isGridOfLetters(runs)) return false;
  let lineWidth = 1;
  let [hasLines, isColourful] = [false, false];
  const rules: Rect[] = [];
  for (const { name, args, matrix } of placedOperators(operatorList, ops, TELLING, toViewport)) {
    if (name === 'setLineWidth') lineWidth = Math.max(lineWidth, Number(args[0]));
    else if (name === 'setFillRGBColor' || name === 'setStrokeRGBColor') isColourful ||= !isGrey(args[0]);
    else if (name === 'setGState') {
      if (!isPlainState(args[0])) return false;
    } else {
      const subpaths = readSubpaths(args, matrix);
      const thickness = args[0] === ops.stroke ? lineWidth * scaleOf(matrix) : undefined;
      if (!isRectilinear(subpaths, thickness !== undefined)) return false;
      if (args[0] === ops.endPath) continue;
      hasLines ||= subpaths.length > 0;
      const bars = subpaths.flatMap((subpath) => barsOf(subpath, thickness));
      if (!bars.every(isRuleOrShade)) return false;
      for (const bar of bars) rules.push(bar);
    }
  }
  return !(hasLines && isColourful) && !hasBarCode(rules);
}

function hasBarCode(rules: readonly Rect[]): boolean {
  const rows = new Map<string, number[]>();
  for (const { x, y, width, height } of rules) {
    const [at, start, length] = height > width ? [x, y, height] : [y, x, width];
    const row = `${height > width} ${Math.round(start)} ${Math.round(length)}`;
    const places = rows.get(row) ?? [];
    places.push(at);
    rows.set(row, places);
  }
  return [...rows.values()].some((places) => {
    places.sort((a, b) => a - b);
    const isNear = (place: number, index: number) =>
      index > 0 && place > places[index - 1] && place - places[index - 1] <= BAR_DISTANCE;
    return places.filter(isNear).length >= MOST_RULES;
  });
}

function isPlainText({ role, text, angle, fontHeight }: TextRun): boolean {
  if (role === 'hidden_ocr' || (role === 'body' && text === '')) return true;
  if (PICTURE_PART.test(text)) return false;
  if (role === 'watermark') return !SYMBOL.test(text);
  const tilt = Math.abs(angle) % 90;
  return (
    role === 'body' &&
    Math.min(tilt, 90 - tilt) <= MAX_TILT &&
    fontHeight <= (SYMBOL.test(text) || LONE_SIGN.test(text) ? MAX_SYMBOL : MAX_CHARACTER)
  );
}

function isGridOfLetters(runs: readonly TextRun[]): boolean {
  const columns = new Map<string, number[]>();
  for (const { places, angle, fontHeight } of runs) {
    const [along, down] = [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)];
    for (const [[x, y]] of places) {
      const column = `${Math.round(fontHeight)} ${Math.round((2 * (x * along + y * down)) / fontHeight)}`;
      const rows = columns.get(column) ?? [];
      rows.push((y * along - x * down) / fontHeight);
      columns.set(column, rows);
    }
  }
  let touching = 0;
  for (const rows of columns.values()) {
    rows.sort((a, b) => a - b);
    for (let index = 1; index < rows.length; index++) {
      const distance = rows[index] - rows[index - 1];
      if (distance >= TOUCHING.min && distance <= TOUCHING.max) touching++;
    }
  }
  return touching > MAX_TOUCHING;
}

/** A mask may be a picture. A width of lines is nearly always set by itself, and isn't followed here. */
const isPlainState = (entries: unknown): boolean =>
  Array.isArray(entries) &&
  entries.every(([key, value]) => key !== 'LW' && (key !== 'SMask' || value === false));

function isGrey(colour: unknown): boolean {
  const channels = typeof colour === 'string' ? HEX_COLOUR.exec(colour)?.slice(1) : undefined;
  const values = channels?.map((channel) => Number.parseInt(channel, 16));
  return values !== undefined && Math.max(...values) - Math.min(...values) <= MAX_COLOURFULNESS;
}

const scaleOf = ([a, b, c, d]: Readonly<PdfMatrix>): number => Math.max(Math.hypot(a, b), Math.hypot(c, d));

/** What the pen leaves on the page along each side, or the area that is filled. */
function barsOf({ points, isClosed }: Subpath, thickness: number | undefined): Rect[] {
  if (points.length === 0) return [];
  if (thickness === undefined) return [boundsOfPoints(points)];
  const ends = isClosed ? [...points.slice(1), points[0]] : points.slice(1);
  return ends.flatMap((end, index) => {
    const { x, y, width, height } = boundsOfPoints([points[index], end]);
    // Some writers end a closed path where it began.
    if (Math.max(width, height) < MAX_JOINT) return [];
    return { x, y, width: Math.max(width, thickness), height: Math.max(height, thickness) };
  });
}

function isRuleOrShade({ width, height }: Rect): boolean {
  const [short, long] = [Math.min(width, height), Math.max(width, height)];
  const isShade = short >= MIN_SHADED_SIDE && long >= MIN_SHADED_PROPORTION * short;
  return long >= LINE_PROPORTION * short || long <= MAX_JOINT || isShade;
}
