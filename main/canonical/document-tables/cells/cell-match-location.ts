// Where a match that was found in a table cell stands in the scanned text and on the page.

import type { TextSpan } from '#shared/entities/pii-match.ts';
import { boundsOfPoints, intersectionOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { joinBoxesByLine } from '#shared/geometry/joined-boxes.ts';
import { type CollapsedText, collapseLayoutText, compactLayoutText, rawSpan } from '../layout/layout-text.ts';
import { type LayoutToken, orderLayoutTokensByPhysicalLine } from '../layout/layout-tokens.ts';
import type { VisualTableCell } from '../visual/visual-table-records.ts';

/** How well the place of a match in the scanned text is confirmed. */
export type TextAnchorStatus = 'exact' | 'normalized' | 'bbox-only';

export type LocatableCell = Pick<VisualTableCell, 'text' | 'tokenIds'> & { bbox?: Rect };
type LocatableToken = Pick<LayoutToken, 'text' | 'bbox' | 'charBoxes'>;
type TokenMap = ReadonlyMap<string, LayoutToken>;

/**
 * The search goes at least 512 characters beyond the cell's text on either side, and 8 times the
 * compact length for texts longer than 64: 100 characters give 800.
 */
const SEARCH_DISTANCE = 512;
const SEARCH_LENGTHS = 8;

/**
 * Both sides are compared in compact form, so line breaks between tokens don't count. An empty
 * span fails at start < end, which keeps the 0 to 0 of a text that wasn't found from confirming
 * anything.
 */
export function spanMatchesText(fullText: string, text: string, { start, end }: TextSpan): boolean {
  return (
    Number.isFinite(start) &&
    start >= 0 &&
    start < end &&
    end <= fullText.length &&
    compactLayoutText(fullText.slice(start, end)) === compactLayoutText(text)
  );
}

export function classifyTextAnchorStatus(fullText: string, text: string, span: TextSpan): TextAnchorStatus {
  if (!spanMatchesText(fullText, text, span)) return 'bbox-only';
  return fullText.slice(span.start, span.end) === text ? 'exact' : 'normalized';
}

/** The occurrence between two places that begins nearest to a third one. */
export function findTextSpanNear(
  fullText: string,
  text: string,
  from: number,
  to: number,
  preferredStart: number,
): TextSpan | undefined {
  const wanted = compactLayoutText(text);
  const windowStart = Math.max(0, Math.floor(from));
  // Positions in the window count from windowStart, which is added back below. A negative end
  // would make slice count from the end of the text, hence the lower limit.
  const window = collapseLayoutText(fullText.slice(windowStart, Math.max(windowStart, Math.ceil(to))));
  // indexOf finds an empty string at any position, so a text that compacts to nothing has to leave
  // before the loop.
  if (!wanted) return undefined;
  let nearest: TextSpan | undefined;
  for (let at = window.text.indexOf(wanted); at >= 0; at = window.text.indexOf(wanted, at + 1)) {
    const { start, end } = rawSpan(window, at, wanted.length);
    const distance = Math.abs(windowStart + start - preferredStart);
    // Occurrences come in rising order, so once one is no nearer than the last, later ones aren't
    // either. On a tie the earlier one stays.
    if (nearest && distance >= Math.abs(nearest.start - preferredStart)) break;
    nearest = { start: windowStart + start, end: windowStart + end };
  }
  return nearest;
}

/** Texts further away than this belong to something else. */
export function searchDistanceOf(text: string): number {
  return Math.max(SEARCH_DISTANCE, SEARCH_LENGTHS * compactLayoutText(text).length);
}

interface CellToken {
  token: LayoutToken;
  collapsed: CollapsedText;
  /** Where its text begins in the collapsed text of the cell. */
  start: number;
}

interface CellText {
  tokens: CellToken[];
  text: string;
}

function readCell({ tokenIds }: LocatableCell, tokenById: TokenMap): CellText {
  let text = '';
  // Ids that the map lacks are dropped, so an empty map leaves a cell without tokens or text.
  const known = tokenIds.flatMap((id) => tokenById.get(id) ?? []);
  const tokens = orderLayoutTokensByPhysicalLine(known).map((token) => {
    const collapsed = collapseLayoutText(token.text);
    const start = text.length;
    text += collapsed.text;
    return { token, collapsed, start };
  });
  return { tokens, text };
}

/** Where the text stands in the cell's collapsed text, at the given place if it stands there. */
function placeInCell({ text }: CellText, wanted: string, cellCompactStart?: number): number {
  // A place of 0 is valid, hence the test for undefined. A place where the text doesn't stand
  // gives way to the first occurrence.
  const isThere =
    cellCompactStart !== undefined && cellCompactStart >= 0 && text.startsWith(wanted, cellCompactStart);
  return isThere ? cellCompactStart : text.indexOf(wanted);
}

/** The stretch of each token that a stretch of the cell's collapsed text covers. */
function coveredParts(
  { tokens }: CellText,
  start: number,
  end: number,
): { token: LayoutToken; part: TextSpan }[] {
  return tokens.flatMap(({ token, collapsed, start: tokenStart }) => {
    // With two tokens of 4 characters and a stretch from 2 to 8, the first token gives 2 to 4 and
    // the second, which begins at 4, gives 0 to 4. A token outside the stretch gets from >= to and
    // is left out. rawSpan then leads back to positions in token.text.
    const from = Math.max(start - tokenStart, 0);
    const to = Math.min(end - tokenStart, collapsed.text.length);
    return from < to ? [{ token, part: rawSpan(collapsed, from, to - from) }] : [];
  });
}

const hasOffset = (token: LayoutToken): token is LayoutToken & { globalTextStart: number } =>
  Number.isFinite(token.globalTextStart);

/** Start and end are 0 when the text isn't found. */
export function locateCellMatchSpan(
  cell: LocatableCell,
  text: string,
  tokenById: TokenMap,
  fullText: string,
  cellCompactStart?: number,
): TextSpan {
  const wanted = compactLayoutText(text);
  const content = readCell(cell, tokenById);
  if (!wanted) return { start: 0, end: 0 };
  // From the most precise to the loosest: the first two calculate the place from token offsets and
  // check it against the full text, the third searches around the cell when those offsets are
  // slightly off.
  return (
    spanInOneToken(content, wanted, fullText, cellCompactStart) ??
    spanAcrossTokens(content, wanted, fullText, cellCompactStart) ??
    spanNearCell(content, text, fullText) ?? { start: 0, end: 0 }
  );
}

function spanInOneToken(
  { tokens }: CellText,
  wanted: string,
  fullText: string,
  cellCompactStart?: number,
): TextSpan | undefined {
  for (const { token, collapsed, start } of tokens) {
    if (!hasOffset(token)) continue;
    const at = cellCompactStart === undefined ? collapsed.text.indexOf(wanted) : cellCompactStart - start;
    // A token that starts behind the given place makes this negative: place 6 in a token starting
    // at 8 is -2. startsWith reads that as 0 and could accept another occurrence.
    if (at < 0 || !collapsed.text.startsWith(wanted, at)) continue;
    const part = rawSpan(collapsed, at, wanted.length);
    const span = { start: token.globalTextStart + part.start, end: token.globalTextStart + part.end };
    if (spanMatchesText(fullText, wanted, span)) return span;
  }
  return undefined;
}

function spanAcrossTokens(
  content: CellText,
  wanted: string,
  fullText: string,
  cellCompactStart?: number,
): TextSpan | undefined {
  const at = placeInCell(content, wanted, cellCompactStart);
  if (content.tokens.length < 2 || at < 0) return undefined;
  const spans = coveredParts(content, at, at + wanted.length).flatMap(({ token, part }) =>
    hasOffset(token)
      ? [{ start: token.globalTextStart + part.start, end: token.globalTextStart + part.end }]
      : [],
  );
  if (spans.length === 0) return undefined;
  // What lies between the first and the last part is included, line breaks too. If text of another
  // cell stands in between, or a part at either end has no offset, the compact texts differ and
  // the span is dropped.
  const span = { start: spans[0].start, end: spans.at(-1)!.end };
  return spanMatchesText(fullText, wanted, span) ? span : undefined;
}

function spanNearCell({ tokens }: CellText, text: string, fullText: string): TextSpan | undefined {
  const placed = tokens.map(({ token }) => token).filter(hasOffset);
  if (placed.length === 0) return undefined;
  const start = Math.min(...placed.map(({ globalTextStart }) => globalTextStart));
  const end = Math.max(
    ...placed.map((token) => token.globalTextEnd ?? token.globalTextStart + token.text.length),
  );
  const distance = searchDistanceOf(text);
  return findTextSpanNear(fullText, text, start - distance, end + distance, start);
}

/** One box for each line of the cell on which the text stands; none when it isn't found. */
export function locateCellMatchBoxes(
  cell: LocatableCell,
  text: string,
  tokenById: TokenMap,
  cellCompactStart?: number,
): Rect[] {
  const wanted = compactLayoutText(text);
  if (!wanted) return [];
  const wholeCell = cell.bbox && wanted === compactLayoutText(cell.text) ? [cell.bbox] : [];
  const content = readCell(cell, tokenById);

  // Without a given place, a token that holds the whole text goes before an occurrence that runs
  // over two: for BC in the tokens AB and CBC it is the one inside the second token.
  // spanInOneToken prefers the same, so span and box agree.
  if (cellCompactStart === undefined) {
    const holder = content.tokens.find(({ collapsed }) => collapsed.text.includes(wanted));
    if (holder) {
      const part = rawSpan(holder.collapsed, holder.collapsed.text.indexOf(wanted), wanted.length);
      return clipToCell([boxOfPart(holder.token, part)], cell);
    }
  }
  const at = placeInCell(content, wanted, cellCompactStart);
  if (at < 0) return wholeCell;
  const parts = coveredParts(content, at, at + wanted.length);
  // Clipping comes before joining, so that a part outside the cell can't widen the box of a line.
  const boxes = clipToCell(
    parts.map(({ token, part }) => boxOfPart(token, part)),
    cell,
  );
  return boxes.length > 0 ? joinBoxesByLine(boxes) : wholeCell;
}

function boxOfPart(token: LayoutToken, { start, end }: TextSpan): Rect {
  return subBoxFromCharBoxes(token, start, end) ?? estimateSubBoxByCharWidth(token, start, end);
}

/** Like the estimate below, exported for callers outside the application. */
export function subBoxFromCharBoxes(token: LocatableToken, start: number, end: number): Rect | undefined {
  const charBoxes = token.charBoxes ?? [];
  const characters = collapseLayoutText(charBoxes.map(({ char }) => char ?? '').join(''));
  const target = compactLayoutText(token.text.slice(start, end));
  if (!target) return undefined;
  const expected = compactLayoutText(token.text.slice(0, start)).length;
  // The characters are first sought where the token's own text has them, which keeps repeated ones
  // apart. If recognition gave a different number of characters before them, the first occurrence
  // serves; if they are missing, the caller estimates.
  const at = characters.text.startsWith(target, expected) ? expected : characters.text.indexOf(target);
  if (at < 0) return undefined;
  const part = rawSpan(characters, at, target.length);
  let offset = 0;
  const covered = charBoxes.filter(({ char }) => {
    const from = offset;
    offset += char?.length ?? 0;
    // An entry counts as soon as it overlaps the part, so one that holds several characters is
    // taken whole. The offset moves on for uncovered entries too, to stay in step with the joined
    // text.
    return from < part.end && offset > part.start;
  });
  const bounds = boundsOfPoints(covered.flatMap(({ bbox }) => bbox ?? []));
  return Number.isFinite(bounds.width) ? bounds : undefined;
}

// Ideographs, their punctuation and full-width forms take the width of two letters.
const WIDE = /[\u2e80-\u9fff\uf900-\ufaff\uff01-\uff60]/g;

/**
 * Spreads the token's width over its characters by weight, 2 for wide ones and 1 for others. A公司
 * at 60 wide weighs 5, so 公司 starts 12 from the left and is 48 wide. An empty token or part counts
 * as weight 1, which avoids a division by zero and a box without width.
 */
export function estimateSubBoxByCharWidth(token: LocatableToken, start: number, end: number): Rect {
  const { x, y, width, height } = token.bbox;
  const weightOf = (text: string) => text.length + (text.match(WIDE)?.length ?? 0);
  const unit = width / (weightOf(token.text) || 1);
  return {
    x: x + unit * weightOf(token.text.slice(0, start)),
    y,
    width: Math.max(1, unit * (weightOf(token.text.slice(start, end)) || 1)),
    height,
  };
}

/**
 * A box that doesn't meet the cell is dropped, not shrunk to nothing. Without a bbox the boxes
 * pass unchanged.
 */
function clipToCell(boxes: readonly Rect[], { bbox }: LocatableCell): Rect[] {
  return boxes.flatMap((box) => (bbox ? (intersectionOf(box, bbox) ?? []) : box));
}
