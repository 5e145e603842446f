// What the review screen gives to the two components that draw a document, and what it gets back. The screen owns
// all state; a surface keeps its marks in step with its properties. Lists, sets and maps are replaced, never changed.
// A surface is its own scroll container and fills the box that it is put in.
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { DocxOcrImageInfo } from '#shared/docx/pictures.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';

/** What stands for a finding in the masked preview. */
export interface PreviewText {
  text: string;
  pseudonym: boolean;
}

export interface MaskedPreview {
  /** By entity id, from `previewTextOf`. */
  replacements: ReadonlyMap<string, PreviewText>;
  /** Pseudonyms are off and every character becomes a star. */
  fullStars: boolean;
  /** Places without a mark that the export masks too; they have their replacements. */
  echoes?: readonly ReviewEntity[];
}

export interface SurfaceConflict {
  entityIds: readonly string[];
  /** Carries the warning button. */
  longEntityId: string;
}

export interface SurfaceProps {
  documentText: string;
  /** The renderable ones, picture findings included. Those with the same place and type keep their marks. */
  entities: readonly ReviewEntity[];
  selectedIds?: ReadonlySet<string>;
  /** While it holds ids, every finding outside it and outside `selectedIds` is dimmed. */
  relatedIds?: ReadonlySet<string>;
  /** Findings that an export asked the user to look at. */
  reviewTargetIds?: ReadonlySet<string>;
  conflicts?: readonly SurfaceConflict[];
  /** Stretches of `documentText`, in order. A hit in a finding that the preview replaces covers the replacement. */
  searchHits?: readonly TextSpan[];
  /** Index into `searchHits`. The surface marks it; `scrollToOffset` goes there. */
  activeSearchHit?: number;
  /** A text that may have been missed, shown while the user decides. */
  candidate?: TextSpan | null;
  /** Given while the masked preview is shown. */
  preview?: MaskedPreview | null;
  /** 1 is 100 %. At that, the surface fits Word pages to its own width. */
  zoom?: number;
}

export interface TextSurfaceProps extends SurfaceProps {
  /** Given for Markdown; `documentText` is then the source. */
  sidecar?: MarkdownSourceSidecar | null;
}

export interface DocxSurfaceProps extends SurfaceProps {
  docxBuffer: Uint8Array | ArrayBuffer | null;
  removeHeaderFooter?: boolean;
  removeComments?: boolean;
  removeImages?: boolean;
  ocrImageInfos?: readonly DocxOcrImageInfo[];
  /** The user draws rectangles on pictures. */
  drawMode?: boolean;
}

/** Every painted element of a finding bears `data-id` and is matched by this. */
export const MARK_SELECTOR = '.highlight[data-id], .img-entity-overlay[data-id]';

/** A rectangle that the user drew on a picture. */
export interface DrawnPictureRegion {
  imagePath: string;
  imageDomId: string;
  imageDomIndex: number;
  imageWidth: number;
  imageHeight: number;
  /** In pixels of the whole stored picture, also where the document crops it. */
  bbox: Rect;
  /** The same as fractions of the whole picture. */
  displayRatioBbox: Rect;
}

export type RenderState = 'resolved' | 'conflict-only' | 'failed';

export interface DocxPreviewFailure {
  code:
    | 'DOCX_PREVIEW_BUFFER_MISSING'
    | 'DOCX_PREVIEW_LIBRARY_LOAD_FAILED'
    | 'DOCX_PREVIEW_INIT_TIMEOUT'
    | 'DOCX_PREVIEW_RENDER_FAILED';
  /** For the user. */
  message: string;
  /** true: the screen goes on with the text surface and shows the message as a toast. false: the surface shows it. */
  safeMode: boolean;
}

export interface SurfaceEvents {
  /** Not in the masked preview, like the next three. */
  'mark-click': [entityId: string, event: MouseEvent];
  /** The browser's own menu is already suppressed. */
  'mark-menu': [entityId: string, event: MouseEvent];
  'conflict-click': [entityId: string];
  /** A click beside every mark. */
  'blank-click': [event: MouseEvent];
}

export interface DocxSurfaceEvents extends SurfaceEvents {
  /** The whole document stands. Until then the surface shows its own busy state. */
  rendered: [];
  /** Already written to the crash log. */
  failed: [failure: DocxPreviewFailure];
  'region-drawn': [region: DrawnPictureRegion];
  /** A click with Ctrl on a link, also in the masked preview. */
  'link-click': [address: string];
}

/** Where a selection lies in `documentText`, without white space at its ends. */
export interface SurfaceSelection extends TextSpan {
  /** `documentText` of the stretch; in a reading table of Markdown, the text of the cell. */
  text: string;
  /** Only inside a cell of a Markdown reading table. */
  tableScan?: TextSpan;
}

/** What both surfaces expose. Native listeners (`@mouseup`, `@wheel`) fall through to the scroll element. */
export interface SurfaceHandle {
  scrollElement(): HTMLElement | null;
  /** false: the finding has no mark. */
  scrollToEntity(entityId: string, block?: 'center' | 'nearest'): Promise<boolean>;
  scrollToOffset(offset: number, block?: 'center' | 'start'): Promise<boolean>;
  /** The state of each of `entities`, worked out when asked for. Empty until the whole document stands. */
  renderStates(): ReadonlyMap<string, RenderState>;
  /** The first offset in view. */
  firstVisibleOffset(): number;
  /** null: the range holds no text of the document, or crosses from one story or table cell into another. */
  offsetsOfRange(range: Range): SurfaceSelection | null;
  /** Where a stretch stands on the screen, for placing a menu. null while it isn't drawn. */
  rectOfSpan(span: TextSpan): DOMRect | null;
}

export interface DocxSurfaceHandle extends SurfaceHandle {
  /** Every place at which the document shows the picture. */
  copiesOfPicture(imagePath: string): Pick<DrawnPictureRegion, 'imageDomId' | 'imageDomIndex'>[];
}
