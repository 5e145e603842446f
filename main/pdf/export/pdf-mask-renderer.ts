// Masks drawn into the source PDF itself, for callers outside the application. The text below them stays in the file, so
// that whoever gets it can read it; notes and form fields even lie above them. No export of the application ends here:
// those go through secure-pdf-renderer.ts.
import type { PDFDocument, PDFPage } from '@cantoo/pdf-lib';
import { createCanvas } from '#main/base/pictures/native-canvas.ts';
import { drawMaskLabel, type LabelledMask } from '#main/visual/masks/mask-drawing.ts';
import { pdfSafeNumber } from '#main/visual/masks/pdf-safe-number.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { bottomOf, centreXOf, centreYOf } from '#shared/geometry/box-math.ts';
import { pdfMaskGeometryError } from '#shared/geometry/mask-geometry.ts';
import { type MaskStyle, resolveMaskStyle } from '#shared/geometry/mask-styles.ts';
import {
  groupMasksByPage,
  pageBoxToCanvasBox,
  withOneLabelEach,
} from '#shared/geometry/pdf-mask-geometry.ts';
import { addRotations, normalizeRotation } from '#shared/geometry/rotation.ts';
import { askPdf } from '../library/pdf-document.ts';
import type { PdfPage } from '../library/pdf-library.ts';
import { addWatermark } from './added-watermark.ts';
import { boxesOnPage } from './masked-page.ts';

const OUTLINE_GREY = 0.2;
/** Of the lettering, which is embedded as a picture: the PDF writer can't embed the Chinese fonts of most systems. */
const PIXELS_PER_POINT = 4;
const LONGEST_EDGE = 4000;

type PdfWriter = typeof import('@cantoo/pdf-lib');
type Viewport = ReturnType<PdfPage['getViewport']>;

export interface VectorMaskOptions {
  maskStyle?: string;
  /** By page number, clockwise, in addition to the page's own. */
  pageRotations?: Readonly<Record<number, number>>;
}

const safe = (value: number, label: string) => pdfSafeNumber(value, `PdfMaskRenderer.${label}`);

export class PdfMaskRenderer {
  #source: { bytes: Uint8Array; document: PDFDocument } | undefined;

  static async render(
    bytes: Uint8Array,
    matches: readonly PIIMatch[],
    options?: VectorMaskOptions,
  ): Promise<Uint8Array> {
    const renderer = new PdfMaskRenderer();
    await renderer.loadPdf(bytes);
    return renderer.renderMasks(matches, options);
  }

  async loadPdf(bytes: Uint8Array): Promise<void> {
    const { PDFDocument } = await import('@cantoo/pdf-lib');
    // A file that is only locked against copying opens with no password. It has to be decrypted, or what is drawn here
    // would stand in the clear among encrypted objects.
    this.#source = {
      bytes,
      document: await PDFDocument.load(bytes, { password: '', updateMetadata: false }),
    };
  }

  async renderMasks(
    matches: readonly PIIMatch[],
    { maskStyle, pageRotations = {} }: VectorMaskOptions = {},
  ): Promise<Uint8Array> {
    if (!this.#source) throw new Error('PDF文档未加载,请先调用loadPdf');
    const { bytes, document } = this.#source;
    const writer = await import('@cantoo/pdf-lib');
    const pages = document.getPages();
    const style = resolveMaskStyle(maskStyle);
    // The boxes were measured on the page as the reader shows it, so the reader has to say where they are.
    await askPdf(bytes, async (source) => {
      for (const [pageNumber, masks] of groupMasksByPage(matches)) {
        const page = pages[pageNumber - 1];
        if (!page) throw pdfMaskGeometryError(pageNumber);
        const sourcePage = await source.getPage(pageNumber);
        const own = sourcePage.getViewport({ scale: 1 });
        const { width, height } = own;
        const rotation = normalizeRotation(pageRotations[pageNumber]);
        const shown = sourcePage.getViewport({
          scale: 1,
          rotation: addRotations(sourcePage.rotate, rotation),
        });
        const boxes = boxesOnPage(masks, pageNumber, own).map((box) => {
          const turned = pageBoxToCanvasBox(box, { width, height, scale: 1, rotation });
          return { ...box, ...turned, y: shown.height - bottomOf(turned) };
        });
        page.pushOperators(writer.pushGraphicsState(), asShown(writer, shown));
        for (const box of boxes) drawMask(writer, page, box, style);
        for (const box of withOneLabelEach(boxes)) await drawPseudonymInline(document, page, box, style);
        page.pushOperators(writer.popGraphicsState());
      }
    });
    for (const [pageNumber, turn] of Object.entries(pageRotations)) {
      const page = pages[Number(pageNumber) - 1];
      page?.setRotation(writer.degrees(addRotations(page.getRotation().angle, turn)));
    }
    return document.save();
  }

  /** On every page of what `renderMasks` answers afterwards. */
  async addWatermark(text?: string): Promise<void> {
    if (!this.#source) throw new Error('PDF文档未加载');
    await addWatermark(this.#source.document, text);
  }
}

/** From here on points count from the bottom left of the page as it is shown, whatever its rotation and crop box. */
function asShown(writer: PdfWriter, shown: Viewport) {
  const [x, y] = shown.convertToPdfPoint(0, shown.height);
  const [rightX, rightY] = shown.convertToPdfPoint(1, shown.height);
  const [upX, upY] = shown.convertToPdfPoint(0, shown.height - 1);
  const matrix = [rightX - x, rightY - y, upX - x, upY - y, x, y];
  const [a, b, c, d, e, f] = matrix.map((value) => safe(value, 'page:matrix'));
  return writer.concatTransformationMatrix(a, b, c, d, e, f);
}

function drawMask({ rgb, grayscale }: PdfWriter, page: PDFPage, box: LabelledMask, style: MaskStyle): void {
  const [red, green, blue] = Buffer.from(style.fill.slice(1), 'hex');
  const paint = {
    color: rgb(red / 255, green / 255, blue / 255),
    ...(style.outline && { borderColor: grayscale(OUTLINE_GREY), borderWidth: style.outline.width }),
  };
  if (box.shape === 'circle') {
    page.drawEllipse({
      ...paint,
      x: safe(centreXOf(box), 'ellipse:x'),
      y: safe(centreYOf(box), 'ellipse:y'),
      xScale: safe(box.width / 2, 'ellipse:xScale'),
      yScale: safe(box.height / 2, 'ellipse:yScale'),
    });
    return;
  }
  page.drawRectangle({
    ...paint,
    x: safe(box.x, 'rect:x'),
    y: safe(box.y, 'rect:y'),
    width: safe(box.width, 'rect:width'),
    height: safe(box.height, 'rect:height'),
  });
}

async function drawPseudonymInline(
  document: PDFDocument,
  page: PDFPage,
  box: LabelledMask,
  style: MaskStyle,
): Promise<void> {
  const { x, y, width, height } = box;
  const scale = Math.min(PIXELS_PER_POINT, LONGEST_EDGE / Math.max(width, height));
  try {
    const canvas = createCanvas(Math.ceil(width * scale), Math.ceil(height * scale));
    const mask = { ...box, x: 0, y: 0, width: canvas.width, height: canvas.height };
    drawMaskLabel(canvas.getContext('2d'), mask, style, scale);
    page.drawImage(await document.embedPng(await canvas.encode('png')), {
      x: safe(x, 'pseudonymInline:x'),
      y: safe(y, 'pseudonymInline:y'),
      width: safe(width, 'pseudonymInline:width'),
      height: safe(height, 'pseudonymInline:height'),
    });
  } catch {
    // The mask stands without its text.
  }
}
