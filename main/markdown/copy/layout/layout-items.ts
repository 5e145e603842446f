// The texts of a document with their places on the page.

import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import type { LayoutSource } from '#main/canonical/tables/layout/layout-tokens.ts';
import { centreYOf, isValidRect, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect, SourceCharBox } from '#shared/geometry/boxes.ts';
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
  const rect = unit.anchors.flatMap(({ rects }) => rects ?? [])[0];
  const hasRect = isValidRect(rect);
  const { x, y, width, height } = hasRect ? rect : rectByOrder(order, text);
  const assemblyMembers = membersOf(pdf?.assemblyMembers);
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
    ...(pdf?.vectorTableCell && { vectorTableCell: pdf.vectorTableCell }),
    ...(Array.isArray(ocr?.charBoxes) && { charBoxes: ocr.charBoxes }),
    ...(assemblyMembers && { assemblyMembers }),
  };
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
