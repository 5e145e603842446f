// From the recognition model's probabilities, a row of classes for each time frame, to the characters of a line.

/** A character with the first and the last frame in which it was seen. */
export interface Span {
  char: string;
  first: number;
  last: number;
}

export interface DecodedLine {
  spans: Span[];
  confidence: number;
}

/** Class 0 is the blank, and class i the character at i - 1. */
export function decodeLine(
  probabilities: Float32Array,
  classes: number,
  characters: readonly string[],
): DecodedLine {
  const spans: Span[] = [];
  let sum = 0;
  let previous = 0;
  for (let frame = 0; frame * classes < probabilities.length; frame++) {
    const start = frame * classes;
    let best = 0;
    let highest = probabilities[start];
    // They add up to 1, so nothing beats a half.
    for (let index = 1; index < classes && highest <= 0.5; index++) {
      if (probabilities[start + index] > highest) {
        highest = probabilities[start + index];
        best = index;
      }
    }
    const char = best > 0 && characters[best - 1];
    if (char && best === previous) spans[spans.length - 1].last = frame;
    else if (char) {
      spans.push({ char, first: frame, last: frame });
      sum += highest;
    }
    previous = best;
  }
  return { spans, confidence: spans.length > 0 ? sum / spans.length : 0 };
}

const DIGIT = /[0-9０-９]/;
const MISREAD_NUMBER = /[0-9０-９θ]{6,}/g;

/** The line of a table before its number is read as a bracket or as |, and only behind the latter a number is known. */
const BEHIND_RULE = /^\[\d[\d.,]*$/;

/** Digits that stand apart, as in the boxes of a form, are read as 139７θ８46215, which no rule knows as a number. */
export function withPlainNumbers(spans: readonly Span[]): Span[] {
  const read = spans.map(({ char }) => (char.length === 1 ? char : ' ')).join('');
  if (BEHIND_RULE.test(read)) return spans.map((span, at) => (at === 0 ? { ...span, char: '|' } : span));
  const mended = read.replace(MISREAD_NUMBER, (run) => (DIGIT.test(run) ? run.replaceAll('θ', '0') : run));
  return spans.map((span, at) => (span.char === 'θ' ? { ...span, char: mended[at] } : span));
}

/** Of several readings of a line the best has the highest. Read the wrong way, it gives few characters or unsure ones. */
export function worthOf(confidence: number, length: number): number {
  return confidence ** 3 * Math.sqrt(length);
}
