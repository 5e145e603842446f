// Where the characters of a line stand. The model tells which they are and about when it saw them; the widths of
// type and the ink of the line tell the rest.
import type { OcrCharBox } from '#main/ocr/ocr-result.ts';
import type { Point } from '#shared/geometry/boxes.ts';
import type { Span } from './line-decoding.ts';
import { greysOf, type Raster } from './raster.ts';

const INK_BELOW_GREY = 160;
const TRACE_OF_INK = 0.2;
const WORD_CHARACTER = /^[A-Za-z0-9&$%]$/;
/** A border beside a number is read as one, and would take half of its first digit. */
const BORDER = '|';
const LETTER_OR_DIGIT = /^[A-Za-z0-9]$/;
const DIGIT = /^\d$/;
/** East Asian wide and fullwidth characters, such as 甲, 。 and Ａ. */
const WIDE =
  /[\u1100-\u115f\u2e80-\u303e\u3041-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe10-\ufe19\ufe30-\ufe6f\uff01-\uff60\uffe0-\uffe6\u{20000}-\u{3fffd}]/u;
/** Their ink stands in the left half of their cell. */
const LEFT_HUNG = /[，。、：；]/;
/** The share of its cell up to which such a mark has ink. At the end of a line nothing more is seen of it. */
const HUNG_INK = 0.35;
/** In line heights, of which a character takes about 0.7. */
const MIN_GUTTER = 0.45;
/** Half of such a mark is blank, and no part of a gutter. */
const CLOSING_MARK = /[，。、；：！？）》〉】」』”]/;
const OPENING_MARK = /[（《〈【「『“]/;
const MARK_BLANK = 0.4;
/** How far, in line heights, the model may see a character from the middle of its share of the line. */
const MAX_DRIFT = 0.2;

/** In line heights: a character, and what may be one that was left out. */
const CHARACTER = 0.7;
const MIN_UNREAD = 0.5;
const MAX_UNREAD = 0.9;
/** Of the darkest column. The line below the field of a form has less. */
const UNREAD_INK = 0.2;

interface Reach {
  before?: number;
  behind?: number;
}

/** What is known of a line's image, in its own pixels. */
export interface LineInk {
  /** Pixels of the characters in each column, smoothed. */
  profile: Float32Array;
  height: number;
  /** The columns that one time frame of the model stands for. */
  frameWidth: number;
}

export function inkProfile(image: Raster): Float32Array {
  const greys = greysOf(image);
  const { width } = image;
  // White on a dark ground, as on a dark screen or in the head of a table.
  const isInverted = 2 * greys.filter((grey) => grey < INK_BELOW_GREY).length > greys.length;
  const counts = new Float32Array(width);
  for (const [at, grey] of greys.entries()) {
    if (isInverted ? grey > 255 - INK_BELOW_GREY : grey < INK_BELOW_GREY) counts[at % width]++;
  }
  return counts.map((count, column) => ((counts[column - 1] ?? 0) + count + (counts[column + 1] ?? 0)) / 3);
}

/** The model tends to drop the space between Latin words. Two digits need a closer look. */
export function insertDroppedSpaces(spans: Span[], ink: LineInk): Span[] {
  if (ink.height < 6 || ink.profile.length < 16) return spans;
  const minGap = Math.max(3, 0.18 * ink.height);
  const gaps = blanksOf(ink, minGap).map(([start, end]) => (start + end) / 2 / ink.frameWidth);
  const out: Span[] = [];
  let next = 0;
  for (const span of spans) {
    for (; next < gaps.length && gaps[next] <= span.first; next++) {
      const pair = [out.at(-1)?.char ?? '', span.char];
      if (!pair.every((char) => WORD_CHARACTER.test(char)) || pair.every((char) => DIGIT.test(char)))
        continue;
      const frame = Math.round(gaps[next]);
      out.push({ char: ' ', first: frame, last: frame });
    }
    out.push(span);
  }
  return out;
}

/** The runs of empty columns, as [start, end). */
function blanksOf({ profile }: LineInk, minWidth: number): [start: number, end: number][] {
  const peak = profile.reduce((a, b) => Math.max(a, b), 0);
  const zero = peak > 0 ? Math.max(0.6, 0.02 * peak) : 1;
  const blanks: [number, number][] = [];
  let start = 0;
  for (let column = 0; column <= profile.length; column++) {
    if (column < profile.length && profile[column] <= zero) continue;
    if (column - start >= minWidth) blanks.push([start, column]);
    start = column + 1;
  }
  return blanks;
}

/** A part of a line, beside which is a blank that may be the gutter between two columns. */
export interface InkRun {
  /** Its characters are those from `first` to before `end`. */
  first: number;
  end: number;
  /** In shares of the line's length. */
  from: number;
  to: number;
}

export function inkRunsOf(spans: readonly Span[], ink: LineInk): InkRun[] {
  const { profile, height, frameWidth } = ink;
  const visible = spans.flatMap(({ char, first, last }, index) =>
    char.trim() ? { char, index, centre: ((first + last + 1) / 2) * frameWidth } : [],
  );
  const centres = visible.map(({ centre }) => centre);
  let [from, to] = inkedColumns(profile, centres);
  let first = 0;
  const runs: InkRun[] = [];
  const close = (last: number, edge: number) => {
    const blank = CLOSING_MARK.test(visible[last].char) ? MARK_BLANK * height : 0;
    runs.push({
      first: visible[first].index,
      end: visible[last].index + 1,
      from: from / profile.length,
      to: Math.min(1, (edge + blank) / profile.length),
    });
  };
  for (const [start, end] of blanksOf(ink, MIN_GUTTER * height)) {
    const next = centres.findIndex((centre) => centre > start);
    // Too faint to have left ink in the profile.
    if (centres[next] < end) continue;
    if (next < 0) {
      // What follows is a stroke of the next column.
      to = Math.min(to, start);
      break;
    }
    if (next > first) {
      const marks = [CLOSING_MARK.test(visible[next - 1].char), OPENING_MARK.test(visible[next].char)];
      const least = MIN_GUTTER + MARK_BLANK * marks.filter(Boolean).length;
      if (end - start < least * height) continue;
      close(next - 1, start);
      first = next;
    }
    from = end;
  }
  close(visible.length - 1, to);
  return runs;
}

/** `quad` begins at the corner where the text does, however the line is turned in the image. */
export function characterBoxes(quad: readonly Point[], spans: readonly Span[], ink: LineInk): OcrCharBox[] {
  const columns = characterBounds(spans, ink);
  const unread = unreadInk(spans, ink);
  const between = (a: Point, b: Point, share: number): Point => [
    Math.round((a[0] + (b[0] - a[0]) * share) * 100) / 100,
    Math.round((a[1] + (b[1] - a[1]) * share) * 100) / 100,
  ];
  const top = (share: number) => between(quad[0], quad[1], share);
  const bottom = (share: number) => between(quad[3], quad[2], share);
  return spans.map(({ char }, index) => {
    const start = Math.min(columns[index], unread[index]?.before ?? columns[index]) / ink.profile.length;
    const last = Math.max(columns[index + 1], unread[index]?.behind ?? 0) / ink.profile.length;
    const end = Math.max(last, start + 0.001);
    return { char, bbox: [top(start), top(end), bottom(end), bottom(start)] };
  });
}

/**
 * How far, in columns, the box of a character reaches over a rare one beside it that the model doesn't know and leaves out. The
 * mask on a name has to cover all of it, whichever of its characters were read.
 */
function unreadInk(spans: readonly Span[], { profile, height, frameWidth }: LineInk): Reach[] {
  const reaches: Reach[] = spans.map(() => ({}));
  const visible = spans.flatMap(({ char, first, last }, index) => {
    const half = ((WIDE.test(char) && !LEFT_HUNG.test(char) ? 1 : 0.5) * CHARACTER * height) / 2;
    return char.trim() ? { index, half, centre: ((first + last + 1) / 2) * frameWidth } : [];
  });
  const peak = profile.reduce((a, b) => Math.max(a, b), 0);
  for (let at = 1; at < visible.length; at++) {
    const [left, right] = [visible[at - 1], visible[at]];
    const [from, to] = [Math.round(left.centre + left.half), Math.round(right.centre - right.half)];
    if (to - from < MIN_UNREAD * height) continue;
    const inked = profile.subarray(from, to).filter((ink) => ink > UNREAD_INK * peak).length;
    if (inked < (to - from) / 2) continue;
    reaches[left.index].behind = Math.min(to, from + MAX_UNREAD * height);
    reaches[right.index].before = Math.max(from, to - MAX_UNREAD * height);
  }
  return reaches;
}

function characterBounds(spans: readonly Span[], { profile, height, frameWidth }: LineInk): number[] {
  const weights = spans.map(({ char }, index) => {
    if (index === spans.length - 1 && LEFT_HUNG.test(char)) return HUNG_INK;
    if (char === BORDER) return 0.15;
    return WIDE.test(char) ? 1 : char.trim() ? 0.5 : 0.32;
  });
  const centres = spans.map(({ first, last }) => ((first + last + 1) / 2) * frameWidth);
  const [start, end] = inkedColumns(profile, centres);
  const unit = (end - start) / weights.reduce((a, b) => a + b, 0);
  const bounds = [start];
  for (const weight of weights) bounds.push(bounds[bounds.length - 1] + weight * unit);

  // Shares by width alone slide off their characters behind a blank in a form or a narrow bracket.
  const drifts = centres.some(
    (centre, k) => Math.abs(centre - (bounds[k] + bounds[k + 1]) / 2) > MAX_DRIFT * height,
  );
  if (drifts || isLatinRow(spans)) {
    for (let k = 1; k < spans.length; k++) {
      const lead = LEFT_HUNG.test(spans[k].char) ? weights[k] / 2 : weights[k];
      const share = weights[k - 1] / (weights[k - 1] + lead);
      const bound = centres[k - 1] + (centres[k] - centres[k - 1]) * share;
      bounds[k] = Math.min(end, Math.max(bounds[k - 1], bound));
    }
  }
  // The frame of a narrow space may reach into the next character, whose mask has to begin before it.
  const inked = centres.map((centre, k) => (spans[k].char.trim() ? centre : 0));
  snapToValleys(bounds, inked, profile, Math.max(2, Math.trunc(unit * 0.3)));
  return bounds;
}

/** The whole line when the ink leaves out a character, as with grey print beside black. */
function inkedColumns(profile: Float32Array, centres: readonly number[]): [number, number] {
  const start = profile.findIndex((ink) => ink > TRACE_OF_INK);
  const end = profile.findLastIndex((ink) => ink > TRACE_OF_INK) + 1;
  return [
    start < 0 || centres[0] < start ? 0 : start,
    centres[centres.length - 1] > end ? profile.length : end,
  ];
}

function isLatinRow(spans: readonly Span[]): boolean {
  const visible = spans.filter(({ char }) => char.trim());
  return (
    visible.length >= 8 &&
    2 * visible.filter(({ char }) => LETTER_OR_DIGIT.test(char)).length >= visible.length
  );
}

/** Moves each inner bound that cuts through ink to the nearest column with clearly less. */
function snapToValleys(bounds: number[], centres: number[], profile: Float32Array, reach: number): void {
  for (let k = 1; k < bounds.length - 1; k++) {
    const column = Math.min(profile.length - 1, Math.trunc(bounds[k]));
    const low = Math.max(1, column - reach);
    const high = Math.min(profile.length - 1, column + reach);
    if (high <= low || profile[column] <= TRACE_OF_INK) continue;
    const valley = Math.min(...profile.subarray(low, high));
    let nearest = Number.POSITIVE_INFINITY;
    for (let x = low; x < high; x++) {
      if (profile[x] <= valley + 0.01 && Math.abs(x - column) < Math.abs(nearest - column)) nearest = x;
    }
    if (
      profile[nearest] < 0.7 * profile[column] &&
      nearest > Math.max(bounds[k - 1], centres[k - 1]) &&
      nearest < bounds[k + 1]
    ) {
      bounds[k] = nearest;
    }
  }
}
