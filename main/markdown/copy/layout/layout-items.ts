// The texts of a document with their places on the page.

import type { LayoutSource } from '#main/canonical/document-tables/layout/layout-tokens.ts';
import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import { centreYOf, isValidRect, rightOf } from '#shared/geometry/box-math.ts';
import type { Point, Rect, SourceCharBox } from '#shared/geometry/boxes.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import type { AssembledMember, VectorTableCell } from '#shared/pdf/source-page.ts';
import { isFiniteNumber } from '#shared/unknown-values.ts';
import { collapseBlanks, withPlainBreaks } from './block-texts.ts';

export interface LayoutItem extends Rect {
  unitId: string;
  unit: CanonicalSidecarUnit;
  pageNumber: number;
  order: number;
  text: string;
  /** False when its place is made up from its order. */
  hasRect: boolean;
  sourceRegion: string;
  confidence?: number;
  bold: boolean;
  source: LayoutSource;
  vectorTableCell?: VectorTableCell;
  charBoxes?: readonly SourceCharBox[];
  assemblyMembers?: readonly AssembledMember[];
}

/** The place of a text that has none: a line of its own, below the one before. */
const LINE_DISTANCE = 20;
const LINE_HEIGHT = 16;
const CHARACTER_WIDTH = 8;
/** So many heights apart, the pieces of a text still make one word. */
const TOUCHING = 0.25;

export const isNote = ({ sourceRegion }: LayoutItem): boolean =>
  sourceRegion === 'footnote' || sourceRegion === 'endnote';

export function layoutItemsFromUnits({
  units,
  fileType,
}: Pick<CanonicalDocumentSidecar, 'units' | 'fileType'>): LayoutItem[] {
  const read = units.map((unit) => itemOf(unit, fileType === 'image')).sort((a, b) => a.order - b.order);
  const items: LayoutItem[] = [];
  for (const item of read) {
    const last = items.at(-1);
    if (item.text !== '') items.push(item);
    // A mask stands in the first piece of its text. The room of the others is no gap.
    else if (item.unit.text === '' && last && touches(last, item)) last.width = rightOf(item) - last.x;
  }
  return items.sort((a, b) => a.pageNumber - b.pageNumber || a.y - b.y || a.x - b.x || a.order - b.order);
}

/** Digits often stand in a font of their own, a little higher or lower than the text around them. */
const touches = (left: LayoutItem, right: LayoutItem) =>
  left.pageNumber === right.pageNumber &&
  Math.abs(centreYOf(right) - centreYOf(left)) <= TOUCHING * right.height &&
  Math.abs(right.x - rightOf(left)) <= TOUCHING * right.height;

function itemOf(unit: CanonicalSidecarUnit, isPicture: boolean): LayoutItem {
  const { pdf, ocr } = unit.structure ?? {};
  const text = collapseBlanks(withPlainBreaks(unit.text));
  const order = isFiniteNumber(unit.order) ? unit.order : unit.globalStart;
  const ownRect = unit.anchors.flatMap(({ rects }) => rects ?? [])[0];
  const rect = unit.structure?.readingPlace ?? ownRect;
  const hasRect = isValidRect(rect);
  const { x, y, width, height } = hasRect ? rect : rectByOrder(order, text);
  const move = moveBetween(ownRect, rect);
  const assemblyMembers = move && membersOf(pdf?.assemblyMembers)?.map(move);
  const charBoxes = ocr?.charBoxes;
  return {
    unitId: unit.unitId,
    unit,
    pageNumber: canonicalUnitPageNumber(unit),
    order,
    text,
    x,
    y,
    width,
    height: pdf?.fontHeight && pdf.fontHeight > 0 ? pdf.fontHeight : height,
    hasRect,
    sourceRegion: unit.sourceRegion,
    confidence: unit.quality?.confidence,
    bold: pdf?.fontWeightHint === 'bold',
    source: unit.quality?.source === 'native_text' ? 'pdf-native' : isPicture ? 'image' : 'pdf-ocr',
    ...(pdf?.vectorTableCell && { vectorTableCell: movedCell(pdf.vectorTableCell, move) }),
    ...(Array.isArray(charBoxes) && move && { charBoxes: charBoxes.map((box) => movedCharacter(box, move)) }),
    ...(assemblyMembers && { assemblyMembers }),
  };
}

type Move = <T extends Rect>(rect: T) => T;

const asItLies: Move = (rect) => rect;

/** Leads to the reading place of a text. What was turned knows no more than that place. */
function moveBetween(from: Rect | undefined, to: Rect | undefined): Move | undefined {
  if (!from || !to || from === to) return asItLies;
  if (Math.abs(from.width - to.width) > 1 || Math.abs(from.height - to.height) > 1) return undefined;
  return (rect) => ({ ...rect, x: rect.x + to.x - from.x, y: rect.y + to.y - from.y });
}

function movedCell(cell: VectorTableCell, move: Move | undefined): VectorTableCell {
  if (move === asItLies) return cell;
  const { bbox, tableBBox, ...place } = cell;
  if (!move) return place;
  return { ...place, ...(bbox && { bbox: move(bbox) }), ...(tableBBox && { tableBBox: move(tableBBox) }) };
}

function movedCharacter(character: SourceCharBox, move: Move): SourceCharBox {
  if (move === asItLies) return character;
  const { x, y } = move({ x: 0, y: 0, width: 0, height: 0 });
  return { ...character, bbox: character.bbox.map(([left, top]): Point => [left + x, top + y]) };
}

const rectByOrder = (order: number, text: string): Rect => ({
  x: 0,
  y: LINE_DISTANCE * order,
  width: Math.max(1, CHARACTER_WIDTH * text.length),
  height: LINE_HEIGHT,
});

/** All of them or none: with one missing, the others no longer make up the text. */
function membersOf(members: readonly AssembledMember[] | undefined): AssembledMember[] | undefined {
  const isWhole = ({ text, x, y, width, height }: AssembledMember) =>
    typeof text === 'string' && [x, y, width, height].every(isFiniteNumber);
  if (!Array.isArray(members) || !members.every(isWhole)) return undefined;
  return members.map(({ text, x, y, width, height }) => ({ text, x, y, width, height }));
}
