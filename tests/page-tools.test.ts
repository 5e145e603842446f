// The tools of the review on a small scan, with mouse and keyboard.
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { boundingBoxOfBoxes, holdsCentre } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { startTestApp, type TestApp } from './app.ts';
import { drawTextPicture } from './helpers/documents/text-pictures.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { settled, type User, userOf } from './helpers/user.ts';

/**
 * In pixels. A PDF page is made half as large in points, 600 by 240, so rendering it at 144 dpi,
 * two pixels to a point, gives 1200 by 480 again. Positions in the picture therefore also hold on
 * the exported page.
 */
const SIZE = { width: 1200, height: 480 };
const LINES = ['原告：张建国，电话13812345678。', '双方因降价方案发生纠纷，延期办法已经取消。', '8650'];
/**
 * The three lines stand at y 100, 180 and 260. The drawing also yields the box of each character,
 * which is how the tests know where a text lies without asking the app.
 */
const SCAN = drawTextPicture(
  SIZE,
  LINES.map((text, index) => ({ text, x: 100, y: 100 + 80 * index })),
);
/**
 * Lies below the last line, at y 260, and ends at 1100 by 420, inside the picture. A box here can
 * only come from drawing, not from a text.
 */
const CORNER = { x: 950, y: 340, width: 150, height: 80 };
/**
 * The pages that show the scan. The document has a fourth page, with real text, which seesBoxesOn
 * does not check.
 */
const PAGES = [1, 2, 3];

let app: TestApp;
let user: User;

beforeAll(async () => {
  app = await startTestApp();
  user = userOf(app);
});
// If the start failed, app is still undefined, and the optional call keeps that first error from
// being followed by a second one.
afterAll(() => app?.stop());

async function writeScan(): Promise<string> {
  const pdf = await PDFDocument.create();
  for (const _ of PAGES) {
    const size = { width: SIZE.width / 2, height: SIZE.height / 2 };
    pdf.addPage([size.width, size.height]).drawImage(await pdf.embedPng(SCAN.png), size);
  }
  // The text page holds the word Orion twice, which is where the count of 2 near the end of the
  // test comes from.
  pdf
    .addPage([SIZE.width / 2, SIZE.height / 2])
    .drawText('Annex to the Orion papers, known as Orion for short.', { x: 50, y: 150, size: 16 });
  const path = join(await temporaryFolder(), '扫描件.pdf');
  writeFileSync(path, await pdf.save());
  return path;
}

/** In pixels of the scan. */
function inkOf(text: string): Rect {
  // Takes the first line that contains the text. A text that is not in the scan leaves this
  // undefined, and the next step throws.
  const line = SCAN.characters.find((characters) =>
    characters
      .map(({ char }) => char)
      .join('')
      .includes(text),
  )!;
  // The index in the joined string serves as index into the characters, which holds while each
  // entry is a single UTF-16 unit, as in these lines.
  const start = line
    .map(({ char }) => char)
    .join('')
    .indexOf(text);
  return boundingBoxOfBoxes(line.slice(start, start + text.length));
}

/** The page on the screen, and its boxes in pixels of the scan. */
const look = (pageNumber: number) =>
  app.page.$eval(
    `[data-page="${pageNumber}"] .page-overlay`,
    (overlay, scanWidth) => {
      // Has to come before the measuring, because getBoundingClientRect counts from the viewport
      // and scrolling changes its answer.
      overlay.scrollIntoView({ block: 'nearest' });
      const { left, top, width: shown } = overlay.getBoundingClientRect();
      // Screen pixels per pixel of the scan: an overlay shown 600 wide gives 0.5. Dividing by it
      // turns screen lengths into scan lengths, multiplying turns them back.
      const scale = shown / scanWidth;
      const boxes = [...overlay.querySelectorAll('.entity-bbox')].map((box) => {
        const { x, y, width, height } = box.getBoundingClientRect();
        return { x: (x - left) / scale, y: (y - top) / scale, width: width / scale, height: height / scale };
      });
      return { left, top, scale, boxes };
    },
    SIZE.width,
  );

/**
 * Checks every scan page, not just the listed ones: a listed page must have exactly one box at the
 * place, the others none. Duplicates and boxes on the wrong page therefore both fail. Going
 * backwards leaves page 1 in view at the end.
 */
async function seesBoxesOn(place: Rect, pageNumbers: number[]): Promise<void> {
  for (const pageNumber of [...PAGES].reverse()) {
    await app.page.$eval(`[data-page="${pageNumber}"]`, (page) => page.scrollIntoView({ block: 'nearest' }));
    const count = async () => (await look(pageNumber)).boxes.filter((box) => holdsCentre(box, place)).length;
    await expect.poll(count).toBe(pageNumbers.includes(pageNumber) ? 1 : 0);
  }
}

/**
 * Drags from the top left to the bottom right on page 1. The margin is 8 pixels above and below
 * but only 2 at the sides, where other characters of the same line may follow directly. It ends
 * once the choice of type is on the screen, so that callers can go on at once.
 */
async function drawsAround({ x, y, width, height }: Rect): Promise<void> {
  const { left, top, scale } = await settled(() => look(1));
  await app.page.mouse.move(left + (x - 2) * scale, top + (y - 8) * scale);
  await app.page.mouse.down();
  await app.page.mouse.move(left + (x + width + 2) * scale, top + (y + height + 8) * scale, { steps: 3 });
  await app.page.mouse.up();
  await user.sees('敏感信息类型');
}

async function opensMenuAt(character: string): Promise<void> {
  const { left, top, scale } = await settled(() => look(1));
  const { x, y } = inkOf(character);
  // Ten pixels in from the corner of the character's box, to hit the character and not its edge.
  await app.page.mouse.click(left + (x + 10) * scale, top + (y + 10) * scale, { button: 'right' });
}

/** Of the place of a text on the exported page: 0 is black, 1 white. */
async function brightnessAt(exported: Buffer, text: string): Promise<number> {
  const { x, y, width, height } = inkOf(text);
  // The extraction takes whole pixels only, while the measured box may have fractions.
  const place = {
    left: Math.round(x),
    top: Math.round(y),
    width: Math.round(width),
    height: Math.round(height),
  };
  const pixels = await sharp(exported).extract(place).greyscale().raw().toBuffer();
  // The mean of all bytes, brought from 0 to 255 down to 0 to 1.
  return pixels.reduce((sum, pixel) => sum + pixel) / pixels.length / 255;
}

test('what detection missed is drawn, read, corrected, added everywhere and taken back', async () => {
  await user.reviews(await writeScan());
  await seesBoxesOn(inkOf('13812345678'), PAGES);

  await user.presses('矩形补录');
  await drawsAround(inkOf('降价方案'));
  const typed = () => app.page.$eval('[aria-modal=true] input', (input) => input.value);
  await expect.poll(typed).toBe('降价方案');
  await user.presses('此处添加');
  // The text stands on all three pages, but adding it here must mark page 1 alone.
  await seesBoxesOn(inkOf('降价方案'), [1]);

  await opensMenuAt('价');
  await user.presses('修改识别');
  await user.fills('修改为', '降价清单');
  await user.presses('校正并补录当前文档');
  await user.presses('去核查');
  await user.sees('可修改 3 处');
  await user.presses('确认修改');
  await user.sees('已修改 3 处OCR识别结果');
  // The place is still looked up by the old words, since the correction changes the recognised
  // text and not the picture.
  await seesBoxesOn(inkOf('降价方案'), PAGES);

  await user.addsText('延期办法');
  await user.sees('已添加 3 处');
  await seesBoxesOn(inkOf('延期办法'), PAGES);

  await opensMenuAt('建');
  await user.sees('修改识别');
  await user.presses('全文检查');
  // Spaces and line breaks are dropped so that the layout does not matter. Between the two counts
  // anything but a digit may stand.
  await expect.poll(async () => (await user.screenText()).replace(/\s/g, '')).toMatch(/全文命中3同类\D+3/);
  await user.presses('回到审查');
  await user.findsFocusIn('[role=document]');

  await user.presses('圆形补录');
  await drawsAround(CORNER);
  await user.presses('敏感信息类型：姓名');
  await user.presses('印章');
  await user.presses('同位置多页遮盖');
  // Four, because the text page at the end is covered as well.
  await user.sees('已添加 4 页，已有完整遮盖 0 页，未添加 0 页。');
  await seesBoxesOn(CORNER, PAGES);
  await user.presses('撤销本批');
  await seesBoxesOn(CORNER, []);

  await user.presses('批量补录');
  await user.presses('区域批量补录（金额）');
  // With the margins this spans y 212 to 288, around the line at 260 that holds the amount.
  await drawsAround({ x: 80, y: 220, width: 420, height: 60 });
  await user.presses('开始识别');
  await seesBoxesOn(inkOf('8650'), [1]);
  await user.presses('批量补录');
  await user.presses('撤销上次金额补录');
  await seesBoxesOn(inkOf('8650'), []);

  await app.page.$eval('[data-page="4"]', (page) => page.scrollIntoView());
  await user.selects('Orion');
  await user.presses('本文档全部添加');
  await user.presses('确认添加');
  await user.sees('已添加 2 处，跳过重复 0 处，检查失败 0 页');

  const output = join(await temporaryFolder(), '脱敏.pdf');
  await user.asksForExport();
  // The answer has to be ready before the press that opens the save dialog.
  app.dialogs.answer([output]);
  await user.presses('确认导出');
  await user.sees('推荐保存审查文件');
  // Without an output name pdftoppm writes the picture to standard output. Only page 1 is
  // rendered, at the resolution that matches the scan.
  const exported = execFileSync('pdftoppm', ['-r', '144', '-l', '1', '-png', output]);
  for (const text of ['降价方案', '延期办法'])
    expect(await brightnessAt(exported, text), text).toBeLessThan(0.02);
  // Covering the word is not enough: it must also be gone from the text that can be extracted.
  expect(String(execFileSync('pdftotext', [output, '-']))).not.toContain('Orion');
  // These words directly follow a masked text on the same line, so this fails if the mask spills
  // over or the whole page turns black.
  expect(await brightnessAt(exported, '已经取消')).toBeGreaterThan(0.7);
});
