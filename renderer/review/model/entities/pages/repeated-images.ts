/*
 * Reads an untyped list into repeated image groups and keeps those whose id, pages and box hold
 * together. One function turns a single value into a group or undefined; the exported one runs it
 * over the list and keeps the first group of each id, in the order of the list.
 */
import { bottomOf, isValidRect, rightOf } from '#shared/geometry/box-math.ts';
import { normalizePageNumberList } from '#shared/geometry/mask-geometry.ts';
import { fieldsOf, trimmedTextOf } from '#shared/unknown-values.ts';
import type { RepeatedImageGroup } from '#shared/workspace/documents.ts';

function readGroup(value: unknown, pageCount?: number): RepeatedImageGroup | undefined {
  const group = fieldsOf(value);
  const { x, y, width, height } = fieldsOf(group.bbox);
  const bbox = { x: Number(x), y: Number(y), width: Number(width), height: Number(height) };
  const id = trimmedTextOf(group.id);
  const pageWidth = Number(group.pageWidth);
  const pageHeight = Number(group.pageHeight);
  const pageNumbers = normalizePageNumberList(group.pageNumbers, pageCount);
  const representativePageNumber = Number(group.representativePageNumber);
  // `Number` makes NaN of a missing field, and NaN fails these comparisons. An infinite page size
  // would pass the edge tests, so the sum is checked too.
  const liesOnPage =
    isValidRect(bbox) &&
    Number.isFinite(pageWidth + pageHeight) &&
    Math.min(bbox.x, bbox.y) >= 0 &&
    rightOf(bbox) <= pageWidth &&
    bottomOf(bbox) <= pageHeight;
  // Both page tests read the normalized list, not the raw input.
  if (!id || !liesOnPage || pageNumbers.length < 2 || !pageNumbers.includes(representativePageNumber))
    return undefined;
  return { id, pageNumbers, representativePageNumber, pageWidth, pageHeight, bbox };
}

/** From a page event or a review file; what isn't valid is left out. */
export function normalizeRepeatedImageGroups(list: unknown, pageCount?: number): RepeatedImageGroup[] {
  const groups = new Map<string, RepeatedImageGroup>();
  for (const value of Array.isArray(list) ? list : []) {
    const group = readGroup(value, pageCount);
    if (group && !groups.has(group.id)) groups.set(group.id, group);
  }
  return [...groups.values()];
}
