// The boxes of a PDF's matches come in several spaces. Here they are checked, brought into points from the top left
// of the page as it is shown, and sorted by page.
import { isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import type { PIIMatch, PIIMatchMeta } from '../entities/pii-match.ts';
import { areaOf, boundsOfPoints, cornersOf, holdsCentre, isValidRect, scaleRect } from './box-math.ts';
import type { PageBox, Rect, Size } from './boxes.ts';
import {
  boxFieldsOf,
  isPageNumber,
  matchBoxes,
  PDF_PAGE_TOP_ORIGIN,
  pdfMaskGeometryError,
} from './mask-geometry.ts';
import { shortPseudonymsOf } from './short-pseudonyms.ts';

/** Boxes that review moved and that name no space are measured from a point beside the page's corner. */
const UNMARKED_SHIFT = { x: -2, y: -17.5, tallY: -8, tallFrom: 24 };
/** How much of its mask's width a pseudonym may take. */
export const TEXT_WIDTH_SHARE = 0.9;
/** Height to width: two characters one below the other are beyond it, a face is not. */
const UPRIGHT_LINE = 1.6;
const DEFAULT_BOX_REASON = '回退默认框';
const ANY_PAGE: PageMetrics = { width: 1, height: 1, transform: [1, 0, 0, 1, 0, 0] };

/** The viewport of a page at scale 1. */
export interface PageMetrics extends Size {
  transform?: readonly number[];
}

export interface MaskBox extends PageBox {
  pageNumber: number;
  /** What this box says of the match's pseudonym: all or nothing. */
  pseudonymFragment?: string;
  /** Where that has no room. */
  shortPseudonym?: string;
}

/** A match with its boxes of one page. */
export interface PageMask extends PIIMatch {
  meta: PIIMatchMeta & { bbox: MaskBox; bboxes: MaskBox[] };
}

export interface MaskBoxOptions {
  pageCount?: number;
  pageMetrics?: Readonly<Record<number, PageMetrics>>;
}

type Matches = readonly (PIIMatch | null | undefined)[];

const isPositive = (value: unknown): value is number => Number.isFinite(value) && (value as number) > 0;

export function groupMasksByPage(matches: Matches): Map<number, PageMask[]> {
  const pages = new Map<number, PageMask[]>();
  const masked = normalizeMaskBoxes(matches.filter((match) => match && !isRejectedEntity(match)));
  const shortForms = shortPseudonymsOf(pseudonymsIn(masked));
  for (const match of masked) {
    const placed = match.meta.bboxes as MaskBox[];
    const labels = labelsOnBoxes(match.masked ?? '', placed, shortForms);
    const boxes = placed.map((box, index): MaskBox => {
      const { label, shortLabel } = labels[index];
      return { ...box, pseudonymFragment: label, ...(shortLabel && { shortPseudonym: shortLabel }) };
    });
    for (const pageNumber of new Set(boxes.map((box) => box.pageNumber))) {
      const bboxes = boxes.filter((box) => box.pageNumber === pageNumber);
      const masks = pages.get(pageNumber) ?? [];
      masks.push({ ...match, pageNumber, meta: { ...match.meta, bbox: bboxes[0], bboxes } });
      pages.set(pageNumber, masks);
    }
  }
  return pages;
}

/** Leaves out what has no certain place; converts the boxes of a match when all their pages are measured. */
export function normalizeMaskBoxes(matches: Matches, options: MaskBoxOptions = {}): PIIMatch[] {
  return matches.flatMap((match) => {
    if (!match) return [];
    if (isRejectedEntity(match)) return [match];
    if (hasUnverifiedLocation(match)) return [];
    const placed = placedBoxesOf(match, options.pageCount);
    const { pageMetrics = {} } = options;
    const converts = placed.every(({ pageNumber }) => pageMetrics[pageNumber]);
    const bboxes = converts
      ? placed.flatMap((box) => convertedBox(box, match.meta ?? {}, pageMetrics[box.pageNumber]) ?? [])
      : placed;
    if (bboxes.length === 0) return [];
    const { _splitBboxes, ...rest } = match as PIIMatch & { _splitBboxes?: unknown };
    const space = converts && { bboxCoordinateSpace: PDF_PAGE_TOP_ORIGIN, verticalOffset: 0 };
    return [{ ...rest, meta: { ...match.meta, bbox: bboxes[0], bboxes, ...space } }];
  });
}

/** Its box is a guess that nobody has corrected. */
export function hasUnverifiedLocation({ meta }: PIIMatch): boolean {
  if (!meta || meta.rangeAdjusted === true || meta.userAdjusted === true) return false;
  if (meta.ocrSpanCoverage?.complete === false) return true;
  return meta.anchorStatus === 'approximate' && !!meta.anchorReason?.includes(DEFAULT_BOX_REASON);
}

/** One without an area or a page, or from a picture of unknown size: it can't be painted anywhere. */
export function hasUnmeasuredBox(match: PIIMatch): boolean {
  return givenBoxesOf(match).some(
    (box) => !isPlaced(box) || !isValidRect(inPageTopSpace(box, match.meta ?? {}, ANY_PAGE)),
  );
}

/** For an export that nobody has reviewed: what has no certain box isn't painted, and would leave readable. */
export function assertMasksPlaced(matches: readonly PIIMatch[]): void {
  const open = matches.find(
    (match) => hasUnverifiedLocation(match) || hasUnmeasuredBox(match) || givenBoxesOf(match).length === 0,
  );
  if (open) throw pdfMaskGeometryError(open.pageNumber ?? open.meta?.pageNumber);
}

function givenBoxesOf(match: PIIMatch): MaskBox[] {
  const { meta } = match;
  return matchBoxes({ ...match, meta: boxFieldsOf(match) }).map((box) => ({
    ...box,
    pageNumber: Number(box?.pageNumber ?? match.pageNumber ?? meta?.pageNumber),
  }));
}

const isPlaced = (box: MaskBox): boolean => isValidRect(box) && isPageNumber(box.pageNumber);

const placedBoxesOf = (match: PIIMatch, pageCount = Number.POSITIVE_INFINITY): MaskBox[] =>
  givenBoxesOf(match).filter((box) => isPlaced(box) && box.pageNumber <= pageCount);

export function convertedBox<Box extends PageBox>(
  box: Box,
  meta: PIIMatchMeta,
  page: PageMetrics,
): Box | undefined {
  const rect = inPageTopSpace(box, meta, page);
  if (!isValidRect(rect)) return undefined;
  const { x, y, width, height } = rect;
  const isOnPage = x < page.width && y < page.height && x + width > 0 && y + height > 0;
  return isOnPage ? { ...box, x, y, width, height } : undefined;
}

function inPageTopSpace(box: Rect, meta: PIIMatchMeta, page: PageMetrics): Rect | undefined {
  const { bboxCoordinateSpace: space, ocrImageWidth, ocrImageHeight, bboxViewportScale } = meta;
  const lowered = (rect: Rect): Rect => ({ ...rect, y: rect.y + (Number(meta.verticalOffset) || 0) });
  if (space === PDF_PAGE_TOP_ORIGIN) return box;
  if (space === 'pdf-bottom') {
    if (page.transform?.length !== 6) return undefined;
    const [a, b, c, d, e, f] = page.transform;
    return lowered(boundsOfPoints(cornersOf(box).map(([x, y]) => [a * x + c * y + e, b * x + d * y + f])));
  }
  if ((ocrImageWidth ?? ocrImageHeight ?? null) !== null) {
    if (!isPositive(ocrImageWidth) || !isPositive(ocrImageHeight)) return undefined;
    return scaleRect(lowered(box), page.width / ocrImageWidth, page.height / ocrImageHeight);
  }
  if (space === 'viewport' || meta.__bboxUnits === 'viewport') {
    if (!isPositive(bboxViewportScale)) return undefined;
    return scaleRect(lowered(box), 1 / bboxViewportScale, 1 / bboxViewportScale);
  }
  const rect = lowered(box);
  if (space === 'page-top' || (meta.rangeAdjusted !== true && meta.userAdjusted !== true)) return rect;
  const isTall = meta.rangeAdjusted !== true && box.height >= UNMARKED_SHIFT.tallFrom;
  const shiftY = UNMARKED_SHIFT.y + (isTall ? UNMARKED_SHIFT.tallY : 0);
  return { ...rect, x: rect.x + UNMARKED_SHIFT.x, y: rect.y + shiftY };
}

/** `rotation` is the turn that the user added to the page's own; the size is that before it. */
export function pageBoxToCanvasBox(box: Rect, page: Size & { scale: number; rotation?: number }): Rect {
  const { x, y, width, height } = scaleRect(box, page.scale, page.scale);
  const fromRight = page.width * page.scale - x - width;
  const fromBottom = page.height * page.scale - y - height;
  if (page.rotation === 90) return { x: fromBottom, y: x, width: height, height: width };
  if (page.rotation === 180) return { x: fromRight, y: fromBottom, width, height };
  if (page.rotation === 270) return { x: y, y: fromRight, width: height, height: width };
  return { x, y, width, height };
}

export interface BoxLabel {
  label: string;
  /** In place of a label that has no room. */
  shortLabel?: string;
}

export const pseudonymsIn = (matches: readonly PIIMatch[]) =>
  matches.flatMap(({ original, masked, meta }) =>
    meta?.pseudonym === true && masked ? { text: original, pseudonym: masked } : [],
  );

/** A name that breaks at a line's end is called whole, where it has the most room: 【沈 and 某1】 are nobody. */
export function labelsOnBoxes(
  pseudonym: string,
  boxes: readonly Rect[],
  shortForms: ReadonlyMap<string, string>,
): BoxLabel[] {
  const lengths = boxes.map((box) => labelFrameOf(box).width);
  const longest = lengths.indexOf(Math.max(...lengths));
  const whole = { label: pseudonym, shortLabel: shortForms.get(pseudonym) };
  return boxes.map((_, index) => (index === longest ? whole : { label: '' }));
}

/** Where a mask's pseudonym is written: on a line that runs down the page, turned clockwise around its middle. */
export function labelFrameOf({ x, y, width, height }: Rect): Rect & { isTurned: boolean } {
  if (height <= UPRIGHT_LINE * width) return { x, y, width, height, isTurned: false };
  const shift = (height - width) / 2;
  return { x: x - shift, y: y + shift, width: height, height: width, isTurned: true };
}

/** In points. A smaller text is a smear that nobody can read. */
const SMALLEST_LABEL = 6;
/** Pixels for a point, in a picture: Chinese characters need nine of them to be told apart. */
export const PICTURE_LABEL_SCALE = 1.5;

export interface MaskLabel {
  text: string;
  size: number;
}

const withoutBrackets = (text: string) => text.replace(/[【】[\]]/g, '');

/**
 * The pseudonym as it is written on its mask. One that stood out of it would cover the neighbouring words: where it has
 * no room, its brackets go first, then what is least needed to know who is meant, then the whole of it.
 */
export function maskLabelOf(
  mask: Size,
  { label: text, shortLabel: short = '' }: BoxLabel,
  scale: number,
): MaskLabel | undefined {
  return [text, withoutBrackets(text), short, withoutBrackets(short)]
    .map((label) => ({ text: label, size: labelSize(mask, label, scale) }))
    .find((label) => label.text !== '' && label.size >= SMALLEST_LABEL * scale);
}

function labelSize({ width, height }: Size, text: string, scale: number): number {
  const unitsOf = (character: string) => (/\d/.test(character) ? 0.62 : /\s/.test(character) ? 0.5 : 1);
  const units = [...text].reduce((sum, character) => sum + unitsOf(character), 0);
  const size = Math.min(28 * scale, 0.7 * height, (TEXT_WIDTH_SHARE * width) / Math.max(1, units));
  return Math.floor(size * 10) / 10;
}

/** Of masks that lie on one another the largest one tells whose they are: a seal, and the name in it. */
export function withOneLabelEach<Box extends Rect & { label: string }>(boxes: readonly Box[]): Box[] {
  const labelled: Box[] = [];
  for (const box of boxes.filter(({ label }) => label !== '').sort((a, b) => areaOf(b) - areaOf(a)))
    if (!labelled.some((other) => holdsCentre(other, box))) labelled.push(box);
  return labelled;
}
