// A photo from the drop to the export, with mouse and keyboard. What leaves is laid over the preview.
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Rect } from '#shared/geometry/boxes.ts';
import { startTestApp, type TestApp } from './app.ts';
import { drawTextPicture } from './helpers/documents/text-pictures.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { settled, type User, userOf } from './helpers/user.ts';

const PASSWORD = '口令 2026';
const SIZE = { width: 1200, height: 900 };
/**
 * The first three lines bring one finding each, the other two none. The last one gets its box by
 * hand later.
 */
const LINES = [
  '收款人：覃玉梅',
  '联系电话：13862745698',
  '身份证号码：450103198805061237',
  '货款已经全部结清',
  '降价方案',
];
/** In pixels: what JPEG and rounding blur at a mask's edge. */
const EDGE = 2;

/**
 * The first four tests build on one another: each goes on where the one before left the window, so
 * they can't be reordered or run singly. The preview fills masks, which the comparison after the
 * restart needs.
 */
let app: TestApp;
let user: User;
let folder: string;
let upright: Buffer;
let masks: Rect[];
const pathOf = (...names: string[]) => join(folder, ...names);

/**
 * Called again with the old userData, it opens the app on the data of the run before. The user is
 * bound to one app and has to be renewed with it. HOME lies in the test folder, where the labels
 * are read later.
 */
async function start(userData?: string): Promise<void> {
  app = await startTestApp({ userData, env: { HOME: pathOf('home'), USERPROFILE: pathOf('home') } });
  user = userOf(app);
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-picture-'));
  mkdirSync(pathOf('home'));
  const lines = LINES.map((text, at) => ({ text, x: 100, y: 120 + 90 * at, size: 30 + 2 * at }));
  // Kept as the reference for the export. The photo stores these pixels turned by 270 degrees, and
  // orientation 6 asks the viewer for the other 90, so both show the same picture.
  upright = Buffer.from(drawTextPicture(SIZE, lines).png);
  // As a camera that was held on its side stores it.
  writeFileSync(
    pathOf('收据.jpg'),
    await sharp(upright).rotate(270).withMetadata({ orientation: 6 }).jpeg({ quality: 95 }).toBuffer(),
  );
  await start();
});
afterAll(async () => {
  await app?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/** In pixels of the picture. */
const boxesOf = (selector: string): Promise<Rect[]> =>
  app.page.$eval(
    'main .sheet',
    (sheet, wanted, pictureWidth) => {
      // A sheet shown 600 pixels wide gives a scale of 2, so a box at 50 in the sheet lies at 100
      // in the picture, whatever the zoom.
      const scale = pictureWidth / sheet.getBoundingClientRect().width;
      return [...sheet.querySelectorAll<SVGPathElement>(wanted)].map((box) => {
        const { x, y, width, height } = box.getBBox();
        return { x: x * scale, y: y * scale, width: width * scale, height: height * scale };
      });
    },
    selector,
    SIZE.width,
  );
const seesBoxes = (selector: string, count: number) =>
  expect.poll(() => boxesOf(selector)).toHaveLength(count);

/**
 * The way back from picture to window: with the sheet at 100 and 600 wide, x = 300 becomes 100 +
 * 150 = 250.
 */
async function onScreen(x: number, y: number): Promise<[number, number]> {
  const sheet = (await settled(async () => (await app.page.$('main .sheet'))!.boundingBox()))!;
  return [sheet.x + (x * sheet.width) / SIZE.width, sheet.y + (y * sheet.height) / SIZE.height];
}

async function middleOf(type: string): Promise<[number, number]> {
  const [{ x, y, width, height }] = await boxesOf(`.entity-bbox[data-type*="${type}"]`);
  return onScreen(x + width / 2, y + height / 2);
}

async function drags(from: [number, number], to: [number, number]): Promise<void> {
  await app.page.mouse.move(...from);
  await app.page.mouse.down();
  await app.page.mouse.move(...to, { steps: 4 });
  await app.page.mouse.up();
}

/** Under a mask the export is black, and beside the masks it is the original. */
async function differencesOf(exported: string) {
  // One grey byte per pixel lets the index give the place: 2500 is x = 100 in row 2. The length
  // check below guards this.
  const [before, after] = await Promise.all(
    [upright, exported].map((file) => sharp(file).removeAlpha().greyscale().raw().toBuffer()),
  );
  expect(after.length).toBe(SIZE.width * SIZE.height);
  const counts = { leftOpen: 0, notPreviewed: 0 };
  for (const [at, grey] of after.entries()) {
    const [x, y] = [at % SIZE.width, Math.floor(at / SIZE.width)];
    // A negative margin shrinks the masks and a positive one widens them, so a ring of 2 pixels on
    // both sides of an edge is not judged.
    const isUnder = (margin: number) =>
      masks.some(
        (mask) =>
          x >= mask.x - margin &&
          x < mask.x + mask.width + margin &&
          y >= mask.y - margin &&
          y < mask.y + mask.height + margin,
      );
    if (isUnder(-EDGE)) counts.leftOpen += Number(grey > 60);
    else if (!isUnder(EDGE)) counts.notPreviewed += Number(Math.abs(grey - before[at]) > 100);
  }
  return counts;
}

test('the settings of the recognition show the built-in engine and refuse what is not installed', async () => {
  await user.sees('文档脱敏');
  await dropOnPage(app.page, pathOf('收据.jpg'));
  await user.presses('脱敏高级设置');
  await user.presses('重新检测');
  await user.sees('已重新检测本机引擎环境。');
  // Disabled inputs are left out, so an engine that could be chosen without being installed would
  // appear as an extra entry.
  const choices = await app.page.$$eval('.ocr-settings input:enabled', (all) =>
    all.map(({ value, checked }) => [value, checked]),
  );
  expect(choices).toEqual([
    ['cpu_paddle', true],
    ['fast', true],
  ]);
});

test('boxes are drawn, moved and deleted on a photo that lies on its side', async () => {
  await user.presses('开始审查');
  await user.presses('进入精细审查');
  await user.waitsForReview();
  await seesBoxes('.entity-bbox', 3);

  await app.page.mouse.click(...(await middleOf('id_card')), { button: 'right' });
  await user.presses('删除此处');
  await seesBoxes('.entity-bbox', 2);

  const [x, y] = await middleOf('name');
  await app.page.mouse.click(x, y, { count: 2 });
  await app.page.waitForSelector('[data-handle]');
  await drags([x, y], [x + 200, y]);
  // A precision of -0.7 allows a difference of 10^0.7 / 2, about 2.5 pixels.
  await expect.poll(async () => (await middleOf('name'))[0]).toBeCloseTo(x + 200, -0.7);
  await app.page.keyboard.press('Escape');

  // The fifth line is drawn at x = 100 and y = 480, within this rectangle, and OCR of the drawn
  // part has to fill the input.
  await drags(await onScreen(80, 430), await onScreen(300, 540));
  await expect
    .poll(() => app.page.$eval('input::-p-aria(OCR识别文字)', (input) => input.value))
    .toBe('降价方案');
  await user.presses('此处添加');
  await seesBoxes('.entity-bbox', 3);
});

test('its boxes leave as labels, not without a question before, and the review stays as it was', async () => {
  await user.presses('应用菜单');
  await user.presses('图片标注');
  const boxes = '.annotation .entity-bbox';
  await app.page.locator(`${boxes}[data-type*=mobile]`).click({ button: 'right' });
  await user.presses('删除此处');
  await expect.poll(() => app.page.$$(boxes)).toHaveLength(2);
  const goesTo = (address: string) => () =>
    app.page.evaluate((hash) => {
      location.hash = hash;
    }, address);
  const goesBack = () => app.page.mouse.click(600, 400, { button: 'back' });
  // The button, the mouse's back key and two typed addresses must all raise the question. Waiting
  // until it is gone keeps the next round from answering the old one.
  for (const leaves of [() => user.presses('退出标注'), goesBack, goesTo('#/'), goesTo('#/elsewhere')]) {
    await leaves();
    await user.presses('继续标注');
    await user.noLongerSees('继续标注');
    await expect.poll(() => app.page.evaluate(() => location.hash)).toBe('#/annotation');
    expect(await app.page.$$(boxes)).toHaveLength(2);
  }
  await user.presses('保存并导出标注');
  await user.sees('实体数量: 2');
  await user.presses('知道了');
  await user.sees('脱敏导出');
  const labels = JSON.parse(
    readFileSync(pathOf('home/Tavrin标注数据/datasets/images/labels/收据.json'), 'utf8'),
  );
  // The size as it is seen, not the 900 by 1200 in which the photo is stored.
  expect(labels.imageSize).toEqual(SIZE);
  // Beside the picture lies what it says, and nowhere else.
  const { bboxes } = JSON.parse(readFileSync(pathOf('收据.json'), 'utf8'));
  expect(bboxes).toContainEqual(expect.objectContaining({ text: '降价方案', shape: 'rect' }));
  expect(JSON.stringify(labels)).not.toContain('降价方案');
});

test('it is saved and opened again, and leaves masked as it was previewed', async () => {
  await user.presses('脱敏设置并预览');
  // Still three, although a box was deleted in the annotation: the review keeps its own.
  await seesBoxes('.entity-mask', 3);
  masks = await boxesOf('.entity-mask');
  await user.savesAndLeaves(pathOf('收据.qav'), PASSWORD);

  await app.stop({ keepData: true });
  // The argument is read before start replaces app, so the new app gets the data folder of the
  // stopped one.
  await start(app.userData);
  await user.presses('文档脱敏');
  await user.presses('审查记录');
  await user.presses('审查保存时间');
  await user.entersPassword(PASSWORD);
  await seesBoxes('.entity-mask', 3);
  // Sorted and cut to one decimal, so neither the order of the boxes nor tiny differences in
  // scaling count.
  const rounded = (boxes: Rect[]) =>
    boxes.map((box) => Object.values(box).map((value) => value.toFixed(1))).sort();
  expect(rounded(await boxesOf('.entity-mask'))).toEqual(rounded(masks));

  await user.presses('脱敏导出');
  // The answer for the folder dialog has to be ready before the click that opens it.
  app.dialogs.answer([folder]);
  await user.presses('确认导出');
  await user.sees('导出成功');
  const masked = readdirSync(folder).find((name) => name.startsWith('收据_遮盖.'));
  expect(await differencesOf(pathOf(masked!))).toEqual({ leftOpen: 0, notPreviewed: 0 });
});

test('the window turns JPEG and PNG as the back end does', async () => {
  for (const format of ['jpeg', 'png'] as const) {
    // The pixels stay as they are and just the mark says turned, so both sides have to report 900
    // by 1200. Browsers go by an image's content, so the PNG label in the address also serves for
    // the JPEG.
    const file = await sharp(upright).withMetadata({ orientation: 6 }).toFormat(format).toBuffer();
    const shown = await app.page.evaluate(async (base64) => {
      const picture = new Image();
      picture.src = `data:image/png;base64,${base64}`;
      await picture.decode();
      return { width: picture.naturalWidth, height: picture.naturalHeight };
    }, file.toString('base64'));
    expect.soft(shown, format).toEqual((await sharp(file).metadata()).autoOrient);
  }
});
