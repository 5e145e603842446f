import { expect, it } from 'vitest';
import type { TextPdfImageOcrPlan } from '#shared/pdf/image-ocr-plan.ts';
import {
  groupRepeatedTextPdfImages,
  summarizeTextPdfImageOcrPlans,
  translateTextPdfRegionOcrTextsToPage,
} from './picture-work.ts';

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
