// With the process that draws, which knows a picture again in the copies that the file has of it.
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { createPdfRenderClient } from '#main/pdf/render/pdf-render-client.ts';
import { drawChinese, makePdf, type PdfTools } from '#tests/helpers/documents/pdf-fixtures.ts';
import type { RegionRecognizer } from './page-pictures.ts';
import { extractStructuredPdf } from './structured-extraction.ts';

/**
 * Both the pixels of the picture and, unless `height` says otherwise, the size at which it is
 * drawn, so one pixel covers one point.
 */
const SIZE = { width: 600, height: 800 };
const SENTENCE = '本院立案后依法适用普通程序，公开开庭进行了审理。';
const PAGES = [1, 2, 3];

/** A patch in the middle, and text above it. `height` is of the whole picture, of which each page shows its own part. */
async function extract(colour: string, said: string, height = SIZE.height, opacityOfFirst?: number) {
  // Composited without a place, it lands in the centre, from 300 to 500 in height, clear of the
  // sentences at 710 and more.
  const patch = { create: { width: 200, height: 200, channels: 3 as const, background: colour } };
  const paper = await sharp({ create: { ...SIZE, channels: 3, background: 'white' } })
    .composite([{ input: patch }])
    .png()
    .toBuffer();
  const draw = async (tools: PdfTools) => {
    const before = tools.document.getPageCount() - 1;
    // At 800 high the picture starts at 0 on each page. At 2400 it starts at -1600, -800 and 0, so
    // the pages show its top, middle and bottom third.
    const y = Math.min(0, (before + 1) * SIZE.height - height);
    const opacity = before === 0 ? opacityOfFirst : undefined;
    tools.page.drawImage(await tools.document.embedPng(paper), { ...SIZE, height, y, opacity });
    for (const y of [750, 730, 710]) drawChinese(tools, SENTENCE, { x: 50, y });
  };
  // Each word becomes a line of its own, so 张 三 arrives as two. An empty string still gives one
  // line, with empty text.
  const lines = said.split(' ').map((text) => ({ text, bbox: { x: 0, y: 0, width: 80, height: 40 } }));
  // A call of this one means that a page was read like a scan; its answer is empty, as only the
  // calls are counted.
  const recognize = vi.fn<RegionRecognizer['recognize']>(async () => ({ lines: [], isFallback: false }));
  const recognizeSample = vi.fn<RegionRecognizer['recognizeSample']>(async () => lines);
  const { repeatingPages } = await extractStructuredPdf(
    {
      bytes: await makePdf(...PAGES.map(() => draw)),
      options: {},
      report() {},
      createRenderClient: createPdfRenderClient,
    },
    { recognizer: { recognize, recognizeSample, cacheNamespace: async () => '' } },
  );
  return { recognize, recognizeSample, repeatingPages };
}

test('a faint picture under the text of all pages is read once, without that text', async () => {
  const { recognize, recognizeSample, repeatingPages } = await extract('#d7def0', 'O');
  expect([recognizeSample.mock.calls.length, recognize.mock.calls.length]).toEqual([1, 0]);
  // Each entry leads from a page to the earlier one whose picture it repeats.
  expect([...repeatingPages]).toEqual([
    [2, 1],
    [3, 1],
  ]);
  // The whole patch, with a little of the plain paper above and below.
  const [png, { height }] = recognizeSample.mock.calls[0];
  // Trimming takes off the plain paper, so what is measured is the patch alone.
  const { info } = await sharp(png).trim().toBuffer({ resolveWithObject: true });
  // 200 points at 150 pixels per inch are about 417 pixels.
  const side = (200 * 150) / 72;
  for (const length of [info.width, info.height]) expect(Math.abs(length - side)).toBeLessThan(3);
  // The untrimmed sample must stay under about 542 pixels, where the whole page would have 1667
  // and take in the sentences.
  expect(height / side).toBeLessThan(1.3);
});

// The first two patches are as faint as the one above, so what is read from them has to decide.
// The last two say nothing, so their colour has to.
test.each([
  ['says something', '#d7def0', '张三'],
  ['says something in letters far apart', '#d7def0', '张 三'],
  ['is as dark as a pale pen', '#9aa8e0', ''],
  ['is as red as a pale seal', '#fad8d8', ''],
])('pages with a picture that %s are read like scans', async (_case, colour, said) => {
  expect((await extract(colour, said)).recognize).toHaveBeenCalled();
});

test('each part of a picture that goes on over the pages is read', async () => {
  const { recognizeSample, repeatingPages } = await extract('#d7def0', '', 3 * SIZE.height);
  expect([recognizeSample.mock.calls.length, repeatingPages.size]).toEqual([3, 0]);
});

test('what the first page hardly shows is read where it can be seen', async () => {
  // Page 2 doesn't count as a repeat of the nearly invisible first page, so it gets a sample of
  // its own, and page 3 refers to page 2.
  const { recognizeSample, repeatingPages } = await extract('#d7def0', 'O', SIZE.height, 0.01);
  expect([recognizeSample.mock.calls.length, [...repeatingPages]]).toEqual([2, [[3, 2]]]);
});
