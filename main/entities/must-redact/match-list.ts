import type { PIIMatch, TextSpan } from '../../../src/shared/entities/pii-match.ts';

interface Entry {
  order: number;
  match: PIIMatch;
}

const BUCKET_BITS = 7;

/** Matches in the order in which they were added, found again by their place in the text. */
export class MatchList {
  private readonly entries = new Map<PIIMatch, Entry>();
  private readonly buckets = new Map<number, Entry[]>();
  private readonly textLength: number;
  private added = 0;

  /** Spans are looked up as far as the text reaches, however far a faulty match says that it goes. */
  constructor(textLength: number) {
    this.textLength = textLength;
  }

  addMatch(match: PIIMatch): void {
    const entry = { order: this.added++, match };
    this.entries.set(match, entry);
    // A match that was found in a picture may have no place in the text.
    if (!match.position) return;
    this.forEachBucket(match.position, (number) => {
      const bucket = this.buckets.get(number);
      if (bucket) bucket.push(entry);
      else this.buckets.set(number, [entry]);
    });
  }

  remove(match: PIIMatch): void {
    this.entries.delete(match);
  }

  /** The matches of some types (of all, when none is named) that share a character with a span, oldest first. */
  overlapping(span: TextSpan, ...types: string[]): PIIMatch[] {
    const found = new Set<Entry>();
    this.forEachBucket(span, (number) => {
      for (const entry of this.buckets.get(number) ?? []) {
        const { match } = entry;
        if (match.position.start >= span.end || match.position.end <= span.start) continue;
        if (types.length > 0 && !types.includes(match.type)) continue;
        if (this.entries.has(match)) found.add(entry);
      }
    });
    return [...found].sort((a, b) => a.order - b.order).map((entry) => entry.match);
  }

  inside(span: TextSpan, ...types: string[]): PIIMatch[] {
    return this.overlapping(span, ...types).filter((match) => contains(span, match.position));
  }

  hasSpan(span: TextSpan, ...types: string[]): boolean {
    return this.overlapping(span, ...types).some(
      ({ position }) => position.start === span.start && position.end === span.end,
    );
  }

  list(): PIIMatch[] {
    return [...this.entries.keys()];
  }

  private forEachBucket(span: TextSpan, visit: (number: number) => void): void {
    const start = Math.max(0, span.start);
    const last = (Math.min(span.end, this.textLength) - 1) >> BUCKET_BITS;
    for (let number = start >> BUCKET_BITS; number <= last; number++) visit(number);
  }
}

export function contains(outer: TextSpan, inner: TextSpan): boolean {
  return outer.start <= inner.start && inner.end <= outer.end;
}
