// Marks may overlap. Whatever writes or shows a masked text has to agree on what then stands there, so all of it goes by
// this rule: the longest mark is whole, what it leaves of another stands beside it, and none shows what another hides.
import type { TextSpan } from './entities/pii-match.ts';
import { freeParts } from './free-parts.ts';
import type { Replacement } from './replace-spans.ts';

/** Of a mark that lies under longer ones there is none. */
export interface MaskedPart<Mark extends Replacement> extends Replacement {
  mark: Mark;
}

/** In the order of the text, and without overlaps. */
export function maskedParts<Mark extends Replacement>(
  text: string,
  marks: readonly Mark[],
): MaskedPart<Mark>[] {
  return overlappingRuns(marks).flatMap((run) => {
    if (run.length > 1) return partsSideBySide(text, run);
    const [mark] = run;
    const { start, end, replacement } = mark;
    return [{ start, end, replacement, mark }];
  });
}

/** In the order of the text. A span that overlaps no other is a run by itself. */
export function overlappingRuns<Span extends TextSpan>(spans: readonly Span[]): Span[][] {
  const runs: Span[][] = [];
  let reach = Number.NEGATIVE_INFINITY;
  for (const span of [...spans].sort((a, b) => a.start - b.start || b.end - a.end)) {
    if (span.start < reach) runs[runs.length - 1].push(span);
    else runs.push([span]);
    reach = Math.max(reach, span.end);
  }
  return runs;
}

function partsSideBySide<Mark extends Replacement>(text: string, marks: readonly Mark[]): MaskedPart<Mark>[] {
  const from = marks[0].start;
  const shifted = ({ start, end }: TextSpan, by: number) => ({ start: start + by, end: end + by });
  const lengthOf = ({ start, end }: TextSpan) => end - start;
  const taken = new Uint8Array(marks.reduce((reach, { end }) => Math.max(reach, end), 0) - from);
  const longestFirst = [...marks].sort((a, b) => lengthOf(b) - lengthOf(a));
  const parts = longestFirst.flatMap((mark) => {
    const own = shifted(mark, -from);
    const free = freeParts(taken, own).map((part) => shifted(part, from));
    taken.fill(1, own.start, own.end);
    if (free.length === 0) return [];
    const whole = withoutHidden(text, mark, marks);
    return free.map((part) => {
      const count = [...text.slice(part.start, part.end)].length;
      const isRest = lengthOf(part) < lengthOf(mark) && isMask(mark);
      return { ...part, replacement: isRest ? '*'.repeat(count) : whole, mark };
    });
  });
  return parts.sort((a, b) => a.start - b.start);
}

const isMask = ({ replacement }: Replacement) => replacement.includes('*');

/** What stands for a mark that shares text with others: nothing in it shows what one of them hides. */
export function withoutHidden(text: string, mark: Replacement, others: readonly Replacement[]): string {
  const { start, end, replacement } = mark;
  const hidden = new Set<number>();
  for (const other of others) {
    // Nobody could put back a pseudonym that changes with what lies under it.
    const isUnder = start <= other.start && other.end <= end;
    if (other === mark || (isUnder && !isMask(mark))) continue;
    const isShown = shownBy(text, other);
    const last = Math.min(end, other.end);
    for (let at = Math.max(start, other.start); at < last; at++) if (!isShown(at)) hidden.add(at);
  }
  if (hidden.size === 0) return replacement;
  const { head, tail } = readableEnds(text, mark);
  const letters = new Set([...hidden].map((at) => signAt(text, at)));
  const isTelling = (sign: string) => letters.has(sign) && (isMask(mark) || !isFigure(sign));
  let written = '';
  let index = 0;
  for (const sign of replacement) {
    const fromEnd = replacement.length - index;
    const isHidden =
      index < head
        ? hidden.has(start + index)
        : fromEnd <= tail
          ? hidden.has(end - fromEnd)
          : isTelling(sign);
    written += isHidden ? '*' : sign;
    index += sign.length;
  }
  return written;
}

const signAt = (text: string, at: number) => String.fromCodePoint(text.codePointAt(at) ?? 0);

/** Those of a pseudonym only count, whichever figures it stands for. */
const isFigure = (sign: string) => /\d/.test(sign);

function shownBy(text: string, mark: Replacement): (at: number) => boolean {
  const { head, tail } = readableEnds(text, mark);
  const named = isMask(mark) ? undefined : namedBy(text, mark);
  return (at) => at < mark.start + head || at >= mark.end - tail || named?.has(at) === true;
}

/** Where the letters stand that a pseudonym tells: of 丁丁, 【丁某1】 tells one. */
function namedBy(text: string, { start, end, replacement }: Replacement): ReadonlySet<number> {
  const told = [...replacement].filter((sign) => !isFigure(sign));
  const named = new Set<number>();
  let at = start;
  for (const sign of text.slice(start, end)) {
    const place = told.indexOf(sign);
    if (place >= 0) {
      told.splice(place, 1);
      for (let unit = 0; unit < sign.length; unit++) named.add(at + unit);
    }
    at += sign.length;
  }
  return named;
}

/** How much a mask keeps of its text: 138****5678. Rare characters are two units long, and stay whole. */
function readableEnds(
  text: string,
  { start, end, replacement }: Replacement,
): { head: number; tail: number } {
  const most = Math.min(end - start, replacement.length);
  let head = 0;
  while (head < most && text[start + head] === replacement[head]) head++;
  if (head > 0 && isHighHalf(text, start + head - 1)) head--;
  let tail = 0;
  while (tail < most - head && text[end - 1 - tail] === replacement[replacement.length - 1 - tail]) tail++;
  if (tail > 0 && isHighHalf(text, end - tail - 1)) tail--;
  return { head, tail };
}

const isHighHalf = (text: string, at: number) => (text.codePointAt(at) ?? 0) > 0xffff;
