// Finds a text on recognised pages and says where it stands. Blanks and capitals don't count, and of a sign that exists
// in two widths either will do.

import type { OcrSearchHit } from '#bridge/contract/image-review.ts';
import type { StoredOcrPage } from '#main/ocr/pages/ocr-data-cache.ts';
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import type { PageBox, Point } from '#shared/geometry/boxes.ts';
import { isWideChar } from '#shared/geometry/char-ranges.ts';
import { type OcrPageLine, readingDirectionOf } from '#shared/ocr-page.ts';
import { UNSEEN } from '#shared/unseen.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';

const BLANK = new RegExp(`[\\s${UNSEEN}]`);

/** A name is written over four lines at most. */
const WINDOW_LINES = 4;
/** In heights of the upper line: what stands farther below is another paragraph. */
const MAX_LINE_GAP = 2;

/** A text in the form in which it is searched, and for every character the place that it came from. */
interface SearchText {
  text: string;
  places: number[];
}

/** Empty for a blank. */
const fold = (character: string): string => (character === '。' ? '.' : normalizeRuleMatchText(character));

function toSearchText(characters: Iterable<string>): SearchText {
  const places: number[] = [];
  let text = '';
  let place = 0;
  for (const part of characters) {
    for (const character of part) {
      const folded = fold(character);
      text += folded;
      // A character outside the basic plane takes two code units.
      for (let unit = 0; unit < folded.length; unit += 1) places.push(place);
    }
    place += 1;
  }
  return { text, places };
}

function normalizeOcrSearchText(text: string): string {
  return toSearchText(text).text;
}

function findAll(text: string, needle: string): number[] {
  const starts: number[] = [];
  if (!needle) return starts;
  for (let at = text.indexOf(needle); at >= 0; at = text.indexOf(needle, at + needle.length)) starts.push(at);
  return starts;
}

function boxOf({ bbox }: OcrPageLine): PageBox {
  return { x: bbox?.x ?? 0, y: bbox?.y ?? 0, width: bbox?.width ?? 0, height: bbox?.height ?? 0 };
}

/** From the first to the last of some characters, whichever way the line runs. */
function spanOfCharacters(line: OcrPageLine, first: number, last: number): PageBox | undefined {
  const corners = [line.charBoxes?.[first]?.bbox, line.charBoxes?.[last]?.bbox];
  const [start, end] = corners;
  if (!start?.length || !end?.length) return undefined;
  const { x, y, width, height } = boundsOfPoints([...start, ...end]);
  return { x, y, width: Math.max(1, width), height: Math.max(1, height) };
}

/** Dots fill most of a line in a table of contents. */
const DOT_WIDTH = 0.6;

/** In narrow letters. */
function widthOf(text: string): number {
  const widthOfOne = (character: string) => (character === '.' ? DOT_WIDTH : isWideChar(character) ? 2 : 1);
  return [...text].reduce((sum, character) => sum + widthOfOne(character), 0);
}

/** Where a line begins and ends in the direction in which lines follow one another. */
function depthOf({ x, y, width, height }: PageBox, [across, down]: Point): { top: number; height: number } {
  if (down === 0) return { top: across > 0 ? y : -y - height, height };
  return { top: down < 0 ? x : -x - width, height: width };
}

/** A line that can be searched, with the box of each stretch of it. */
interface SearchLine {
  raw: string;
  text: string;
  box: PageBox;
  boxAt(start: number, end: number): PageBox;
}

function toSearchLine(line: OcrPageLine): SearchLine {
  const raw = line.text ?? '';
  const box = boxOf(line);
  const characters = line.charBoxes?.length
    ? toSearchText(line.charBoxes.map(({ char }) => char))
    : undefined;
  const { text } = characters ?? toSearchText(raw);
  const sliceAt = (start: number, end: number): PageBox => {
    const [across] = readingDirectionOf(line);
    if ((start === 0 && end === text.length) || across !== 1 || box.height > box.width) return box;
    const drawn = [...(characters ? text : raw)].filter((character) => !BLANK.test(character)).join('');
    const cell = box.width / Math.max(1, widthOf(drawn));
    const x = box.x + widthOf(drawn.slice(0, start)) * cell;
    return { ...box, x, width: Math.max(1, widthOf(drawn.slice(start, end)) * cell) };
  };
  return {
    raw,
    text,
    box,
    boxAt: (start, end) =>
      (characters && spanOfCharacters(line, characters.places[start], characters.places[end - 1])) ??
      sliceAt(start, end),
  };
}

const rounded = ({ x, y, width, height }: PageBox): PageBox => ({
  x: Math.round(x),
  y: Math.round(y),
  width: Math.round(width),
  height: Math.round(height),
});

type Hit = Pick<
  OcrSearchHit,
  | 'x'
  | 'y'
  | 'width'
  | 'height'
  | 'bboxes'
  | 'matchedLine'
  | 'matchedLineSearchStart'
  | 'matchedLineSearchEnd'
>;

function findInLine(line: OcrPageLine, needle: string): Hit[] {
  const searched = toSearchLine(line);
  const hitsIn = (candidate: SearchLine) =>
    findAll(candidate.text, needle).map((start) => {
      const end = start + needle.length;
      const place = { matchedLineSearchStart: start, matchedLineSearchEnd: end };
      return { ...rounded(candidate.boxAt(start, end)), matchedLine: candidate.raw, ...place };
    });
  const hits = hitsIn(searched);
  // The characters and the text of a line come from two steps of the recognition and may differ.
  if (hits.length > 0 || !line.charBoxes?.length) return hits;
  return hitsIn(toSearchLine({ ...line, charBoxes: undefined }));
}

function findAcrossLines(lines: readonly OcrPageLine[], needle: string): Hit[] {
  if (lines.length < 2) return [];
  const longest = lines.reduce((best, line) => (line.text?.length > best.text?.length ? line : best));
  const direction = readingDirectionOf(longest);
  const ordered = lines
    .map(toSearchLine)
    .map((line) => ({ ...line, ...depthOf(line.box, direction) }))
    .sort((a, b) => a.top - b.top);
  const hits: Hit[] = [];
  for (let first = 0; first < ordered.length - 1; first += 1) {
    const window = [ordered[first]];
    for (const next of ordered.slice(first + 1, first + WINDOW_LINES)) {
      const { top, height } = window.at(-1)!;
      if (next.top - (top + height) > MAX_LINE_GAP * height) break;
      window.push(next);
      hits.push(...findInWindow(window, needle));
    }
  }
  return hits;
}

function findInWindow(window: readonly SearchLine[], needle: string): Hit[] {
  const joined = window.map(({ text }) => text).join('');
  return findAll(joined, needle).flatMap((start) => {
    const end = start + needle.length;
    const touched: { line: SearchLine; from: number; to: number }[] = [];
    let offset = 0;
    for (const line of window) {
      const from = Math.max(0, start - offset);
      const to = Math.min(line.text.length, end - offset);
      if (from < to) touched.push({ line, from, to });
      offset += line.text.length;
    }
    // Within one line it was found before.
    if (touched.length < 2) return [];
    const bboxes = touched.map(({ line, from, to }) => rounded(line.boxAt(from, to)));
    const matchedLine = touched.map(({ line }) => line.raw).join('');
    const [{ from }] = touched;
    const place = { matchedLineSearchStart: from, matchedLineSearchEnd: from + needle.length };
    return [{ ...bboxes[0], bboxes, matchedLine, ...place }];
  });
}

export function searchOcrPages(pages: readonly StoredOcrPage[], searchText: string): OcrSearchHit[] {
  const needle = normalizeOcrSearchText(searchText);
  if (!needle) return [];
  const hits = new Map<string, OcrSearchHit>();
  for (const page of pages) {
    const { pageNumber, pageWidth, pageHeight, lines = [], words = [] } = page;
    const hasCharacters = lines.some(({ charBoxes }) => charBoxes?.length);
    const items = !hasCharacters && words.length > 0 ? words : lines;
    const found = [...items.flatMap((item) => findInLine(item, needle)), ...findAcrossLines(lines, needle)];
    for (const hit of found) {
      const boxes = hit.bboxes ?? [{ x: hit.x, y: hit.y, width: hit.width, height: hit.height }];
      const key = JSON.stringify([pageNumber, boxes]);
      if (hits.has(key)) continue;
      hits.set(key, { pageNumber, ...hit, ocrImageWidth: pageWidth, ocrImageHeight: pageHeight });
    }
  }
  return [...hits.values()];
}
