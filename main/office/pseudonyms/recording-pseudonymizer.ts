// For callers outside the application: a pseudonymizer that also tells which token each entity has received, and where.
// `exportMapping` answers the originals in the clear.
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type { PseudonymToken } from '#shared/entities/pseudonym-token.ts';
import { textOf } from '#shared/unknown-values.ts';
import type { PseudonymGenerator } from './pseudonym-generator.ts';
import {
  PseudonymMappingRegistry,
  type PseudonymOccurrence,
  type PseudonymStats,
} from './pseudonym-registry.ts';
import {
  type PseudonymIdentity,
  Pseudonymizer,
  surfaceOriginalOf,
  trustedFullNameOf,
} from './pseudonymizer.ts';

/**
 * Adds a registry to the inherited token assignment. `tokenOf` asks the registry first, and
 * `applyToMatch` writes each result back, so a registry filled by an earlier run keeps its tokens
 * in this one.
 */
export class RecordingPseudonymizer extends Pseudonymizer {
  readonly #store: PseudonymMappingRegistry;

  constructor(store = new PseudonymMappingRegistry()) {
    super();
    this.#store = store;
    // Needed here as well as in `apply`, because `applyToMatch` can be called directly.
    this.#reserveKnown();
  }

  /**
   * `_context` is accepted but has no effect.
   */
  override apply(matches: readonly PIIMatch[], _context?: unknown): PIIMatch[] {
    // The registry is shared with the caller and may have gained entries since the last run.
    this.#reserveKnown();
    return super.apply(matches);
  }

  /**
   * The inherited `apply` calls this for each match, so recording happens once per match. Applying
   * the same match again counts as another occurrence.
   */
  override applyToMatch(match: PIIMatch): PIIMatch {
    const result = super.applyToMatch(match);
    const { pseudonymBaseType: type, normalized } = result.meta ?? {};
    // An amount with an action of its own comes back as it was.
    if (result !== match && type && result.masked) {
      // For a known entity this raises the count and keeps the first token, even if the match
      // carries another chosen one.
      this.#store.set(type, normalized ?? '', result.masked, this.occurrenceFromMatch(match));
    }
    return result;
  }

  getSurfaceOriginal(match: PIIMatch): string {
    return surfaceOriginalOf(match);
  }

  getPseudonymKey(match: PIIMatch, surface: string): string {
    return this.getTrustedOrgFullName(match, surface) || surface || match.original;
  }

  getTrustedOrgFullName(match: PIIMatch, surface: string): string | undefined {
    return trustedFullNameOf(match, surface);
  }

  /**
   * Answers undefined without a usable span; the registry then still counts the occurrence but
   * stores no position.
   */
  occurrenceFromMatch(match: PIIMatch): PseudonymOccurrence | undefined {
    // `position` must hold real numbers. Only the offsets on the match itself may be numeric
    // texts.
    const span = spanOf(match.position?.start, match.position?.end) ?? numericSpanOf(match);
    if (!span) return undefined;
    const { sourceFile, region, planVersion } = (match.meta ?? {}) as Record<string, unknown>;
    return {
      ...span,
      ...(Number.isFinite(match.pageNumber) && { pageNumber: match.pageNumber }),
      ...(textOf(sourceFile) && { sourceFile: textOf(sourceFile) }),
      ...(textOf(region) && { structureLocator: textOf(region) }),
      ...(textOf(planVersion) && { planVersion: textOf(planVersion) }),
    };
  }

  exportMapping(sourceFile?: string): string {
    return this.#store.exportToJSON(sourceFile);
  }

  getStats(): PseudonymStats {
    return this.#store.getStats();
  }

  /**
   * All three must be emptied together: a token left in the registry would be found again by
   * `tokenOf`, although the generator could hand out its number anew. This clears a registry that
   * the caller passed in, too.
   */
  reset(): void {
    this.tokens.clear();
    this.generator.reset();
    this.#store.clear();
  }

  /**
   * The live registry, not a copy: changes to it affect the next lookup.
   */
  getStore(): PseudonymMappingRegistry {
    return this.#store;
  }

  getGenerator(): PseudonymGenerator {
    return this.generator;
  }

  /**
   * Only keeps the number from being generated; it ties the token to no entity.
   */
  reserveToken(token?: PseudonymToken | null): void {
    this.generator.reserve(token);
  }

  /**
   * The registry wins even over a token chosen in review. `applyToMatch` still leaves that chosen
   * token in its own match.
   */
  protected override tokenOf(entity: PseudonymIdentity, chosen?: PseudonymToken): PseudonymToken {
    return this.#store.get(entity.type, entity.identity) ?? super.tokenOf(entity, chosen);
  }

  /** A store that was filled before may hold a number that would come next. */
  #reserveKnown(): void {
    for (const { pseudonym } of this.#store.getAll()) this.generator.reserve(pseudonym);
  }
}

function spanOf(start: unknown, end: unknown): TextSpan | undefined {
  return Number.isFinite(start) && Number.isFinite(end)
    ? { start: start as number, end: end as number }
    : undefined;
}

/** Stored matches carry their offsets as texts at times. */
function numericSpanOf({ start, end }: { start?: unknown; end?: unknown }): TextSpan | undefined {
  // `Number(null)` is 0, which would pass as a real offset, so missing values are ruled out before
  // the conversion.
  const isGiven = (value: unknown) => value !== undefined && value !== null && value !== '';
  // Texts '12' and '15' give the span 12 to 15; a text that is no number becomes NaN, which
  // `spanOf` rejects.
  return isGiven(start) && isGiven(end) ? spanOf(Number(start), Number(end)) : undefined;
}
