import type { PDFDocument } from '@cantoo/pdf-lib';
import { addChineseFallbackFonts } from '#main/base/fallback-fonts.ts';
import { createCanvas } from '#main/base/pictures/native-canvas.ts';
import { pdfSafeNumber } from '#main/visual/masks/pdf-safe-number.ts';

const FONT_SIZE = 12;
const LINE_SPACING = 1.5;
const PIXELS_PER_POINT = 4;
const COLOUR = '#b3b3b3';
const OPACITY = 0.5;

/**
 * A grey line at the top of every page, for callers outside the application: its own exports have none. It is embedded
 * as a small picture: the Chinese fonts of most systems are collections of many megabytes, which the PDF writer can't
 * embed.
 */
export async function addWatermark(document: PDFDocument, text = '已脱敏'): Promise<void> {
  const [width, height] = [FONT_SIZE * text.length, FONT_SIZE * LINE_SPACING];
  const canvas = createCanvas(width * PIXELS_PER_POINT, height * PIXELS_PER_POINT);
  const context = addChineseFallbackFonts(canvas.getContext('2d'));
  context.font = `${FONT_SIZE * PIXELS_PER_POINT}px sans-serif`;
  context.fillStyle = COLOUR;
  context.textBaseline = 'middle';
  context.fillText(text, 0, canvas.height / 2);
  const picture = await document.embedPng(await canvas.encode('png'));
  for (const page of document.getPages()) {
    const x = pdfSafeNumber(page.getWidth() / 2 - 50, 'SecurePdfRenderer.watermark:x');
    const y = pdfSafeNumber(page.getHeight() - 30 - height / 4, 'SecurePdfRenderer.watermark:y');
    page.drawImage(picture, { x, y, width, height, opacity: OPACITY });
  }
}
