// Which text of a unit lies under a box on its page. All boxes are in the space of the document's pages.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import {
  areaOf,
  centreXOf,
  centreYOf,
  charBoxesBounds,
  intersectionArea,
  intersectionOf,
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

/** Of a line that may be much longer than what is covered. */
function hidesCharacterOf(line: Rect, boxes: readonly PageBox[]): boolean {
  const size = Math.min(line.width, line.height);
  return boxes.some((box) => {
    const hidden = intersectionOf(line, paintedAt(centreYOf(line), box));
    return !!hidden && Math.min(hidden.width, hidden.height) >= TEXT_SHARE * size;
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

function isUnitUnderBoxes(unit: CanonicalSidecarUnit, boxes: readonly Rect[]): boolean {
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
  if (text === '' || !rectsOf(unit).some((rect) => boxes.some((box) => intersectionArea(rect, box) > 0)))
    return undefined;
  const places = characterPlaces(unit);
  const wholeLine = { start: 0, end: text.length, isExact: false };
  if (places.length === 0) {
    const [line] = rectsOf(unit);
    const isLineUnder = liesUnder(line, boxes, TEXT_SHARE) || hidesCharacterOf(line, boxes);
    return unit.kind === 'ocr_line' && isLineUnder ? wholeLine : undefined;
  }
  const isCovered = ({ place }: CharacterPlace) => liesUnder(place, boxes, TEXT_SHARE);
  if (!places.some(isCovered)) return undefined;
  const characters = placedCharacters(text, places);
  if (!characters || places.some(({ place }) => !place)) return wholeLine;
  const covered = characters.filter(isCovered);
  if (covered.length === 0) return undefined;
  return { start: covered[0].start, end: covered[covered.length - 1].end, isExact: true };
}

interface CharacterPlace {
  char: string;
  place: Rect | undefined;
}

const isPrinted = ({ char }: { char: string }) => char.trim() !== '';

/** The text of a line and its recognised characters don't always hold the same blanks. */
function placedCharacters(
  text: string,
  places: readonly CharacterPlace[],
): (TextSpan & CharacterPlace)[] | undefined {
  let next = 0;
  const all = Array.from(text, (char) => {
    const start = next;
    next += char.length;
    return { char, start, end: next };
  });
  const forms = [[all.filter(isPrinted), places.filter(isPrinted)] as const, [all, places] as const];
  const [characters, own] = forms.find(([found, known]) => found.length === known.length) ?? [];
  return characters?.map((character, at) => ({ ...character, place: own?.[at].place }));
}

/** One for each character; a short run that was recognised as one counts for each of its characters. */
function characterPlaces(unit: CanonicalSidecarUnit): CharacterPlace[] {
  const { ocr, pdf } = unit.structure ?? {};
  const known = ocr?.charBoxes ?? pdf?.charBoxes;
  const boxes = known?.length ? known : drawnCharBoxes(unit);
  return boxes.flatMap((box) => {
    const place = charBoxesBounds([box]);
    return Array.from(box.char || ' ', (char) => ({ char, place }));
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
