// Values that go on behind a tab, or in the next paragraph: some converters write every line of a page as a paragraph
// of its own. Such places are read once more without what cuts the value.

import { detectAmounts } from '#main/engine/amounts/contract-amounts.ts';
import { findLabelledPeople } from '#main/engine/names/stated/labelled-people.ts';
import { overlapFinder } from '#main/engine/text/overlap-finder.ts';
import { detectStructuredPiiMatches } from '#main/entities/formatting-scan.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';

interface Reading {
  /** The scanned text has no runs of blanks. */
  gap: RegExp;
  /** The two characters on either side of a gap within a value. */
  around: RegExp;
  /** What is read in place of the gap. */
  written: string;
  find: (text: string) => PIIMatch[];
}

const READINGS: readonly Reading[] = [
  {
    // The rules know a line end within a number.
    gap: / ?(?:\t|\n{2,}) ?/g,
    around: /[\dA-Za-z０-９¥￥壹贰叁肆伍陆柒捌玖拾佰仟万亿]/,
    written: '\n',
    find: findNumbers,
  },
  {
    gap: / ?(?:\t|\n+) ?/g,
    around: /^.[\u4e00-\u9fff·][\u4e00-\u9fff]/,
    written: '',
    find: findLabelledPeople,
  },
];

/** Without the sentence around it a telephone number can look like a sum. */
function findNumbers(text: string): PIIMatch[] {
  const numbers = detectStructuredPiiMatches(text);
  const numbersAt = overlapFinder(numbers, ({ position }) => position);
  return [...numbers, ...detectAmounts(text).filter(({ position }) => numbersAt(position).length === 0)];
}

const SENTENCE_END = /[\s。！？；，、：!?;,》”]/;
const WIDE = /[^\x00-\xff]/g;
/** Neither a heading nor the last line of a paragraph reaches the margin. */
const LEAST_SHARE = 0.9;
const SHORTEST_LINE = 12;
const NEIGHBOURS = 2;
/** How much of both sides is read: the label may stand before the value. */
const BEFORE = 90;
const AFTER = 70;
const SEPARATOR = '\n。\n';

/** Where a gap of the document stands in the text that is read, and what its two sides add to become places there. */
interface Joint extends TextSpan {
  from: number;
  before: number;
  behind: number;
}

/** Finds them outside of tables, whose cells are read as one text anyway. */
export function findWrappedValues(body: string, cells: readonly TextSpan[]): PIIMatch[] {
  return READINGS.flatMap((reading) => {
    const { text, joints } = joinGaps(body, cells, reading);
    if (joints.length === 0) return [];
    const found = reading.find(text).sort((a, b) => a.position.start - b.position.start);
    let next = 0;
    return found.flatMap((match) => {
      const { start, end } = match.position;
      while (joints[next + 1]?.from <= start) next++;
      const joint = joints[next];
      if (start >= joint.start || end <= joint.end) return [];
      const position = { start: start + joint.before, end: end + joint.behind };
      return [{ ...match, original: body.slice(position.start, position.end), position }];
    });
  });
}

function joinGaps(
  body: string,
  cells: readonly TextSpan[],
  { gap: gaps, around, written }: Reading,
): { text: string; joints: Joint[] } {
  const cellsAt = overlapFinder([...cells], (cell) => cell);
  const isFullLine = fullLineTest(body);
  const parts: string[] = [];
  const joints: Joint[] = [];
  let length = 0;
  for (const { 0: gap, index } of body.matchAll(gaps)) {
    const end = index + gap.length;
    const [last, first] = [body.charAt(index - 1), body.charAt(end)];
    if (!last || !first || SENTENCE_END.test(last) || SENTENCE_END.test(first)) continue;
    if (!around.test(body.slice(index - 2, index) + body.slice(end, end + 2))) continue;
    if (cellsAt({ start: index - 1, end: end + 1 }).length > 0) continue;
    if (gap.includes('\n\n') && !isFullLine(index)) continue;
    const upper = body
      .slice(Math.max(0, index - BEFORE), index)
      .split('\n')
      .at(-1)!;
    const lower = body.slice(end, end + AFTER).split(/[\n\t]/, 1)[0];
    const start = length + upper.length;
    const resumed = start + written.length;
    joints.push({ from: length, start, end: resumed, before: index - start, behind: end - resumed });
    const part = upper + written + lower + SEPARATOR;
    parts.push(part);
    length += part.length;
  }
  return { text: parts.join(''), joints };
}

/** Tells whether the paragraph that ends at a place is as wide as those around it. The places come in order. */
function fullLineTest(body: string): (end: number) => boolean {
  const lines = [...body.matchAll(/[^\n]+/g)].map(({ 0: line, index }) => ({
    end: index + line.trimEnd().length,
    width: (line.length + (line.match(WIDE)?.length ?? 0)) / 2,
  }));
  let at = 0;
  return (end) => {
    while (at < lines.length - 1 && lines[at].end < end) at++;
    const around = lines.slice(Math.max(0, at - NEIGHBOURS), at + NEIGHBOURS + 1);
    const widest = Math.max(...around.map(({ width }) => width));
    return lines[at].width >= Math.max(SHORTEST_LINE, LEAST_SHARE * widest);
  };
}
