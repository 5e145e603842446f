// Review can leave the box of a detector under the one that the user drew over it. Only one of them is masked.

import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { boxOverlapRatio, isValidRect, shareWithin } from '#shared/geometry/box-math.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';

const MANUAL_COVERS = 0.65;
const SAME_TEXT_COVERS = 0.35;

function boxesOf({ meta }: PIIMatch): PageBox[] {
  const boxes = meta?.bboxes?.length ? meta.bboxes : [meta?.bbox];
  return boxes.filter((box): box is PageBox => isValidRect(box));
}

function isManual({ meta }: PIIMatch): boolean {
  return meta?.operationSource === 'user' || meta?.source === 'manual' || meta?.manual === true;
}

interface BoxedMatch {
  match: PIIMatch;
  boxes: PageBox[];
  isManual: boolean;
  text: string;
}

/** What the user drew comes first in the answer. */
export function dropDuplicateBoxes(matches: readonly PIIMatch[]): PIIMatch[] {
  const present = matches.filter((match) => !(match as { deleted?: unknown }).deleted);
  const ordered = [...present.filter(isManual), ...present.filter((match) => !isManual(match))];
  const keptByPage = new Map<number, BoxedMatch[]>();
  const kept: PIIMatch[] = [];
  for (const match of ordered) {
    const page = match.pageNumber ?? match.meta?.pageNumber ?? 1;
    const text = (match.original || match.text || '').replace(/\s+/g, '');
    const item: BoxedMatch = { match, boxes: boxesOf(match), isManual: isManual(match), text };
    const onPage = keptByPage.get(page) ?? [];
    keptByPage.set(page, onPage);
    if (onPage.some((other) => isCoveredBy(item, other))) continue;
    onPage.push(item);
    kept.push(match);
  }
  return kept;
}

/** Each of its boxes has to be: a mask over one line of a wrapped name says nothing about the other. */
function isCoveredBy(item: BoxedMatch, other: BoxedMatch): boolean {
  const overridden = other.isManual && !item.isManual;
  const least = item.text === other.text ? SAME_TEXT_COVERS : overridden ? MANUAL_COVERS : undefined;
  if (least === undefined || item.boxes.length === 0) return false;
  // A smaller box for the same text is a correction; for another text it is another finding inside this one.
  const shareOf = item.text === other.text ? boxOverlapRatio : shareWithin;
  return item.boxes.every((box) => other.boxes.some((otherBox) => shareOf(box, otherBox) >= least));
}
