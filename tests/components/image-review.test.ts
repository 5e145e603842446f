/*
 * Checks the image review with pictures made on the spot, so that their size and the place of a
 * finding are known exactly. The view is given the height of the window after mounting, and keys
 * and mouse then have to scroll, zoom and select within it. Results are read from the layout,
 * mostly by polling, since scrolling and redrawing may end after the key press has returned.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { mount } from '../helpers/mount.ts';

const VIEW = 'views/image-review/ImageReview.vue';
const found = (y: number) => ({
  type: 'name_cn',
  original: '覃玉梅',
  pageNumber: 1,
  meta: { bbox: { x: 400, y, width: 200, height: 60 } },
});

test('the end of a long screenshot is reached by key, and stays in the view through a zoom', async () => {
  const create = { width: 1080, height: 30_000, channels: 3, background: 'white' } as const;
  const imageBuffer = new Uint8Array(await sharp({ create }).png().toBuffer());
  const { page } = await mount(VIEW, {
    props: { fileName: '长图.png', imageBuffer, detectedEntities: [found(28_000)] },
  });
  const box = (await page.waitForSelector('[data-mode=blank] .entity-bbox'))!;
  // Looks at the top edge of the box. The same element handle serves before and after the zoom; an
  // element taken out of the document would report 0 and count as not seen.
  const isSeen = () =>
    box.evaluate(
      (path) => path.getBoundingClientRect().y > 0 && path.getBoundingClientRect().y < innerHeight,
    );
  await page.$eval('.image-review', (view) => view.setAttribute('style', 'height: 100vh'));
  // The finding lies at 28,000 of 30,000 pixels, so it must start out of sight for the key press
  // to prove anything.
  expect(await isSeen()).toBe(false);
  await page.keyboard.press('ArrowDown');
  await expect.poll(isSeen).toBe(true);
  const { width } = (await box.boundingBox())!;
  await page.keyboard.down('Control');
  await page.keyboard.press('=');
  // One step of zoom is a factor of 1.2; one decimal of precision allows a deviation below 0.05.
  await expect.poll(async () => (await box.boundingBox())!.width / width).toBeCloseTo(1.2, 1);
  expect(await isSeen()).toBe(true);
});

test('with Space held the mouse moves the picture; tapped, the key goes to the next finding', async () => {
  const create = { width: 3000, height: 3000, channels: 3, background: 'white' } as const;
  const imageBuffer = new Uint8Array(await sharp({ create }).png().toBuffer());
  const { page } = await mount(VIEW, {
    props: { fileName: '大图.png', imageBuffer, detectedEntities: [found(100)] },
  });
  await page.$eval('.image-review', (view) => view.setAttribute('style', 'height: 100vh'));
  const widthOf = () => page.$eval('.sheet', (sheet) => sheet.clientWidth);
  await page.waitForSelector('.entity-bbox');
  const fitted = await widthOf();
  // The button keeps the focus, and must not be pressed again.
  await page.click('[aria-label="放大"]');
  await page.click('[aria-label="放大"]');
  await page.click('[aria-label="放大"]');
  // Three presses give 1.2 × 1.2 × 1.2 = 1.728 times the fitted width, which makes the sheet large
  // enough to be dragged.
  await expect.poll(async () => (await widthOf()) / fitted).toBeCloseTo(1.2 ** 3, 1);
  const zoomed = await widthOf();
  const placeOf = () =>
    page.$eval('.picture-surface', ({ scrollLeft, scrollTop }) => [scrollLeft, scrollTop]);

  await page.mouse.move(400, 400);
  const [left, top] = await placeOf();
  await page.keyboard.down('Space');
  await page.mouse.down();
  await page.mouse.move(340, 300, { steps: 3 });
  await page.mouse.up();
  await page.keyboard.up('Space');
  // The mouse went 60 to the left and 100 up, so the scroll position grows by exactly that.
  expect(await placeOf()).toEqual([left + 60, top + 100]);
  // The drag must neither draw an outline nor count as a tap of Space when the key is released.
  expect(await page.$('.outline, .entity-bbox.selected')).toBeNull();
  await page.keyboard.press('Space');
  await page.waitForSelector('.entity-bbox.selected');
  // An unchanged width shows that Space did not press the focused zoom button again.
  expect(await widthOf()).toBe(zoomed);
});

test('a picture that cannot be shown says so and keeps its findings', async () => {
  const { page } = await mount(VIEW, {
    props: { fileName: '坏图.png', imageBuffer: Uint8Array.of(1, 2), detectedEntities: [found(10)] },
  });
  // The s flag lets the dot cross line breaks, as the error and the finding stand on different
  // lines.
  await expect.poll(() => page.evaluate(() => document.body.innerText)).toMatch(/图片加载失败.*姓名/s);
});
