// What the image OCR plans of a document ask for: shared work, and pictures that repeat.
import { mapTextPdfImageRegionToPixels } from '#main/canonical/pdf/image-ocr-plan.ts';
import type { PixelRect } from '#shared/geometry/boxes.ts';
import type { TextPdfImageOcrPlan, TextPdfImageRegion } from '#shared/pdf/image-ocr-plan.ts';
import { isObject } from '#shared/unknown-values.ts';
import type { RepeatedImageGroup } from '#shared/workspace/documents.ts';

interface TextPdfImageOcrSummary {
  planKind: 'region-first' | 'full-page';
  /** This, and the two counts of work units that make up the estimate, are for callers outside the application. */
  plannedPages: number;
  plannedRegions: number;
  uniqueRegionWorkUnits: number;
  fullPageWorkUnits: number;
  estimatedWorkUnits: number;
}

const MIN_REPEATED_PAGES = 5;
const SUMMARY_SCALE = 150 / 72;

/** Placements that share a key need one recognition. */
export function buildTextPdfImageRegionCacheKey(
  region: Pick<TextPdfImageRegion, 'sourceKey' | 'renderTransformKey'>,
  box: Pick<PixelRect, 'width' | 'height'>,
): string {
  const key = `${region.sourceKey}:${box.width}x${box.height}`;
  return region.renderTransformKey ? `${key}:${region.renderTransformKey}` : key;
}

/** Pictures that stand at the same place on many pages, such as a letterhead; the most frequent first. */
export function groupRepeatedTextPdfImages(plans: readonly TextPdfImageOcrPlan[]): RepeatedImageGroup[] {
  const groups = new Map<string, RepeatedImageGroup & { pages: Set<number> }>();
  for (const plan of plans) {
    if (plan.mode !== 'regions') continue;
    const { pageNumber, pageWidth, pageHeight } = plan;
    for (const region of plan.regions) {
      const { x, y, width, height } = region;
      const measures = [pageWidth, pageHeight, x, y, width, height].map(
        (value) => Math.round(value * 10) / 10,
      );
      const key = [region.sourceKey, region.renderTransformKey ?? '', ...measures].join('|');
      let group = groups.get(key);
      if (!group) {
        group = {
          id: `repeated-image-${groups.size + 1}`,
          pageNumbers: [],
          representativePageNumber: pageNumber,
          pageWidth,
          pageHeight,
          bbox: { x, y, width, height },
          pages: new Set(),
        };
        groups.set(key, group);
      }
      group.pages.add(pageNumber);
    }
  }
  return [...groups.values()]
    .filter((group) => group.pages.size >= MIN_REPEATED_PAGES)
    .sort((a, b) => b.pages.size - a.pages.size)
    .map(({ pages, ...group }) => ({ ...group, pageNumbers: [...pages] }));
}

export function summarizeTextPdfImageOcrPlans(plans: readonly TextPdfImageOcrPlan[]): TextPdfImageOcrSummary {
  const regionPlans = plans.filter((plan) => plan.mode === 'regions');
  const keys = regionPlans.flatMap((plan) => {
    const width = Math.ceil(plan.pageWidth * SUMMARY_SCALE);
    const height = Math.ceil(plan.pageHeight * SUMMARY_SCALE);
    return plan.regions.map((region) =>
      buildTextPdfImageRegionCacheKey(region, mapTextPdfImageRegionToPixels(plan, region, width, height)),
    );
  });
  const uniqueRegionWorkUnits = new Set(keys).size;
  const fullPageWorkUnits = plans.length - regionPlans.length;
  return {
    planKind: keys.length > 0 ? 'region-first' : 'full-page',
    plannedPages: plans.length,
    plannedRegions: keys.length,
    uniqueRegionWorkUnits,
    fullPageWorkUnits,
    estimatedWorkUnits: uniqueRegionWorkUnits + fullPageWorkUnits,
  };
}

interface WithBox {
  bbox?: unknown;
}

/** Moves what was recognised in a crop to its place on the page image. */
export function translateTextPdfRegionOcrTextsToPage<
  T extends WithBox & { words?: unknown; charBoxes?: unknown },
>(texts: readonly T[], { left, top }: Pick<PixelRect, 'left' | 'top'>): T[] {
  const moveParts = (parts: unknown): unknown =>
    Array.isArray(parts)
      ? parts.map((part: WithBox) => ({ ...part, bbox: shiftBox(part?.bbox, left, top) }))
      : parts;
  return texts.map((text) => ({
    ...text,
    bbox: shiftBox(text.bbox, left, top),
    ...('words' in text && { words: moveParts(text.words) }),
    ...('charBoxes' in text && { charBoxes: moveParts(text.charBoxes) }),
  }));
}

// The forms in which recognisers write a box: the fields of its first corner, then those of the second.
const BOX_FORMS: { x: string; y: string; farX?: string; farY?: string }[] = [
  { x: 'x', y: 'y' },
  { x: 'x0', y: 'y0', farX: 'x1', farY: 'y1' },
  { x: 'left', y: 'top', farX: 'right', farY: 'bottom' },
];

function shiftBox(box: unknown, dx: number, dy: number): unknown {
  if (Array.isArray(box)) {
    return box.map((point) => (Array.isArray(point) ? [point[0] + dx, point[1] + dy] : point));
  }
  if (!isObject(box)) return box;
  const fields = box as Record<string, unknown>;
  const form = BOX_FORMS.find(({ x, y }) => typeof fields[x] === 'number' && typeof fields[y] === 'number');
  if (!form) return box;
  const moved = { ...fields };
  const move = (field: string | undefined, distance: number): void => {
    if (field && typeof fields[field] === 'number') moved[field] = fields[field] + distance;
  };
  move(form.x, dx);
  move(form.y, dy);
  move(form.farX, dx);
  move(form.farY, dy);
  return moved;
}
