// Exports are looked at from outside, with Poppler.
import { execFileSync } from 'node:child_process';
import { degrees, PDFDocument, rgb } from '@cantoo/pdf-lib';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import {
  addAnnotation,
  drawWatermark,
  makePdf,
  type PdfTools,
  pdfText,
} from '#tests/helpers/documents/pdf-fixtures.ts';
import { PdfMaskRenderer } from './pdf-mask-renderer.ts';
import { renderSecure, resolveExportDpi } from './secure-pdf-renderer.ts';

/** In the page's own space. */
const SECRET = { x: 200, y: 600, width: 120, height: 30 };

const mask = (meta: PIIMatchMeta, pageNumber = 1) =>
  ({ type: 'name_cn', original: '张三', masked: '【姓名001】', pageNumber, meta }) as PIIMatch;
const onSecret = mask({ bbox: SECRET, bboxCoordinateSpace: 'pdf-bottom' });

/** A red secret with a blue neighbour. */
function drawPatches({ page }: PdfTools): void {
  page.drawRectangle({ ...SECRET, color: rgb(1, 0, 0) });
  page.drawRectangle({ ...SECRET, x: 330, color: rgb(0, 0, 1) });
}

const textOf = (pdf: Uint8Array) => execFileSync('pdftotext', ['-', '-'], { input: pdf }).toString().trim();

/** The first page, a pixel for a point. */
async function look(pdf: Uint8Array) {
  const png = execFileSync('pdftoppm', ['-png', '-cropbox', '-singlefile', '-r', '72'], { input: pdf });
  const { data, info } = await sharp(png).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  const counts = { red: 0, blue: 0, black: 0, grey: 0 };
  for (let at = 0; at < data.length; at += 3) {
    const [red, , blue] = data.subarray(at, at + 3);
    if (red - blue > 150) counts.red++;
    else if (blue - red > 150) counts.blue++;
    else if (red < 60) counts.black++;
    else if (red < 230) counts.grey++;
  }
  return { ...counts, size: [info.width, info.height] };
}

const WRITERS = { light: renderSecure, heavy: renderSecure, vector: PdfMaskRenderer.render };

it.each([
  ['light', 0, 0, [500, 700]],
  ['light', 90, 0, [700, 500]],
  ['light', 0, 90, [700, 500]],
  ['light', 270, 180, [700, 500]],
  ['light', 90, 270, [500, 700]],
  ['heavy', 0, 90, [700, 500]],
  ['heavy', 90, 270, [500, 700]],
  ['vector', 0, 0, [500, 700]],
  ['vector', 270, 90, [500, 700]],
  ['vector', 180, 90, [700, 500]],
] as const)(
  'masks in a %s file sit right on a cropped page of rotation %i, turned by %i',
  async (kind, own, turn, size) => {
    const pdf = await makePdf((tools) => {
      drawPatches(tools);
      tools.page.setCropBox(70, 40, 500, 700);
      tools.page.setRotation(degrees(own));
      // A file with such a picture is drawn in another process.
      const heavy = { Subtype: 'Image', Width: 8000, Height: 8000, BitsPerComponent: 8 };
      if (kind === 'heavy') tools.document.context.register(tools.document.context.stream('', heavy));
    });
    const options = { pageRotations: { 1: turn }, removeSourceWatermarks: kind === 'heavy' };
    const seen = await look(await WRITERS[kind](pdf, [onSecret], options));
    expect(seen).toMatchObject({ red: 0, size });
    expect(seen.blue).toBeGreaterThan(3400);
    expect(seen.black).toBeGreaterThan(3400);
  },
);

it('writes the pseudonym on the mask, as large where the mask runs down the page', async () => {
  const masks = [mask({ ...onSecret.meta, pseudonym: true })];
  const pdf = await makePdf(drawPatches);
  const level = await look(await renderSecure(pdf, masks));
  expect(level.red).toBe(0);
  expect(level.black).toBeLessThan(3400);
  const turned = await look(await renderSecure(pdf, masks, { pageRotations: { 1: 90 } }));
  expect(Math.abs(turned.black - level.black)).toBeLessThan(250);
});

it('masks a file that is locked against copying, as much of it as is asked for, or fails', async () => {
  const document = await PDFDocument.load(await makePdf(drawPatches));
  document.encrypt({ ownerPassword: 'owner', permissions: { copying: false } });
  const locked = await document.save();
  const whole = { bbox: { x: 0, y: 0, width: 600, height: 800 }, pseudonym: true };
  const seen = await look(await PdfMaskRenderer.render(locked, [mask(whole)], { maskStyle: 'white' }));
  expect(seen).toMatchObject({ red: 0, blue: 0 });
  // The pseudonym, for the outline is grey.
  expect(seen.black).toBeGreaterThan(100);
  const elsewhere = PdfMaskRenderer.render(locked, [mask(onSecret.meta, 2)]);
  await expect(elsewhere).rejects.toMatchObject({ code: 'PDF_MASK_GEOMETRY_REQUIRED' });
  await expect(new PdfMaskRenderer().renderMasks([])).rejects.toThrow('请先调用loadPdf');
});

it('takes no text, metadata, attachment, note or deleted page along', async () => {
  const write = (tools: PdfTools) => {
    tools.page.drawText('Secret', { x: 50, y: 50, font: tools.latin });
    tools.document.setAuthor('Secret');
    void tools.document.attach(Buffer.from('Secret'), 'Secret.txt');
    addAnnotation(tools, { Subtype: 'Text', Rect: [0, 0, 20, 20], Contents: pdfText('Secret') });
  };
  const pages: unknown[] = [];
  const output = await renderSecure(await makePdf(write, write, write), [], {
    deletedPageNumbers: [2, 2, 9, 0],
    addWatermark: true,
    onProgress: ({ currentPage, totalPages }) => {
      pages.push(`${currentPage}/${totalPages}`);
      throw new Error('The watcher has gone.');
    },
  });
  expect(pages).toEqual(['0/2', '1/2', '2/2', '2/2', '2/2']);
  expect(textOf(output)).toBe('');
  const document = await PDFDocument.load(output, { updateMetadata: false });
  expect(document.getPageCount()).toBe(2);
  expect(document.context.trailerInfo.Info).toBeUndefined();
  expect(document.catalog.keys().map(String).sort()).toEqual(['/Pages', '/Type']);
  expect(document.getPage(0).node.Annots()?.size() ?? 0).toBe(0);
});

it('leaves out the watermark of the source when asked, and nothing else', async () => {
  const draw = (tools: PdfTools) => {
    tools.page.drawText('The parties agree as follows.', {
      x: 50,
      y: 750,
      size: 12,
      font: tools.latin,
      color: rgb(0, 0, 1),
    });
    drawPatches(tools);
    drawWatermark(tools, 'CONFIDENTIAL', { x: 100, y: 100, size: 60 });
  };
  const pdf = await makePdf(draw, draw, draw);
  const kept = await look(await renderSecure(pdf, []));
  const removed = await look(await renderSecure(pdf, [], { removeSourceWatermarks: true }));
  expect(removed.grey).toBeLessThan(kept.grey - 3000);
  expect(removed.blue).toBe(kept.blue);
});

it('adds a line at the top of every page when asked', async () => {
  const pdf = await makePdf(() => {});
  expect((await look(await renderSecure(pdf, []))).grey).toBe(0);
  expect((await look(await renderSecure(pdf, [], { addWatermark: true }))).grey).toBeGreaterThan(100);
});

it('keeps the size of a page of 200 inches, with a bounded picture', async () => {
  const output = await renderSecure(await makePdf(({ page }) => page.setSize(14_400, 14_400)), []);
  expect((await PDFDocument.load(output)).getPage(0).getSize()).toEqual({ width: 14_400, height: 14_400 });
  expect(execFileSync('pdfimages', ['-list', '-'], { input: output }).toString()).toMatch(
    / 400[01] +400[01] /,
  );
});

it("packs a page of few colours without a photo's smears, and leaves a photo one", async () => {
  const size = { width: 600, height: 800 };
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const photo = await sharp({ create: { ...size, channels: 3, background: '#888', noise } })
    .jpeg()
    .toBuffer();
  const output = await renderSecure(
    await makePdf(drawPatches, async ({ document, page }) =>
      page.drawImage(await document.embedJpg(new Uint8Array(photo)), { x: 0, y: 0, ...size }),
    ),
    [],
  );
  const pictures = execFileSync('pdfimages', ['-list', '-'], { input: output }).toString();
  expect(pictures).toMatch(/ index .*\n.* rgb .* jpeg /);
});

it('refuses what it can not mask, and stops when it is cancelled', async () => {
  const pdf = await makePdf(drawPatches, drawPatches);
  await expect(renderSecure(pdf, [], { deletedPageNumbers: [1, 2] })).rejects.toThrow('至少保留一页');
  await expect(renderSecure(pdf, [mask(onSecret.meta, 12)])).rejects.toThrow('PDF 第 12 页遮盖范围无法定位');
  await expect(renderSecure(Buffer.from('no PDF'), [])).rejects.toThrow('无法加载 PDF');
  const controller = new AbortController();
  const onProgress = ({ currentPage }: { currentPage?: number }) =>
    void (currentPage === 2 && controller.abort());
  await expect(renderSecure(pdf, [], { cancelSignal: controller.signal, onProgress })).rejects.toMatchObject({
    code: 'TASK_CANCELLED',
  });
});

it('lowers the resolution for long and scanned documents', () => {
  expect([30, 31, 61, 121].map((pages) => resolveExportDpi(pages, {}))).toEqual([150, 135, 120, 110]);
  expect(resolveExportDpi(1, { pdfType: 'scanned' })).toBe(120);
  expect(resolveExportDpi(200, { pdfType: 'scanned', adaptiveDpi: false })).toBe(150);
});
