// The box of a part of a block, and the joining of such boxes on one line.
import { bottomOf, isValidRect, rightOf, unionRect } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { estimateCharRangeGeometry } from '#shared/geometry/char-ranges.ts';

const WIDE_GAP = 1.25;
const NARROW_GAP = 0.85;
const MIN_GAP_LIMIT = 1.5;
const OBSTACLE_SLACK = 0.5;

const NAME_TYPE = /^name(?:_|$)/;
// 张 三, spread to the width of a longer name
const SHORT_CHINESE_NAME = /^[\u3400-\u9fff]{2,4}$/;
const SPREAD_TYPE =
  /^(?:address(?:_.*)?|org_name|contract_amount(?::.*)?|phone|bank_card|bank_account|id_card)$/;

export interface SubBox extends Rect {
  cellKey?: string;
}

/** Where the UTF-16 range [from, to) of a block's text stands, counted from the block's left edge. */
export function sliceBlockByCharWidth(text: string, from: number, to: number, blockWidth: number) {
  const charactersBefore = (offset: number) => [...text.slice(0, Math.max(0, offset))].length;
  return estimateCharRangeGeometry(text, charactersBefore(from), charactersBefore(to), blockWidth);
}

/** How far apart, in line heights, the pieces of an entity may stand and still get one box. */
export function subBoxGapFactor(type: string, text: string): number {
  const isShortName = NAME_TYPE.test(type) && SHORT_CHINESE_NAME.test(text.replace(/\s/g, ''));
  return isShortName || SPREAD_TYPE.test(type) ? WIDE_GAP : NARROW_GAP;
}

/** @param obstacles Other text, which a joined box must not cover. */
export function mergeAdjacentSubBoxes(
  boxes: readonly SubBox[],
  gapFactor: number,
  obstacles: readonly Rect[] = [],
): Rect[] {
  const merged: Rect[] = [];
  let openKey: string | undefined;
  for (const { cellKey, x, y, width, height } of boxes
    .filter((box) => isValidRect(box))
    .sort((a, b) => a.x - b.x)) {
    const box = { x, y, width, height };
    const last = merged.at(-1);
    if (last && cellKey === openKey && canJoin(last, box, gapFactor, obstacles)) {
      const union = unionRect(last, box);
      Object.assign(last, union, { width: Math.max(1, union.width), height: Math.max(1, union.height) });
    } else {
      merged.push(box);
      openKey = cellKey;
    }
  }
  return merged;
}

function canJoin(left: Rect, right: Rect, gapFactor: number, obstacles: readonly Rect[]): boolean {
  const gap = right.x - rightOf(left);
  if (gap <= 0) return true;
  if (gap > Math.max(MIN_GAP_LIMIT, gapFactor * Math.min(left.height, right.height))) return false;
  return !obstacles.some(
    (obstacle) =>
      obstacle.x < right.x - OBSTACLE_SLACK &&
      rightOf(obstacle) > rightOf(left) + OBSTACLE_SLACK &&
      Math.min(bottomOf(obstacle), bottomOf(left), bottomOf(right)) > Math.max(obstacle.y, left.y, right.y),
  );
}
