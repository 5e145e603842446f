// The forms in which a place is written down. In all of them the origin is the top left corner and y grows
// downwards. The unit is that of the space, which the record that holds a box names:
// - page: points (1/72 inch) of a PDF page as it is shown, that is of its viewport at scale 1;
// - picture: pixels of an image, or of the rendering of a page that was recognised.
// Boxes of different spaces, or of two renderings of one page, can't be compared before one is scaled.
// PDF user space, whose y grows upwards, is left by the matrices of `../pdf/page-geometry.ts`.

export type Point = [x: number, y: number];

export interface Size {
  width: number;
  height: number;
}

/** An upright rectangle by its top left corner, in page or picture space. */
export interface Rect extends Size {
  x: number;
  y: number;
}

/**
 * Where a finding stands: in picture space when the finding states the picture's size (`ocrImageWidth`,
 * `ocrImageHeight`), else in page space.
 */
export interface PageBox extends Rect {
  /** Counted from 1; when absent, the page of the finding. */
  pageNumber?: number;
  /** "circle" for a round mask; anything else is a rectangle. */
  shape?: string;
}

/** A box whose page is known. */
export interface PlacedBox extends Rect {
  pageNumber: number;
}

/** Whole pixels of a picture, in the form in which a piece is cut out of it. */
export interface PixelRect extends Size {
  left: number;
  top: number;
}

/** A rectangle by its edges, in picture space; `right` and `bottom` lie just outside it. */
export interface CornerBox {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** One recognised character, or a short run of them, with the corners of its box in the space of its line. */
export interface SourceCharBox {
  char: string;
  bbox: Point[];
}
