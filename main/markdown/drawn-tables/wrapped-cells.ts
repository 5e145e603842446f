// A narrow column cuts its texts anywhere. In the scanned text their lines stand below each other, as in the source.

import { oncePer } from '#main/base/lazily.ts';
import type {
  MarkdownSourceSidecar,
  MarkdownTableCell,
  MarkdownTableSegment,
} from '#shared/markdown/source-sidecar.ts';

/** Only one blank parts it from the next column, or nothing follows. */
const FILLS_COLUMN = /^ ?(?:\S|\r?\n|$)/;
const WHOLE_NUMBER = /(?<!\d)(?:1[3-9]\d{9}|\d{17}[\dX])$/i;
const EMPTY_LINE = /\n[^\n]*\n/;
const IS_LATIN = /[a-z\d]$/i;

/** Begins a line of its cell. */
const isBelow = (before: MarkdownTableSegment | undefined, { scanStart }: MarkdownTableSegment): boolean =>
  before !== undefined && before.scanEnd < scanStart;

/** In scan order. Their lines stand apart in the source, with those of other cells between them. */
export const wrappedCells = oncePer(
  ({ tables }: Pick<MarkdownSourceSidecar, 'tables'>): MarkdownTableCell[] =>
    tables
      .filter(({ format }) => format === 'drawn')
      .flatMap(({ cells }) => cells)
      .filter(({ segments }) => segments.some((segment, index) => isBelow(segments[index - 1], segment))),
);

/** A finding as it is written elsewhere. */
export const withoutLineEnds = (text: string): string =>
  text.replace(/(?<=[a-z])\n(?=[a-z])/gi, ' ').replaceAll('\n', '');

/** As it was before it was cut. */
export function textOfCell({ segments }: MarkdownTableCell, source: string): string {
  return segments.reduce((text, segment, index) => {
    const before = segments[index - 1];
    return text + (isBelow(before, segment) ? betweenLines(before, segment, source) : '') + segment.value;
  }, '');
}

function betweenLines(
  { value: before, sourceEnd }: MarkdownTableSegment,
  next: MarkdownTableSegment,
  source: string,
): string {
  if (EMPTY_LINE.test(source.slice(sourceEnd, next.sourceStart))) return '\n';
  if (!IS_LATIN.test(before) || !/^[a-z\d]/i.test(next.value)) return '';
  const isFull = [sourceEnd, next.sourceEnd].some((end) => FILLS_COLUMN.test(source.slice(end, end + 3)));
  const cut = [/\S+$/.exec(before)?.[0] ?? '', /^\S+/.exec(next.value)?.[0] ?? ''];
  const isNumber = cut.every((part) => /\d/.test(part));
  if (isFull && !WHOLE_NUMBER.test(before) && (isNumber || cut.some((part) => part.includes('@')))) return '';
  return isNumber ? '\n' : ' ';
}
