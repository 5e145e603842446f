// Joining texts that stood apart must never write a reviewed text that the document didn't have in one piece.
import { groupBy } from '#shared/group-by.ts';
import { normalizeAnchoredSensitiveText } from '../text-forms.ts';
import { collapseBlanks } from './block-texts.ts';
import type { LayoutItem } from './layout-items.ts';
import { joinsWords } from './text-tests.ts';

interface Cut {
  left: string;
  right: string;
}

export interface SensitiveBoundaryIndex {
  /** Every reviewed text, cut at every place, by the two characters that meet there. */
  cuts: ReadonlyMap<string, readonly Cut[]>;
  /** The length of the longest text. */
  reach: number;
}

/** What may change when a text is cut in the middle of a character or an escape. */
const SLACK = 8;
const SHORTEST_TEXT = 2;
const LEAST_GAP = 2;
const GAP_SHARE = 0.28;

const keyOf = (left: string, right: string) => `${left.at(-1)}\0${right[0]}`;

export function buildSensitiveBoundaryIndex(texts: readonly string[]): SensitiveBoundaryIndex {
  const normalized = new Set(texts.map((text) => normalizeAnchoredSensitiveText(text)));
  const sensitive = [...normalized].filter((text) => text.length >= SHORTEST_TEXT);
  const cuts = sensitive.flatMap((text) =>
    Array.from({ length: text.length - 1 }, (_, index) => ({
      left: text.slice(0, index + 1),
      right: text.slice(index + 1),
    })),
  );
  return {
    cuts: groupBy(cuts, ({ left, right }) => keyOf(left, right)),
    reach: sensitive.reduce((longest, { length }) => Math.max(longest, length), 0),
  };
}

/** Whether `left` and `right`, written without a blank between them, hold a reviewed text across the joint. */
export function joinFormsSensitiveText(
  left: string,
  right: string,
  { cuts, reach }: SensitiveBoundaryIndex,
): boolean {
  if (!left || !right || cuts.size === 0 || /\s/.test(left.slice(-1) + right[0])) return false;
  const end = normalizedPart(left, reach, (length) => left.slice(-length));
  const start = normalizedPart(right, reach, (length) => right.slice(0, length));
  if (!end || !start) return false;
  const candidates = cuts.get(keyOf(end, start)) ?? [];
  return candidates.some((cut) => end.endsWith(cut.left) && start.startsWith(cut.right));
}

/** Only as much of a text as a reviewed one can reach into: what is joined line by line grows long. */
function normalizedPart(text: string, reach: number, partOf: (length: number) => string): string {
  for (let length = 2 * (reach + SLACK); ; length *= 2) {
    const part = normalizeAnchoredSensitiveText(partOf(length), { isEscaped: true });
    if (length >= text.length || part.length >= reach + SLACK) return part;
  }
}

/** The text of items that stand side by side, from left to right. */
export function joinItemTexts(items: readonly LayoutItem[], index: SensitiveBoundaryIndex): string {
  let joined = '';
  for (const [position, item] of items.entries()) {
    const previous = items[position - 1];
    const isApart =
      previous &&
      (hasGap(previous, item) ||
        (joinsWords(joined, item.text) && !isOneWord(previous, item)) ||
        joinFormsSensitiveText(joined, item.text, index));
    joined += isApart ? ` ${item.text}` : item.text;
  }
  return collapseBlanks(joined);
}

/** Justified lines are drawn in pieces, and a number may be in several. The document's text has nothing between them. */
function isOneWord(previous: LayoutItem, item: LayoutItem): boolean {
  return (
    item.source === 'pdf-native' &&
    previous.unit.globalEnd === item.unit.globalStart &&
    cellKeyOf(previous) === cellKeyOf(item)
  );
}

function cellKeyOf({ vectorTableCell: cell }: LayoutItem): string | undefined {
  return cell && `${cell.tableId}:${cell.rowIndex}:${cell.colIndex}`;
}

function hasGap(previous: LayoutItem, item: LayoutItem): boolean {
  const height = Math.min(previous.height || item.height, item.height);
  return item.x - (previous.x + previous.width) > Math.max(LEAST_GAP, GAP_SHARE * height);
}

/** A paragraph with one more of its lines. */
export function joinParagraphText(left: string, right: string, index: SensitiveBoundaryIndex): string {
  const isApart = joinsWords(left, right) || joinFormsSensitiveText(left, right, index);
  return isApart ? `${left} ${right}` : left + right;
}
