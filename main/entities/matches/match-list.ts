import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';

interface Entry {
  order: number;
  match: PIIMatch;
  isRemoved: boolean;
}

const BUCKET_BITS = 7;

/** Matches in the order in which they were added, found again by their place in the text. */
export class MatchList {
  private readonly entries: Entry[] = [];
  private readonly buckets: (Entry[] | undefined)[];
  private readonly textLength: number;

  /** Spans are looked up as far as the text reaches, however far a faulty match says that it goes. */
  constructor(textLength: number) {
    this.textLength = textLength;
    this.buckets = new Array((textLength >> BUCKET_BITS) + 1);
  }

  addMatch(match: PIIMatch): void {
    const entry = { order: this.entries.length, match, isRemoved: false };
    this.entries.push(entry);
    // A match that was found in a picture may have no place in the text.
    if (!match.position) return;
    const last = this.lastBucket(match.position);
    for (let number = this.firstBucket(match.position); number <= last; number++) {
      const bucket = this.buckets[number];
      if (bucket) bucket.push(entry);
      else this.buckets[number] = [entry];
    }
  }

  /** Takes out a match that a look-up has returned. */
  remove(match: PIIMatch): void {
    const bucket = this.buckets[this.firstBucket(match.position)];
    const entry = bucket?.find((candidate) => candidate.match === match);
    if (entry) entry.isRemoved = true;
  }

  /** The matches of some types (of all, when none is named) that share a character with a span, oldest first. */
  overlapping(span: TextSpan, ...types: string[]): PIIMatch[] {
    const found: Entry[] = [];
    const first = this.firstBucket(span);
    const last = this.lastBucket(span);
    for (let number = first; number <= last; number++) {
      for (const entry of this.buckets[number] ?? []) {
        const { position, type } = entry.match;
        if (entry.isRemoved || position.start >= span.end || position.end <= span.start) continue;
        if (types.length > 0 && !types.includes(type)) continue;
        // A match that reaches into several buckets counts in the first one that is looked at.
        if (number === Math.max(first, this.firstBucket(position))) found.push(entry);
      }
    }
    return found.sort((a, b) => a.order - b.order).map(({ match }) => match);
  }

  inside(span: TextSpan, ...types: string[]): PIIMatch[] {
    return this.overlapping(span, ...types).filter((match) => contains(span, match.position));
  }

  hasSpan(span: TextSpan, ...types: string[]): boolean {
    return this.overlapping(span, ...types).some(
      ({ position }) => position.start === span.start && position.end === span.end,
    );
  }

  hasCopyOf({ type, original, position: { start, end } }: PIIMatch): boolean {
    const bucket = this.buckets[this.firstBucket({ start, end })];
    const isCopy = ({ match }: Entry) =>
      match.position.start === start &&
      match.position.end === end &&
      match.type === type &&
      match.original === original;
    return bucket?.some(isCopy) ?? false;
  }

  list(): PIIMatch[] {
    const matches: PIIMatch[] = [];
    for (const { match, isRemoved } of this.entries) if (!isRemoved) matches.push(match);
    return matches;
  }

  private firstBucket({ start }: TextSpan): number {
    return Math.max(0, start) >> BUCKET_BITS;
  }

  private lastBucket({ end }: TextSpan): number {
    return (Math.min(end, this.textLength) - 1) >> BUCKET_BITS;
  }
}

export function contains(outer: TextSpan, inner: TextSpan): boolean {
  return outer.start <= inner.start && inner.end <= outer.end;
}
