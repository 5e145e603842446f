// Text that runs down the page with wide gaps is recognised as one line for each character, in which nobody finds a name.
import type { PdfOcrLine } from '#main/canonical/pdf/source-pages.ts';
import { boundingBoxOfBoxes, centreXOf, centreYOf, cornersOf } from '#shared/geometry/box-math.ts';
import { compactText } from '#shared/pdf/compact-text.ts';

const CHARACTER = /^\p{Script=Han}$/u;
const MIN_CHARACTERS = 4;
/** From one character to the next, in sizes of their boxes. The rows of a table are further apart. */
const STEP = { min: 0.5, max: 1.6 };
const MAX_SHIFT = 0.3;
const SAME_ROW = 0.25;
/** So many characters of a table's column have words beside them. */
const IN_ROWS = 0.6;

const isCharacter = ({ text }: PdfOcrLine): boolean => CHARACTER.test(compactText(text));
const sizeOf = ({ bbox }: PdfOcrLine): number => Math.max(bbox.width, bbox.height);

function follows(upper: PdfOcrLine, lower: PdfOcrLine): boolean {
  const size = Math.max(sizeOf(upper), sizeOf(lower));
  const step = (centreYOf(lower.bbox) - centreYOf(upper.bbox)) / size;
  const shift = Math.abs(centreXOf(lower.bbox) - centreXOf(upper.bbox)) / size;
  return step >= STEP.min && step <= STEP.max && shift <= MAX_SHIFT;
}

function isColumnOfTable(stack: readonly PdfOcrLine[], lines: readonly PdfOcrLine[]): boolean {
  const words = lines.filter((line) => !isCharacter(line));
  const inRows = stack.filter((line) =>
    words.some(({ bbox }) => Math.abs(centreYOf(bbox) - centreYOf(line.bbox)) <= SAME_ROW * sizeOf(line)),
  );
  return inRows.length >= IN_ROWS * stack.length;
}

const joined = (stack: readonly PdfOcrLine[]): PdfOcrLine => ({
  ...stack[0],
  text: stack.map(({ text }) => compactText(text)).join(''),
  bbox: boundingBoxOfBoxes(stack.map(({ bbox }) => bbox)),
  charBoxes: stack.map(({ text, bbox }) => ({ char: compactText(text), bbox: cornersOf(bbox) })),
});

export function joinStackedLines(lines: readonly PdfOcrLine[]): PdfOcrLine[] {
  const open = lines.filter(isCharacter).sort((a, b) => centreYOf(a.bbox) - centreYOf(b.bbox));
  const result = new Map(lines.map((line) => [line, line]));
  while (open.length >= MIN_CHARACTERS) {
    const stack = [open.shift()!];
    for (let at = 0; at < open.length; at++) {
      if (follows(stack.at(-1)!, open[at])) stack.push(...open.splice(at--, 1));
    }
    if (stack.length < MIN_CHARACTERS || isColumnOfTable(stack, lines)) continue;
    for (const line of stack.slice(1)) result.delete(line);
    result.set(stack[0], joined(stack));
  }
  return [...result.values()];
}
