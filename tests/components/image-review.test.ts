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
  const isSeen = () =>
    box.evaluate(
      (path) => path.getBoundingClientRect().y > 0 && path.getBoundingClientRect().y < innerHeight,
    );
  await page.$eval('.image-review', (view) => view.setAttribute('style', 'height: 100vh'));
  expect(await isSeen()).toBe(false);
  await page.keyboard.press('ArrowDown');
  await expect.poll(isSeen).toBe(true);
  const { width } = (await box.boundingBox())!;
  await page.keyboard.down('Control');
  await page.keyboard.press('=');
  await expect.poll(async () => (await box.boundingBox())!.width / width).toBeCloseTo(1.2, 1);
  expect(await isSeen()).toBe(true);
});

test('a picture that cannot be shown says so and keeps its findings', async () => {
  const { page } = await mount(VIEW, {
    props: { fileName: '坏图.png', imageBuffer: Uint8Array.of(1, 2), detectedEntities: [found(10)] },
  });
  await expect.poll(() => page.evaluate(() => document.body.innerText)).toMatch(/图片加载失败.*姓名/s);
});
