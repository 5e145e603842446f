import type { Rect, SourceCharBox } from './geometry/boxes.ts';

export interface OcrPageLine {
  text: string;
  confidence?: number;
  bbox?: Rect;
  charBoxes?: SourceCharBox[];
}

/** The recognised text of one page; its size and every box are in the pixels of the picture that was read. */
export interface OcrPage {
  pageNumber: number;
  ocrText?: string;
  pageWidth?: number;
  pageHeight?: number;
  lines: OcrPageLine[];
  words?: OcrPageLine[];
}
