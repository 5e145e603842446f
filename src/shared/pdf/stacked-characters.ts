// Many programs write vertical text with an ordinary font, one character below the other. Read row by row, a page of it
// makes no sense.
import { compactText } from './compact-text.ts';
import type { PdfStructureItem } from './text-item-roles.ts';

const MIN_CHARACTERS = 3;
/** In font heights. Lines that hold one character each, as in a narrow cell, are further apart. */
const STEP = { min: 0.9, max: 1.12 };
const MAX_SHIFT = 0.1;
/** From the baseline to the top of a character. */
const ASCENT = 0.88;
const WIDE = /[^\u0000-\u02ff]/;

function isSingle({ role, str, isVertical }: PdfStructureItem): boolean {
  const text = compactText(str);
  return role === 'body' && !isVertical && text.length === 1 && WIDE.test(text);
}

/** How far the second stands below the first, in font heights; nothing when it doesn't continue it. */
function stepDown(upper: PdfStructureItem, lower: PdfStructureItem): number | undefined {
  const [a, b, c, d, x, y] = upper.transform;
  const isSameFont =
    upper.fontName === lower.fontName && [a, b, c, d].every((entry, at) => entry === lower.transform[at]);
  const size = Math.hypot(c, d);
  if (!isSameFont || !(size > 0)) return undefined;
  const [dx, dy] = [lower.transform[4] - x, lower.transform[5] - y];
  const shift = Math.abs(dx * d - dy * c) / size ** 2;
  const step = -(dx * c + dy * d) / size ** 2;
  return shift <= MAX_SHIFT && step >= STEP.min && step <= STEP.max ? step : undefined;
}

function joined(stack: readonly PdfStructureItem[], steps: readonly number[]): PdfStructureItem {
  const [first] = stack;
  const [a, b, c, d, x, y] = first.transform;
  const size = Math.hypot(c, d);
  const advances = [...steps, 1].map((step) => step * size);
  return {
    ...first,
    str: stack.map(({ str }) => str.trim()).join(''),
    transform: [a, b, c, d, x + a / 2 + ASCENT * c, y + b / 2 + ASCENT * d],
    height: advances.reduce((sum, advance) => sum + advance, 0),
    advances,
    isVertical: true,
  };
}

export function joinStackedCharacters(items: readonly PdfStructureItem[]): PdfStructureItem[] {
  const result: PdfStructureItem[] = [];
  for (let from = 0; from < items.length; ) {
    const steps: number[] = [];
    for (let at = from + 1; at < items.length && isSingle(items[at - 1]) && isSingle(items[at]); at++) {
      const step = stepDown(items[at - 1], items[at]);
      if (step === undefined) break;
      steps.push(step);
    }
    const end = steps.length + 1 >= MIN_CHARACTERS ? from + steps.length + 1 : from + 1;
    result.push(end > from + 1 ? joined(items.slice(from, end), steps) : items[from]);
    from = end;
  }
  return result;
}
