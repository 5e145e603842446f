import type { TextSpan } from '#shared/entities/pii-match.ts';

const BUCKET_SIZE = 256;

interface Entry<T> {
  span: TextSpan;
  item: T;
  order: number;
}

export function spansOverlap(a: TextSpan, b: TextSpan): boolean {
  return a.start < b.end && b.start < a.end;
}

export function spanContains(outer: TextSpan, inner: TextSpan): boolean {
  return outer.start <= inner.start && outer.end >= inner.end;
}

/**
 * Answers what lies at a stretch of text without going through all spans: the passes that spread a name
 * over a document ask this for every occurrence.
 */
export class SpanIndex<T = TextSpan> {
  readonly #buckets = new Map<number, Entry<T>[]>();
  #count = 0;

  add(span: TextSpan, item: T): void {
    const entry = { span: { start: span.start, end: span.end }, item, order: this.#count++ };
    for (const key of bucketsOf(span)) {
      const bucket = this.#buckets.get(key);
      if (bucket) bucket.push(entry);
      else this.#buckets.set(key, [entry]);
    }
  }

  overlaps(span: TextSpan): boolean {
    for (const key of bucketsOf(span)) {
      if (this.#buckets.get(key)?.some((entry) => spansOverlap(entry.span, span))) return true;
    }
    return false;
  }

  /** The item added first among those that share a character with the span. */
  firstOverlapping(span: TextSpan, accepts: (item: T) => boolean = () => true): T | undefined {
    let found: Entry<T> | undefined;
    for (const key of bucketsOf(span)) {
      for (const entry of this.#buckets.get(key) ?? []) {
        if (found && found.order <= entry.order) continue;
        if (spansOverlap(entry.span, span) && accepts(entry.item)) found = entry;
      }
    }
    return found?.item;
  }

  /** The item added first among those whose span covers the whole given span. */
  firstContaining(span: TextSpan, accepts: (item: T) => boolean = () => true): T | undefined {
    let found: Entry<T> | undefined;
    // A span that covers the whole stretch also stands in the bucket of its first character.
    for (const entry of this.#buckets.get(Math.floor(span.start / BUCKET_SIZE)) ?? []) {
      if (found && found.order < entry.order) continue;
      if (spanContains(entry.span, span) && accepts(entry.item)) found = entry;
    }
    return found?.item;
  }
}

/** Where something was found already. */
export function placesOf(findings: Iterable<{ position: TextSpan }>): SpanIndex {
  const places = new SpanIndex();
  for (const { position } of findings) places.add(position, position);
  return places;
}

function* bucketsOf({ start, end }: TextSpan): Generator<number> {
  const last = Math.floor(Math.max(start, end - 1) / BUCKET_SIZE);
  for (let key = Math.floor(start / BUCKET_SIZE); key <= last; key++) yield key;
}
