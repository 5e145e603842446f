// The structured text of one DOCX file. The reader makes it once; the page shows it, workspaces store it
// and the canonical document is built from it.

export const DOCX_STRUCTURED_INPUT_VERSION = 'docx-structured-input-0.1';

export const DOCX_REGIONS = [
  'body',
  'table',
  'header',
  'footer',
  'footnote',
  'endnote',
  'comment',
  'textbox',
  'image',
] as const;
export type DocxRegion = (typeof DOCX_REGIONS)[number];

export type DocxUnitKind =
  | 'paragraph'
  | 'table_cell'
  | 'header_part'
  | 'footer_part'
  | 'footnote_part'
  | 'endnote_part'
  | 'comment_part'
  | 'textbox'
  | 'ocr_line';

export type AnchorStatus = 'ok' | 'approximate' | 'missing';

/** Where a unit stands in the package: a paragraph, a part, a table cell, a text box or a picture line. */
interface DocxUnitAnchor {
  paragraphIndex?: number;
  start?: number;
  end?: number;
  partName?: string;
  tableIndex?: number;
  rowIndex?: number;
  colIndex?: number;
  textboxIndex?: number;
  sourceImagePath?: string;
  bbox?: unknown;
  zipPath?: string;
  reason?: string;
}

interface DocxUnitContext {
  rowHeaderText?: string;
  colHeaderText?: string;
  nearbyLabels?: string[];
  [extra: string]: unknown;
}

export interface DocxStructuredUnit {
  unitId: string;
  sourceRegion: DocxRegion;
  kind: DocxUnitKind;
  /** Normalised for matching and trimmed. */
  text: string;
  anchorStatus: AnchorStatus;
  /** Offsets in the DOCX text that detection scans, when the unit was found there. */
  start?: number;
  end?: number;
  structure?: Record<string, number | string>;
  context?: DocxUnitContext;
  confidence?: number;
  anchor: DocxUnitAnchor;
}

/** A region whose units have approximate anchors only. */
export interface DocxUnsupportedRegion {
  region: string;
  reason: string;
  userVisible: boolean;
}

interface DocxStructuredDiagnostics {
  hasHeaderFooter: boolean;
  unitCount: number;
  regionCounts: Partial<Record<DocxRegion, number>>;
  bodyParagraphCount: number;
  tableCellCount: number;
  textboxCount: number;
  imageLineCount: number;
}

export interface DocxStructuredInput {
  schemaVersion: typeof DOCX_STRUCTURED_INPUT_VERSION;
  supportedRegions: DocxRegion[];
  unsupportedRegions: DocxUnsupportedRegion[];
  units: DocxStructuredUnit[];
  diagnostics: DocxStructuredDiagnostics;
}
