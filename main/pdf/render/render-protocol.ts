// What the back end and a render process say to each other.
import type { Rect } from '#shared/geometry/boxes.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import type { PageReadingHints } from '#shared/pdf/read-page-structure.ts';
import type { GlyphReading, GlyphReport } from '../glyphs/glyph-check.ts';

export interface PdfPageImage {
  pageNumber: number;
  /** PNG */
  buffer: Uint8Array;
  width: number;
  height: number;
  cropBoxX: number;
  cropBoxY: number;
  cropBoxWidthPts: number;
  cropBoxHeightPts: number;
  /** A picture of the page could not be decoded and is missing here. */
  lacksPicture?: boolean;
  /** The page is so large that the usual seals and faces are too small to be found on it. A large photo isn't. */
  isOversize?: boolean;
  renderElapsedMs?: number;
}

export interface AnalyzedPdfPage extends PdfPageStructure {
  /** The cells of each table that is drawn with lines. */
  ruledTables: Rect[][];
  diagnostics: { elapsedMs: number; rssBytes: number };
}

export type PdfRenderRequest =
  | { method: 'open'; buffer: Uint8Array }
  | ({ method: 'analyze'; pageNumber: number } & Omit<PageReadingHints, 'garbledFontIds'>)
  /** Of the page that was analysed last. */
  | { method: 'checkGlyphs'; pageNumber: number }
  | { method: 'compareReadings'; readings: GlyphReading[] }
  | {
      method: 'render';
      pageNumber: number;
      dpi: number;
      omitWatermarks?: boolean;
      mayShrink?: boolean;
      /** The place of a backdrop in the operator list, which is then all that is drawn. */
      onlyOperator?: number;
    };

export interface PdfRenderResults {
  /** The page count. */
  open: number;
  analyze: AnalyzedPdfPage;
  checkGlyphs: GlyphReport;
  /** The glyphs that look more like what was read than like what the file says. */
  compareReadings: string[];
  render: PdfPageImage;
}

/** A failure carries no reason: the library's messages may quote the document. */
export type PdfRenderReply =
  | { type: 'ready' }
  | { type: 'result'; id: number; result: unknown }
  | { type: 'error'; id: number; code: 'PDF_LOAD_FAILED' | 'PDF_RENDER_FAILED' };
