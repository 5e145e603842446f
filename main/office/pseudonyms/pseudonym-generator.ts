import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import {
  isPseudonymType,
  numberedToken,
  PSEUDONYM_TYPE_LABELS,
  type PseudonymToken,
  type PseudonymType,
} from '#shared/entities/pseudonym-token.ts';

const identityOf = (raw?: string | null): string => normalizeEntityIdentityText(raw);

/** Equal answers mean the same entity. One rule serves every type; callers still name what they pass. */
export const EntityIdentityNormalizer = {
  normalize: (_type: string, raw?: string | null, _context?: unknown): string => identityOf(raw),
  normalizeName: (raw?: string | null, _context?: unknown): string => identityOf(raw),
  normalizeOrg: (raw?: string | null, _context?: unknown): string => identityOf(raw),
  normalizePhone: identityOf,
  normalizeEmail: identityOf,
  normalizeIdCard: identityOf,
  normalizeBankCard: identityOf,
  normalizeAddress: identityOf,
  normalizeAmount: identityOf,
  normalizeMany: <T extends { type: string; raw: string }>(
    items: readonly T[],
    _context?: unknown,
  ): (T & { normalized: string })[] => items.map((item) => ({ ...item, normalized: identityOf(item.raw) })),
};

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

  getCounters(): Partial<Record<PseudonymType, number>> {
    return Object.fromEntries(this.#counters);
  }
}
