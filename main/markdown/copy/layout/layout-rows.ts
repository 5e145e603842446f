// The lines that the texts of a page form.

import { RunningMedian } from '#main/canonical/document-tables/layout/running-median.ts';
import { boundingBoxOfBoxes, centreYOf, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { clamp, median } from '#shared/numbers.ts';
import { isColumnGap } from './column-units.ts';
import type { LayoutItem } from './layout-items.ts';
import { joinItemTexts, type SensitiveBoundaryIndex } from './sensitive-boundary.ts';

export interface LayoutRow extends Rect {
  pageNumber: number;
  /** Of its first text. */
  order: number;
  text: string;
  right: number;
  bold: boolean;
  /** From left to right. */
  items: LayoutItem[];
}

interface OpenRow {
  items: LayoutItem[];
  centre: RunningMedian;
}

const DEFAULT_HEIGHT = 16;

/** Texts without a place each form a row of their own. */
export function groupLayoutRows(items: readonly LayoutItem[], index: SensitiveBoundaryIndex): LayoutRow[] {
  const usualHeight =
    median(items.filter(({ hasRect }) => hasRect).map(({ height }) => height)) || DEFAULT_HEIGHT;
  const rows: OpenRow[] = [];
  for (const item of items) {
    let row = rows.at(-1);
    if (!row || !standsOn(row, item, usualHeight)) {
      row = { items: [], centre: new RunningMedian() };
      rows.push(row);
    }
    row.items.push(item);
    row.centre.add(centreYOf(item));
  }
  return rows.map((row) => buildLayoutRow(row.items, index));
}

function standsOn({ items, centre }: OpenRow, item: LayoutItem, usualHeight: number): boolean {
  const tolerance = clamp(0.62 * Math.min(usualHeight, item.height), 3, 16);
  return (
    item.hasRect &&
    items[0].pageNumber === item.pageNumber &&
    Math.abs(centreYOf(item) - centre.value) <= tolerance
  );
}

/** At least one item is expected. */
export function buildLayoutRow(items: readonly LayoutItem[], index: SensitiveBoundaryIndex): LayoutRow {
  const ordered = [...items].sort((a, b) => a.x - b.x || a.order - b.order);
  const box = boundingBoxOfBoxes(ordered);
  return {
    pageNumber: items[0].pageNumber,
    order: ordered.reduce((first, { order }) => Math.min(first, order), Number.POSITIVE_INFINITY),
    text: joinItemTexts(ordered, index),
    ...box,
    right: rightOf(box),
    bold: 2 * ordered.filter(({ bold }) => bold).length >= ordered.length,
    items: ordered,
  };
}

/** A change of font breaks a text into several, but only a gap makes another column. */
export function columnsOfRow({ items }: LayoutRow, index: SensitiveBoundaryIndex): LayoutRow[] {
  const columns: LayoutItem[][] = [];
  for (const [position, item] of items.entries()) {
    const previous = items[position - 1];
    if (!previous || isColumnGap(previous, item)) columns.push([]);
    columns.at(-1)!.push(item);
  }
  return columns.map((column) => buildLayoutRow(column, index));
}

/** The margins of a page show in its running text, not in its tables. */
export function textRows(
  rows: readonly LayoutRow[],
  tableUnitIds: ReadonlySet<string>,
): readonly LayoutRow[] {
  const text = rows.filter(({ items }) => !items.some(({ unitId }) => tableUnitIds.has(unitId)));
  return text.length > 0 ? text : rows;
}
