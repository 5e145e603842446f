// The page record of the text-PDF pipeline and its positioned text blocks.
import type { Rect, SourceCharBox } from '../geometry/boxes.ts';

/** The characters [normalizedStart, normalizedEnd) come from the raw characters [rawStart, rawEnd). */
export interface OffsetSegment {
  normalizedStart: number;
  normalizedEnd: number;
  rawStart: number;
  rawEnd: number;
}

/** Leads from a normalised text back to its raw text, in UTF-16 code units. */
export type OffsetMap = { identity: true } | { identity: false; segments: OffsetSegment[] };

export type PdfSourceRole = 'body' | 'watermark' | 'uncertain_ocr' | 'annotation';

/** The cell of a table drawn with ruled lines that holds a block. */
export interface VectorTableCell {
  /** Counts the ruled tables of the page from 0, as rowIndex and colIndex count within the table. */
  tableId: number;
  rowIndex: number;
  colIndex: number;
  rowSpan?: number;
  colSpan?: number;
  rowCount?: number;
  colCount?: number;
  bbox?: Rect;
  tableBBox?: Rect;
}

export interface AssembledMember extends Rect {
  text: string;
  advances?: number[];
}

export interface PdfTextBlock extends Rect {
  text: string;
  /** Counted from 1. */
  pageNumber: number;
  fontName?: string;
  fontFamily?: string;
  fontHeight?: number;
  fontWeightHint?: string;
  vectorTableCell?: VectorTableCell;
  /** However close it stands to the text before it. */
  startsCell?: boolean;
  qualitySource?: 'native_text' | 'ocr' | 'mixed';
  sourceId?: string;
  sourceRole?: PdfSourceRole;
  /** Unit vector of the baseline. */
  sourceDirection?: [number, number];
  /** How much of the box lies below the baseline. */
  descent?: number;
  /** By how much slanted print leans towards the line's end, for each unit of its height. */
  slant?: number;
  /** Text group of a watermark piece. */
  sourceGroup?: number;
  sourceCharBoxes?: SourceCharBox[];
  /** Of a single piece of native text: for each character, its part of the width. */
  advances?: number[];
  /** The text items that line assembly joined into this block. */
  assembledItemCount?: number;
  assembledMembers?: AssembledMember[];
  /** Range in the page text. */
  textStart?: number;
  textEnd?: number;
  /** The text of which `advances` speaks, where `text` has been cleaned of blanks since. */
  drawnText?: string;
  /** From this text back to the text of the block that it was normalised from. */
  sourceOffsetMap?: OffsetMap;
}

export interface PdfSourceSegment {
  role: string;
  start: number;
  end: number;
  text: string;
}

/** The source watermark of one page: what may be left out of a rendered page. */
export interface PageWatermarkFingerprint {
  pageNumber: number;
  operators: number[];
  texts: string[];
  textItemKeys: string[];
}

export interface PdfSourcePage {
  pageNumber: number;
  text: string;
  rawText: string;
  textBlocks: PdfTextBlock[];
  pageWidth: number;
  pageHeight: number;
  sourceSegments: PdfSourceSegment[];
  sourceVersion: string;
  sourceWarnings: string[];
  watermarks?: PageWatermarkFingerprint;
  canonicalMeta?: {
    assembly?: { policy: string; version: string };
    normalizationSpecVersion?: string;
  };
}
