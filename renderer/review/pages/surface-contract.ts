// What the review screen gives to a component that shows pages (a PDF, or a picture as its page 1), and what it gets
// back. The screen owns all state; lists, sets, maps and findings are replaced, never changed. A surface is its own
// scroll container and fills the box that it is put in.
// Every rectangle here is in page units, whatever the zoom and the user's rotation: points from the top left of the
// page as the file shows it, or pixels of the picture. `geometry/entity-boxes.ts` reads and writes a finding's boxes.

import type { TextSpan } from '#shared/entities/pii-match.ts';
import type { PlacedBox, Size } from '#shared/geometry/boxes.ts';
import type { PageMetrics } from '#shared/geometry/pdf-mask-geometry.ts';
import type { OcrCachePage } from '#shared/ocr-cache-pages.ts';
import type { PdfWatermarkRecord } from '#shared/pdf/watermark-record.ts';
import type { MaskStyle } from '#shared/profiles/desensitization-profile.ts';
import type { ReviewEntity } from '../model/review-entity.ts';

export type { PageMetrics };
/** By page number. */
export type MetricsByPage = Readonly<Record<number, PageMetrics>>;
export type BoxShape = 'rect' | 'circle';

export interface ShapedBox extends PlacedBox {
  shape: BoxShape;
}

export interface DrawnBox extends ShapedBox {
  /** The size of its page. */
  page: Size;
}

/** A dashed box that is no finding: one about to be added, a region being read, a text that may have been missed. */
export interface OutlineBox extends PlacedBox {
  shape?: BoxShape;
  look: 'pending' | 'region' | 'missed';
}

/** The box that has handles and can be dragged. */
export interface AdjustTarget {
  entityId: string;
  /** Index into the finding's boxes. */
  boxIndex: number;
  /** Native text only grows and shrinks along its line. */
  edgesOnly?: boolean;
}

export interface MaskPreview {
  maskStyle: MaskStyle;
  /** By entity id; a finding without one gets a bare mask. */
  pseudonyms: ReadonlyMap<string, string>;
  /** By the whole pseudonym, for masks that have no room for it. */
  shortPseudonyms: ReadonlyMap<string, string>;
}

export interface BoxConflict {
  entityIds: readonly string[];
  /** Carries the warning sign. */
  longEntityId: string;
}

/** One occurrence of a text, with a box for each of its lines. */
export interface TextPlace {
  pageNumber: number;
  boxes: PlacedBox[];
  /** Digits go on before or after it: the "100" of "21000". */
  withinNumber?: boolean;
  /** The text in which it was found, and its place there. */
  within?: TextSpan & { text: string };
}

export interface PageHit extends TextPlace {
  /** The file's own text, the recognised pages, or the text of a finding. */
  source: 'text' | 'ocr' | 'entity';
  inEntity: boolean;
}

export interface PageSurfaceProps {
  /** Those to show. Deleted, rejected and still unplaced ones are passed over. */
  entities: readonly ReviewEntity[];
  selectedIds?: ReadonlySet<string>;
  /** Findings that an export asked the user to look at. */
  reviewTargetIds?: ReadonlySet<string>;
  conflicts?: readonly BoxConflict[];
  /** `hits` and `activeHit` of `search/use-page-search.ts`. */
  hits?: readonly PageHit[];
  activeHit?: PageHit | null;
  outlines?: readonly OutlineBox[];
  /** Given while the masked preview is shown. */
  preview?: MaskPreview | null;
  /** `v-model`: pixels for a page unit. While null, the surface fits the page and reports that zoom. */
  zoom?: number | null;
  /** A drag draws this shape. */
  tool?: BoxShape | null;
  /** `v-model`: a double click on a box sets it, a second one or a press beside the boxes clears it. */
  adjusting?: AdjustTarget | null;
  /** Nothing on the pages takes the pointer. */
  locked?: boolean;
}

/** Names the document's recognised pages to the back end. */
export interface OcrSource {
  fileName: string;
  ocrCacheKey?: string;
  /** For when the back end has lost them. */
  keptOcrPages?: readonly OcrCachePage[];
}

export interface SurfaceViewport {
  scale: number;
  pageNumber: number;
  scrollTop: number;
  scrollLeft: number;
}

export interface PdfSurfaceProps extends PageSurfaceProps {
  /** Read once: another document needs another surface. */
  bytes: Uint8Array | ArrayBuffer;
  ocrSource: OcrSource;
  /** Changes whenever more pages have been recognised. */
  ocrRevision?: number | string;
  /** The document has recognised pages, whose boxes are tightened. */
  hasOcrContent?: boolean;
  /** Degrees clockwise by page number, committed and pending together. */
  rotations?: Readonly<Record<number, number>>;
  deletedPages?: readonly number[];
  watermarks?: PdfWatermarkRecord | null;
  /** Where to stand after loading. Its scale is for the screen to pass as `zoom`. */
  initialViewport?: Partial<SurfaceViewport> | null;
}

export const PDF_ZOOM = { least: 0.5, most: 3, step: 0.25 };

/** Every drawn box of a finding bears `data-id` and is matched by this. */
export const BOX_SELECTOR = '.entity-bbox[data-id]';

export interface SelectedText extends TextPlace {
  /** Without running headers, footers and page numbers, unless nothing else was selected. */
  text: string;
  source: 'text' | 'ocr';
}

/** What the overlay of one page reports; a surface hands it on. None of it in the masked preview. */
export interface OverlayEvents {
  'box-click': [entityId: string, event: MouseEvent, boxIndex: number];
  /** The browser's own menu is already suppressed. */
  'box-menu': [entityId: string, event: MouseEvent, boxIndex: number];
  'conflict-click': [entityId: string];
  'box-drawn': [box: DrawnBox, event: MouseEvent];
  'update:adjusting': [target: AdjustTarget | null];
}

export interface PageSurfaceEvents extends OverlayEvents {
  /** A box was moved or resized: the finding as it is now. */
  'entity-adjusted': [entity: ReviewEntity];
  /** A click beside every box that selected no text. */
  'blank-click': [event: MouseEvent];
  /** Fitted, or Ctrl with the wheel. */
  'update:zoom': [zoom: number];
}

/** The surface itself shows loading, a failed load and a failed page, each with its button to try again. */
export interface PdfSurfaceEvents extends PageSurfaceEvents {
  loaded: [pageCount: number];
  /** Once, when the first page has been drawn or has failed. */
  rendered: [];
  failed: [message: string];
  'page-failed': [pageNumber: number];
  'page-change': [pageNumber: number];
  /** All pages have been measured. */
  measured: [metrics: MetricsByPage];
  /** On release and on a right click; also in the preview. Its boxes may lie on several pages. */
  'text-selected': [selection: SelectedText, event: MouseEvent];
  /** Findings whose box was tightened to their text; not an edit of the user. */
  'entities-refined': [entities: ReviewEntity[]];
  /** Pages whose own text is garbled, as far as they have been read; ascending. */
  'garbled-pages': [pageNumbers: number[]];
}

export interface TextSearchResult {
  places: TextPlace[];
  searchedPages: number;
  failedPages: number;
}

export interface LocatedText extends TextPlace {
  union: PlacedBox;
  source: 'text' | 'ocr';
}

/** Native listeners (`@scroll`, `@mousedown`) fall through to the scroll element. */
export interface PageSurfaceHandle {
  scrollElement(): HTMLElement | null;
  /** false: the finding has no box on a page that is shown. */
  scrollToEntity(entityId: string): Promise<boolean>;
  scrollToBox(box: PlacedBox): Promise<void>;
  /** Where a box stands on the screen, for placing a menu; null when its page isn't shown. */
  clientRectOf(box: PlacedBox): DOMRect | null;
  /** Of all pages; those that can't be read within ten seconds are missing. */
  measurePages(): Promise<MetricsByPage>;
  /** In the file's own text on the kept pages. A picture has none. */
  searchTextLayer(query: string, signal?: AbortSignal): Promise<TextSearchResult>;
  /** What of the file's own text stands inside a box; null when nothing does. A picture has none. */
  readTextLayer(box: PlacedBox): Promise<string | null>;
  /** @param yHint From the top of the given page: of several places the nearest is taken. */
  locateTextOnPage(
    text: string,
    yHint?: number | null,
    pageNumber?: number | null,
  ): Promise<LocatedText | null>;
}

export interface PdfSurfaceHandle extends PageSurfaceHandle {
  /** To the first kept page from this one on, else the last. */
  scrollToPage(pageNumber: number): void;
  viewport(): SurfaceViewport;
  /** The page's own text without watermarks; empty when it is garbled. Rejects when the page can't be read. */
  textOfPage(pageNumber: number): Promise<string>;
  /** A picture of the page, turned as it is shown, for a thumbnail. */
  drawThumbnail(pageNumber: number, width: number): Promise<HTMLCanvasElement>;
}
