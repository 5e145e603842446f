// Masks drawn into the source PDF itself. The text below them stays in the file, so the result must never be
// written for a user: every export goes through secure-pdf-renderer.ts.
import type { PDFDocument, PDFPage } from '@cantoo/pdf-lib';
import { pdfSafeNumber } from '#main/visual/masks/pdf-safe-number.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { areaOf, centreXOf, centreYOf, clipRect } from '#shared/geometry/box-math.ts';
import { type MaskStyle, resolveMaskStyle } from '#shared/geometry/mask-styles.ts';
import { groupMasksByPage } from '#shared/geometry/pdf-mask-geometry.ts';
import { addRotations } from '#shared/geometry/rotation.ts';
import { clamp } from '#shared/numbers.ts';
import { askPdf } from '../library/pdf-document.ts';
import type { PdfPage } from '../library/pdf-library.ts';
import { boxesOnPage, type LabelledBox } from './masked-page.ts';
import { embedLettering } from './pdf-lettering.ts';

/** A larger box is a fault of the location, and would hide the page. */
const MAX_PAGE_SHARE = 0.25;
const OUTLINE_GREY = 0.2;

type PdfWriter = typeof import('@cantoo/pdf-lib');
type Viewport = ReturnType<PdfPage['getViewport']>;

export interface VectorMaskOptions {
  maskStyle?: string;
  /** By page number, clockwise, in addition to the page's own. */
  pageRotations?: Readonly<Record<number, number>>;
}

const safe = (value: number, label: string) => pdfSafeNumber(value, `PdfMaskRenderer.${label}`);

async function render(
  bytes: Uint8Array,
  matches: readonly PIIMatch[],
  { maskStyle, pageRotations = {} }: VectorMaskOptions = {},
): Promise<Uint8Array> {
  const writer = await import('@cantoo/pdf-lib');
  const document = await writer.PDFDocument.load(bytes, { ignoreEncryption: true, updateMetadata: false });
  const pages = document.getPages();
  const style = resolveMaskStyle(maskStyle);
  // The boxes were measured on the page as the reader shows it, so the reader has to say where they are.
  await askPdf(bytes, async (source) => {
    for (const [pageNumber, masks] of groupMasksByPage(matches)) {
      const page = pages[pageNumber - 1];
      if (!page) continue;
      const shown = (await source.getPage(pageNumber)).getViewport({ scale: 1 });
      const boxes = boxesOnPage(masks, pageNumber, shown).filter(
        (box) =>
          areaOf(clipRect(box, shown.width, shown.height)) <= MAX_PAGE_SHARE * shown.width * shown.height,
      );
      page.pushOperators(writer.pushGraphicsState(), asShown(writer, shown));
      const upwards = boxes.map((box) => ({ ...box, y: shown.height - box.y - box.height }));
      for (const box of upwards) drawMask(writer, page, box, style);
      for (const box of upwards) await drawLabel(document, page, box, style);
      page.pushOperators(writer.popGraphicsState());
    }
  });
  for (const [pageNumber, turn] of Object.entries(pageRotations)) {
    const page = pages[Number(pageNumber) - 1];
    page?.setRotation(writer.degrees(addRotations(page.getRotation().angle, turn)));
  }
  return document.save();
}

export const PdfMaskRenderer = { render };

/** From here on points count from the bottom left of the page as it is shown, whatever its rotation and crop box. */
function asShown(writer: PdfWriter, shown: Viewport) {
  const [x, y] = shown.convertToPdfPoint(0, shown.height);
  const [rightX, rightY] = shown.convertToPdfPoint(1, shown.height);
  const [upX, upY] = shown.convertToPdfPoint(0, shown.height - 1);
  const matrix = [rightX - x, rightY - y, upX - x, upY - y, x, y];
  const [a, b, c, d, e, f] = matrix.map((value) => safe(value, 'page:matrix'));
  return writer.concatTransformationMatrix(a, b, c, d, e, f);
}

function drawMask({ rgb, grayscale }: PdfWriter, page: PDFPage, box: LabelledBox, style: MaskStyle): void {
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

async function drawLabel(document: PDFDocument, page: PDFPage, box: LabelledBox, style: MaskStyle) {
  if (!box.label) return;
  const size = clamp(Math.min(0.7 * box.height, box.width / box.label.length), 6, 24);
  try {
    const { image, width, height } = await embedLettering(document, box.label, { size, colour: style.text });
    page.drawImage(image, {
      x: safe(centreXOf(box) - width / 2, 'pseudonymInline:x'),
      y: safe(centreYOf(box) - height / 2, 'pseudonymInline:y'),
      width: safe(width, 'pseudonymInline:width'),
      height: safe(height, 'pseudonymInline:height'),
    });
  } catch {
    // The mask stands without its text.
  }
}
