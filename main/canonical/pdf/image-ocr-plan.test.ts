/*
 * Checks that a page region becomes a pixel box that covers it, stays inside the image and has the
 * same size at each tested position, and that soft mask tables get string names.
 */
import { expect, it } from 'vitest';
import { mapTextPdfImageRegionToPixels } from './image-ocr-plan.ts';
import { SoftMaskFilterFactory } from './soft-mask-filter-factory.ts';

const PAGE = { pageWidth: 595, pageHeight: 842 };

it('maps a region onto pixels that cover it, and onto as many wherever it stands', () => {
  const [width, height] = [1240, 1755];
  const sizes = new Set<string>();
  for (let step = 0; step < 300; step++) {
    const region = { x: step * 1.37, y: step * 2.11, width: 100, height: 40 };
    const box = mapTextPdfImageRegionToPixels(PAGE, region, width, height);
    const [left, top] = [(region.x / 595) * width, (region.y / 842) * height];
    expect(box.left).toBeLessThanOrEqual(left);
    expect(box.top).toBeLessThanOrEqual(top);
    expect(box.left + box.width).toBeGreaterThanOrEqual(left + (100 / 595) * width);
    expect(box.top + box.height).toBeGreaterThanOrEqual(top + (40 / 842) * height);
    expect(box.left + box.width).toBeLessThanOrEqual(width);
    sizes.add(`${box.width}x${box.height}`);
  }
  // 100 units scale to 208.4 pixels, rounded up to 209 plus one spare pixel: 210. In the same way
  // 40 units scale to 83.4 and give 85.
  expect([...sizes]).toEqual(['210x85']);
  // The region starts in pixel 9 but gets 2 pixels, so the box moves back to 8 to end at the edge.
  // The full height is capped at 10.
  const corner = mapTextPdfImageRegionToPixels(PAGE, { x: 594.9, y: 0, width: 0.1, height: 842 }, 10, 10);
  expect(corner).toEqual({ left: 8, top: 0, width: 2, height: 10 });
});

it('names a soft mask so that the canvas can draw it', () => {
  const factory = new SoftMaskFilterFactory();
  const bytes = Array.from({ length: 256 }, (_, value) => value);
  // The last two values must count as 254 and 255, which gives the same bytes as the plain table.
  expect(factory.addLuminosityFilter([])).toBe('morvek-smask:luminosity:identity');
  expect(factory.addAlphaFilter([...bytes.slice(0, 254), 254.9, 511])).toBe(
    `morvek-smask:alpha:${Buffer.from(bytes).toString('base64')}`,
  );
  expect(factory.addFilter()).toBe('none');
});
