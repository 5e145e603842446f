import type { RestoreFallback } from '#shared/pseudonym-table.ts';

/**
 * The originals of tokens that stood for different texts, handed out place by place. A queue is used only when the
 * document has as many places as it has originals: out of step, it would put each text into another's place.
 */
export class OriginalQueues {
  readonly fallbacks: RestoreFallback[] = [];
  readonly #queues = new Map<string, Iterator<string, undefined>>();

  /** `found`: the token of every place that will be restored. */
  constructor(queues: Iterable<[string, readonly string[]]>, found: Iterable<string>) {
    const counts = new Map<string, number>();
    for (const token of found) counts.set(token, (counts.get(token) ?? 0) + 1);
    for (const [token, originals] of queues) {
      const documentCount = counts.get(token) ?? 0;
      const mappingCount = originals.length;
      if (mappingCount === 0) continue;
      if (documentCount === mappingCount) this.#queues.set(token, originals.values());
      else this.fallbacks.push({ token, reason: 'occurrence-count-mismatch', documentCount, mappingCount });
    }
  }

  get size(): number {
    return this.#queues.size;
  }

  next(token: string): string | undefined {
    return this.#queues.get(token)?.next().value;
  }
}
