/*
 * Ranks findings that compete for one place and judges what counts as an organisation name.
 * compareMatchStrength goes from special cases for names and numbers through type priority and
 * confidence to length, and the first telling difference decides. The forced and manual levels lie
 * far above the type priorities, so they win wherever the comparison reaches that step. The
 * organisation tests also serve to accept names and to split merged ones.
 */
import type { TextEntityType } from '#shared/entities/entity-type.ts';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import {
  isRuleSetForceDetectMatch,
  isWorkspaceCorrectionForceDetectMatch,
} from '#shared/user-rules/forced-finding.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { isUserSource } from '#shared/workspace/finding-origin.ts';
import { words } from '../word-matching.ts';
import { contains } from './match-list.ts';
import { matchSpan } from './match-location.ts';

/**
 * Also the value for types that the table doesn't list.
 */
const OTHER_PRIORITY = 50;
const PRIORITIES: Record<TextEntityType | 'mobile', number> = {
  id_card: 100,
  cert_no: 96,
  bank_card: 95,
  uscc: 90,
  phone: 85,
  mobile: 85,
  website_url: 84,
  email: 82,
  contract_amount: 78,
  case_number: 74,
  patent_no: 73,
  filing_no: 73,
  name_cn: 70,
  org_name: 66,
  address: 62,
  wechat_id: OTHER_PRIORITY,
  plate_cn: OTHER_PRIORITY,
  securities_account: OTHER_PRIORITY,
  other: OTHER_PRIORITY,
};
const MATCH_TYPE_PRIORITY: ReadonlyMap<string, number> = new Map(Object.entries(PRIORITIES));

/** 1000050001202305061122334455: a table may take the number of a payment for its amount, which the user may want to see. */
const TOO_LONG_FOR_AMOUNT = /^\d{16,}$/;

/** Of two findings of one of these types the longer one has all the digits. */
const LONGER_IS_STRONGER = new Set(['contract_amount', 'id_card', 'bank_card', 'uscc']);

/**
 * 0.92 against 0.90 is no real difference, so length decides. Such a tolerance isn't transitive:
 * the comparison suits pairs, not sorting.
 */
const TELLING_CONFIDENCE_GAP = 0.03;

const ENGLISH_ORG_SUFFIXES = new Set(
  words('co ltd limited inc llc llp plc gmbh ag kg corp corporation company group holdings pte'),
);

/**
 * At least two characters must precede the ending: 甲乙公司 passes, 甲公司 doesn't.
 */
const ORG_NAME =
  /^[一-龥A-Za-z0-9（）()·-]{2,40}(?:公司|集团|银行|法院|检察院|公安局|事务所|律所|委员会|研究院|学校|医院|中心|厂|店)$/;

export function looksLikeOrgName(text: string): boolean {
  return ORG_NAME.test(withoutSpace(text));
}

function matchPriority(match: PIIMatch): number {
  if (isWorkspaceCorrectionForceDetectMatch(match)) return 1200;
  if (isRuleSetForceDetectMatch(match)) return 1100;
  if (match.meta?.manual === true || isUserSource(match.meta?.operationSource?.trim())) return 1000;
  // Only an original of nothing but digits is demoted, from 78 to 50; a decimal point or a
  // currency sign keeps the full priority.
  if (match.type === 'contract_amount' && TOO_LONG_FOR_AMOUNT.test(match.original ?? ''))
    return OTHER_PRIORITY;
  return MATCH_TYPE_PRIORITY.get(match.type) ?? OTHER_PRIORITY;
}

export function matchConfidence({ confidence }: PIIMatch): number {
  // Numeric strings are accepted; a missing or unreadable confidence counts as 0.
  return Number.isFinite(Number(confidence)) ? Number(confidence) : 0;
}

/** Positive when `a` is the stronger of two findings at the same place. */
export function compareMatchStrength(a: PIIMatch, b: PIIMatch): number {
  const spanOfA = matchSpan(a);
  const spanOfB = matchSpan(b);
  // Without both places there is no winner.
  if (!spanOfA || !spanOfB) return 0;
  const longer = spanOfA.end - spanOfA.start - (spanOfB.end - spanOfB.start);

  // A readable name inside a longer unreadable one wins here, before length could favour the
  // longer one.
  if (a.type === 'org_name' && b.type === 'org_name') {
    const nameOfA = looksLikeOrgName(a.original ?? '');
    const nameOfB = looksLikeOrgName(b.original ?? '');
    if (nameOfA && !nameOfB && contains(spanOfB, spanOfA)) return 1;
    if (nameOfB && !nameOfA && contains(spanOfA, spanOfB)) return -1;
  }
  // Spans of 18 and 16 characters give 2, so a wins whatever the confidence says.
  if (a.type === b.type && longer !== 0 && LONGER_IS_STRONGER.has(a.type)) return longer;

  const priority = matchPriority(a) - matchPriority(b);
  if (priority !== 0) return priority;
  const confidence = matchConfidence(a) - matchConfidence(b);
  if (Math.abs(confidence) >= TELLING_CONFIDENCE_GAP) return confidence;
  if (longer !== 0) return longer;
  return (a.original?.length ?? 0) - (b.original?.length ?? 0);
}

/** Co., Ltd. names nobody. */
function isBareEnglishLegalForm(text: string): boolean {
  if (!/^[ -~]+$/.test(text) || !/[A-Za-z]/.test(text)) return false;
  const tokens = text.split(/[\s.,;]+/).filter((token) => token !== '');
  // "Co., Ltd." splits into co and ltd, both legal forms; "ABC Co., Ltd." has abc left and is a
  // name.
  return tokens.every((token) => ENGLISH_ORG_SUFFIXES.has(token.toLowerCase()));
}

/** Evidence that keeps an organisation although its text doesn't read like one. */
export function allowsUnvalidatedOrgName(
  meta: PIIMatchMeta | undefined,
  source: string,
  text: string,
): boolean {
  const ner = meta?.ner;
  const isFromModel = source === 'ner_direct' || (ner?.supported === true && ner.type === 'org_name');
  // Final for model findings: a bare legal form is refused even if the glossary would support it.
  if (isFromModel) return !isBareEnglishLegalForm(text.trim());
  if (source === 'org_abbrev_bracket_backfill' && meta?.matchMode === 'bracket_abbrev') return true;
  if (meta?.visualRelationDiagram === true) return true;
  const glossary = meta?.glossaryEvidence;
  // Without a full name of at least two characters the confirmations below don't count.
  if ((glossary?.definedFullOrg?.trim().length ?? 0) < 2) return false;
  return (
    glossary?.confirmedByNer === true ||
    (glossary?.confirmedByDefinition === true && glossary.strictDefinition === true)
  );
}
