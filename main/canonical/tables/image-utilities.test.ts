/*
 * Checks the helpers for masking part of an OCR line: width ratios, character box bounds, the
 * e-mail key, the cancellation error and the lazy image module. One test drives the real sharp
 * module with a picture of 3 by 2 pixels, the last one a loader that throws.
 */
import { expect, it, vi } from 'vitest';
import { isAbortError } from '#main/base/abort-error.ts';
import type { SourceCharBox } from '#shared/pdf/source-page.ts';
import {
  charBoxesBounds,
  charBoxesUsable,
  createImageCancelledError,
  createImageLibrary,
  imageLibrary,
  ocrConfusableKey,
} from './image-utilities.ts';
import { charWidthRatioSpan, charWidthWeight, weightedTextWidth } from './layout/char-widths.ts';

// Wide characters weigh 2 and digits 1.3, so 张三12 weighs 6.6 and its digits begin at 4 / 6.6. An
// end past the text stops at its end, an end before the start still gives one character, and an
// empty text gives the full range.
it.each([
  ['张三12', 2, 3, 4 / 6.6, 1],
  ['张三12', 0, 1, 0, 4 / 6.6],
  ['张三12', 2, 99, 4 / 6.6, 1],
  ['张三12', 2, 0, 4 / 6.6, 5.3 / 6.6],
  ['', 3, 5, 0, 1],
])('finds the part of "%s" from %i to %i by character widths', (text, start, end, from, to) => {
  const { startRatio, endRatio } = charWidthRatioSpan(text, start, end);
  expect(startRatio).toBeCloseTo(from);
  expect(endRatio).toBeCloseTo(to);
});

it('weighs an ideographic space as a space, not as a wide character', () => {
  expect(charWidthWeight('\u3000')).toBe(0.25);
  expect(weightedTextWidth('（a [1')).toBeCloseTo(2 + 1 + 0.25 + 1.6 + 1.3);
});

const box = (char: string, left: number, right: number): SourceCharBox => ({
  char,
  bbox: [
    [left, 10],
    [right, 10],
    [right, 30],
    [left, 30],
  ],
});

it('takes character boxes only when they cover enough of their line', () => {
  const boxes = [box('甲', 0, 20), box('乙', 20, 45)];
  expect(charBoxesBounds(boxes)).toEqual({ x: 0, y: 10, width: 45, height: 20 });
  expect(charBoxesBounds([box('甲', 7, 7)])).toBeUndefined();
  expect(charBoxesBounds([])).toBeUndefined();
  // 45 is just 0.45 of 100; of 101 it would take 45.45.
  expect(charBoxesUsable(boxes, '甲乙丙丁', { width: 100 })).toBe(true);
  expect(charBoxesUsable(boxes, '甲乙丙丁', { width: 101 })).toBe(false);
  // Without its blanks the text has three characters, too few for the box test.
  expect(charBoxesUsable([], '甲 乙 丙', { width: 100 })).toBe(true);
});

it('compares e-mail addresses whatever OCR made of a 1', () => {
  expect(ocrConfusableKey('zhang1l@Mail.cn')).toBe(ocrConfusableKey('zhangIi@mai1.cn'));
});

it('makes a cancellation that callers recognise', () => {
  expect(isAbortError(createImageCancelledError())).toBe(true);
  expect(createImageCancelledError().message).toBe('任务已取消');
});

it('passes calls and properties on to the image module', async () => {
  const picture = await imageLibrary({
    create: { width: 3, height: 2, channels: 3, background: 'red' },
  })
    .png()
    .toBuffer();
  expect(await imageLibrary(picture).metadata()).toMatchObject({ width: 3, height: 2 });
  expect(imageLibrary.versions.vips).toMatch(/^\d/);
  expect(() => imageLibrary('a.png', { density: -1 })).toThrow(/^图片处理模块调用失败: /);
});

it('says what to do when the image module cannot be loaded', () => {
  const load = vi.fn((): never => {
    throw new Error('no such library');
  });
  const library = createImageLibrary(load);
  expect(load).not.toHaveBeenCalled();
  // Reading a property swallows the load error, while a call reports it.
  expect(library.versions).toBeUndefined();
  expect(() => library('a.png')).toThrow(/加载失败: no such library.*Microsoft/);
});
