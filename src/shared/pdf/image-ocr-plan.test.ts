import { degrees } from '@cantoo/pdf-lib';
import { OPS } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { describe, expect, it } from 'vitest';
import { analysePages, makePdf, PAGE_HEIGHT, PAGE_WIDTH } from '#tests/helpers/documents/pdf-fixtures.ts';
import type { Rect } from '../geometry/boxes.ts';
import { buildTextPdfImageOcrPagePlan } from './image-ocr-plan.ts';
import { showsOnlyText } from './only-text.ts';

async function planFor(...pictures: Rect[]) {
  const [{ imagePlan }] = await analysePages(
    await makePdf(({ page, picture }) => {
      for (const place of pictures) page.drawImage(picture, place);
    }),
  );
  return imagePlan;
}

/** Pictures of 10 points in rows of five, far enough apart to stay regions of their own. */
const scattered = (count: number): Rect[] =>
  Array.from({ length: count }, (_, index) => ({
    x: 20 + (index % 5) * 100,
    y: 20 + Math.floor(index / 5) * 100,
    width: 10,
    height: 10,
  }));

it('asks for the regions of a few pictures, in page points from the top left', async () => {
  const plan = await planFor({ x: 100, y: 600, width: 50, height: 40 });
  expect(plan).toMatchObject({ mode: 'regions', reason: 'image-regions', detectedImageCount: 1 });
  expect(plan?.regions).toMatchObject([
    { x: 97, y: 157, width: 56, height: 46, renderTransformKey: '1.0000,0.0000,0.0000,-1.0000' },
  ]);
  expect(plan?.regions[0].sourceKey).toMatch(/^image:.*img/);
});

it.each<[string, Rect[], string | undefined, number | undefined]>([
  [
    'close pictures as one region',
    [scattered(1)[0], { x: 38, y: 20, width: 9, height: 9 }],
    'image-regions',
    1,
  ],
  ['distant ones apart', [scattered(1)[0], { x: 38.2, y: 20, width: 9, height: 9 }], 'image-regions', 2],
  ['24 pictures by regions', scattered(24), 'image-regions', 24],
  ['25 pictures as a page', scattered(25), 'dense-image-layout', 0],
  ['a large picture as a page', [{ x: 0, y: 0, width: PAGE_WIDTH, height: 600 }], 'dense-image-layout', 0],
  ['nothing outside the page', [{ x: 0, y: PAGE_HEIGHT + 9, width: 90, height: 90 }], undefined, undefined],
])('plans %s', async (_case, pictures, reason, regions) => {
  const plan = await planFor(...pictures);
  expect([plan?.reason, plan?.regions.length]).toEqual([reason, regions]);
});

it('finds pictures on turned pages', async () => {
  const [{ imagePlan }] = await analysePages(
    await makePdf(({ page, picture }) => {
      page.setRotation(degrees(90));
      page.drawImage(picture, { x: 100, y: 600, width: 50, height: 40 });
    }),
  );
  expect(imagePlan?.regions).toMatchObject([{ x: 597, y: 97, width: 46, height: 56 }]);
});

// The library merges neighbouring pictures into operators of their own, which small files don't produce.
function planForOperator(name: string, args: unknown[]) {
  return buildTextPdfImageOcrPagePlan({
    pageNumber: 1,
    viewport: { width: 600, height: 800, transform: [1, 0, 0, -1, 0, 800] },
    operatorList: { fnArray: [(OPS as Record<string, number>)[name]], argsArray: [args] },
    ops: OPS,
  });
}

it('follows merged pictures, each with an identity of its own', () => {
  const repeated = planForOperator('paintImageXObjectRepeat', ['logo', 20, 20, [100, 100, 300, 300]]);
  expect(repeated?.regions.map((region) => [region.x, region.sourceKey])).toEqual([
    [297, 'image-repeat:logo'],
    [97, 'image-repeat:logo'],
  ]);
  const turned = planForOperator('paintImageMaskXObjectRepeat', [{}, 0, 30, -20, 0, [100, 100]]);
  expect(turned?.regions).toMatchObject([{ x: 77, width: 26, height: 36 }]);
  const group = planForOperator('paintInlineImageXObjectGroup', [
    {},
    [{ transform: [20, 0, 0, 20, 100, 100] }, { transform: [20, 0, 0, 20, 300, 300] }],
  ]);
  expect(new Set(group?.regions.map((region) => region.sourceKey)).size).toBe(2);
});

it('has the whole page recognised when a picture cannot be placed', () => {
  for (const args of [
    ['logo', 20, 20],
    ['logo', Number.NaN, 20, [1, 1]],
    ['logo', 20, 20, [1]],
  ]) {
    const plan = planForOperator('paintImageXObjectRepeat', args);
    expect(plan).toMatchObject({ mode: 'full-page', reason: 'uncertain-image-transform' });
  }
});

describe('a pattern', () => {
  /** The sides of the tile are 120 points on the page. */
  function fillWith(content: string[], [width, height]: [number, number], emptyTiles?: ReadonlySet<string>) {
    const codes = OPS as Record<string, number>;
    const tile = {
      fnArray: content.map((name) => codes[name]),
      argsArray: content.map((name) => (name === 'paintImageXObject' ? ['emblem', 160, 160] : [])),
    };
    const pattern = [
      'TilingPattern',
      null,
      tile,
      [0.75, 0, 0, -0.75, 0, 800],
      [0, 0, 160, 160],
      160,
      160,
      1,
      1,
    ];
    const square = Float32Array.of(0, 0, 0, 1, width, 0, 1, width, height, 1, 0, height, 4);
    const operatorList = {
      fnArray: [codes.setFillColorN, codes.constructPath],
      argsArray: [pattern, [codes.fill, [square], [0, 0, width, height]]],
    };
    return {
      isOnlyText: showsOnlyText(operatorList, OPS, [1, 0, 0, 1, 0, 0], [], { emptyTiles }),
      plan: buildTextPdfImageOcrPagePlan({
        pageNumber: 1,
        viewport: { width: 600, height: 800, transform: [1, 0, 0, -1, 0, 800] },
        operatorList,
        ops: OPS,
        emptyTiles,
      }),
    };
  }
  const picture = ['save', 'transform', 'paintImageXObject', 'restore'];

  it('that repeats a picture all over the page has to be read once', () => {
    const { plan, isOnlyText } = fillWith(picture, [600, 800]);
    expect([plan?.mode, isOnlyText]).toEqual(['full-page', false]);
    expect(plan?.unreadTiles).toMatchObject([{ key: 'emblem', width: 120, height: 120 }]);
    expect(fillWith(picture, [600, 800], new Set(['emblem']))).toEqual({ plan: null, isOnlyText: true });
  });

  it('that shows a single picture is read where it is shown', () => {
    expect(fillWith(picture, [120, 120]).plan?.regions).toMatchObject([{ x: 0, y: 677, width: 123 }]);
  });

  it('with writing of its own is read wherever it is shown', () => {
    const { plan } = fillWith([...picture, 'showText'], [600, 800]);
    expect(plan).toMatchObject({ mode: 'full-page' });
    expect(plan?.unreadTiles).toBeUndefined();
  });
});
