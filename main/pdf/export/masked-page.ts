// One page as a picture with its masks painted in.
import {
  drawLabelledMasks,
  type FindOpenPlaces,
  type LabelledMask,
} from '#main/visual/masks/mask-drawing.ts';
import type { Size } from '#shared/geometry/boxes.ts';
import { resolveMaskStyle } from '#shared/geometry/mask-styles.ts';
import {
  type MaskBox,
  normalizeMaskBoxes,
  type PageMask,
  type PageMetrics,
  pageBoxToCanvasBox,
} from '#shared/geometry/pdf-mask-geometry.ts';
import { addRotations, normalizeRotation } from '#shared/geometry/rotation.ts';
import { drawPdfPage } from '../library/draw-page.ts';
import type { PdfPage } from '../library/pdf-library.ts';
import { RoundingCanvasFactory } from '../library/soft-mask-canvas.ts';
import type { HeavyPages } from './heavy-pages.ts';
import { encodePage, type PagePicture } from './page-picture.ts';

/** A JPEG can't have a longer edge. */
const MAX_EDGE = 65_000;

export interface PageLook {
  /** Pixels for a point, unless the page would then have more than `maxPixels`. */
  scale: number;
  maxPixels: number;
  maskStyle?: string;
  /** Degrees clockwise, in addition to the page's own rotation. */
  turn?: number;
  omittedOperators?: readonly number[];
  /** Draw the page in place of this process. */
  heavyPages?: HeavyPages;
  findOpen?: FindOpenPlaces;
}

/** Both sizes are in points. */
export interface MaskedPage {
  /** Still being encoded when the page is handed out. */
  picture: Promise<PagePicture>;
  pageSize: Size;
  pictureSize: Size;
}

/** The boxes of a page's masks in points from the top left of the page as it is shown. */
export function boxesOnPage(
  masks: readonly PageMask[],
  pageNumber: number,
  metrics: PageMetrics,
): LabelledMask[] {
  return normalizeMaskBoxes(masks, { pageMetrics: { [pageNumber]: metrics } }).flatMap(({ meta }) =>
    (meta.bboxes as MaskBox[]).map((box) => ({
      ...box,
      shape: box.shape ?? meta.shape,
      ...(meta.pseudonym === true
        ? { label: box.pseudonymFragment ?? '', shortLabel: box.shortPseudonym }
        : { label: '' }),
    })),
  );
}

export async function drawMaskedPage(
  page: PdfPage,
  masks: readonly PageMask[],
  look: PageLook,
): Promise<MaskedPage> {
  const shown = page.getViewport({ scale: 1 });
  const { width, height } = shown;
  const byPixels = Math.sqrt(look.maxPixels / Math.max(1, width * height));
  const scale = Math.min(look.scale, byPixels, MAX_EDGE / Math.max(width, height));
  const rotation = normalizeRotation(look.turn);
  const viewport = page.getViewport({ scale, rotation: addRotations(page.rotate, rotation) });
  const pixels = { width: Math.ceil(viewport.width), height: Math.ceil(viewport.height) };
  const masked = boxesOnPage(masks, page.pageNumber, shown);
  const open = look.findOpen?.(page.pageNumber, { width, height }, masked) ?? [];
  const boxes = [...masked, ...open.map((box): LabelledMask => ({ ...box, label: '' }))].map((box) => ({
    ...box,
    ...pageBoxToCanvasBox(box, { width, height, scale, rotation }),
  }));

  const canvases = new RoundingCanvasFactory();
  const sheet = canvases.create(pixels.width, pixels.height);
  let picture: Promise<PagePicture> | undefined;
  try {
    sheet.context.fillStyle = '#ffffff';
    sheet.context.fillRect(0, 0, pixels.width, pixels.height);
    if (look.heavyPages) await look.heavyPages.draw(page.pageNumber, sheet.context, pixels, scale, rotation);
    else await drawPdfPage(page, sheet.context, viewport, look.omittedOperators);
    drawLabelledMasks(sheet.context, boxes, resolveMaskStyle(look.maskStyle), scale);
    picture = encodePage(sheet.canvas).finally(() => canvases.destroy(sheet));
    // Its failure counts where it is awaited, and not at all when the export has ended before.
    picture.catch(() => undefined);
    return {
      picture,
      pageSize: { width: viewport.width / scale, height: viewport.height / scale },
      pictureSize: { width: pixels.width / scale, height: pixels.height / scale },
    };
  } finally {
    if (!picture) canvases.destroy(sheet);
  }
}
