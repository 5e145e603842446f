// Gives the findings of a scanned page their boxes. A finding that can't be placed stays one, marked "missing".
import { findEmailOccurrenceForPosition } from '#main/entities/document-occurrences.ts';
import { contains } from '#main/entities/matches/match-list.ts';
import {
  checkAddressBoxCapacity,
  localSpan,
  mapScannedPositionMatch,
  ocrImageFields,
  overlapsSpan,
  type ScannedPageContext,
  spanWrapsInsideOcrLine,
  toUnrotatedPage,
  widened,
} from '#main/ocr/pages/match-location.ts';
import { toOcrRect } from '#main/ocr/pages/ocr-items.ts';
import type { PIIMatch, PIIMatchMeta, TextSpan } from '#shared/entities/pii-match.ts';
import { areaOf, bottomOf, clipRect, isValidRect, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { estimatedBoxes, exactBoxes, type LineEntry, type PageWords } from './line-boxes.ts';
import { entitySearchKey, isCheckedType, isNameLike, labelLength, toSearchForm } from './search-key.ts';
import { calibratePunctuationWidth, findKeySpan } from './text-widths.ts';

/**
 * Puts the findings of recognised text onto the page picture. Building the mapper measures the
 * page once, and the function it returns then sends each finding down one of three routes: a known
 * table cell, a name that runs over lines, or the general placing. The general route looks for the
 * text by offsets, then by value, then as an e-mail address, and prefers character boxes to
 * estimates, which may have to pass further checks. Nested findings can be dropped only after
 * mapping, since that compares boxes.
 */
const MAX_PAGE_SHARE = 0.25;
/**
 * How far an inner box may stick out on a side and still count as inside, in the units of the
 * boxes.
 */
const NESTING_SLACK = 4;

interface PageGeometry extends PageWords {
  context: ScannedPageContext;
  lines: LineEntry[];
}

/**
 * A stretch of one line, where `local` counts from the start of that line and not of the page
 * text.
 */
interface Part {
  line: LineEntry;
  local: TextSpan;
}

/** In the picture that was read. */
interface Placing {
  boxes: Rect[];
  notes?: Partial<PIIMatchMeta>;
}

/** Measures the page once, for all its findings. */
export function createOcrBoxMapper(context: ScannedPageContext): (match: PIIMatch) => PIIMatch {
  const lines = context.ranges.flatMap(({ itemIndex, start, end }) => {
    // A line without a usable rectangle drops out here. `partsByOffsets` relies on this to notice
    // that a finding is only partly covered.
    const item = context.items[itemIndex];
    const rect = toOcrRect(item.bbox);
    return rect ? { item, text: item.text, rect, start, end } : [];
  });
  const words = context.items
    .flatMap((item) => item.words ?? [])
    .flatMap(({ text, bbox }) => {
      const rect = toOcrRect(bbox);
      return rect ? { text, rect, searchText: toSearchForm(text) } : [];
    });
  const page = { context, lines, words, punctuationWeight: calibratePunctuationWidth(words) };
  return (match) => mapMatchToOcrBoxes(match, page);
}

function mapMatchToOcrBoxes(match: PIIMatch, page: PageGeometry): PIIMatch {
  const { context } = page;
  const { pageNumber } = context.page;
  // Earlier boxes come off first, so a finding that ends up missing doesn't keep a stale one.
  // `place` still reads the old box from `match`.
  const { bbox: _box, bboxes: _boxes, ...kept } = match.meta;
  const meta = { ...kept, ...ocrImageFields(context.page), pageNumber };
  const boxFields = (boxes: readonly Rect[]) => {
    // Clipping uses the size of the picture that was read, so it has to come before the turn into
    // the unrotated page.
    const onPage = boxes.map((box) => toUnrotatedPage(inPicture(box, context), context));
    return { ...(onPage.length > 0 && { bbox: onPage[0] }), ...(onPage.length > 1 && { bboxes: onPage }) };
  };
  const cell = match.meta.visualTableBBox;
  if (cell) {
    // The order matters: the cell overwrites `bbox`, while `bboxes` stays as the list gave it,
    // because a single cell yields no `bboxes`.
    const place = { ...boxFields(match.meta.visualTableBboxes ?? []), ...boxFields([cell]) };
    const anchor = { anchorStatus: 'ok', anchorReason: 'visual_table_cell' };
    return { ...match, ...place, pageNumber, meta: { ...meta, ...place, ...anchor } };
  }
  // These names skip `place`, and with it the limits on area and width.
  if (isWrappedName(match, context)) return mapScannedPositionMatch(match, context);
  const { boxes, notes } = place(match, page);
  // Review and export know a finding without a place by its anchor status.
  const status =
    boxes.length > 0
      ? { bboxMappingStatus: 'mapped' }
      : { bboxMappingStatus: 'missing', anchorStatus: 'missing' as const };
  return { ...match, pageNumber, meta: { ...meta, ...notes, ...boxFields(boxes), ...status } };
}

function inPicture(box: Rect, { coordinateWidth, coordinateHeight }: ScannedPageContext): Rect {
  return clipRect(box, coordinateWidth, coordinateHeight);
}

function isWrappedName({ type, position }: PIIMatch, { items, ranges }: ScannedPageContext): boolean {
  if (type !== 'org_name' && !isNameLike(type)) return false;
  const touched = ranges.filter((range) => overlapsSpan(range, position));
  return touched.length > 1 || spanWrapsInsideOcrLine(position, items, touched);
}

function place(match: PIIMatch, page: PageGeometry): Placing {
  const { context } = page;
  // A box that came with the finding is the last resort, used only when no line yields one.
  const given = match.meta.bbox && isPlausible(match.meta.bbox, context) ? [match.meta.bbox] : [];
  // Undefined means that the offsets don't fit the text, so the value is searched for. An empty
  // list means that they fit but some of the text has no box, and then `??` stops the search by
  // value.
  let parts = partsByOffsets(match, page) ?? partsByKey(match, page);
  if (parts.length === 0 && given.length === 0) parts = partsByEmail(match, page);
  const exact = parts.map(({ line, local }) => exactBoxes(line, local));
  const found = parts.flatMap(
    ({ line, local }, at) => exact[at] ?? estimatedBoxes(line, local, match.type, page),
  );
  const boxes = (found.length > 0 ? found : given).map((box) => inPicture(widened(box), context));
  // On a page of 1000 by 1400 pixels the limit is 350,000 square pixels. One box above it, or one
  // that isn't valid, rejects the whole finding.
  const maxArea = MAX_PAGE_SHARE * context.page.width * context.page.height;
  if (boxes.some((box) => !isValidRect(box) || areaOf(box) > maxArea)) return { boxes: [] };
  // Character boxes are where the characters are; only an estimate has to be plausible.
  const isExact = found.length > 0 && exact.every(Boolean);
  return isExact || boxes.length === 0 ? { boxes } : checkEstimate(match, boxes);
}

/** The finding's part in each line that it runs over, if the page text bears out its offsets. */
function partsByOffsets(
  { position, original }: PIIMatch,
  { context, lines }: PageGeometry,
): Part[] | undefined {
  const text = context.text.slice(position.start, position.end);
  // Blanks are ignored, so a number broken over two lines still agrees with its value.
  if (withoutSpace(text) !== withoutSpace(original)) return undefined;
  const span = { start: position.start + labelLength(text), end: position.end };
  const parts = lines
    .filter((line) => overlapsSpan(line, span))
    .map((line) => ({ line, local: localSpan(span, line) }));
  // If an address runs over two lines and the second has no box, only the first line's text is
  // joined here, the comparison fails, and no part is returned.
  const covered = parts.map(({ line, local }) => line.text.slice(local.start, local.end)).join('');
  // Half of it masked would look like all of it.
  return withoutSpace(covered) === withoutSpace(context.text.slice(span.start, span.end)) ? parts : [];
}

/** The line at the finding's start if it holds the key, else the longest that does. */
function partsByKey(match: PIIMatch, { lines }: PageGeometry): Part[] {
  const key = entitySearchKey(match);
  const { start } = match.position;
  const hits = lines.flatMap((line) => {
    // The finding's start is counted from this line, so it is negative for a line that begins
    // after it.
    const local = findKeySpan(line.text, key, match.type, start - line.start);
    return local ? { line, local } : [];
  });
  const anchor =
    hits.find(({ line }) => line.start <= start && start < line.end) ??
    hits.sort((a, b) => b.line.text.length - a.line.text.length)[0];
  return anchor ? [anchor] : [];
}

/** An address that was read otherwise than it stands there is the one at the finding's place. */
function partsByEmail({ type, position, original }: PIIMatch, { lines }: PageGeometry): Part[] {
  const line = type === 'email' && lines.find((line) => contains(line, position));
  if (!line) return [];
  const place = localSpan(position, line);
  const email = findEmailOccurrenceForPosition(line.text, place.start, original);
  // `email.end` is the last character itself, not the place after it, hence `<` here and the + 1
  // below.
  if (!email || email.start >= place.end || email.end < place.start) return [];
  // Half of it masked would look like all of it.
  const local = { start: Math.min(email.start, place.start), end: Math.max(email.end + 1, place.end) };
  return [{ line, local }];
}

function isPlausible(box: Rect, { coordinateWidth, coordinateHeight }: ScannedPageContext): boolean {
  // Loose on purpose of clipping later: with a limit of 1000, a start from -200 to 1200 and a size
  // up to 1500 pass.
  const fits = (start: number, size: number, limit: number) =>
    start >= -0.2 * limit && start <= 1.2 * limit && size <= 1.5 * limit;
  return (
    isValidRect(box) && fits(box.x, box.width, coordinateWidth) && fits(box.y, box.height, coordinateHeight)
  );
}

function checkEstimate(match: PIIMatch, boxes: Rect[]): Placing {
  if (!isCheckedType(match.type)) return { boxes };
  const bboxCoverage = checkAddressBoxCapacity(match.original, boxes);
  if (!bboxCoverage.valid) return { boxes: [], notes: { bboxCoverage } };
  if (!isNameLike(match.type)) return { boxes, notes: { bboxCoverage } };
  const count = Math.max(1, (entitySearchKey(match) || match.original).length);
  // Two characters at height 20 allow 20 * 2 * 1.9 = 76, so the floor of 80 decides; three allow
  // 114. The boxes measured here are already widened and clipped.
  if (boxes.length === 1 && boxes[0].width <= Math.max(80, boxes[0].height * count * 1.9)) {
    return { boxes, notes: { bboxCoverage } };
  }
  return { boxes: [], notes: { bboxCoverage, bboxRejectedReason: 'name_bbox_oversized_or_multiline' } };
}

/** Drops a finding when a longer one overlaps it in the text and covers all its boxes. */
export function dropNestedMatches(matches: readonly PIIMatch[]): PIIMatch[] {
  const boxesOf = ({ meta }: PIIMatch) => meta.bboxes ?? (meta.bbox ? [meta.bbox] : []);
  const lengths = matches.map(({ original }) => withoutSpace(original).length);
  return matches.filter((match, index) => {
    const boxes = boxesOf(match);
    // Of two equally long findings the earlier one wins, so that copies can't drop each other.
    const covers = (other: PIIMatch, at: number) =>
      (lengths[at] > lengths[index] || (lengths[at] === lengths[index] && at < index)) &&
      overlapsSpan(match.position, other.position) &&
      boxes.every((box) => boxesOf(other).some((outer) => liesInside(box, outer)));
    // Findings without a box are kept first, because `every` over no boxes would call them
    // covered.
    return boxes.length === 0 || !matches.some(covers);
  });
}

function liesInside(box: Rect, outer: Rect): boolean {
  // Positive where the box sticks out at the left, top, right or bottom. An overhang of 3 is
  // within the slack, one of 5 isn't.
  const overhangs = [
    outer.x - box.x,
    outer.y - box.y,
    rightOf(box) - rightOf(outer),
    bottomOf(box) - bottomOf(outer),
  ];
  return Math.max(...overhangs) <= NESTING_SLACK;
}
