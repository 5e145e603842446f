import { clamp } from '#shared/numbers.ts';
import { foldAnchorText } from './blank-text.ts';

/** "[脚注 2]", "[尾注]" */
const NOTE_MARKER = /^\[(脚注|尾注)\s*([-+]?\d+)?\]/;
const HEADER_FOOTER_MARKER = /^\[页[眉脚]\]/;
const PICTURE_MARKER = '[图片OCR]';
/** Any of them, with its name and number: "[脚注 2] " */
export const LINE_MARKER = /^\[(页眉|页脚|批注|图表|编号|图片OCR|脚注|尾注)\s*(-?\d+)?\] ?/;
const LONGEST_MARKER = 20;

export interface DocxLineRegion {
  region: 'footnote' | 'endnote' | 'header_footer' | 'image_ocr' | 'body';
  noteId?: number;
  /** How often the text stands in the note before this place. */
  noteOccurrenceIndex?: number;
}

/** Lines of the scanned text that don't come from the body say so at their start. */
export function docxRegionAt(documentText: string, offset: number, text = ''): DocxLineRegion {
  const end = clamp(offset, 0, documentText.length);
  const line = end > 0 ? documentText.slice(documentText.lastIndexOf('\n', end - 1) + 1, end) : '';
  const note = NOTE_MARKER.exec(line);
  if (!note) {
    if (HEADER_FOOTER_MARKER.test(line)) return { region: 'header_footer' };
    return { region: line.startsWith(PICTURE_MARKER) ? 'image_ocr' : 'body' };
  }
  const found: DocxLineRegion = { region: note[1] === '脚注' ? 'footnote' : 'endnote' };
  if (note[2] !== undefined) found.noteId = Number(note[2]);
  const wanted = foldAnchorText(text);
  if (wanted) found.noteOccurrenceIndex = foldAnchorText(line.slice(note[0].length)).split(wanted).length - 1;
  return found;
}

/** The marker is the reader's own addition: it stands nowhere in the document. */
export function isInLineMarker(documentText: string, offset: number): boolean {
  const from = Math.max(0, offset - LONGEST_MARKER);
  const lineStart = from + documentText.slice(from, offset).lastIndexOf('\n') + 1;
  const marker = LINE_MARKER.exec(documentText.slice(lineStart, lineStart + LONGEST_MARKER));
  return !!marker && offset < lineStart + marker[0].length;
}
