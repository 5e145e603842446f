/**
 * Counts phrases that classify a text. A phrase is a pattern, or two patterns joined with "…": the second
 * then stands somewhere after the first on the same line (原告…诉称). Each pattern is searched forwards
 * only, so a long line that holds the first many times and the second never costs no more than any other.
 */
export function countPhrases(text: string, phrases: readonly string[]): number {
  const seekers = phrases.map((phrase) => new PhraseSeeker(text, phrase));
  let count = 0;
  let position = 0;
  for (;;) {
    let next: Found | undefined;
    for (const seeker of seekers) {
      const found = seeker.findFrom(position);
      if (found && (!next || found.start < next.start)) next = found;
    }
    if (!next) return count;
    count++;
    position = next.end;
  }
}

interface Found {
  start: number;
  end: number;
}

class PhraseSeeker {
  readonly #first: PatternSeeker;
  readonly #second: PatternSeeker | undefined;
  readonly #lineBreak: PatternSeeker;
  #found: Found | undefined;
  #done = false;

  constructor(text: string, phrase: string) {
    const [first, second] = phrase.split('…');
    this.#first = new PatternSeeker(text, first!);
    this.#second = second ? new PatternSeeker(text, second) : undefined;
    this.#lineBreak = new PatternSeeker(text, '[\n\r\u2028\u2029]');
  }

  findFrom(position: number): Found | undefined {
    if (this.#done || (this.#found && this.#found.start >= position)) return this.#found;
    this.#found = this.#search(position);
    this.#done = this.#found === undefined;
    return this.#found;
  }

  #search(position: number): Found | undefined {
    let from = position;
    for (;;) {
      const first = this.#first.findFrom(from);
      if (!first || !this.#second) return first;
      const second = this.#second.findFrom(first.end);
      if (!second) return undefined;
      const lineEnd = this.#lineBreak.findFrom(first.end)?.start ?? Number.POSITIVE_INFINITY;
      if (second.start < lineEnd) return { start: first.start, end: second.end };
      from = lineEnd;
    }
  }
}

/** Remembers its last hit, so that asking again from an earlier or equal place searches nothing. */
class PatternSeeker {
  readonly #text: string;
  readonly #pattern: RegExp;
  #hit: Found | null | undefined;

  constructor(text: string, pattern: string) {
    this.#text = text;
    this.#pattern = new RegExp(pattern, 'g');
  }

  findFrom(position: number): Found | undefined {
    if (this.#hit === null) return undefined;
    if (this.#hit && this.#hit.start >= position) return this.#hit;
    this.#pattern.lastIndex = position;
    const match = this.#pattern.exec(this.#text);
    this.#hit = match ? { start: match.index, end: match.index + match[0].length } : null;
    return this.#hit ?? undefined;
  }
}
