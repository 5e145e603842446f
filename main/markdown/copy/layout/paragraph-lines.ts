// Whether a line goes on with the paragraph above it. Files and pictures know lines, not paragraphs.

import { bottomOf } from '#shared/geometry/box-math.ts';
import { displayWeight } from '#shared/pdf/span-location.ts';
import type { LayoutItem } from './layout-items.ts';
import type { LayoutRow } from './layout-rows.ts';
import type { PageMetrics } from './page-metrics.ts';
import {
  endsInRemark,
  endsOpen,
  endsSentence,
  endsWithColon,
  isLeaderLine,
  startsList,
  startsNewBlock,
} from './text-tests.ts';

/** Of a paragraph so far. */
export interface ParagraphLines {
  first: LayoutRow;
  last: LayoutRow;
}

/** In Latin characters. */
const LONG_LINE = 56;
const FRAGMENT_LENGTH = 8;
/** A mail address or a number, masked or not, moves to the next line as a whole. */
const UNBROKEN = /^(?:[!-~]+|【(?:网址|联系|证件|账号|代码|邮箱|微信)\d+】)/;
/** Paragraphs begin two characters further in; in heights of the text, which are those of its line in a scan. */
const INDENT = { least: 0.9, most: 3.6 };

type Obstacle = (previous: LayoutRow, row: LayoutRow, metrics: PageMetrics) => boolean;

/** Each keeps two lines apart, whatever they say. */
const GAPS: readonly Obstacle[] = [
  // Texts without a place come from Word files, which know their paragraphs.
  (previous, row) => [...previous.items, ...row.items].some(({ hasRect }) => !hasRect),
  (previous, row) => isLeaderLine(previous.text) || isLeaderLine(row.text),
  isFarBelow,
];

const OBSTACLES: readonly Obstacle[] = [
  ...GAPS,
  (previous) => isClosed(previous.text),
  (_, row) => startsNewBlock(row.text),
  isIndentedOtherwise,
  beginsParagraph,
  isSetRight,
];

export const isClosed = (text: string): boolean => endsSentence(text) || endsWithColon(text);

export function continuesParagraph(previous: LayoutRow, row: LayoutRow, metrics: PageMetrics): boolean {
  if (OBSTACLES.some((keepsApart) => keepsApart(previous, row, metrics))) return false;
  return (
    reachesMargin(previous, metrics) || endsOpen(previous.text) || displayWeight(previous.text) >= LONG_LINE
  );
}

/**
 * Where only the first line of a paragraph is indented, a line further left goes on, even if it begins like a heading
 * or a field: "依照《民法典》" and below it "第五百零九条的规定".
 */
export function returnsToMargin(
  { first, last }: ParagraphLines,
  row: LayoutRow,
  metrics: PageMetrics,
): boolean {
  const { typicalTextHeight, bodyLeft } = metrics;
  const indent = (first.x - row.x) / typicalTextHeight;
  return (
    indent >= INDENT.least &&
    indent <= INDENT.most &&
    Math.abs(row.x - bodyLeft) <= 2.3 * typicalTextHeight &&
    fillsLine(last, metrics) &&
    last.bold === row.bold &&
    (!isClosed(last.text) || goesOnAfterSentence(last, row, metrics)) &&
    !GAPS.some((keepsApart) => keepsApart(last, row, metrics))
  );
}

/** Now and then a sentence ends where its line does. */
const goesOnAfterSentence = (last: LayoutRow, row: LayoutRow, metrics: PageMetrics): boolean =>
  !endsWithColon(last.text) && !startsNewBlock(row.text) && fillsLine(row, metrics);

/** "双方经协商，" and below it "达成如下协议：", which is no field, or "（车牌" and "号：津A12345）". */
export function goesOnWithColon(previous: LayoutRow, row: LayoutRow, metrics: PageMetrics): boolean {
  return (
    (endsOpen(previous.text) || endsInRemark(previous.text)) &&
    fillsLine(previous, metrics) &&
    previous.bold === row.bold &&
    !startsList(row.text) &&
    ![...GAPS, isIndentedOtherwise, beginsParagraph].some((keepsApart) => keepsApart(previous, row, metrics))
  );
}

function isFarBelow(
  previous: LayoutRow,
  row: LayoutRow,
  { typicalTextHeight, typicalVerticalGap }: PageMetrics,
): boolean {
  const gap = row.y - bottomOf(previous);
  return (
    gap < -0.25 * typicalTextHeight || gap > Math.max(1.55 * typicalVerticalGap, 1.15 * typicalTextHeight)
  );
}

function isIndentedOtherwise(
  previous: LayoutRow,
  row: LayoutRow,
  { typicalTextHeight, bodyLeft }: PageMetrics,
): boolean {
  return (
    Math.abs(row.x - previous.x) > 3.6 * typicalTextHeight &&
    Math.abs(row.x - bodyLeft) > 2.3 * typicalTextHeight
  );
}

/** Further in than the line above, unless that one is full and its number or label hangs out. */
function beginsParagraph(previous: LayoutRow, row: LayoutRow, metrics: PageMetrics): boolean {
  const isFurtherIn = row.x - previous.x >= INDENT.least * metrics.typicalTextHeight;
  return isFurtherIn && !(fillsLine(previous, metrics) && startsNewBlock(previous.text));
}

/** Signatures and dates reach the right margin without being full lines. */
function isSetRight(
  { x, width }: LayoutRow,
  _row: LayoutRow,
  { bodyLeft, bodyRight, typicalTextHeight, width: pageWidth }: PageMetrics,
): boolean {
  // The last page of a document may have no line that is full.
  const fullWidth = Math.max(bodyRight - bodyLeft, pageWidth - 2 * bodyLeft);
  return x - bodyLeft > 3.6 * typicalTextHeight && width < 0.4 * fullWidth;
}

/** Fields stand below one another however short they are, so only the longest lines tell whether a value goes on. */
export function endsWithField({ right, text }: LayoutRow, row: LayoutRow, metrics: PageMetrics): boolean {
  const word = UNBROKEN.exec(row.text)?.[0] ?? '';
  const wordWidth = (row.width * displayWeight(word)) / Math.max(1, displayWeight(row.text));
  return (
    !endsOpen(text) &&
    !reachesMargin({ right: right + wordWidth }, { ...metrics, bodyRight: metrics.lineEnd })
  );
}

export function reachesMargin(
  { right }: Pick<LayoutRow, 'right'>,
  { bodyRight, typicalTextHeight }: Pick<PageMetrics, 'bodyRight' | 'typicalTextHeight'>,
): boolean {
  return right >= bodyRight - 4.5 * typicalTextHeight;
}

/** Whether hardly a character more had a place on the line. Some let their punctuation hang out. */
export function fillsLine({ right }: LayoutRow, { lineEnd, typicalTextHeight }: PageMetrics): boolean {
  return right >= lineEnd - 2.2 * typicalTextHeight;
}

/** Whether two short pieces of a text layer follow each other in the document's text: "张" and "三". */
export function joinsFragments(previous: LayoutItem, item: LayoutItem, documentText: string): boolean {
  const fragments = [previous, item];
  const { globalEnd } = previous.unit;
  return (
    previous.pageNumber === item.pageNumber &&
    globalEnd === item.unit.globalStart &&
    !endsSentence(previous.text) &&
    fragments.every(
      ({ source, text, unit }) =>
        source === 'pdf-native' &&
        text.length <= FRAGMENT_LENGTH &&
        !isLeaderLine(text) &&
        unit.text === documentText.slice(unit.globalStart, unit.globalEnd),
    )
  );
}
