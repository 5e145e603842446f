// For callers outside the application, which know the identity text of an entity by its type.
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';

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
