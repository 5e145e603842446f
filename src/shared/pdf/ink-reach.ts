// What a font draws outside the places of its characters, and a mask has to cover all the same.

import { clamp } from '../numbers.ts';

/** , and g hang below the baseline in every font, / and ， in some. */
const TAILED = /[gjpqyJQ@_$(),;/\\[\]{|}，；（）｛｝]/;
/** The serif of a first j stands before it, the hook of a last f behind it. */
const BEGINS_EARLY = /^[jJ]/;
const ENDS_LATE = /f$/;

const ASCENT = { standard: 0.9, least: 0.7, most: 0.98 };
/** Some fonts state 0 or a tenth, over which the heads of all characters would stay open. */
const LEAST_STATED = 0.5;
const IDEOGRAPH = /\p{Script=Han}/u;
const TOP_OF_IDEOGRAPHS = 0.86;

/** From the baseline, in font heights. */
export interface InkHeight {
  above: number;
  below: number;
}

/** How high above its baseline a line reaches, in font heights. `ink`: of its own glyphs, where those were looked at. */
export function ascentOf(text: string, { ascent = 0 }: { ascent?: number } = {}, ink?: InkHeight): number {
  const stated = ascent >= LEAST_STATED ? clamp(ascent, ASCENT.least, ASCENT.most) : ASCENT.standard;
  return Math.max(stated, ink?.above ?? (IDEOGRAPH.test(text) ? TOP_OF_IDEOGRAPHS : 0));
}

export interface InkReach {
  before: number;
  behind: number;
  /** From the baseline. */
  below: number;
}

/** In font heights, as far as the widest of the common fonts goes. Slanted print leans out of its place at the top. */
export function inkReachOf(text: string, slant = 0): InkReach {
  const below = TAILED.test(text) ? 0.28 : 0.1;
  return {
    before: (BEGINS_EARLY.test(text) ? 0.11 : 0) + slant * below,
    behind: (ENDS_LATE.test(text) ? 0.08 : 0) + slant * ASCENT.standard,
    below,
  };
}
