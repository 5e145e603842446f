import { boxesOfMatch, pageNumberOfMatch } from '#main/canonical/match-place.ts';
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { boxOverlapRatio } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';

const SAME_PLACE = 0.18;
const UNSEEN = /[\s\u200b-\u200d\ufeff]/g;

function entityKey(match: PIIMatch): string | undefined {
  const text = normalizeForMatch(match.original).replace(UNSEEN, '');
  const page = pageNumberOfMatch(match);
  return text && page > 0 ? `${page}:${match.type}:${text}` : undefined;
}

/** The text-layer matches without those that the recognition of a picture has found in the same place. */
export function dropDuplicatesOfOcrMatches(
  textMatches: PIIMatch[],
  ocrMatches: readonly PIIMatch[],
): PIIMatch[] {
  if (textMatches.length === 0 || ocrMatches.length === 0) return textMatches;
  const recognised = new Map<string | undefined, Rect[]>();
  for (const match of ocrMatches) {
    const key = entityKey(match);
    if (key) recognised.set(key, [...(recognised.get(key) ?? []), ...boxesOfMatch(match)]);
  }
  return textMatches.filter((match) => {
    const others = recognised.get(entityKey(match)) ?? [];
    return !boxesOfMatch(match).some((box) =>
      others.some((other) => boxOverlapRatio(box, other) >= SAME_PLACE),
    );
  });
}
