// The pieces of a line that belong to one cell each.

import { boundingBoxOfBoxes, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { median } from '#shared/numbers.ts';
import {
  collapsedText,
  type LayoutToken,
  orderLayoutTokensByPhysicalLine,
  type PhysicalLine,
} from './layout-tokens.ts';

export interface ColumnGroup {
  tokens: LayoutToken[];
  text: string;
  bbox: Rect;
  isNumeric: boolean;
  /** Figures and dates line up on their right edge, everything else on its left one. */
  alignsRight: boolean;
}

export interface GroupedLine {
  line: PhysicalLine;
  groups: ColumnGroup[];
}

// (1,234.50) 12.5% 300万元
const NUMERIC = /^[（(]?[-−]?\d[\d,，]*(?:\.\d+)?(?:[%％元股]|[万亿]元|万股)?[）)]?$/;
/** Phone, identity and account numbers stand as texts do. */
const LONG_NUMBER = /^\d{11,}$/;
const PERIOD = '(?:\\d{1,2}月\\d{1,2}日|\\d{1,2}[-–—]\\d{1,2}月|度)';
// 2023年 2023年12月31日 2023年1-6月
const DATE = new RegExp(`^\\d{4}年${PERIOD}?$`);
/** 2023年 and 12月31日 are one heading, however far the year is set apart. */
const DATE_HEADING = new RegExp(`^\\d{4}年${PERIOD}$`);

/** A text layer sets words apart by more than OCR, which already joins what stands close together. */
function gapLimitOf({ tokens, height }: PhysicalLine): number {
  const typical = median(tokens.map(({ bbox }) => bbox.height)) || height || 1;
  return tokens[0].source === 'pdf-native' ? Math.max(2, 0.85 * typical) : Math.max(3, 0.2 * typical);
}

export function groupLine(line: PhysicalLine): GroupedLine {
  const gapLimit = gapLimitOf(line);
  const runs: { tokens: LayoutToken[]; text: string; right: number }[] = [];
  for (const token of line.tokens) {
    const run = runs.at(-1);
    const text = collapsedText(token.text);
    if (
      run &&
      !token.startsCell &&
      (token.bbox.x - run.right <= gapLimit || DATE_HEADING.test(run.text + text))
    ) {
      run.tokens.push(token);
      run.text += text;
      run.right = Math.max(run.right, rightOf(token.bbox));
    } else {
      runs.push({ tokens: [token], text, right: rightOf(token.bbox) });
    }
  }
  return { line, groups: runs.filter(({ text }) => text !== '').map((run) => groupOf(run.tokens)) };
}

/** A line's texts one by one, but for the pieces of a date heading. A dash alone shows no column. */
export const piecesOf = ({ groups }: GroupedLine): Rect[] =>
  groups.flatMap(({ tokens, text, bbox }) =>
    DATE_HEADING.test(text)
      ? bbox
      : tokens.flatMap((token) => (/^[-—–]+$/.test(token.text.trim()) ? [] : token.bbox)),
  );

export function groupOf(inCell: readonly LayoutToken[]): ColumnGroup {
  // Between two lines of a cell, the short text of its neighbour makes one line of all: the upper is read first.
  const tokens = orderLayoutTokensByPhysicalLine(inCell);
  const text = tokens.map((token) => collapsedText(token.text)).join('');
  const isNumeric = NUMERIC.test(text);
  const bbox = boundingBoxOfBoxes(tokens.map((token) => token.bbox));
  const alignsRight = (isNumeric && !LONG_NUMBER.test(text)) || DATE.test(text);
  return { tokens, text, bbox, isNumeric, alignsRight };
}
