import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import { isFullNameOfAlias } from '#shared/entities/org-alias.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import {
  normalizePseudonymType,
  type PseudonymToken,
  type PseudonymType,
} from '#shared/entities/pseudonym-token.ts';
import { spellingOfKey } from '#shared/entities/spelling.ts';
import { textOf } from '#shared/unknown-values.ts';
import { PseudonymGenerator } from './pseudonym-generator.ts';

const ORG_FULLNAME_SUFFIX =
  /(?:公司|有限合伙|合伙企业|人民法院|人民检察院|律师事务所|法律服务所|会计师事务所|税务师事务所|仲裁委|委员会|管理局|公安局|司法局|分局|派出所|公证处|交易所|联合会|协会|中心|研究院|研究所|医院|大学|学院|学校|银行|支行|分行|信用社|集团)$/;

/** Detectors of earlier versions, in stored reviews: they read the full name where the document defines it. */
const TRUSTED_ORG_FULLNAME_SOURCE =
  /^(?:pattern2(?:\.5)?(?:-abbrev-definition|-fullname-definition)?|pattern1(?:\.5)?(?:-label-fullname)?|defined_in_document_abbrev|pattern1\.55-parenthesized-field-org|pattern-role-line-org)$/;

const MIN_FULL_NAME = 6;

export interface PseudonymIdentity {
  type: PseudonymType;
  surface: string;
  /** The text that names the entity: an abbreviation that the document defines goes by its full name. */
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
  /** The first one of an entity stays. */
  protected readonly tokens = new Map<string, PseudonymToken>();
  protected readonly generator = new PseudonymGenerator();

  apply(matches: readonly PIIMatch[]): PIIMatch[] {
    // Every chosen token is known before the first one is generated, wherever in the document it stands.
    for (const match of matches) {
      const found = identify(match);
      if (match.meta?.pseudonym !== true || !found.chosen) continue;
      this.tokenOf(found, found.chosen);
      this.generator.reserve(found.chosen);
    }
    return matches.map((match) => this.applyToMatch(match));
  }

  applyToMatch(match: PIIMatch): PIIMatch {
    const found = identify(match);
    const { type, surface, key, identity, chosen } = found;
    const isChosen = match.meta?.pseudonym === true;
    // A range or a fuzzed figure that was chosen for an amount takes the place of a token.
    if (type === 'contract_amount' && !isChosen && match.meta?.mixedAction) return match;

    const kept = isChosen ? chosen : undefined;
    return {
      ...match,
      masked: kept ?? this.tokenOf(found),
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

  protected tokenOf({ type, identity }: PseudonymIdentity, chosen?: PseudonymToken): PseudonymToken {
    const key = spellingOfKey(`${type}:${identity}`);
    const token = this.tokens.get(key) ?? chosen ?? this.generator.generate(type);
    this.tokens.set(key, token);
    return token;
  }
}

/** The text that a restore puts back. */
export function surfaceOriginalOf(match: PIIMatch): string {
  return textOf(match.meta?.restoreOriginal).trim() || match.original;
}

function identify(match: PIIMatch): PseudonymIdentity {
  const surface = surfaceOriginalOf(match);
  const key = trustedFullNameOf(match, surface) || surface;
  return {
    type: normalizePseudonymType(match.type),
    surface,
    key,
    identity: normalizeEntityIdentityText(key),
    chosen: textOf(match.masked).trim() || undefined,
  };
}

export function trustedFullNameOf({ type, meta }: PIIMatch, surface: string): string | undefined {
  if (type !== 'org_name') return undefined;
  const fullName = textOf(meta?.fullName).trim();
  const isFullName =
    fullName.length >= Math.max(MIN_FULL_NAME, surface.trim().length) &&
    ORG_FULLNAME_SUFFIX.test(fullName) &&
    isFullNameOfAlias(surface, fullName);
  const isTrusted =
    meta?.definedInDocument === true || TRUSTED_ORG_FULLNAME_SOURCE.test(textOf(meta?.source));
  return isFullName && isTrusted ? fullName : undefined;
}
