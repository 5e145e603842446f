// Walks the operators of a page and says of every piece of text that they draw whether a reader sees it,
// and whether it could belong to a watermark.

import type { Point, Rect } from '../geometry/boxes.ts';
import { compactText } from './compact-text.ts';
import {
  matrixArgument,
  namedOperators,
  type PdfOperatorCodes,
  type PdfOperatorList,
  type PdfPageViewport,
} from './operator-list.ts';
import {
  IDENTITY_TRANSFORM,
  multiplyPdfMatrices,
  type PdfMatrix,
  readTransform6,
  transformedExtent,
} from './page-geometry.ts';
import {
  type Brush,
  changeBrush,
  enterGroup,
  NEW_BRUSH,
  PagePaint,
  type PlacedCharacters,
} from './page-paint.ts';
import { type CharacterPlace, drawGlyphs, movePen, NEW_PEN, type TextPen } from './text-pen.ts';

type TextRunRole = 'body' | 'hidden_ocr' | 'watermark' | 'annotation' | 'unknown';

/** What one text-showing operator draws. */
export interface TextRun {
  text: string;
  fontId: string;
  /** One for each code unit of the text. */
  places: CharacterPlace[];
  /** Those that lie under a shape or stand on their own colour, one for each code unit; absent when none does. */
  hidden?: boolean[];
  /** It stands on a layer that is switched off. */
  isSwitchedOff: boolean;
  /** In units of the file. */
  fontHeight: number;
  role: TextRunRole;
  /** What a watermark is that turns out to be none. */
  otherRole: TextRunRole;
  /** In degrees. */
  angle: number;
  operator: number;
  /** At a place of its own, and not just behind the one before. */
  isPlaced: boolean;
  /** Which is drawn, too. */
  isBehindBlank: boolean;
  /** Counts the text objects of the page from 0; -1 outside of them. */
  textObject: number;
  /** The origin in percent of the page: 50,48 */
  placement: string;
}

export interface ImageBox extends Rect {
  operator: number;
}

export interface PageContentRuns {
  runs: TextRun[];
  /** Of pictures that may hide what lies under them. */
  imageBoxes: ImageBox[];
  /** Text objects that were properly ended. */
  closedTextObjects: Set<number>;
  /** What can be read of annotations that are partly or wholly hidden, by their names. */
  partlySeen: Map<unknown, string>;
  /** Annotations that draw words or pictures, by their names. */
  ownContent: Set<unknown>;
}

const INVISIBLE_ALPHA = 0.001;
const WATERMARK_ALPHA = { min: 0.03, max: 0.5 };
/**
 * Taken within a quarter turn: text less than 3 degrees off either axis counts as straight.
 */
const WATERMARK_TILT = { min: 3, max: 87 };
const LARGE_FONT = 24;
/**
 * Shares of the viewport's height. At a height of 800, the origin of large text has to lie between
 * 200 and 600.
 */
const CENTRE_BAND = { top: 0.25, bottom: 0.75 };
const NEAR_WHITE_BYTE = 248;
/** Silver, in which Word writes its watermarks. */
const PALE_BYTE = 190;
// #f8f8f8
const HEX_COLOUR = /^#([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})$/i;

// Text rendering modes: the low two bits say what is painted, bit 2 adds the text to the clipping path.
const STROKE = 1;
const FILL_AND_STROKE = 2;
const INVISIBLE = 3;
/** Not painted either, but seen by what is painted through it: letters with a colour gradient. */
const CLIPPING = 7;

/**
 * Comes as a hex string, as an array of components or as the word "transparent"; isAsLightAs sorts
 * them out, and whatever it can't read is not light.
 */
type Colour = unknown;

/**
 * Saved and restored by shallow copies, so a matrix in it has to be replaced and never changed in
 * place: a saved state shares it.
 */
interface GraphicsState extends TextPen, Brush {
  matrix: Readonly<PdfMatrix>;
  textMatrix: Readonly<PdfMatrix>;
  fillAlpha: number;
  strokeAlpha: number;
  /** Of the transparency groups around: what is opaque in them can still be faint. */
  groupAlpha: number;
  renderingMode: number;
  fillColour: Colour;
  strokeColour: Colour;
  fontId: string;
  unsafeFont: boolean;
}

const INITIAL_STATE: Readonly<GraphicsState> = {
  ...NEW_PEN,
  ...NEW_BRUSH,
  matrix: IDENTITY_TRANSFORM,
  textMatrix: IDENTITY_TRANSFORM,
  fillAlpha: 1,
  strokeAlpha: 1,
  groupAlpha: 1,
  renderingMode: 0,
  fillColour: '#000000',
  strokeColour: '#000000',
  fontId: '',
  unsafeFont: false,
};

/** Which parts of the document a reader is shown. */
export interface PdfLayers {
  isVisible(layer: unknown): boolean;
}

/** By the names that the operators have for them. */
interface SpecialResources {
  /** What they say needn't be what they show. */
  unsafe: ReadonlySet<string>;
  vertical: ReadonlySet<string>;
  glyphUnits?: ReadonlyMap<string, number>;
  opaquePictures?: ReadonlySet<string>;
  layers?: PdfLayers;
}

/**
 * Works in two passes. The first follows the operators with one current state and a stack of saved
 * ones, and notes a run for each operator that shows text. The second settles what is hidden,
 * which can't be known earlier, since a shape drawn later may cover text drawn before it.
 */
export function readPageContent(
  operatorList: PdfOperatorList,
  ops: PdfOperatorCodes,
  viewport: PdfPageViewport,
  resources: SpecialResources,
): PageContentRuns {
  const toViewport = readTransform6(viewport.transform) ?? IDENTITY_TRANSFORM;
  const runs: TextRun[] = [];
  const imageBoxes: ImageBox[] = [];
  const closedTextObjects = new Set<number>();
  let state: GraphicsState = { ...INITIAL_STATE };
  const saved: GraphicsState[] = [];
  let annotationDepth = 0;
  const annotationRuns = new Map<unknown, TextRun[]>();
  let ofAnnotation: TextRun[] = [];
  let annotation: unknown;
  const ownContent = new Set<unknown>();
  let textObjects = 0;
  // Set back to -1 by endText, so text shown between two text objects is not counted to the one
  // before.
  let textObject = -1;
  const paint = new PagePaint(ops, toViewport, viewport, resources.opaquePictures);
  const placed: PlacedCharacters[] = [];
  /** Of each marked content around. */
  const switchedOff: boolean[] = [];
  // Carries over from one run to the next, also across text objects, to tell whether a blank
  // stands before the next run.
  let endsInBlank = false;

  for (const operator of namedOperators(operatorList, ops)) {
    const { index, name, args } = operator;
    // Comes before the switch, so the painting is judged by the state that earlier operators left,
    // and not by what this one changes.
    paint.draw(operator, state);
    switch (name) {
      case 'save':
        // A copy, because the operators that follow go on changing the current state in place.
        saved.push({ ...state });
        break;
      case 'beginMarkedContent':
      case 'beginMarkedContentProps':
        // Every marked content pushes a value, even one that is no layer, because endMarkedContent
        // pops one without asking which it was. Without layers nothing counts as switched off.
        switchedOff.push(args[0] === 'OC' && resources.layers?.isVisible(args[1]) === false);
        break;
      case 'endMarkedContent':
        switchedOff.pop();
        break;
      case 'beginAnnotation':
        // No copy is needed here: the current state is replaced below, not changed. The annotation
        // starts from the initial state and so inherits no colour, alpha or matrix of the page.
        saved.push(state);
        annotationDepth++;
        ofAnnotation = [];
        annotation = args[0];
        annotationRuns.set(annotation, ofAnnotation);
        state = { ...INITIAL_STATE };
        paint.clipTo(state, args[1]);
        // Multiplies the two matrices in the order of the arguments, starting from the identity;
        // one that can't be read counts as the identity.
        state.matrix = [args[2], args[3]].reduce<Readonly<PdfMatrix>>(
          (matrix, own) => multiplyPdfMatrices(matrix, readTransform6(own) ?? IDENTITY_TRANSFORM),
          IDENTITY_TRANSFORM,
        );
        break;
      case 'beginGroup':
        saved.push({ ...state });
        // Has to come before the reset below, which clears the alpha that the group itself is
        // drawn with. A group drawn at 0.5 that holds text at 0.6 gives 0.5 × 0.6 = 0.3 in
        // visibleRole, which is faint; nested groups multiply on.
        state.groupAlpha *= state.fillAlpha;
        state.fillAlpha = state.strokeAlpha = 1;
        enterGroup(state, Boolean((args[0] as { smask?: unknown } | undefined)?.smask));
        break;
      case 'paintFormXObjectBegin': {
        saved.push({ ...state });
        const form = readTransform6(args[0]);
        if (form) state.matrix = multiplyPdfMatrices(state.matrix, form);
        paint.clipTo(state, args[1]);
        break;
      }
      case 'restore':
      case 'endGroup':
      case 'paintFormXObjectEnd':
        // An end without a beginning finds the stack empty and falls back to the initial state
        // instead of failing.
        state = saved.pop() ?? { ...INITIAL_STATE };
        break;
      case 'endAnnotation':
        state = saved.pop() ?? { ...INITIAL_STATE };
        // Kept from going below 0, or a surplus end would make the next annotation look like page
        // content.
        annotationDepth = Math.max(0, annotationDepth - 1);
        break;
      case 'beginText':
        textObject = textObjects++;
        state.textMatrix = IDENTITY_TRANSFORM;
        movePen(state, name, args);
        break;
      case 'endText':
        if (textObject >= 0) closedTextObjects.add(textObject);
        textObject = -1;
        break;
      case 'paintImageXObject':
      case 'paintInlineImageXObject':
      case 'paintImageMaskXObject':
        if (annotationDepth > 0) ownContent.add(annotation);
        else if (name !== 'paintImageXObject' || resources.opaquePictures?.has(String(args[0])) !== false) {
          // A picture fills the unit square of its own space, so its box is the extent of a 1 by 1
          // square under the whole matrix.
          const onPage = multiplyPdfMatrices(toViewport, state.matrix);
          imageBoxes.push({ operator: index, ...transformedExtent(onPage, 1, 1) });
        }
        break;
      case 'showText':
      case 'showSpacedText':
      case 'nextLineShowText':
      case 'nextLineSetSpacingShowText': {
        // The glyphs come last in all four operators, whatever stands before them.
        const text = glyphText(args[args.length - 1]);
        const isBehindBlank = endsInBlank || /^\s/.test(text);
        endsInBlank = /\s$/.test(text);
        // Read before drawRun hands the state to drawGlyphs, so the run keeps the value it started
        // with.
        const { isPlaced } = state;
        const drawn = drawRun(state, args[args.length - 1]);
        const characters = charactersOf(drawn, state);
        // Put off until visibleRole asks, which it does just for opaque text that is nearly white.
        const isOnDark = () => paint.onDarkGround(characters);
        const run: TextRun = {
          text: compactText(text),
          isBehindBlank,
          fontId: state.fontId,
          isPlaced,
          ...drawn,
          operator: index,
          textObject,
          isSwitchedOff: switchedOff.includes(true),
          ...classifyRun(state, toViewport, viewport, annotationDepth > 0, isOnDark),
        };
        // Text that isn't painted has no colour to vanish against its ground, so hidden_ocr runs
        // skip this test.
        if (run.role !== 'hidden_ocr') run.hidden = paint.onOwnColour(characters, paintedColours(state));
        runs.push(run);
        if (annotationDepth > 0) ofAnnotation.push(run);
        if (annotationDepth > 0 && run.text !== '') ownContent.add(annotation);
        // One entry for each run, in the same order: the second pass looks the characters up by
        // the index of the run.
        placed.push(characters);
        // The letters themselves limit what is painted next.
        if (state.renderingMode > INVISIBLE) state.isCutOut = true;
        break;
      }
      default:
        changeState(state, name, args, resources);
    }
  }
  for (const [index, run] of runs.entries()) {
    const covered = paint.underShapes(placed[index], run.operator, run.role === 'hidden_ocr');
    // A character is hidden if either test says so. Where no shape covers anything, the result of
    // the colour test stands as it is, and may be absent.
    run.hidden = covered?.map((isCovered, at) => isCovered || run.hidden?.[at] === true) ?? run.hidden;
    // Overrides both tests, because nothing on a layer that is switched off is shown.
    if (run.isSwitchedOff) run.hidden = new Array<boolean>(run.text.length).fill(true);
  }
  // Holds just annotations with at least one run that has hidden marks. One whose characters are
  // all hidden is kept with an empty string; one without marks has no entry.
  const partlySeen = new Map(
    [...annotationRuns]
      .filter(([, own]) => own.some(({ hidden }) => hidden))
      .map(([id, own]) => [id, own.map(seenText).join('')]),
  );
  return { runs, imageBoxes, closedTextObjects, partlySeen, ownContent };
}

/**
 * Splits into code units and not into characters, because the hidden marks are counted by code
 * unit.
 */
const seenText = ({ text, hidden }: TextRun): string =>
  text
    .split('')
    .filter((_, unit) => !hidden?.[unit])
    .join('');

/**
 * Changes the given state in place. Operators without a case of their own go on to movePen, while
 * changeBrush is shown every one that arrives here.
 */
function changeState(
  state: GraphicsState,
  name: string,
  args: ArrayLike<unknown>,
  fonts: SpecialResources,
): void {
  changeBrush(state, name, args);
  switch (name) {
    case 'transform': {
      const change = matrixArgument(args);
      if (change) state.matrix = multiplyPdfMatrices(state.matrix, change);
      break;
    }
    case 'setTextMatrix':
      // Replaces the old text matrix, unlike transform above, which multiplies onto the current
      // one. Without a readable matrix it falls back to the identity, where transform leaves
      // things as they were.
      state.textMatrix = matrixArgument(args) ?? IDENTITY_TRANSFORM;
      movePen(state, name, args);
      break;
    case 'setGState':
      for (const [key, value] of (args[0] ?? []) as [string, unknown][]) {
        if (key === 'ca') state.fillAlpha = Number(value);
        if (key === 'CA') state.strokeAlpha = Number(value);
      }
      break;
    case 'setTextRenderingMode':
      state.renderingMode = Number(args[0]);
      break;
    case 'setFont':
      state.fontId = String(args[0]);
      state.unsafeFont = fonts.unsafe.has(state.fontId);
      state.isVertical = fonts.vertical.has(state.fontId);
      state.glyphUnit = fonts.glyphUnits?.get(state.fontId) ?? NEW_PEN.glyphUnit;
      // A size that is no number becomes 0, so NaN can't spread into heights and places.
      state.fontSize = Number(args[1]) || 0;
      break;
    case 'setFillRGBColor':
      state.fillColour = colourArgument(args);
      break;
    case 'setStrokeRGBColor':
      state.strokeColour = colourArgument(args);
      break;
    case 'setFillTransparent':
      state.fillColour = 'transparent';
      break;
    case 'setStrokeTransparent':
      state.strokeColour = 'transparent';
      break;
    default:
      movePen(state, name, args);
  }
}

const colourArgument = (args: ArrayLike<unknown>): Colour => (args.length === 1 ? args[0] : Array.from(args));

/** The characters of the glyphs; numbers between them are kerning. */
function glyphText(glyphs: unknown): string {
  if (!Array.isArray(glyphs)) return '';
  return glyphs
    .map((glyph: { unicode?: string } | number | null) => (glyph as { unicode?: string })?.unicode ?? '')
    .join('');
}

function drawRun(state: GraphicsState, glyphs: unknown): Pick<TextRun, 'places' | 'fontHeight'> {
  const matrix = multiplyPdfMatrices(state.matrix, state.textMatrix);
  const [a, b, c, d] = matrix;
  // The length of the upright axis after both matrices: size 12 under a matrix that doubles
  // everything gives 24. Vertical text takes the other axis, which the horizontal stretch acts on.
  const height = state.isVertical ? Math.hypot(a, b) * state.stretch : Math.hypot(c, d);
  return { places: drawGlyphs(state, matrix, glyphs), fontHeight: height * Math.abs(state.fontSize) };
}

function charactersOf({ places }: Pick<TextRun, 'places'>, state: GraphicsState): PlacedCharacters {
  const { fontSize, stretch, isVertical } = state;
  const [a, b, c, d] = multiplyPdfMatrices(state.matrix, state.textMatrix);
  // The vector of one font size in the direction that fontHeight is measured in, with its sign
  // kept, so a negative size points the other way.
  const up: Point = isVertical
    ? [a * stretch * fontSize, b * stretch * fontSize]
    : [c * fontSize, d * fontSize];
  return { places, up, isVertical };
}

function classifyRun(
  state: GraphicsState,
  toViewport: Readonly<PdfMatrix>,
  viewport: PdfPageViewport,
  inAnnotation: boolean,
  isOnDark: () => boolean,
): Pick<TextRun, 'role' | 'otherRole' | 'angle' | 'placement'> {
  const [a, b, c, d, e, f] = multiplyPdfMatrices(state.matrix, state.textMatrix);
  // The origin goes through the viewport, since the placement and the centre band are shares of
  // the page as shown. The angle below is taken without it, in the space of the file.
  const [, , , , x, y] = multiplyPdfMatrices(toViewport, [a, b, c, d, e, f]);
  const angle = (Math.atan2(b, a) * 180) / Math.PI;
  const large =
    Math.sqrt(c * c + d * d) * Math.abs(state.fontSize) >= LARGE_FONT &&
    y >= CENTRE_BAND.top * viewport.height &&
    y <= CENTRE_BAND.bottom * viewport.height;
  return {
    angle,
    placement: `${Math.round((x / viewport.width) * 100)},${Math.round((y / viewport.height) * 100)}`,
    ...(inAnnotation ? asRole('annotation') : visibleRole(state, isTilted(angle) || large, isOnDark)),
  };
}

function isTilted(angle: number): boolean {
  // The remainder treats all four directions alike: -135 gives 45 and is tilted, 90 gives 0 and is
  // not, and 178 gives 88, which is too close to the axis.
  const tilt = Math.abs(angle) % 90;
  return tilt >= WATERMARK_TILT.min && tilt <= WATERMARK_TILT.max;
}

const asRole = (role: TextRunRole, otherRole = role) => ({ role, otherRole });

function visibleRole(
  state: GraphicsState,
  placedLikeWatermark: boolean,
  isOnDark: () => boolean,
): Pick<TextRun, 'role' | 'otherRole'> {
  if (state.renderingMode === CLIPPING) return asRole('unknown');
  // Dropping the clipping bit leaves the way of painting: mode 6 becomes 2, fill and stroke, and
  // mode 4 becomes 0, fill alone.
  const painted = state.renderingMode & 3;
  const ownAlpha =
    painted === STROKE
      ? state.strokeAlpha
      : painted === FILL_AND_STROKE
        ? Math.max(state.fillAlpha, state.strokeAlpha)
        : state.fillAlpha;
  const alpha = ownAlpha * state.groupAlpha;
  const colours = paintedColours(state);
  // Both colours must be transparent where both are painted: an outline alone still shows the
  // letters.
  const transparent = colours.every((colour) => colour === 'transparent');
  if (painted === INVISIBLE || alpha <= INVISIBLE_ALPHA || transparent) return asRole('hidden_ocr');
  const plainRole = state.unsafeFont ? 'unknown' : 'body';
  // Such text shows only against something dark. It has to be more opaque than a watermark and
  // stand on a dark ground to count as ordinary; otherwise its role stays open.
  if (colours.every(isNearWhite))
    return asRole(alpha > WATERMARK_ALPHA.max && isOnDark() ? plainRole : 'unknown');
  // Faint by alpha or by colour: opaque #c0c0c0 has 192 in each channel, which reaches 190 and is
  // pale, but not 248. Faintness alone isn't enough; the text must also be tilted, or large and
  // central.
  const faint = (alpha >= WATERMARK_ALPHA.min && alpha <= WATERMARK_ALPHA.max) || colours.every(isPale);
  return faint && placedLikeWatermark && state.renderingMode < 3
    ? asRole('watermark', plainRole)
    : asRole(plainRole);
}

function paintedColours({ renderingMode, fillColour, strokeColour }: GraphicsState): Colour[] {
  const painted = renderingMode & 3;
  if (painted === STROKE) return [strokeColour];
  return painted === FILL_AND_STROKE ? [fillColour, strokeColour] : [fillColour];
}

const isNearWhite = (colour: Colour): boolean => isAsLightAs(colour, NEAR_WHITE_BYTE);
const isPale = (colour: Colour): boolean => isAsLightAs(colour, PALE_BYTE);

function isAsLightAs(colour: Colour, least: number): boolean {
  if (Array.isArray(colour)) {
    // Components may run to 1 or to 255, and the largest tells which. [0.8, 0.8, 0.8] is scaled to
    // 204 and is pale; [200, 200, 200] is taken as it is.
    const share = Math.max(...colour) > 1 ? 1 : 255;
    // The length is checked because every() is true of an empty array, which would then pass as
    // white.
    return colour.length > 0 && colour.every((component) => component * share >= least);
  }
  const channels = typeof colour === 'string' ? HEX_COLOUR.exec(colour)?.slice(1) : undefined;
  return channels?.every((channel) => Number.parseInt(channel, 16) >= least) ?? false;
}
