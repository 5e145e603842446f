// Where the columns of a table lie that is drawn with signs. Converters count a Chinese character as two columns, simpler
// programs as one.

import type { TextSpan } from '#shared/entities/pii-match.ts';

export interface Line extends TextSpan {
  /** Without its line end. */
  text: string;
}

/** As terminals and converters count them. */
const WIDE =
  /[\u1100-\u115f\u2e80-\u303e\u3041-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\uffe0-\uffe6\u{1f300}-\u{1faff}\u{20000}-\u{3fffd}]/u;

export type Measure = (character: string) => number;
export const asDrawn: Measure = (character) => (WIDE.test(character) ? 2 : 1);
const asCounted: Measure = (character) => character.length;
export const MEASURES: readonly Measure[] = [asDrawn, asCounted];

export function widthOf(text: string, measure: Measure): number {
  let width = 0;
  for (const character of text) width += measure(character);
  return width;
}

/** In which columns these offsets of a line stand. They ascend. */
export function columnsAt(text: string, offsets: readonly number[], measure: Measure): number[] {
  let column = 0;
  return offsets.map((offset, index) => {
    column += widthOf(text.slice(offsets[index - 1] ?? 0, offset), measure);
    return column;
  });
}

export function linesOf(text: string, start = 0): Line[] {
  let at = start;
  return text.split('\n').map((written) => {
    const own = written.endsWith('\r') ? written.slice(0, -1) : written;
    const line = { text: own, start: at, end: at + own.length };
    at += written.length + 1;
    return line;
  });
}

const BORDER_SIGNS = /[^-=:─═ ]/g;
const BARS = /(?<!\\)[|│║]/g;

export const signsOf = (border: string): number[] =>
  Array.from(border.matchAll(BORDER_SIGNS), ({ index }) => index);

/** The bars in a row of a grid, as far as they stand below the signs of its border: a text may have some of its own. */
export function barsIn(text: string, border: string): number[] {
  const bars = Array.from(text.matchAll(BARS), ({ index }) => index);
  const places = new Set(signsOf(border));
  if (bars.length <= places.size) return bars;
  for (const measure of MEASURES) {
    const columns = columnsAt(text, bars, measure);
    const own = bars.filter((_, index) => places.has(columns[index]));
    if (own.length === places.size) return own;
  }
  return bars;
}

/**
 * Where in a line its columns begin. Nothing where a text stands across such a place, or before the first.
 * @param starts In columns, ascending.
 */
export function cutAtColumns(
  text: string,
  starts: readonly number[],
  measure: Measure,
): number[] | undefined {
  const cuts: number[] = [];
  let column = 0;
  let at = 0;
  let before = ' ';
  for (const character of text) {
    if (column > starts[cuts.length]) return undefined;
    if (column === starts[cuts.length]) {
      if (before.trim()) return undefined;
      cuts.push(at);
    }
    if (cuts.length === 0 && character.trim()) return undefined;
    before = character;
    column += measure(character);
    at += character.length;
  }
  while (cuts.length < starts.length) cuts.push(text.length);
  return cuts;
}
