import { expect, it } from 'vitest';
import type { TextPdfImageOcrPlan } from '#shared/pdf/image-ocr-plan.ts';
import {
  buildTextPdfImageRegionCacheKey,
  groupRepeatedTextPdfImages,
  mapTextPdfImageRegionToPixels,
  summarizeTextPdfImageOcrPlans,
  translateTextPdfRegionOcrTextsToPage,
} from './image-ocr-plan.ts';
import { SoftMaskFilterFactory } from './soft-mask-filter-factory.ts';

const LOGO = { id: 'a', sourceKey: 'image:logo', x: 20, y: 20, width: 100, height: 40 };

function plan(pageNumber: number, ...regions: Partial<typeof LOGO>[]): TextPdfImageOcrPlan {
  return {
    pageNumber,
    pageWidth: 595,
    pageHeight: 842,
    cropBoxX: 0,
    cropBoxY: 0,
    cropBoxWidthPts: 595,
    cropBoxHeightPts: 842,
    mode: regions.length > 0 ? 'regions' : 'full-page',
    reason: regions.length > 0 ? 'image-regions' : 'dense-image-layout',
    regions: regions.map((region) => ({ ...LOGO, ...region })),
    detectedImageCount: 1,
  };
}

it('maps a region onto pixels that cover it, and onto as many wherever it stands', () => {
  const [width, height] = [1240, 1755];
  const sizes = new Set<string>();
  for (let step = 0; step < 300; step++) {
    const region = { ...LOGO, x: step * 1.37, y: step * 2.11 };
    const box = mapTextPdfImageRegionToPixels(plan(1), region, width, height);
    const [left, top] = [(region.x / 595) * width, (region.y / 842) * height];
    expect(box.left).toBeLessThanOrEqual(left);
    expect(box.top).toBeLessThanOrEqual(top);
    expect(box.left + box.width).toBeGreaterThanOrEqual(left + (100 / 595) * width);
    expect(box.top + box.height).toBeGreaterThanOrEqual(top + (40 / 842) * height);
    expect(box.left + box.width).toBeLessThanOrEqual(width);
    sizes.add(buildTextPdfImageRegionCacheKey(region, box));
  }
  expect([...sizes]).toEqual(['image:logo:210x85']);
  const corner = mapTextPdfImageRegionToPixels(plan(1), { x: 594.9, y: 0, width: 0.1, height: 842 }, 10, 10);
  expect(corner).toEqual({ left: 8, top: 0, width: 2, height: 10 });
});

it('counts the work of a document and finds pictures that many pages share', () => {
  const plans = [1, 2, 3, 4, 5].map((page) => plan(page, {}, { sourceKey: `image:${page}`, y: 300 }));
  expect(summarizeTextPdfImageOcrPlans([...plans, plan(6)])).toEqual({
    planKind: 'region-first',
    plannedPages: 6,
    plannedRegions: 10,
    uniqueRegionWorkUnits: 6,
    fullPageWorkUnits: 1,
    estimatedWorkUnits: 7,
  });
  expect(groupRepeatedTextPdfImages(plans)).toMatchObject([
    { id: 'repeated-image-1', pageNumbers: [1, 2, 3, 4, 5], bbox: { x: 20, width: 100 } },
  ]);
  expect(groupRepeatedTextPdfImages([...plans.slice(1), plan(1, { width: 90 })])).toEqual([]);
});

it.each([
  [
    [
      [0, 0],
      [5, 0],
      [5, 5],
      [0, 5],
    ],
    [
      [10, 20],
      [15, 20],
      [15, 25],
      [10, 25],
    ],
  ],
  [
    { x: 1, y: 2, width: 3, height: 4 },
    { x: 11, y: 22, width: 3, height: 4 },
  ],
  [
    { x0: 1, y0: 2, x1: 3, y1: 4 },
    { x0: 11, y0: 22, x1: 13, y1: 24 },
  ],
  [
    { left: 1, top: 2, right: 3, bottom: 4 },
    { left: 11, top: 22, right: 13, bottom: 24 },
  ],
  [{ centre: 5 }, { centre: 5 }],
])('moves the box %j of a crop onto the page', (bbox, moved) => {
  const texts = [{ text: '甲', bbox, charBoxes: [{ char: '甲', bbox }], words: undefined }];
  expect(translateTextPdfRegionOcrTextsToPage(texts, { left: 10, top: 20 })).toEqual([
    { text: '甲', bbox: moved, charBoxes: [{ char: '甲', bbox: moved }], words: undefined },
  ]);
});

it('names a soft mask so that the canvas can draw it', () => {
  const factory = new SoftMaskFilterFactory();
  const bytes = Array.from({ length: 256 }, (_, value) => value);
  expect(factory.addLuminosityFilter([])).toBe('morvek-smask:luminosity:identity');
  expect(factory.addAlphaFilter([...bytes.slice(0, 254), 254.9, 511])).toBe(
    `morvek-smask:alpha:${Buffer.from(bytes).toString('base64')}`,
  );
  expect(factory.addFilter()).toBe('none');
});
