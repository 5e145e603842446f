/*
 * Runs the refinement on one page with a single block and a roughly placed name, with a blank
 * picture as the rendering and prepared lines as the reading. The cases differ in the text, the
 * lines, the options and the proportions of the rendering. They check the resulting boxes and
 * marks, and each run also checks that no crop is left in the temporary folder.
 */
import { readdir } from 'node:fs/promises';
import { expect, it, vi } from 'vitest';
import { failedOcrResult, type OcrLine } from '#main/ocr/ocr-result.ts';
import type { PdfSourcePage } from '#shared/pdf/source-page.ts';
import { lastMatch, speltLine } from '#tests/helpers/documents/ocr-lines.ts';
import { drawTextPicture } from '#tests/helpers/documents/text-pictures.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { type BlockRefineOptions, refineBlockBoxesByLineOcr } from './refine-block-boxes.ts';

/**
 * `stretch` widens the rendering but not the page, which makes its proportions wrong.
 */
async function refine(text: string, texts: OcrLine[], options: BlockRefineOptions = {}, stretch = 1) {
  const block = {
    text,
    pageNumber: 1,
    x: 50,
    y: 50,
    width: 200,
    height: 60,
    textStart: 0,
    textEnd: text.length,
  };
  const page = { pageNumber: 1, text, textBlocks: [block], pageWidth: 300, pageHeight: 400 } as PdfSourcePage;
  const match = lastMatch(text, '张三丰');
  // Only matches with this source are taken up for refinement. The rough box is also what remains
  // when refinement finds nothing better.
  Object.assign(match, {
    bbox: { x: 60, y: 60, width: 30, height: 10 },
    meta: { bboxSource: 'block-proportional' },
  });
  const renderPage = vi.fn(async (_page: number, dpi: number) => {
    const size = { width: (300 * stretch * dpi) / 72, height: (400 * dpi) / 72 };
    return { ...size, buffer: drawTextPicture(size, []).png };
  });
  const tempDir = await temporaryFolder();
  const recognizeImages = async () => [{ ...failedOcrResult('', ''), success: true, texts }];
  const services = { renderPage, recognizeImages, tempDir };
  const [refined] = await refineBlockBoxesByLineOcr([match], [page], services, {
    dpi: 144,
    padPx: 0,
    ...options,
  });
  expect(await readdir(tempDir)).toEqual([]);
  return { ...refined, resolutions: renderPage.mock.calls.map(([, dpi]) => dpi) };
}

/**
 * In pixels of the crop. At 144 dpi two pixels make one page unit, so the second line, at 40,
 * stands 20 below the block's top.
 */
const WRAPPED = [speltLine('原告张', 0, 0), speltLine('三丰', 0, 40)];

it('places a name on the lines of its block, and tells the page', async () => {
  const onPageRefined = vi.fn();
  const { bboxes, meta } = await refine('原告张三丰', WRAPPED, { onPageRefined });
  // The block starts at 50. 张 is the third letter, 40 pixels in, so x = 50 + 20 = 70. The second
  // line gives y = 50 + 20 = 70.
  expect(bboxes).toEqual([
    { x: 70, y: 50, width: 10, height: 10 },
    { x: 50, y: 70, width: 20, height: 10 },
  ]);
  expect(onPageRefined.mock.calls).toMatchObject([[{ pageNumber: 1, matches: [{ meta }] }]]);
  expect(meta).toMatchObject({ bboxSource: 'line-refined', anchorStatus: 'ok' });
});

it('reads a table finer, and follows a cell down its column', async () => {
  // The middle cell would complete the name in reading order, but stands in another column. At 288
  // dpi four pixels make a unit, so the last cell lands at 50 + 40 / 4 = 60.
  const cells = [speltLine('张', 0, 0), speltLine('三丰', 300, 0), speltLine('三丰', 0, 40)];
  expect(await refine('<table>张三丰', cells)).toMatchObject({
    resolutions: [144, 288],
    bboxes: [
      { x: 50, y: 50 },
      { x: 50, y: 60 },
    ],
  });
});

// Other text and a stretched rendering both end as "block". A turned page isn't tried at all, so
// its source stays as it was.
it.each([
  ['block', [speltLine('李四', 0, 0)], {}, 1],
  ['block', WRAPPED, {}, 1.1],
  ['block-proportional', WRAPPED, { manualPageRotations: { 1: 90 } }, 1],
])('keeps the box as %s when it cannot do better', async (bboxSource, lines, options, stretch) => {
  expect(await refine('原告张三丰', lines, options, stretch)).toMatchObject({
    bbox: { x: 60 },
    meta: { bboxSource },
  });
});

it('does not move the box of a misread name onto its other mention', async () => {
  const read = (second: string) =>
    refine('原告张三丰被告张三丰', [speltLine('原告张三丰', 0, 0), speltLine(second, 0, 40)]);
  // The block has the name twice and the lines only once, so the one found may be the wrong
  // mention and is refused.
  expect(await read('被告张三圭')).toMatchObject({ bbox: { x: 60, y: 60 }, meta: { bboxSource: 'block' } });
  expect((await read('被告张三丰')).meta.bboxSource).toBe('line-refined');
});
