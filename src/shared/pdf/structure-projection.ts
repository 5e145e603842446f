import type { Rect } from '../geometry/boxes.ts';

export const PROJECTION_REGION_KINDS = ['header', 'footer', 'page-noise'] as const;
export const PROJECTION_LINEAGES = ['position-band', 'repeat-pattern', 'explicit'] as const;

export interface ProjectionRegion {
  kind: (typeof PROJECTION_REGION_KINDS)[number];
  bbox: Rect;
  confidence: number;
  lineage: (typeof PROJECTION_LINEAGES)[number];
  unitIds: string[];
}

/** Running headers, footers and other page furniture, with the units that each region covers. */
export interface StructureProjection {
  schemaVersion: string;
  sourceFingerprint: string;
  pages: { pageNumber: number; regions: ProjectionRegion[] }[];
}
