import {
  isPseudonymType,
  numberedToken,
  PSEUDONYM_TYPE_LABELS,
  type PseudonymToken,
  type PseudonymType,
} from '#shared/entities/pseudonym-token.ts';

/** Hands out the tokens of one document. A number that a reserved token already has is passed over. */
export class PseudonymGenerator {
  readonly #counters = new Map<PseudonymType, number>();
  readonly #reserved = new Set<PseudonymToken>();

  reserve(token?: PseudonymToken | null): void {
    if (token) this.#reserved.add(token);
  }

  generate(type: string): PseudonymToken {
    const key = isPseudonymType(type) ? type : 'other';
    let token: PseudonymToken;
    do {
      const count = (this.#counters.get(key) ?? 0) + 1;
      this.#counters.set(key, count);
      token = numberedToken(PSEUDONYM_TYPE_LABELS[key], count);
    } while (this.#reserved.has(token));
    this.#reserved.add(token);
    return token;
  }

  reset(): void {
    this.#counters.clear();
    this.#reserved.clear();
  }

  /** The last number of each type. */
  getCounters(): Partial<Record<PseudonymType, number>> {
    return Object.fromEntries(this.#counters);
  }
}
