// PDF files from the drop to the export. What leaves is drawn by another program and laid over the preview.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  degrees,
  PDFDocument,
  setCharacterSqueeze,
  setTextRenderingMode,
  TextRenderingMode,
} from '@cantoo/pdf-lib';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Rect } from '#shared/geometry/boxes.ts';
import { startTestApp, type TestApp } from './app.ts';
import { entriesWith, makeDocx } from './helpers/documents/docx-fixtures.ts';
import { drawChinese, embedChineseFont, makePdf, type PdfTools } from './helpers/documents/pdf-fixtures.ts';
import { drawTextPicture } from './helpers/documents/text-pictures.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { type User, userOf } from './helpers/user.ts';

/**
 * The tests build their own PDF files, with text, with pictures of text, or with both, and bring
 * them through review, preview and export. The masks are read from the preview as shares of the
 * page, the exported file is drawn by pdftoppm, and each pixel is checked against those shares.
 * The sources are made once and lie in one folder for all tests, whose outputs land there too and
 * need names of their own. The application, in contrast, is started anew for each test.
 */
const PASSWORD = '口令 2026';
const PAGES = [
  ['民事起诉状', '原告：欧阳建国，男，汉族。', '联系电话：13766554433。', '双方约定按期支付租金，并无异议。'],
  ['证人证言', '证人：覃玉梅，女，汉族。', '联系电话：13500112233。', '货物在交付当日已经验收完毕。'],
];
/** In pixels at 100 dpi: what a mask's edge may differ by, and the side of a square that no letter fills. */
const EDGE = 3;
/**
 * An odd number, so that the square has a middle pixel. The 3 in isSolid is half of it rounded
 * down and has to change with it.
 */
const SOLID = 7;

let app: TestApp;
let user: User;
let folder: string;
const pathOf = (...names: string[]) => join(folder, ...names);

function writeLines(tools: PdfTools, lines: string[]): void {
  // PDF counts from the bottom of the page, so later lines have a smaller y: the third stands at
  // 660 - 80 = 580.
  for (const [at, line] of lines.entries()) drawChinese(tools, line, { x: 110, y: 660 - 40 * at, size: 16 });
}

async function makeScan(firstOnItsSide = false): Promise<Uint8Array> {
  const scan = await PDFDocument.create();
  for (const lines of PAGES) {
    // Here y counts from the top of the picture, in pixels. The picture is placed at half its
    // size, so 32 pixels become 16 points on the page.
    const drawn = lines.map((text, at) => ({ text, x: 160, y: 240 + 80 * at, size: 32 }));
    const picture = await scan.embedPng(drawTextPicture({ width: 1200, height: 1600 }, drawn).png);
    const size = { width: 600, height: 800 };
    // The turn is counterclockwise around the lower left corner of the picture. Its height of 800
    // then points to the left and its width of 600 upwards, so starting at x = 800 it fills the
    // page of 800 by 600 exactly. The page has no rotation entry; only its content lies on its
    // side.
    if (firstOnItsSide && lines === PAGES[0])
      scan.addPage([800, 600]).drawImage(picture, { ...size, x: 800, rotate: degrees(90) });
    else scan.addPage([600, 800]).drawImage(picture, size);
  }
  return scan.save();
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-pages-'));
  mkdirSync(pathOf('batch'));
  const text = await makePdf(
    (tools) => {
      writeLines(tools, PAGES[0]);
      // Shows x from 60 to 540 and y from 200 to 740, which leaves all four lines visible but
      // moves the origin. Masks placed without regard to the crop would land beside the text.
      tools.page.setCropBox(60, 200, 480, 540);
    },
    (tools) => {
      writeLines(tools, PAGES[1]);
      // This page is turned by its rotation entry while its content stays upright in the file,
      // unlike the first page of the scan on its side.
      tools.page.setRotation(degrees(90));
    },
  );
  writeFileSync(pathOf('batch', '1 文本.pdf'), text);
  writeFileSync(pathOf('batch', '2 扫描.pdf'), await makeScan());
  writeFileSync(pathOf('横放.pdf'), await makeScan(true));
  writeFileSync(pathOf('batch', '3 起诉状.docx'), makeDocx({ body: PAGES[0] }));
});
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));

async function start(userData?: string): Promise<void> {
  // A folder given here lets the new instance open on the data of an earlier one.
  app = await startTestApp({ userData });
  user = userOf(app);
}
// Wrapped in a function, because the hook passes its test context as first argument, which start
// would take for a data folder.
beforeEach(() => start());
afterEach(() => app?.stop());

/** In shares of the page as it is shown. */
async function previewedMasks(pageNumber: number): Promise<Rect[]> {
  const read = () =>
    app.page.$eval(`[data-page="${pageNumber}"]`, (page) => {
      page.scrollIntoView();
      // Measuring against the page's own box takes zoom and scrolling out of the result: a mask 50
      // pixels from the left edge of a page 500 wide gives x = 0.1.
      const whole = page.getBoundingClientRect();
      return [...page.querySelectorAll('.entity-mask')].map((mask) => {
        const { x, y, width, height } = mask.getBoundingClientRect();
        return {
          x: (x - whole.x) / whole.width,
          y: (y - whole.y) / whole.height,
          width: width / whole.width,
          height: height / whole.height,
        };
      });
    });
  // Each of the sample pages has a name and a telephone number, so fewer than two masks means that
  // the page is not drawn completely. A caller that expects more has to wait for them itself.
  await expect.poll(async () => (await read()).length).toBeGreaterThanOrEqual(2);
  return read();
}

/** The masks are black, and nothing else on these pages is solid black. */
async function compareWith(pdfPath: string, pageNumber: number, masks: Rect[]) {
  const range = ['-f', `${pageNumber}`, '-l', `${pageNumber}`];
  // The crop box is drawn because the preview shows that part of the page too. With no output name
  // the picture comes on standard output, and the raised limit leaves room for it.
  const png = execFileSync('pdftoppm', ['-r', '100', '-png', '-cropbox', ...range, pdfPath], {
    maxBuffer: 1e8,
  });
  const { data, info } = await sharp(png).greyscale().raw().toBuffer({ resolveWithObject: true });
  const { width, height } = info;
  // Raw greyscale has one byte for each pixel, row after row, so this index is right only without
  // further channels. Values run from 0 for black to 255.
  const isDark = (x: number, y: number) => data[y * width + x] < 80;
  // A negative margin shrinks the masks: one from pixel 100 to 200 covers only 103 to 197 at -3.
  const isUnderMask = (x: number, y: number, margin: number) =>
    masks.some(
      (mask) =>
        x >= mask.x * width - margin &&
        x <= (mask.x + mask.width) * width + margin &&
        y >= mask.y * height - margin &&
        y <= (mask.y + mask.height) * height + margin,
    );
  // Walks the 49 pixels around the given one: at = 0 is three to the left and three up, 24 is the
  // pixel itself, and 48 is three to the right and three down.
  const isSolid = (x: number, y: number) =>
    Array.from({ length: SOLID * SOLID }).every((_, at) =>
      isDark(x + (at % SOLID) - 3, y + Math.floor(at / SOLID) - 3),
    );
  // The first counts light pixels well inside a previewed mask, the second dark ones outside all
  // masks that belong to a solid area. If a mask is painted up to 3 pixels too wide, the square
  // around a pixel beyond the previewed edge still meets light ones, so nothing is counted.
  const pixels = { leftOpen: 0, notPreviewed: 0 };
  // The border is left out so that the square around a pixel does not reach beyond the picture.
  for (let y = SOLID; y < height - SOLID; y++) {
    for (let x = SOLID; x < width - SOLID; x++) {
      if (!isDark(x, y)) pixels.leftOpen += Number(isUnderMask(x, y, -EDGE));
      else if (!isUnderMask(x, y, 0)) pixels.notPreviewed += Number(isSolid(x, y));
    }
  }
  return pixels;
}

async function expectPaintedAs(pdfPath: string, pageNumber: number, masks: Rect[]): Promise<void> {
  expect(await compareWith(pdfPath, pageNumber, masks)).toEqual({ leftOpen: 0, notPreviewed: 0 });
  // No text at all may be extracted, not even what was not masked. The form feeds that pdftotext
  // puts after pages are removed by trim.
  expect(execFileSync('pdftotext', [pdfPath, '-'], { encoding: 'utf8' }).trim()).toBe('');
}

async function reviews(path: string): Promise<void> {
  await user.drops(path);
  await user.presses('开始审查');
  await user.presses('诉讼文书');
  await user.presses('进入精细审查');
  await user.presses('进入人工审查');
}

test('a text PDF leaves masked as it was previewed, on a cropped page and on a rotated one', async () => {
  await reviews(pathOf('batch', '1 文本.pdf'));
  await user.sees('欧阳建国');
  await user.presses('脱敏设置并预览');
  // Read one after the other, since each call scrolls its own page into view, and before the
  // export leaves the preview.
  const masks = [await previewedMasks(1), await previewedMasks(2)];
  await user.presses('脱敏导出');
  app.dialogs.answer([folder]);
  await user.presses('确认导出');
  await user.setsPassword(PASSWORD);
  await user.sees('导出成功');
  for (const [at, onPage] of masks.entries())
    await expectPaintedAs(pathOf('1 文本_遮盖.pdf'), at + 1, onPage);
  // The light pixels under its masks are the pseudonyms.
  const named = await compareWith(pathOf('1 文本_遮盖假名化.pdf'), 1, masks[0]);
  // Plain black masks would give 0 here, so a clear number of light pixels shows that something is
  // written on them.
  expect(named.leftOpen).toBeGreaterThan(100);
  expect(named.notPreviewed).toBe(0);
});

test('a scan is turned, saved and opened again with its boxes and its recognised pages, and leaves so', async () => {
  await reviews(pathOf('横放.pdf'));

  await user.presses('旋转90°');
  await user.presses('开始智能识别');
  await user.sees('已重新智能识别第 1 页');
  await user.presses('脱敏设置并预览');
  const masks = [await previewedMasks(1), await previewedMasks(2)];
  // Once the page is upright its lines run across, so a mask is wider than high. On the page as it
  // was dropped it would be the other way round.
  expect(masks[0].every(({ width, height }) => width > height)).toBe(true);
  await user.savesAndLeaves(pathOf('扫描.qav'), PASSWORD);

  await app.stop({ keepData: true });
  // The variable still holds the stopped instance while its folder is read, and only then does
  // start replace it.
  await start(app.userData);
  // The handle refers to an array that stays in the page and goes on filling. Its content is
  // fetched at the end, where it must still be empty: opening the saved review and adding a text
  // reported no progress.
  const opened = await app.page.evaluateHandle(() => {
    const ids: string[] = [];
    window.pelno!.desensitization.onProgress((_, { requestId = '' }) => ids.push(requestId));
    return ids;
  });
  await user.presses('文档脱敏');
  await user.presses('审查记录');
  await user.presses('审查保存时间');
  await user.entersPassword(PASSWORD);
  await user.sees('返回审查');
  // Two digits allow a difference below 0.005, so 0.123 and 0.127 are taken as equal. Small shifts
  // from drawing the preview anew therefore do no harm.
  const near = (boxes: Rect[]) =>
    boxes.map((box) =>
      Object.fromEntries(Object.entries(box).map(([side, share]) => [side, expect.closeTo(share, 2)])),
    );
  expect([await previewedMasks(1), await previewedMasks(2)]).toEqual(masks.map(near));

  // A text that was no finding can only be found in the recognised pages.
  await user.presses('返回审查');
  await user.addsText('验收完毕');
  await user.presses('脱敏设置并预览');
  // previewedMasks is content with two masks and could return before the new one is drawn, so the
  // exact number is awaited before the masks are read again.
  await expect.poll(async () => (await previewedMasks(2)).length).toBe(masks[1].length + 1);
  masks[1] = await previewedMasks(2);
  expect(await opened.jsonValue()).toEqual([]);

  const masked = pathOf('扫描_已脱敏.pdf');
  await user.presses('脱敏导出');
  await user.presses('混合脱敏 · PDF 文档');
  app.dialogs.answer([masked]);
  await user.presses('确认导出');
  await user.sees('导出成功');
  for (const [at, onPage] of masks.entries()) await expectPaintedAs(masked, at + 1, onPage);
});

test('what is added to a scan with an invisible text is masked as high as it is printed', async () => {
  const sheet = { width: 1200, height: 1600 };
  const lines = PAGES[0].map((text, at) => ({ text, x: 160, y: 240 + 80 * at, size: 32 }));
  const { png, characters } = drawTextPicture(sheet, lines);
  const scan = await makePdf(async (tools) => {
    const { document, page } = tools;
    page.drawImage(await document.embedPng(png), page.getSize());
    // As scanners lay it: smaller than the print, and too low.
    const share = 0.85;
    // Letters at 85 percent of their size would also be narrower, so they are stretched to about
    // 118 percent. The hidden line is then as long as the printed one, and only its height and
    // place differ.
    page.pushOperators(setTextRenderingMode(TextRenderingMode.Invisible), setCharacterSqueeze(100 / share));
    const layer = { ...tools, chinese: embedChineseFont(document, 750) };
    // From pixels counted from the top to points counted from the bottom: x = 160 becomes 80, y =
    // 240 becomes (1600 - 240) / 2 - 1 = 679, where the 1 lowers the line, and the size 32 becomes
    // 13.6.
    for (const { text, x, y, size } of lines)
      drawChinese(layer, text, { x: x / 2, y: (sheet.height - y) / 2 - 1, size: (share * size) / 2 });
  });
  writeFileSync(pathOf('可搜索.pdf'), scan);
  await reviews(pathOf('可搜索.pdf'));
  await user.addsText('按期支付');
  await user.selects('并无异议');
  await app.page.keyboard.press('Enter');
  await user.presses('脱敏设置并预览');
  // The name and the telephone number are found by detection; the two others are the texts added
  // by hand, one typed and one selected.
  await expect.poll(async () => (await previewedMasks(1)).length).toBe(4);
  const masks = await previewedMasks(1);
  // A character counts as covered only if a single mask encloses its whole printed box. A mask as
  // low and small as the hidden text would leave its characters open.
  const isOpen = ({ x, y, width, height }: Rect) =>
    !masks.some(
      (mask) =>
        mask.x * sheet.width <= x &&
        mask.y * sheet.height <= y &&
        (mask.x + mask.width) * sheet.width >= x + width &&
        (mask.y + mask.height) * sheet.height >= y + height,
    );
  // Index 3 is the fourth line. Without the two added texts, 双方约定 and 租金 with the two punctuation
  // marks remain, which also shows that the masks do not reach over their neighbours.
  const open = characters[3].filter(isOpen).map(({ char }) => char);
  expect(open.join('')).toBe('双方约定租金，。');
});

test('a text PDF and a scan leave in a batch with a Word file', async () => {
  await user.sees('文档脱敏');
  await dropOnPage(app.page, pathOf('batch'));
  await user.presses('进入批量审查');
  await user.presses('开始审查');
  await user.presses('进入审查');
  await user.presses('进入人工审查');
  await expect.poll(user.screenText).not.toMatch(/识别中|排队中/);
  const masks = new Map<string, Rect[]>();
  for (const name of ['1 文本', '2 扫描']) {
    await user.presses(name);
    await user.presses('脱敏设置并预览');
    masks.set(name, await previewedMasks(1));
  }

  mkdirSync(pathOf('out'));
  await user.presses('脱敏导出');
  await user.presses('批量设置脱敏方式');
  // Nothing may be written on the masks here, since expectPaintedAs allows no light pixel under
  // them.
  await user.presses('仅遮罩脱敏');
  await user.presses('确认修改');
  app.dialogs.answer([pathOf('out')]);
  await user.presses('导出这 3 份');
  await user.sees('批量导出完成');
  const written = readdirSync(pathOf('out'), { recursive: true }).map((name) => pathOf('out', `${name}`));
  const outputOf = (name: string) => written.find((path) => path.includes(`${name}_已脱敏.`))!;
  for (const [name, onPage] of masks) await expectPaintedAs(outputOf(name), 1, onPage);
  // The Word file cannot be laid over a preview, so its archive is searched instead: no entry may
  // still contain the telephone number.
  expect(entriesWith('13766554433', readFileSync(outputOf('3 起诉状')))).toEqual([]);
});
