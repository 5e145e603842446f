// Which text of a unit lies under a box on its page. All boxes are in the space of the document's pages.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import {
  areaOf,
  centreXOf,
  centreYOf,
  charBoxesBounds,
  intersectionArea,
} from '#shared/geometry/box-math.ts';
import type { PageBox, Rect, SourceCharBox } from '#shared/geometry/boxes.ts';
import { isWideChar } from '#shared/geometry/char-ranges.ts';
import { groupBy } from '#shared/group-by.ts';
import { advancesOfRuns } from '#shared/pdf/advance-runs.ts';
import type { CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { glyphBoxes, type LocatableBlock, locateSourceBlockSpan } from '#shared/pdf/span-location.ts';
import type { ReviewedOperation } from '../review/reviewed-operations.ts';
import type { ResolutionContext } from './resolution-context.ts';

const UNIT_SHARE = 0.2;
const TEXT_SHARE = 0.5;

export function rectOverlapRatio(first: Rect, second: Rect): number {
  const smaller = Math.min(areaOf(first), areaOf(second));
  return smaller > 0 ? intersectionArea(first, second) / smaller : 0;
}

function liesUnder(rect: Rect | undefined, boxes: readonly PageBox[], share: number): boolean {
  if (!rect) return false;
  return boxes.some((box) => {
    const smaller = Math.min(areaOf(rect), areaOf(box));
    return smaller > 0 && intersectionArea(rect, paintedAt(centreYOf(rect), box)) >= share * smaller;
  });
}

/** A round mask leaves the corners of its box open. */
function paintedAt(y: number, box: PageBox): Rect {
  if (box.shape !== 'circle') return box;
  const rise = (y - centreYOf(box)) / (box.height / 2);
  const width = box.width * Math.sqrt(Math.max(0, 1 - rise * rise));
  return { ...box, x: centreXOf(box) - width / 2, width };
}

const rectsOf = ({ anchors = [] }: CanonicalSidecarUnit): Rect[] =>
  anchors.flatMap(({ rects }) => rects ?? []);

export const hasPlace = (unit: CanonicalSidecarUnit): boolean => rectsOf(unit).length > 0;

export function isUnitUnderBoxes(unit: CanonicalSidecarUnit, boxes: readonly Rect[]): boolean {
  return rectsOf(unit).some((rect) => boxes.some((box) => rectOverlapRatio(rect, box) >= UNIT_SHARE));
}

/** A box without a page of its own stands on the operation's. */
export function boxesByPage({
  bboxes = [],
  pageNumber,
}: ReviewedOperation): Map<number | undefined, PageBox[]> {
  return groupBy(bboxes, (box) => box.pageNumber ?? pageNumber);
}

/** In reading order. Boxes whose page isn't known are looked for on all. */
export function unitsUnderBoxes(
  operation: ReviewedOperation,
  { units, unitsByPage }: Pick<ResolutionContext, 'units' | 'unitsByPage'>,
): CanonicalSidecarUnit[] {
  const pages = [...boxesByPage(operation)].sort(([a = 0], [b = 0]) => a - b);
  const found = pages.flatMap(([page, boxes]) =>
    (page === undefined ? units : (unitsByPage.get(page) ?? [])).filter((unit) =>
      isUnitUnderBoxes(unit, boxes),
    ),
  );
  return [...new Set(found)];
}

interface CoveredText extends TextSpan {
  /** Otherwise its characters have no certain places, and the whole line counts. */
  isExact: boolean;
}

/** The stretch from the first covered character to the last. */
export function textUnderBoxes(
  unit: CanonicalSidecarUnit,
  boxes: readonly PageBox[],
): CoveredText | undefined {
  const { text } = unit;
  if (text === '') return undefined;
  const places = characterPlaces(unit);
  const wholeLine = { start: 0, end: text.length, isExact: false };
  if (places.length === 0) {
    const isLineUnder = unit.kind === 'ocr_line' && liesUnder(rectsOf(unit)[0], boxes, TEXT_SHARE);
    return isLineUnder ? wholeLine : undefined;
  }
  const isCovered = (place: Rect | undefined) => liesUnder(place, boxes, TEXT_SHARE);
  const first = places.findIndex(isCovered);
  if (first < 0) return undefined;
  const characters = placedCharacters(text, places.length);
  if (!characters || places.includes(undefined)) return wholeLine;
  const end = characters[places.findLastIndex(isCovered)].end;
  return { start: characters[first].start, end, isExact: true };
}

/** Recognition may leave out the blanks. */
function placedCharacters(text: string, count: number): TextSpan[] | undefined {
  let next = 0;
  const all = Array.from(text, (character) => {
    const start = next;
    next += character.length;
    return { start, end: next };
  });
  const drawn = all.filter(({ start, end }) => text.slice(start, end).trim() !== '');
  return [all, drawn].find(({ length }) => length === count);
}

/** One for each character; a short run that was recognised as one counts for each of its characters. */
function characterPlaces(unit: CanonicalSidecarUnit): (Rect | undefined)[] {
  const { ocr, pdf } = unit.structure ?? {};
  const known = ocr?.charBoxes ?? pdf?.charBoxes;
  const boxes = known?.length ? known : drawnCharBoxes(unit);
  return boxes.flatMap((box) => {
    const place = charBoxesBounds([box]);
    return Array.from(box.char || ' ', () => place);
  });
}

/** A text that wasn't recognised has the widths of its font, or at least characters that are about as wide as usual. */
function drawnCharBoxes(unit: CanonicalSidecarUnit): SourceCharBox[] {
  const block = unit.kind !== 'ocr_line' && blockOf(unit);
  if (!block) return [];
  const characters = [...unit.text];
  const isMeasured = block.advances?.length === characters.length;
  const advances = isMeasured
    ? block.advances
    : characters.map((character) => (isWideChar(character) ? 2 : 1));
  return glyphBoxes({ ...block, advances });
}

function blockOf(unit: CanonicalSidecarUnit): LocatableBlock | undefined {
  const [line] = rectsOf(unit);
  if (!line) return undefined;
  const { ocr, pdf } = unit.structure ?? {};
  return {
    ...line,
    text: unit.text,
    qualitySource: unit.quality?.source === 'native_text' ? 'native_text' : 'ocr',
    sourceCharBoxes: (ocr ?? pdf)?.charBoxes,
    sourceDirection: pdf?.direction,
    advances: pdf?.advanceRuns && advancesOfRuns(pdf.advanceRuns),
  };
}

/** Where a stretch of a unit's text stands on the page; nothing where only the line's place is known. */
export function unitSpanRect(unit: CanonicalSidecarUnit, { start, end }: TextSpan): Rect | undefined {
  const { ocr, pdf } = unit.structure ?? {};
  const known = (ocr ?? pdf)?.regionAmountSpans?.find((span) => span.start === start && span.end === end);
  if (known) return known.bbox;
  const block = blockOf(unit);
  return block && locateSourceBlockSpan(block, start, end);
}
