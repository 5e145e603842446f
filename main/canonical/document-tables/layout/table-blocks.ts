// Runs of lines on a page that may be a table, and texts set like tables that are none.

import { startsWithAny, words } from '#main/entities/word-matching.ts';
import { bottomOf, boundingBoxOfBoxes, horizontalOverlapRatio, rightOf } from '#shared/geometry/box-math.ts';
import { median } from '#shared/numbers.ts';
import { withoutSpace } from '#shared/without-space.ts';
import type { GroupedLine } from './column-groups.ts';
import { collapsedText } from './layout-tokens.ts';
import { RunningMedian } from './running-median.ts';

const MIN_BLOCK_GAP = 24;
/**
 * Times the typical line height: at height 10 a gap of 65 still joins two lines, at height 3 the
 * floor of 24 counts instead of 19.5.
 */
const BLOCK_GAP = 6.5;
const BLOCK_OVERLAP = 0.35;

/**
 * Both ends are indexes into the lines of the page, and the line at last belongs to the block.
 */
interface Block {
  first: number;
  last: number;
  heights: RunningMedian;
}

/** The lines of a page come from top to bottom, and so do the blocks and their lines. */
export function findTableBlocks(lines: readonly GroupedLine[], minColumns: number): GroupedLine[][] {
  const blocks: Block[] = [];
  for (const [index, { line, groups }] of lines.entries()) {
    // Lines with few columns neither extend nor end a block; widenedLines brings back those that
    // lie between its ends.
    if (groups.length < minColumns) continue;
    const block = blocks.at(-1);
    block?.heights.add(line.height);
    if (block && followsOn(lines[block.last], lines[index], block.heights.value || 1)) {
      block.last = index;
    } else {
      const heights = new RunningMedian();
      heights.add(line.height);
      blocks.push({ first: index, last: index, heights });
    }
  }
  return blocks.map((block) => widenedLines(block, lines, minColumns));
}

function followsOn(
  { line: above }: GroupedLine,
  { line: below }: GroupedLine,
  typicalHeight: number,
): boolean {
  // The gap is negative when the boxes overlap in height, and then passes. Sideways, either enough
  // overlap or left edges within two typical heights will do.
  const gap = below.bbox.y - bottomOf(above.bbox);
  return (
    gap <= Math.max(MIN_BLOCK_GAP, BLOCK_GAP * typicalHeight) &&
    (horizontalOverlapRatio(above.bbox, below.bbox) >= BLOCK_OVERLAP ||
      Math.abs(below.bbox.x - above.bbox.x) <= 2 * typicalHeight)
  );
}

/** Takes in the lines between, where a cell's text wraps or a row has a single text. */
function widenedLines(
  { first, last }: Block,
  lines: readonly GroupedLine[],
  minColumns: number,
): GroupedLine[] {
  // Past either end of the page this gives undefined, which equals no centre, so the loops below
  // stop there.
  const centreAt = (index: number) => lines[index]?.line.centre;
  while (centreAt(first - 1) === centreAt(first)) first--;
  while (centreAt(last + 1) === centreAt(last)) last++;
  const within = lines.slice(first, last + 1);
  const bounds = boundingBoxOfBoxes(
    within.filter(({ groups }) => groups.length >= minColumns).map(({ line }) => line.bbox),
  );
  // The bounds come from the lines with enough columns alone, so a line between them that stands
  // wholly to one side is dropped.
  return within.filter(({ line: { bbox } }) => bbox.x < rightOf(bounds) && rightOf(bbox) > bounds.x);
}

const COURT_ROLES = words('审判长 审判员 人民陪审员 法官助理 书记员');
const ARTICLE_HEADING = /^第[一二三四五六七八九十百千万零〇\d]+条/; // 第十二条

/** The signatures under a judgment and the articles of a contract have columns, too. */
export function isSignatureOrArticleBlock(block: readonly GroupedLine[], minColumns: number): boolean {
  const texts = block
    .filter(({ groups }) => groups.length >= minColumns)
    .map(({ line }) => line.tokens.map(({ text }) => withoutSpace(text)).join(''));
  return (
    texts.every((text) => startsWithAny(text, COURT_ROLES)) ||
    texts.every((text) => ARTICLE_HEADING.test(text))
  );
}

const ORDINAL = /^(\d{1,3})[、.．]?$/;
const MIN_NUMBERED_ROWS = 3;
const COUNTING_SHARE = 0.75;
const TWO_GROUPS_SHARE = 0.75;
const PROSE_SHARE = 0.67;
const PROSE_LENGTH = 24;
const PROSE_IDEOGRAPHS = 10;
const PROSE_MARKS = 2;
const PROSE_WIDTH = 20;

/** Paragraphs with numbers before them: the numbers look like a column, the sentences like another. */
export function isNumberedList(block: readonly GroupedLine[]): boolean {
  // NaN marks a line without a number, which keeps the indexes in step with the block for the
  // later look at the line before.
  const ordinals = block.map(({ groups }) =>
    groups.length >= 2 ? Number(ORDINAL.exec(groups[0].text)?.[1] ?? Number.NaN) : Number.NaN,
  );
  const isNumbered = (index: number) => Number.isFinite(ordinals[index]);
  const rows = block.filter((_line, index) => isNumbered(index));
  if (rows.length < MIN_NUMBERED_ROWS) return false;

  const counted = ordinals.filter(Number.isFinite);
  const steps = counted.filter((ordinal, index) => index > 0 && ordinal === counted[index - 1] + 1).length;
  // Some numbers may be missing: 1, 2, 3, 4, 6 has three steps of four and passes, while 1, 2, 3,
  // 5 has two of three and doesn't.
  if (steps < COUNTING_SHARE * (counted.length - 1)) return false;

  const withFigures = rows.filter(
    ({ groups }) => groups.slice(1).filter(({ isNumeric }) => isNumeric).length >= 2,
  ).length;
  // Two or more numeric groups after the number speak for a real table; three such rows out of
  // five are enough.
  if (withFigures >= Math.ceil(rows.length / 2)) return false;

  const others = block.flatMap((line, index) => (isNumbered(index) ? [] : [{ ...line, index }]));
  // One to three ideographs alone right under a numbered line are taken for the tail of a wrapped
  // sentence, and then the rows needn't be long to count as a list.
  const hasWrappedEnd = others.some(
    ({ groups, index }) =>
      groups.length === 1 && /^[\u4e00-\u9fff]{1,3}$/.test(groups[0].text) && isNumbered(index - 1),
  );
  const inTwoGroups = rows.filter(({ groups }) => groups.length === 2).length;
  if (
    hasWrappedEnd &&
    others.every(({ groups }) => groups.length < 2) &&
    inTwoGroups >= TWO_GROUPS_SHARE * rows.length
  ) {
    return true;
  }
  // With three rows the share asks for 2.01, so all three must be prose; with four, three will do.
  return rows.filter(isProse).length >= PROSE_SHARE * rows.length;
}

/**
 * The group with the number is left out of the text, but the width is that of the whole line: at a
 * typical height of 10 it must reach 200.
 */
function isProse({ line, groups }: GroupedLine): boolean {
  const text = collapsedText(
    groups
      .slice(1)
      .map((group) => group.text)
      .join(' '),
  );
  const typicalHeight = median(line.tokens.map(({ bbox }) => bbox.height));
  return (
    text.length >= PROSE_LENGTH &&
    (text.match(/[\u4e00-\u9fff]/g)?.length ?? 0) >= PROSE_IDEOGRAPHS &&
    (text.match(/[，。；;：:,]/g)?.length ?? 0) >= PROSE_MARKS &&
    line.bbox.width >= PROSE_WIDTH * typicalHeight
  );
}
