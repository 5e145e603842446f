// Chinese text on a PDF page, drawn with the system's font and embedded as a small picture. The Chinese fonts of most
// systems are collections of many megabytes, which the PDF writer can't embed.
import type { PDFDocument, PDFImage } from '@cantoo/pdf-lib';
import { createCanvas } from '#main/base/native-canvas.ts';
import { drawCentredText } from '#main/visual/masks/mask-drawing.ts';
import { pdfSafeNumber } from '#main/visual/masks/pdf-safe-number.ts';
import type { Size } from '#shared/geometry/boxes.ts';

const PIXELS_PER_POINT = 4;
const LINE_SPACING = 1.5;
const WATERMARK = { size: 12, colour: '#b3b3b3', opacity: 0.5 };

/** Its size is in points, and the text stands in its middle. */
export interface Lettering extends Size {
  image: PDFImage;
}

export async function embedLettering(
  document: PDFDocument,
  text: string,
  { size, colour }: { size: number; colour: string },
): Promise<Lettering> {
  const pixelSize = size * PIXELS_PER_POINT;
  const width = Math.ceil(pixelSize * text.length);
  const height = Math.ceil(pixelSize * LINE_SPACING);
  const canvas = createCanvas(width, height);
  drawCentredText(
    canvas.getContext('2d'),
    text,
    { x: 0, y: 0, width, height },
    { font: `${pixelSize}px`, colour },
  );
  const image = await document.embedPng(await canvas.encode('png'));
  return { image, width: width / PIXELS_PER_POINT, height: height / PIXELS_PER_POINT };
}

/** A grey line at the top of every page. */
export async function addWatermark(document: PDFDocument, text?: string): Promise<void> {
  const { image, width, height } = await embedLettering(document, text || '已脱敏', WATERMARK);
  for (const page of document.getPages()) {
    const x = pdfSafeNumber(page.getWidth() / 2 - 50, 'SecurePdfRenderer.watermark:x');
    const y = pdfSafeNumber(page.getHeight() - 30 - height / 4, 'SecurePdfRenderer.watermark:y');
    page.drawImage(image, { x, y, width, height, opacity: WATERMARK.opacity });
  }
}
