import type { TextSpan } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';

/**
 * Where each literal stands, overlapping occurrences included. `findPatternMatches` leaves those out; any
 * such occurrence begins inside one that it reports, so only these places need a second look.
 */
export function findEveryOccurrence(text: string, literals: readonly string[]): Map<string, TextSpan[]> {
  const result = new Map<string, TextSpan[]>();
  for (const [literal, hits] of findPatternMatches(text, literals)) {
    const shifts = selfOverlaps(literal);
    const found: TextSpan[] = [];
    for (const hit of hits) {
      found.push({ start: hit.start, end: hit.end });
      for (const shift of shifts) {
        const start = hit.start + shift;
        if (text.startsWith(literal, start)) found.push({ start, end: start + literal.length });
      }
    }
    result.set(literal, found);
  }
  return result;
}

/** The distances at which a literal can begin again inside itself: 1 for "aa", none for most names. */
function selfOverlaps(literal: string): number[] {
  const shifts: number[] = [];
  for (let shift = 1; shift < literal.length; shift++) {
    if (literal.startsWith(literal.slice(shift))) shifts.push(shift);
  }
  return shifts;
}

export interface Container {
  text: string;
  /** Where the contained text stands first in this one. */
  index: number;
}

/** For each text, the longer texts of the list that hold it, in list order. */
export function findContainers(
  texts: readonly string[],
  containers: readonly string[],
): Map<string, Container[]> {
  const starts: number[] = [];
  let length = 0;
  for (const container of containers) {
    starts.push(length);
    length += container.length + 1;
  }
  const result = new Map<string, Container[]>();
  for (const [text, hits] of findPatternMatches(containers.join('\0'), texts)) {
    const holding: Container[] = [];
    let current = 0;
    let last = -1;
    for (const hit of hits) {
      while (current + 1 < starts.length && starts[current + 1] <= hit.start) current++;
      const container = containers[current];
      if (current === last || container.length <= text.length) continue;
      last = current;
      holding.push({ text: container, index: hit.start - starts[current] });
    }
    result.set(text, holding);
  }
  return result;
}
