// The text that detection scans: the body of a Word file, then what stands around it, one block after the other.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { DocxCompatibilityError } from './docx-error.ts';
import { foldedText } from './folded-text.ts';
import { docxNoteLocation } from './notes.ts';

/** Some seven thousand pages. A small file can unpack to far more, and the search through that would end the process. */
export const MOST_CHARACTERS = 5_000_000;

/** Where each block begins in the scanned text, or -1. */
export interface DocxRegionStarts {
  regionHeaderFooterStart: number;
  regionFootnoteStart: number;
  regionEndnoteStart: number;
  regionCommentStart: number;
  regionDrawingStart: number;
  regionImageOcrStart: number;
}

export interface DocxBlocks {
  body: string;
  headerFooter: string;
  footnotes: string;
  endnotes: string;
  comments: string;
  /** SmartArt, charts, and the texts of automatic numbering. */
  drawings: string;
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
    regionDrawingStart: append(blocks.drawings),
    regionImageOcrStart: append(blocks.images),
  };
  if (text.length > MOST_CHARACTERS) {
    throw new DocxCompatibilityError(
      'TEXT_TOO_LONG',
      '该文档的文字超过 500 万字，无法一次处理。请拆分成几个文档后再导入。',
    );
  }
  return { text, ...starts };
}

export function docxRegionForOffset(offset: number, starts: DocxRegionStarts): string {
  const isFrom = (start: number) => start >= 0 && offset >= start;
  if (isFrom(starts.regionImageOcrStart)) return 'image_ocr';
  if (isFrom(starts.regionDrawingStart)) return 'drawing';
  if (isFrom(starts.regionCommentStart)) return 'comment';
  if (isFrom(starts.regionEndnoteStart)) return 'endnote';
  if (isFrom(starts.regionFootnoteStart)) return 'footnote';
  return isFrom(starts.regionHeaderFooterStart) ? 'header_footer' : 'body';
}

/** Each with the line end before it. */
export function spansOfRegions(
  { text, ...starts }: ScannedDocxText,
  regions: readonly string[],
): { start: number; end: number }[] {
  const begins = Object.values(starts).filter((start) => start >= 0);
  return begins
    .filter((start) => regions.includes(docxRegionForOffset(start, starts)))
    .map((start) => {
      const next = Math.min(text.length + 1, ...begins.filter((other) => other > start));
      return { start: start - 1, end: next - 1 };
    });
}

/** What stands before the text of a header, note or picture is no part of the document: [脚注 2] */
const LINE_PREFIX = /^\[(?:页眉|页脚|批注|图表|编号|图片OCR|(?:脚注|尾注)(?: -?\d{1,10})?)\] /;
const LONGEST_PREFIX = 20;

/** Cuts the prefixes off the matches, and drops those that hold nothing else. */
export function withoutLinePrefixes(
  matches: readonly PIIMatch[],
  { text, ...starts }: ScannedDocxText,
): PIIMatch[] {
  const blocks = Object.values(starts).filter((start) => start >= 0);
  const firstBlock = Math.min(...blocks);
  return matches.flatMap((match) => {
    const { start, end } = match.position;
    if (start < firstBlock) return [match];
    const lineStart = text.lastIndexOf('\n', start) + 1;
    const prefix = LINE_PREFIX.exec(text.slice(lineStart, lineStart + LONGEST_PREFIX));
    const from = lineStart + (prefix?.[0].length ?? 0);
    if (start >= from) return [match];
    return end <= from ? [] : [{ ...match, original: text.slice(from, end), position: { start: from, end } }];
  });
}

/** Some rules join the lines of what they find, but the export crosses a paragraph's end only where a finding does. */
export function withLineBreaks(match: PIIMatch, text: string): PIIMatch {
  const written = text.slice(match.position.start, match.position.end);
  const isJoined = written.includes('\n') && foldedText(written) === foldedText(match.original);
  return isJoined ? { ...match, original: written } : match;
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
