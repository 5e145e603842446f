// The pictures inside a Word file, as detection reports them to the review.

/** A picture with fewer characters gets no line in the document's text. */
export const MIN_PICTURE_TEXT_LENGTH = 6;

export interface DocxImageCandidate {
  path: string;
  /** In bytes. */
  size: number;
  width?: number;
  height?: number;
}

export interface DocxImageScan {
  count: number;
  candidates: DocxImageCandidate[];
}

/** What was read in one embedded picture. */
export interface DocxOcrImageInfo {
  /** The archive entry: word/media/image1.png */
  path: string;
  width: number;
  height: number;
  lines: DocxOcrLine[];
}

export interface DocxOcrLine {
  text: string;
  /** In pixels of the picture. */
  bbox: unknown;
  charBoxes?: unknown;
  /** For what is no text: "face" or "qr_code". */
  type?: string;
}
