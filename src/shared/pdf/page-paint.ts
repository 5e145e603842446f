// What was painted where on a page: a text under a bar or on a ground of its own colour is in the file, though nobody who
// looks at the page can read it.
import { boundsOfPoints, cornersOf, intersectionOf } from '../geometry/box-math.ts';
import type { Point, Rect, Size } from '../geometry/boxes.ts';
import type { PdfOperator, PdfOperatorCodes } from './operator-list.ts';
import { PageCells } from './page-cells.ts';
import { applyTransform, multiplyPdfMatrices, type PdfMatrix } from './page-geometry.ts';
import { readSubpaths, type Subpath } from './path-data.ts';
import type { CharacterPlace } from './text-pen.ts';

/** What the graphics state says of shapes, beside their colours. */
export interface Brush {
  fillsPattern: boolean;
  strokesPattern: boolean;
  lineWidth: number;
  isDashed: boolean;
  blends: boolean;
  /** As a highlighter does. */
  darkens: boolean;
  isMasked: boolean;
  /** Of the transparency groups around. */
  isInVeil: boolean;
  isInShade: boolean;
  /** On the page. */
  clip: Rect;
  /** The clip isn't all of its rectangle. */
  isCutOut: boolean;
}

export const NEW_BRUSH: Readonly<Brush> = {
  fillsPattern: false,
  strokesPattern: false,
  lineWidth: 1,
  isDashed: false,
  blends: false,
  darkens: false,
  isMasked: false,
  isInVeil: false,
  isInShade: false,
  clip: { x: -1e6, y: -1e6, width: 2e6, height: 2e6 },
  isCutOut: false,
};
const NOWHERE: Readonly<Rect> = { x: 0, y: 0, width: 0, height: 0 };
/** Not a single colour. */
const PICTURE = 'picture';
/** In which pictures are painted. */
const UNIT: Readonly<Rect> = { x: 0, y: 0, width: 1, height: 1 };

type Channels = number[];

interface Painter extends Brush {
  matrix: Readonly<PdfMatrix>;
  fillAlpha: number;
  strokeAlpha: number;
  groupAlpha: number;
  fillColour: unknown;
  strokeColour: unknown;
}

const OPAQUE = 0.98;
/** In points. Frames and underlines hide nothing. */
const MIN_BAR = 2;
/**
 * Where a character is looked at: along its line, and up from it in font heights. All must be hidden, and what then still
 * shows at its edges tells nobody what it is.
 */
const ALONG = [0.15, 0.325, 0.5, 0.675, 0.85];
const UP = [0.05, 0.2, 0.35, 0.5, 0.65];
/** In a vertical font the line runs through the middle of the characters. */
const ACROSS = [-0.3, -0.15, 0, 0.15, 0.3];
/** Of 255, in each channel. */
const SAME_COLOUR = 7;
/** Of white. Yellow and light green are brighter. */
const MAX_DARK = 0.5;
// #1f4e79
const HEX_COLOUR = /^#([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})$/i;

/** Of a path. */
export const FILLING = [
  'fill',
  'eoFill',
  'fillStroke',
  'eoFillStroke',
  'closeFillStroke',
  'closeEOFillStroke',
];
const DARKENING: readonly unknown[] = ['multiply', 'darken'];
const BLACK: Readonly<Channels> = [0, 0, 0];
const EVEN_ODD = ['eoFill', 'eoFillStroke', 'closeEOFillStroke'];
const STROKING = [
  ...['stroke', 'closeStroke', 'fillStroke', 'eoFillStroke'],
  ...['closeFillStroke', 'closeEOFillStroke'],
];

export function changeBrush(brush: Brush, name: string, args: ArrayLike<unknown>): void {
  switch (name) {
    case 'setFillColorN':
      brush.fillsPattern = true;
      break;
    case 'setStrokeColorN':
      brush.strokesPattern = true;
      break;
    case 'setFillRGBColor':
      brush.fillsPattern = false;
      break;
    case 'setStrokeRGBColor':
      brush.strokesPattern = false;
      break;
    case 'setLineWidth':
      brush.lineWidth = Number(args[0]) || 0;
      break;
    case 'setDash':
      brush.isDashed = Number((args[0] as ArrayLike<number> | undefined)?.length) > 0;
      break;
    case 'setGState':
      for (const [key, value] of (args[0] ?? []) as [string, unknown][]) {
        if (key === 'LW') brush.lineWidth = Number(value);
        if (key === 'D') brush.isDashed = Number((value as ArrayLike<number>[])?.[0]?.length) > 0;
        if (key === 'BM') {
          brush.darkens = DARKENING.includes(value);
          brush.blends = !brush.darkens && value !== 'source-over';
        }
        if (key === 'SMask') brush.isMasked = value !== false;
      }
  }
}

/** @param isMask The group is never painted itself. */
export function enterGroup(brush: Brush, isMask: boolean): void {
  brush.isInVeil ||= brush.blends || brush.isMasked || isMask;
  brush.isInShade ||= brush.darkens;
  brush.blends = brush.darkens = brush.isMasked = false;
}

/** One character after the other: where it stands, and the way up from its line to the height of the font. */
export interface PlacedCharacters {
  places: readonly CharacterPlace[];
  up: Point;
  isVertical: boolean;
}

export class PagePaint {
  readonly #ops: PdfOperatorCodes;
  readonly #toViewport: Readonly<PdfMatrix>;
  readonly #shapes: { operator: number; colour: Channels | undefined }[] = [
    { operator: -1, colour: undefined },
  ];
  /** The last shape that hides what was painted before, as its place in the list. */
  readonly #covers: PageCells;
  /** The last shape before a picture or something translucent: the colour there is no longer known. */
  readonly #veils: PageCells;
  /** Of each marked content around, whether it is a layer that may be switched off. */
  readonly #layers: boolean[] = [];
  readonly #opaquePictures: ReadonlySet<unknown>;
  /** The next path will. */
  #clips = false;

  constructor(
    ops: PdfOperatorCodes,
    toViewport: Readonly<PdfMatrix>,
    page: Size,
    opaquePictures: ReadonlySet<string> = new Set(),
  ) {
    this.#ops = ops;
    this.#toViewport = toViewport;
    this.#opaquePictures = opaquePictures;
    this.#covers = new PageCells(page);
    this.#veils = new PageCells(page);
  }

  draw({ index, name, args }: PdfOperator, state: Painter): void {
    switch (name) {
      case 'beginMarkedContent':
      case 'beginMarkedContentProps':
        this.#layers.push(args[0] === 'OC');
        break;
      case 'endMarkedContent':
        this.#layers.pop();
        break;
      case 'clip':
      case 'eoClip':
        this.#clips = true;
        break;
      case 'constructPath':
        this.#drawPath(index, args, state);
        break;
      case 'paintSolidColorImageMask':
        this.#fill(index, state, [this.#onPage(state, UNIT)]);
        break;
      case 'paintImageXObject':
      case 'paintInlineImageXObject':
      case 'paintImageMaskXObject': {
        const outline = this.#onPage(state, UNIT);
        if (!this.#opaquePictures.has(args[0])) this.#veil(boundsOfPoints(outline), state);
        else this.#fill(index, { ...state, fillColour: PICTURE, fillsPattern: false }, [outline]);
        break;
      }
      case 'shadingFill':
        this.#veil(state.clip, state);
    }
  }

  /** @param corners Two, in the space of the state. */
  clipTo(state: Painter, corners: unknown): void {
    const [x, y, right, top] = Array.from((corners ?? []) as ArrayLike<number>);
    if (top !== undefined) clip(state, [this.#onPage(state, { x, y, width: right - x, height: top - y })]);
  }

  /** For each character, whether it stands on its own colour; nothing where none does. */
  onOwnColour(characters: PlacedCharacters, colours: readonly unknown[]): boolean[] | undefined {
    const own = colours.map(channelsOf);
    return this.#whereAll(characters, (cover, isVeiled) => {
      const { colour: ground } = this.#shapes[cover];
      return !isVeiled && own.every((colour) => areAlike(colour, ground));
    });
  }

  /** Whether all characters stand where white can be read. */
  onDarkGround(characters: PlacedCharacters): boolean {
    const isDark = (cover: number, isVeiled: boolean) =>
      !isVeiled && brightnessOf(this.#shapes[cover].colour) <= MAX_DARK;
    return this.#whereAll(characters, isDark)?.every(Boolean) ?? false;
  }

  /**
   * For each character, whether it lies under shapes that were painted after the operator; nothing where none does.
   * @param standsForPrint Invisible text stands for the print in a picture. It is hidden with that, by one shape of one
   * colour that nothing covers again.
   */
  underShapes(
    characters: PlacedCharacters,
    operator: number,
    standsForPrint: boolean,
  ): boolean[] | undefined {
    return this.#whereAll(characters, (cover, isVeiled, first) => {
      const { operator: coveredBy, colour } = this.#shapes[cover];
      return (
        coveredBy > operator && (!standsForPrint || (colour !== undefined && !isVeiled && cover === first))
      );
    });
  }

  #whereAll(
    { places, up: [upX, upY], isVertical }: PlacedCharacters,
    isSo: (cover: number, isVeiled: boolean, first: number) => boolean,
  ): boolean[] | undefined {
    if (this.#shapes.length === 1) return undefined;
    const levels = isVertical ? ACROSS : UP;
    const found = places.map(([[x, y], [endX, endY]]) => {
      let first = 0;
      for (const along of ALONG) {
        for (const level of levels) {
          const point = applyTransform(
            this.#toViewport,
            x + along * (endX - x) + level * upX,
            y + along * (endY - y) + level * upY,
          );
          const cover = this.#covers.at(point);
          first ||= cover;
          if (cover === 0 || !isSo(cover, this.#veils.at(point) >= cover, first)) return false;
        }
      }
      return true;
    });
    return found.includes(true) ? found : undefined;
  }

  #drawPath(operator: number, args: ArrayLike<unknown>, state: Painter): void {
    const paints = (names: readonly string[]) => names.some((name) => this.#ops[name] === args[0]);
    const onPage = multiplyPdfMatrices(this.#toViewport, state.matrix);
    const thickness = state.lineWidth * Math.sqrt(Math.abs(determinantOf(onPage)));
    const isFilled = paints(FILLING);
    const isBar = thickness >= MIN_BAR && !state.isDashed && paints(STROKING);
    if (!this.#clips && !isFilled && !isBar) return;
    const subpaths = readSubpaths(args, onPage, true);
    const outline = subpaths.map(({ points }) => points);
    if (isFilled) this.#fill(operator, state, outline, paints(EVEN_ODD));
    if (isBar) {
      const { strokeAlpha, strokeColour, strokesPattern } = state;
      const pen = {
        ...state,
        fillAlpha: strokeAlpha,
        fillColour: strokeColour,
        fillsPattern: strokesPattern,
      };
      for (const side of subpaths.flatMap((subpath) => barsAlong(subpath, thickness)))
        this.#fill(operator, pen, [side]);
    }
    if (this.#clips) clip(state, outline);
    this.#clips = false;
  }

  #onPage({ matrix }: Painter, box: Rect): Point[] {
    const onPage = multiplyPdfMatrices(this.#toViewport, matrix);
    return cornersOf(box).map(([x, y]) => applyTransform(onPage, x, y));
  }

  #fill(operator: number, state: Painter, outline: Point[][], isEvenOdd = false): void {
    const box = boundsOfPoints(outline.flat());
    if (state.fillColour === 'transparent' || !Object.values(box).every(Number.isFinite)) return;
    const { fillAlpha, groupAlpha, fillsPattern, blends, isMasked, isInVeil, isCutOut } = state;
    const isOpaque = !fillsPattern && !blends && !isMasked && !isInVeil && fillAlpha * groupAlpha >= OPAQUE;
    const colour = channelsOf(state.fillColour);
    // Of what darkens the page only black leaves nothing to read.
    const showsText = (state.darkens || state.isInShade) && !areAlike(colour, BLACK);
    if (!isOpaque || showsText || isCutOut || this.#layers.includes(true)) {
      this.#veil(box, state);
      return;
    }
    const shape = this.#shapes.push({ operator, colour }) - 1;
    if (isUprightRectangle(outline)) this.#covers.markBox(intersectionOf(box, state.clip), shape);
    else this.#covers.markShape(outline, isEvenOdd, state.clip, shape);
  }

  #veil(box: Rect, state: Painter): void {
    if (this.#shapes.length > 1)
      this.#veils.markBox(intersectionOf(box, state.clip), this.#shapes.length - 1);
  }
}

function clip(state: Painter, outline: Point[][]): void {
  state.isCutOut ||= !isUprightRectangle(outline);
  state.clip = intersectionOf(boundsOfPoints(outline.flat()), state.clip) ?? NOWHERE;
}

const determinantOf = ([a, b, c, d]: Readonly<PdfMatrix>): number => a * d - b * c;

function channelsOf(colour: unknown): Channels | undefined {
  const channels = typeof colour === 'string' ? HEX_COLOUR.exec(colour)?.slice(1) : undefined;
  return channels?.map((channel) => Number.parseInt(channel, 16));
}

const areAlike = (first: Channels | undefined, second: Readonly<Channels> | undefined): boolean =>
  first !== undefined &&
  second !== undefined &&
  first.every((channel, index) => Math.abs(channel - second[index]) <= SAME_COLOUR);

/** Of the light that white gives; all of it where the colour isn't known. */
function brightnessOf(colour: Readonly<Channels> | undefined): number {
  const [red, green, blue] = colour?.map((channel) => (channel / 255) ** 2.2) ?? [1, 1, 1];
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/** Its bounds hold nothing else. */
function isUprightRectangle([points, ...others]: readonly Point[][]): boolean {
  if (!points || points.length < 4 || others.length > 0) return false;
  const { width, height } = boundsOfPoints(points);
  let area = 0;
  for (const [index, [x, y]] of points.entries()) {
    const [nextX, nextY] = points[(index + 1) % points.length];
    area += (x * nextY - nextX * y) / 2;
  }
  return Math.abs(area) >= 0.999 * width * height;
}

/** What a thick pen leaves along each side, without its round or mitred ends. */
function barsAlong({ points, isClosed }: Subpath, thickness: number): Point[][] {
  const ends = isClosed ? [...points.slice(1), points[0]] : points.slice(1);
  return ends.flatMap(([endX, endY], index) => {
    const [x, y] = points[index];
    const share = thickness / 2 / Math.hypot(endX - x, endY - y);
    if (!Number.isFinite(share)) return [];
    const [acrossX, acrossY] = [share * (y - endY), share * (endX - x)];
    return [
      [
        [x + acrossX, y + acrossY],
        [endX + acrossX, endY + acrossY],
        [endX - acrossX, endY - acrossY],
        [x - acrossX, y - acrossY],
      ],
    ];
  });
}
