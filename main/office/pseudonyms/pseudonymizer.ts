import { isFullNameOfAlias } from '#shared/entities/org-alias.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import {
  normalizePseudonymType,
  type PseudonymToken,
  type PseudonymType,
} from '#shared/entities/pseudonym-token.ts';
import { textOf } from '#shared/unknown-values.ts';
import { EntityIdentityNormalizer, PseudonymGenerator } from './pseudonym-generator.ts';
import {
  PseudonymMappingRegistry,
  type PseudonymOccurrence,
  type PseudonymStats,
} from './pseudonym-registry.ts';

const ORG_FULLNAME_SUFFIX =
  /(?:公司|有限合伙|合伙企业|人民法院|人民检察院|律师事务所|法律服务所|会计师事务所|税务师事务所|仲裁委|委员会|管理局|公安局|司法局|分局|派出所|公证处|交易所|联合会|协会|中心|研究院|研究所|医院|大学|学院|学校|银行|支行|分行|信用社|集团)$/;

/** Detectors that read the full name where the document defines it. */
const TRUSTED_ORG_FULLNAME_SOURCE =
  /^(?:pattern2(?:\.5)?(?:-abbrev-definition|-fullname-definition)?|pattern1(?:\.5)?(?:-label-fullname)?|defined_in_document_abbrev|pattern1\.55-parenthesized-field-org|pattern-role-line-org)$/;

const MIN_FULL_NAME = 6;

interface PseudonymIdentity {
  type: PseudonymType;
  surface: string;
  key: string;
  identity: string;
  /** The token in the match, when there is one. */
  chosen: PseudonymToken | undefined;
}

/**
 * Gives the matches of one document their tokens: equal entities share one, and the tokens that the user
 * chose in review stay.
 */
export class Pseudonymizer {
  readonly #store: PseudonymMappingRegistry;
  readonly #generator = new PseudonymGenerator();

  constructor(store = new PseudonymMappingRegistry()) {
    this.#store = store;
  }

  apply(matches: readonly PIIMatch[], _context?: unknown): PIIMatch[] {
    // Every chosen token is known before the first one is generated, wherever in the document it stands.
    for (const match of matches) {
      const { type, identity, chosen } = this.#identify(match);
      if (match.meta?.pseudonym !== true || !chosen) continue;
      this.#store.set(type, identity, chosen, this.occurrenceFromMatch(match));
      this.reserveToken(chosen);
    }
    return matches.map((match) => this.applyToMatch(match));
  }

  applyToMatch(match: PIIMatch): PIIMatch {
    const { type, surface, key, identity, chosen } = this.#identify(match);
    const isChosen = match.meta?.pseudonym === true;
    // A range or a fuzzed figure that was chosen for an amount takes the place of a token.
    if (type === 'contract_amount' && !isChosen && match.meta?.mixedAction) return match;

    const kept = isChosen ? chosen : undefined;
    const token = kept ?? this.#store.get(type, identity) ?? this.#generator.generate(type);
    this.#store.set(type, identity, token, this.occurrenceFromMatch(match));
    return {
      ...match,
      masked: token,
      meta: {
        ...match.meta,
        pseudonym: true,
        pseudonymBaseType: type,
        normalized: identity,
        pseudonymKey: key,
        pseudonymKeySource: key === surface ? 'original' : 'trusted_full_name',
        pseudonymSource: kept ? textOf(match.meta?.pseudonymSource) || 'frontend' : 'engine',
      },
    };
  }

  /** The text that a restore puts back. */
  getSurfaceOriginal(match: PIIMatch): string {
    return textOf(match.meta?.restoreOriginal).trim() || match.original;
  }

  /** The text that names the entity: an abbreviation that the document defines goes by its full name. */
  getPseudonymKey(match: PIIMatch, surface: string): string {
    return this.getTrustedOrgFullName(match, surface) || surface || match.original;
  }

  getTrustedOrgFullName(match: PIIMatch, surface: string): string | undefined {
    if (match.type !== 'org_name') return undefined;
    const fullName = textOf(match.meta?.fullName).trim();
    const isFullName =
      fullName.length >= Math.max(MIN_FULL_NAME, surface.trim().length) &&
      ORG_FULLNAME_SUFFIX.test(fullName) &&
      isFullNameOfAlias(surface, fullName);
    const { definedInDocument, abbrevAnchor, source } = match.meta ?? {};
    const isTrusted =
      definedInDocument === true || abbrevAnchor === true || TRUSTED_ORG_FULLNAME_SOURCE.test(textOf(source));
    return isFullName && isTrusted ? fullName : undefined;
  }

  occurrenceFromMatch(match: PIIMatch): PseudonymOccurrence | undefined {
    const span = spanOf(match.position?.start, match.position?.end) ?? numericSpanOf(match);
    if (!span) return undefined;
    const { sourceFile, region, planVersion } = match.meta ?? {};
    return {
      ...span,
      ...(Number.isFinite(match.pageNumber) && { pageNumber: match.pageNumber }),
      ...(textOf(sourceFile) && { sourceFile }),
      ...(textOf(region) && { structureLocator: region }),
      ...(textOf(planVersion) && { planVersion: textOf(planVersion) }),
    };
  }

  exportMapping(sourceFile?: string): string {
    return this.#store.exportToJSON(sourceFile);
  }

  getStats(): PseudonymStats {
    return this.#store.getStats();
  }

  reset(): void {
    this.#store.clear();
    this.#generator.reset();
  }

  getStore(): PseudonymMappingRegistry {
    return this.#store;
  }

  getGenerator(): PseudonymGenerator {
    return this.#generator;
  }

  reserveToken(token?: PseudonymToken | null): void {
    this.#generator.reserve(token);
  }

  #identify(match: PIIMatch): PseudonymIdentity {
    const type = normalizePseudonymType(match.type);
    const surface = this.getSurfaceOriginal(match);
    const key = this.getPseudonymKey(match, surface);
    const identity = EntityIdentityNormalizer.normalize(type, key);
    return { type, surface, key, identity, chosen: textOf(match.masked).trim() || undefined };
  }
}

function spanOf(start: unknown, end: unknown): TextSpan | undefined {
  return Number.isFinite(start) && Number.isFinite(end)
    ? { start: start as number, end: end as number }
    : undefined;
}

/** Stored matches carry their offsets as texts at times. */
function numericSpanOf({ start, end }: { start?: unknown; end?: unknown }): TextSpan | undefined {
  const isGiven = (value: unknown) => value !== undefined && value !== null && value !== '';
  return isGiven(start) && isGiven(end) ? spanOf(Number(start), Number(end)) : undefined;
}
