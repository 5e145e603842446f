// A copy is written from top to bottom. The texts of a page that is set in columns, or that lies on its side, get the
// places that they would have if it were held upright and its columns stood below one another.

import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import { bottomOf, boundingBoxOfBoxes, cornersOf, isValidRect } from '#shared/geometry/box-math.ts';
import type { Point, Rect, Size } from '#shared/geometry/boxes.ts';
import { splitIntoPageColumns } from '#shared/geometry/text-columns.ts';
import {
  type SpeltText,
  turnedBack,
  type UprightText,
  uprightColumns,
} from '#shared/geometry/upright-text.ts';
import { groupBy } from '#shared/group-by.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { measureLines } from './page-metrics.ts';

/** A text, or a ruled table, which has a place among the texts as if it were a tall one. */
interface PagePiece extends SpeltText {
  members: readonly PlacedUnit[];
}

interface PlacedUnit extends SpeltText {
  unit: CanonicalSidecarUnit;
}

interface ReadingPage {
  places: Map<CanonicalSidecarUnit, Rect>;
  size: Size;
}

export function withReadingPlaces(document: CanonicalDocumentSidecar): CanonicalDocumentSidecar {
  const unitsOfPage = groupBy(document.units, canonicalUnitPageNumber);
  const places = new Map<CanonicalSidecarUnit, Rect>();
  const pages = document.pages?.map((page) => {
    const { width = 0, height = 0 } = page;
    const reading = readPage(unitsOfPage.get(page.pageNumber) ?? [], { width, height });
    if (!reading) return page;
    for (const [unit, place] of reading.places) places.set(unit, place);
    return { ...page, readingSize: reading.size };
  });
  if (places.size === 0) return document;
  const units = document.units.map((unit) => {
    const readingPlace = places.get(unit);
    return readingPlace ? { ...unit, structure: { ...unit.structure, readingPlace } } : unit;
  });
  return { ...document, pages, units };
}

/** Nothing for a page that can be read as it lies. */
function readPage(units: readonly CanonicalSidecarUnit[], size: Size): ReadingPage | undefined {
  const columns = uprightColumns(piecesOf(units), splitIntoPageColumns);
  if (columns.length < 2 && columns.every((column) => column.every(({ angle }) => !angle))) return undefined;
  const places = new Map<CanonicalSidecarUnit, Rect>();
  let before: { box: Rect; left: number } | undefined;
  /** The lower edge of what has been placed, as the page has it and as it is read. */
  let lowest = 0;
  let end = 0;
  let width = 0;
  for (const column of columns) {
    const page = pageOf(column, size);
    const box = boundingBoxOfBoxes(column.map(({ rect }) => rect));
    const isBeside = before !== undefined && box.y < bottomOf(before.box);
    const left: number = isBeside ? before!.left : box.x - page.x;
    const gap = isBeside || box.y - page.y < lowest ? lineGapOf(column) : box.y - page.y - lowest;
    const shift = { x: left - box.x, y: end + gap - box.y };
    for (const { item, angle } of column) {
      for (const member of item.members) {
        const rect = angle ? turnedBack(member, angle) : member.rect;
        places.set(member.unit, { ...rect, x: rect.x + shift.x, y: rect.y + shift.y });
      }
    }
    end += gap + box.height;
    lowest = Math.max(lowest, bottomOf(box) - page.y);
    width = Math.max(width, page.width);
    before = { box, left };
  }
  const { height } = pageOf(columns[0], size);
  return { places, size: { width, height: end + Math.max(0, height - lowest) } };
}

/** The page as the texts of a column see it. */
function pageOf([{ angle }]: readonly UprightText<PagePiece>[], { width, height }: Size): Rect {
  const page = { x: 0, y: 0, width, height };
  return angle ? turnedBack({ rect: page }, angle) : page;
}

function lineGapOf(column: readonly UprightText<PagePiece>[]): number {
  return measureLines(column.map(({ rect }) => rect).sort((a, b) => a.y - b.y)).typicalVerticalGap;
}

function piecesOf(units: readonly CanonicalSidecarUnit[]): PagePiece[] {
  const placed = units.flatMap((unit): PlacedUnit[] => {
    const rect = unit.anchors.flatMap(({ rects }) => rects ?? [])[0];
    return isValidRect(rect) ? [{ unit, text: unit.text, rect, characters: charactersOf(unit, rect) }] : [];
  });
  const tableOf = ({ unit }: PlacedUnit) => unit.structure?.pdf?.vectorTableCell?.tableId;
  return [...groupBy(placed, tableOf)].flatMap(([tableId, members]): PagePiece[] => {
    if (tableId === undefined) return members.map((member) => ({ ...member, members: [member] }));
    const rect = boundingBoxOfBoxes(members.map((member) => member.rect));
    // One "character" says that it is turned with the page, but not how the page lies.
    const isSpelt = members.some(({ characters }) => characters?.length);
    return [{ text: '', rect, members, ...(isSpelt && { characters: [cornersOf(rect)] }) }];
  });
}

/** Of a text layer, only lines that don't run from left to right say how they run. */
function charactersOf({ structure }: CanonicalSidecarUnit, rect: Rect): (readonly Point[])[] | undefined {
  const { ocr, pdf } = structure ?? {};
  const boxes = ocr?.charBoxes ?? pdf?.charBoxes;
  if (boxes?.length) return boxes.map(({ bbox }) => bbox);
  if (!pdf?.direction) return undefined;
  const [across, down] = pdf.direction;
  const side = Math.min(rect.width, rect.height);
  const along = (share: number, direction: number, length: number) =>
    (direction < 0 ? 1 - share : share) * (length - side);
  return [0, 0.5, 1].map((share) =>
    cornersOf({
      x: rect.x + along(share, across, rect.width),
      y: rect.y + along(share, down, rect.height),
      width: side,
      height: side,
    }),
  );
}
