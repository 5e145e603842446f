// What the units of a Word file know of their place in it.
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import type { Point, Rect } from '#shared/geometry/boxes.ts';
import type { CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';

export const BULLET = '•';

export interface OfficeUnitPlace {
  /** "第三条", "•": what the word processor writes before the paragraph. */
  label?: string;
  tableIndex?: number;
  rowIndex?: number;
  colIndex?: number;
  rowSpan?: number;
  colSpan?: number;
  /** The row is written again on each page that the table reaches. */
  repeatHeader?: boolean;
  sourceHeadingLevel?: number;
  sourceTitle?: boolean;
  /** The unit that was cut where a page ends, and which piece of it this is. */
  sourceParagraphId?: string;
  sourceFragmentIndex?: number;
  /** For a line that was read in a picture: its entry in the file, and its place there, as a rectangle or by its corners. */
  sourceImagePath?: string;
  bbox?: Rect | Point[];
}

export function officePlaceOf({ structure }: CanonicalSidecarUnit): OfficeUnitPlace {
  return (structure?.docx ?? {}) as OfficeUnitPlace;
}

/** Of a line that was read in a picture. */
export function pictureBoxOf(unit: CanonicalSidecarUnit): Rect | undefined {
  const { bbox } = officePlaceOf(unit);
  return Array.isArray(bbox) ? boundsOfPoints(bbox) : bbox;
}

export function withOfficePlace(unit: CanonicalSidecarUnit, more: OfficeUnitPlace): CanonicalSidecarUnit {
  return { ...unit, structure: { ...unit.structure, docx: { ...unit.structure?.docx, ...more } } };
}

export function isBodyUnit({ sourceRegion }: CanonicalSidecarUnit): boolean {
  return sourceRegion === 'body' || sourceRegion === 'table';
}
