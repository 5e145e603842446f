// A text PDF can carry text that only OCR reads: pictures of stamps, scanned attachments, screenshots.
// The plan of a page says which regions of it, or whether all of it, must be recognised. It is made from
// the operators alone; no image is decoded.

import { boundsOfPoints, clipRect, unionRect } from '../geometry/box-math.ts';
import type { Rect } from '../geometry/boxes.ts';
import {
  type PdfOperatorCodes,
  type PdfOperatorList,
  type PdfPageViewport,
  type PlacedOperator,
  placedOperators,
} from './operator-list.ts';
import { multiplyPdfMatrices, type PdfMatrix, readTransform6, transformedExtent } from './page-geometry.ts';
import { FILLING } from './page-paint.ts';
import { readSubpaths } from './path-data.ts';
import { type RepeatedTile, repeatedTileOf } from './repeated-tiles.ts';

export interface TextPdfImageRegion extends Rect {
  id: string;
  /** Identity of the image source: the same picture shown twice has the same key. */
  sourceKey: string;
  /** Orientation of the image on the page; merged and annotation regions have none. */
  renderTransformKey?: string;
}

type TextPdfImageOcrReason =
  | 'image-regions'
  | 'dense-image-layout'
  | 'uncertain-image-transform'
  | 'corrupt-native-text'
  | 'planner-failure';

export interface PdfPageBounds {
  pageNumber: number;
  pageWidth: number;
  pageHeight: number;
  /** The crop box in PDF user space. */
  cropBoxX: number;
  cropBoxY: number;
  cropBoxWidthPts: number;
  cropBoxHeightPts: number;
}

export interface TextPdfImageOcrPlan extends PdfPageBounds {
  mode: 'regions' | 'full-page';
  reason: TextPdfImageOcrReason;
  /** Empty for a full-page plan. */
  regions: TextPdfImageRegion[];
  detectedImageCount: number;
  /** Without what they may say, the page needn't be read for them. */
  unreadTiles?: RepeatedTile[];
}

export interface ImageOcrPlanInput {
  pageNumber: number;
  viewport: PdfPageViewport;
  /** The crop box [x0, y0, x1, y1]. */
  pageView?: ArrayLike<number>;
  operatorList: PdfOperatorList;
  ops: PdfOperatorCodes;
  /** Where something is drawn that may be writing, in points of the page. */
  drawings?: readonly Rect[];
  /** Backdrops that have been read and say nothing, by their places in the operator list. */
  emptyPictures?: ReadonlySet<number>;
  /** By their keys: the tiles that have been read, and say nothing. */
  emptyTiles?: ReadonlySet<string>;
}

const REGION_MARGIN = 3;
const MIN_REGION_SIZE = 1;
const TOUCH_DISTANCE = 2;
const MAX_REGIONS = 24;
const FULL_PAGE_SHARE = 0.72;

interface Placement {
  matrix: Readonly<PdfMatrix>;
  sourceKey: string;
  width?: number;
  height?: number;
  /** With which the place is filled. */
  pattern?: ArrayLike<unknown>;
}

const PAINTING = [
  'constructPath',
  'paintImageXObject',
  'paintInlineImageXObject',
  'paintImageMaskXObject',
  'paintImageXObjectRepeat',
  'paintImageMaskXObjectRepeat',
  'paintInlineImageXObjectGroup',
  'paintImageMaskXObjectGroup',
];

/** An image whose place on the page cannot be worked out. */
const UNCERTAIN = 'uncertain';
type FoundImage = Placement | typeof UNCERTAIN;

/** The page's size and crop box, with the viewport standing in for what is missing. */
export function pdfPageBounds(
  pageNumber: number,
  viewport: PdfPageViewport,
  pageView: ArrayLike<number> | undefined,
): PdfPageBounds {
  const pageWidth = Number(viewport.width) || 0;
  const pageHeight = Number(viewport.height) || 0;
  const view = pageView && pageView.length >= 4 ? pageView : [0, 0, pageWidth, pageHeight];
  const cropBoxX = Number(view[0]) || 0;
  const cropBoxY = Number(view[1]) || 0;
  return {
    pageNumber,
    pageWidth,
    pageHeight,
    cropBoxX,
    cropBoxY,
    cropBoxWidthPts: Math.max(0, (Number(view[2]) || pageWidth) - cropBoxX),
    cropBoxHeightPts: Math.max(0, (Number(view[3]) || pageHeight) - cropBoxY),
  };
}

export function buildTextPdfImageOcrPagePlan(input: ImageOcrPlanInput): TextPdfImageOcrPlan | null {
  const {
    pageNumber,
    viewport,
    pageView,
    operatorList,
    ops,
    drawings = [],
    emptyTiles,
    emptyPictures,
  } = input;
  const page = pdfPageBounds(pageNumber, viewport, pageView);
  const toViewport = readTransform6(viewport.transform);
  if (!page.pageWidth || !page.pageHeight || !toViewport || !operatorList?.fnArray?.length) return null;

  let detectedImageCount = 0;
  let uncertain = false;
  const regions: TextPdfImageRegion[] = [];
  const unreadTiles: RepeatedTile[] = [];
  for (const { operator, image } of findImages(operatorList, ops, pageNumber, emptyPictures)) {
    if (image === UNCERTAIN) {
      uncertain = true;
      continue;
    }
    detectedImageCount++;
    const onPage = multiplyPdfMatrices(toViewport, image.matrix);
    const box = transformedExtent(onPage, image.width ?? 1, image.height ?? 1);
    if (!Object.values(box).every(Number.isFinite)) {
      uncertain = true;
      continue;
    }
    const region = regionAround(box, page);
    if (!region) continue;
    const tile = image.pattern && repeatedTileOf(image.pattern, ops, toViewport, region);
    if (tile) {
      if (!emptyTiles?.has(tile.key)) unreadTiles.push(tile);
      continue;
    }
    regions.push({
      id: `p${pageNumber}-op${operator}`,
      sourceKey: image.sourceKey,
      renderTransformKey: orientationKey(onPage),
      ...region,
    });
  }
  for (const [index, box] of drawings.entries()) {
    const region = regionAround(box, page);
    const id = `p${pageNumber}-drawing${index}`;
    if (region) regions.push({ id, sourceKey: id, ...region });
  }

  const fullPage = (reason: TextPdfImageOcrReason): TextPdfImageOcrPlan => ({
    ...page,
    mode: 'full-page',
    reason,
    regions: [],
    detectedImageCount,
  });
  if (uncertain) return fullPage('uncertain-image-transform');
  if (unreadTiles.length > 0) return { ...fullPage('dense-image-layout'), unreadTiles };
  const merged = mergeTouchingRegions(regions, pageNumber);
  if (merged.length === 0) return null;
  const covered = merged.reduce((area, region) => area + region.width * region.height, 0);
  const pageArea = Math.max(1, page.pageWidth * page.pageHeight);
  if (merged.length > MAX_REGIONS || covered >= FULL_PAGE_SHARE * pageArea) {
    return fullPage('dense-image-layout');
  }
  return { ...page, mode: 'regions', reason: 'image-regions', regions: merged, detectedImageCount };
}

/** Nothing when it lies outside the page. */
function regionAround(box: Rect, { pageWidth, pageHeight }: PdfPageBounds): Rect | undefined {
  const region = clipRect(widen(box, REGION_MARGIN), pageWidth, pageHeight);
  return region.width < MIN_REGION_SIZE || region.height < MIN_REGION_SIZE ? undefined : region;
}

function* findImages(
  operatorList: PdfOperatorList,
  ops: PdfOperatorCodes,
  pageNumber: number,
  emptyPictures?: ReadonlySet<number>,
): Generator<{ operator: number; image: FoundImage }> {
  for (const operator of placedOperators(operatorList, ops, PAINTING)) {
    for (const image of imagesOf(operator, ops, pageNumber, emptyPictures)) {
      yield { operator: operator.index, image };
    }
  }
}

function imagesOf(
  { index, name, args, matrix: current, fillPattern }: PlacedOperator,
  ops: PdfOperatorCodes,
  pageNumber: number,
  emptyPictures?: ReadonlySet<number>,
): FoundImage[] {
  const sourceKey = (kind: string, objectId?: unknown): string =>
    typeof objectId === 'string' && objectId !== ''
      ? `${kind}:${objectId}`
      : `${kind}:inline:p${pageNumber}:op${index}`;
  switch (name) {
    case 'constructPath': {
      // A tile has operators of its own, and shows its pictures and texts wherever something is filled with it.
      if (fillPattern?.[0] !== 'TilingPattern' || !FILLING.some((filling) => ops[filling] === args[0]))
        return [];
      const points = readSubpaths(args, current).flatMap((subpath) => subpath.points);
      if (points.length === 0) return [];
      const { x, y, width, height } = boundsOfPoints(points);
      return [
        { matrix: [1, 0, 0, 1, x, y], sourceKey: sourceKey('pattern'), width, height, pattern: fillPattern },
      ];
    }
    case 'paintImageXObject':
      if (emptyPictures?.has(index)) return [];
      return [{ matrix: current, sourceKey: sourceKey('image', args[0]) }];
    case 'paintInlineImageXObject':
      return [{ matrix: current, sourceKey: sourceKey('image', args[0]) }];
    case 'paintImageMaskXObject':
      return [{ matrix: current, sourceKey: sourceKey('mask', args[0]) }];
    case 'paintImageXObjectRepeat':
      return repeatedImages(current, sourceKey('image-repeat', args[0]), [args[1], 0, 0, args[2]], args[3]);
    case 'paintImageMaskXObjectRepeat':
      return repeatedImages(
        current,
        sourceKey('mask-repeat', args[0]),
        // The two skews turn a mask; without them one that stands on its side would have no area.
        [args[1], args[2] ?? 0, args[3] ?? 0, args[4]],
        args[5],
      );
    case 'paintInlineImageXObjectGroup':
      return groupMembers(args[1], (member, position) => {
        const matrix = readTransform6(member.transform);
        return matrix
          ? {
              matrix: multiplyPdfMatrices(current, matrix),
              sourceKey: memberKey(sourceKey('inline-group'), position),
            }
          : UNCERTAIN;
      });
    case 'paintImageMaskXObjectGroup':
      return groupMembers(args[0], (member, position) => {
        const matrix = readTransform6(member.transform);
        const width = Number(member.width ?? Number.NaN);
        const height = Number(member.height ?? Number.NaN);
        if (!matrix || !Number.isFinite(width) || !Number.isFinite(height)) return UNCERTAIN;
        return {
          matrix: multiplyPdfMatrices(current, matrix),
          sourceKey:
            typeof member.data === 'string' && member.data !== ''
              ? sourceKey('mask-group', member.data)
              : memberKey(sourceKey('mask-group'), position),
          width,
          height,
        };
      });
    default:
      return [];
  }
}

function repeatedImages(
  current: Readonly<PdfMatrix>,
  sourceKey: string,
  scales: unknown[],
  positions: unknown,
): FoundImage[] {
  const [a, b, c, d] = scales.map((scale) => (typeof scale === 'number' ? scale : Number.NaN));
  const places = positions as ArrayLike<number> | undefined;
  if (![a, b, c, d].every(Number.isFinite) || !places?.length) return [UNCERTAIN];
  const images: FoundImage[] = [];
  for (let index = 0; index < places.length; index += 2) {
    const matrix = readTransform6([a, b, c, d, places[index], places[index + 1]]);
    images.push(matrix ? { matrix: multiplyPdfMatrices(current, matrix), sourceKey } : UNCERTAIN);
  }
  return images;
}

function groupMembers(
  list: unknown,
  place: (member: Record<string, unknown>, position: number) => FoundImage,
): FoundImage[] {
  if (!Array.isArray(list)) return [UNCERTAIN];
  return list.map((member, position) => place((member ?? {}) as Record<string, unknown>, position));
}

/** One operator paints several different pictures: each needs a key, or one would get the other's text. */
function memberKey(operatorKey: string, position: number): string {
  return position === 0 ? operatorKey : `${operatorKey}:${position}`;
}

function widen(box: Rect, margin: number): Rect {
  return {
    x: box.x - margin,
    y: box.y - margin,
    width: box.width + 2 * margin,
    height: box.height + 2 * margin,
  };
}

/** The directions of the image's two sides on the page, whatever its size: 1.0000,0.0000,0.0000,-1.0000 */
function orientationKey([a, b, c, d]: PdfMatrix): string {
  const bottom = Math.max(Math.hypot(a, b), 1e-9);
  const side = Math.max(Math.hypot(c, d), 1e-9);
  return [a / bottom, b / bottom, c / side, d / side].map((part) => part.toFixed(4)).join(',');
}

function touches(first: Rect, second: Rect): boolean {
  return (
    first.x <= second.x + second.width + TOUCH_DISTANCE &&
    second.x <= first.x + first.width + TOUCH_DISTANCE &&
    first.y <= second.y + second.height + TOUCH_DISTANCE &&
    second.y <= first.y + first.height + TOUCH_DISTANCE
  );
}

function mergeTouchingRegions(regions: TextPdfImageRegion[], pageNumber: number): TextPdfImageRegion[] {
  const merged: TextPdfImageRegion[] = [];
  for (const region of [...regions].sort((a, b) => a.y - b.y || a.x - b.x)) {
    const index = merged.findIndex((kept) => touches(kept, region));
    if (index < 0) {
      merged.push(region);
      continue;
    }
    const id = `${merged[index].id}+${region.id}`;
    merged[index] = { id, sourceKey: `merged:p${pageNumber}:${id}`, ...unionRect(merged[index], region) };
  }
  return merged;
}
