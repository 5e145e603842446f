// The text that detection scans: the body of a Word file, then what stands around it, one block after the other.
import type { PIIMatch } from '../../src/shared/entities/pii-match.ts';
import { docxNoteLocation } from './docx-notes.ts';

/** Where each block begins in the scanned text, or -1. */
export interface DocxRegionStarts {
  regionHeaderFooterStart: number;
  regionFootnoteStart: number;
  regionEndnoteStart: number;
  regionCommentStart: number;
  regionImageOcrStart: number;
}

export interface DocxBlocks {
  body: string;
  headerFooter: string;
  footnotes: string;
  endnotes: string;
  comments: string;
  images: string;
}

export interface ScannedDocxText extends DocxRegionStarts {
  text: string;
}

export function assembleScannedText(blocks: DocxBlocks): ScannedDocxText {
  let text = blocks.body;
  const append = (block: string): number => {
    if (block.trim() === '') return -1;
    const start = text.length + 1;
    text += `\n${block}`;
    return start;
  };
  const starts: DocxRegionStarts = {
    regionHeaderFooterStart: append(blocks.headerFooter),
    regionFootnoteStart: append(blocks.footnotes),
    regionEndnoteStart: append(blocks.endnotes),
    regionCommentStart: append(blocks.comments),
    regionImageOcrStart: append(blocks.images),
  };
  return { text, ...starts };
}

export function docxRegionForOffset(offset: number, starts: DocxRegionStarts): string {
  const isFrom = (start: number) => start >= 0 && offset >= start;
  if (isFrom(starts.regionImageOcrStart)) return 'image_ocr';
  if (isFrom(starts.regionCommentStart)) return 'comment';
  if (isFrom(starts.regionEndnoteStart)) return 'endnote';
  if (isFrom(starts.regionFootnoteStart)) return 'footnote';
  return isFrom(starts.regionHeaderFooterStart) ? 'header_footer' : 'body';
}

/** Names the story of a match, and the note that it stands in, so that the export changes the right place. */
export function withDocxRegion(match: PIIMatch, scanned: ScannedDocxText): PIIMatch {
  const { meta, original, position } = match;
  if (meta?.region === 'table' || meta?.source?.startsWith('table_')) {
    return { ...match, meta: { ...meta, region: 'table' } };
  }
  const region = docxRegionForOffset(position.start, scanned);
  if (region !== 'footnote' && region !== 'endnote') return { ...match, meta: { ...meta, region } };
  const { noteId, noteOccurrenceIndex } = docxNoteLocation(scanned.text, position.start, original);
  return {
    ...match,
    meta: {
      ...meta,
      region,
      ...(noteId !== undefined && { noteId }),
      ...(noteOccurrenceIndex !== undefined && { noteOccurrenceIndex }),
    },
  };
}
