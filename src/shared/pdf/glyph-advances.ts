// The library gives a piece of text one width. Where each of its characters stands follows from the glyphs.
import { compactText } from './compact-text.ts';

/** In font sizes. */
export interface GlyphStep {
  /** From the end of the glyph before it. */
  lead: number;
  width: number;
}

const UNITS_PER_EM = 1000;

/** One step for each code unit of the compact text of a text-showing operator. `spacing` is in font sizes. */
export function glyphSteps(glyphs: unknown, spacing: number): GlyphStep[] {
  const steps: GlyphStep[] = [];
  let lead = 0;
  for (const glyph of Array.isArray(glyphs) ? glyphs : []) {
    if (typeof glyph === 'number') {
      lead -= glyph / UNITS_PER_EM;
      continue;
    }
    const width = (Number(glyph?.width) || 0) / UNITS_PER_EM;
    const { length } = compactText(glyph?.unicode ?? '');
    for (let unit = 0; unit < length; unit++) steps.push({ lead: unit ? 0 : lead, width: width / length });
    lead = spacing + (length > 0 ? 0 : lead + width);
  }
  return steps;
}

/**
 * How far each character of a piece moves on, adding up to the piece's width; nothing when the steps aren't its own.
 * What the steps don't explain was moved between two operators: it goes to the blanks, or else to all alike.
 */
export function advancesOf(
  text: string,
  steps: readonly GlyphStep[],
  fontSize: number,
  width: number,
): number[] | undefined {
  const advances: number[] = [];
  const blanks: number[] = [];
  let next = 0;
  for (const character of text) {
    const own = steps.slice(next, next + compactText(character).length);
    if (own.length === 0) blanks.push(advances.length);
    else if (next > 0) advances[advances.length - 1] += own[0].lead * fontSize;
    advances.push(own.reduce((sum, step) => sum + step.width * fontSize, 0));
    next += own.length;
  }
  const total = advances.reduce((sum, advance) => sum + advance, 0);
  if (next !== steps.length || !(total > 0 && width > 0)) return undefined;
  if (blanks.length === 0 || total > width) return advances.map((advance) => (advance * width) / total);
  for (const index of blanks) advances[index] += (width - total) / blanks.length;
  return advances;
}
