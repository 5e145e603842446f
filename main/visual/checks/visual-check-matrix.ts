// How each visual check went on each page of a document, and how a second look at some pages joins the first.
import type { VisualCheckMatrix, VisualPageStatus, VisualType } from '#bridge/contract/visual-check.ts';
import { sha256 } from '#main/base/sha256.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { intersectionOverUnion } from '../box-overlap.ts';

export const VISUAL_CHECK_TYPES: readonly VisualType[] = ['seal', 'signature', 'face', 'qr'];

const SAME_MARK_OVERLAP = 0.5;
const COUNTERS = { ok: 'okPages', failed: 'failedPages', skipped: 'skippedPages' } as const;

export const isPageNumber = (value: number): boolean => Number.isInteger(value) && value > 0;

export function visualCheckId(pdf: Uint8Array): string {
  return `vc_${sha256(pdf).slice(0, 16)}`;
}

export function recordVisualPageStatus(
  matrix: VisualCheckMatrix,
  type: VisualType,
  pageNumber: number,
  status: VisualPageStatus,
): void {
  if (!isPageNumber(pageNumber)) return;
  matrix.types[type] ??= { pages: {}, summary: { okPages: 0, failedPages: 0, skippedPages: 0 } };
  const { pages, summary } = matrix.types[type];
  const earlier = pages[pageNumber];
  if (earlier) summary[COUNTERS[earlier.status]] -= 1;
  summary[COUNTERS[status.status]] += 1;
  pages[pageNumber] = { ...status };
}

function boxOf({ meta, bbox }: PIIMatch): Rect | undefined {
  const box = meta?.bbox ?? bbox;
  if (!box || ![box.x, box.y, box.width, box.height].every(Number.isFinite)) return undefined;
  // An earlier search may have drawn the page in another size.
  const [across, down] = [meta?.ocrImageWidth || 1, meta?.ocrImageHeight || 1];
  return { x: box.x / across, y: box.y / down, width: box.width / across, height: box.height / down };
}

export const matchTypeOf = (type: VisualType): string => (type === 'qr' ? 'qr_code' : type);

export function replaceVisualMatchesOnPages(
  previous: readonly PIIMatch[],
  fresh: readonly PIIMatch[],
  { type, pages }: { type: VisualType; pages: readonly number[] },
): PIIMatch[] {
  const replaced = new Set(pages.filter(isPageNumber));
  const matchType = matchTypeOf(type);
  const others = previous.filter((match) => match.type !== matchType || !replaced.has(match.pageNumber ?? 0));
  const keptBoxes = new Map<string, (Rect | undefined)[]>();
  return [...others, ...fresh].filter((match) => {
    const key = `${match.type}#${match.pageNumber ?? 0}`;
    const kept = keptBoxes.get(key) ?? [];
    const box = boxOf(match);
    const repeats = (other: Rect | undefined) =>
      box && other ? intersectionOverUnion(box, other) >= SAME_MARK_OVERLAP : box === other;
    if (kept.some(repeats)) return false;
    kept.push(box);
    keptBoxes.set(key, kept);
    return true;
  });
}
