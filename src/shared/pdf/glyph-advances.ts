// The library gives a piece of text one width. How much of it each character takes follows from where it was drawn.
import type { Point } from '../geometry/boxes.ts';
import { compactText } from './compact-text.ts';
import type { TextLine } from './item-line.ts';
import type { CharacterPlace } from './text-pen.ts';

/** In font heights: the places of another piece with the same text are further off. */
const SAME_ORIGIN = 0.5;
const MAX_STEP_BACK = 0.2;

/**
 * How far each character of a piece moves on; nothing when the places aren't its own.
 * @param places One for each code unit of the compact text, in the space of the line.
 */
export function advancesOf(
  text: string,
  places: readonly CharacterPlace[],
  { origin, direction, length, fontHeight }: TextLine,
): number[] | undefined {
  const along = ([x, y]: Point) => (x - origin[0]) * direction[0] + (y - origin[1]) * direction[1];
  const advances: number[] = [];
  let next = 0;
  let passed = 0;
  let blanks = 0;
  const moveTo = (place: number): boolean => {
    // A gap belongs to the blanks in it, or else to the character before it.
    const gap = place - passed;
    for (let blank = 1; blank <= blanks; blank++)
      advances[advances.length - blank] = Math.max(0, gap / blanks);
    if (blanks === 0 && advances.length > 0) advances[advances.length - 1] += gap;
    const isInPlace = advances.length > 0 || Math.abs(gap) <= SAME_ORIGIN * fontHeight;
    passed = place;
    blanks = 0;
    return isInPlace && gap >= -MAX_STEP_BACK * fontHeight;
  };
  for (const character of text) {
    const own = places.slice(next, next + compactText(character).length);
    next += own.length;
    if (own.length === 0) {
      advances.push(0);
      blanks++;
      continue;
    }
    if (!moveTo(along(own[0][0]))) return undefined;
    const end = along(own[own.length - 1][1]);
    advances.push(Math.max(0, end - passed));
    passed = end;
  }
  if (blanks > 0) moveTo(Math.max(passed, length));
  const isWhole = next === places.length && advances.some((advance) => advance > 0);
  return isWhole ? advances.map((advance) => Math.max(0, advance)) : undefined;
}
