import { endsWithAny, includesAny, words } from '../word-matching.ts';
import {
  isGovernanceClause,
  isSecuritiesTerm,
  ORG_REFUSAL_TESTS,
  readsLikeSentence,
} from './org-candidate-tests.ts';
import { ORG_FRAGMENT_TESTS } from './org-fragment-tests.ts';
import {
  ORG_NAME_SHAPE,
  SHORT_ORG_SECTOR_ENDINGS,
  TRUSTED_SHORT_ORG_ENDINGS,
  WELL_KNOWN_ORG_NAMES,
} from './org-lists.ts';

const SHORT_NAME_LENGTH = 4;

/** These sources saw the document itself define the short form, so nothing but their confidence counts. */
const DEFINING_SOURCES = words(`
  pattern2-abbrev-definition pattern2.5 defined_in_document_abbrev doc_abbrev_fulltext doc_short_org_fulltext
  announcement-long-report-defined-short-org
`);

const TRUSTED_SOURCE =
  /pattern2\.5|pattern2-abbrev-definition|pattern10-abbr|defined_in_document_abbrev|doc_short_org_fulltext|org_abbrev_whitelist|alias_resolver|pattern6-1|pattern-role-line-org|party_list_extractor|obligation_sentence|pattern3_split_by_[a-z_]/;

/** A short text with one of these endings is an organisation far more often than anything else. */
const TELLING_SHORT_ENDINGS = words('银行 法院 高院 中院 政府 律所');

/** Whether a short text may pass on to the general tests. */
function isConfidentShortName(text: string, confidence: number, source: string): boolean {
  const trusted = TRUSTED_SOURCE.test(source);
  const hasShape =
    ORG_NAME_SHAPE.test(text) ||
    endsWithAny(text, SHORT_ORG_SECTOR_ENDINGS) ||
    (trusted && endsWithAny(text, TRUSTED_SHORT_ORG_ENDINGS));
  if (!hasShape) return false;
  if (endsWithAny(text, TELLING_SHORT_ENDINGS)) return confidence >= 0.55;
  return confidence >= (trusted ? 0.6 : 0.95);
}

/** Whether a detector's candidate is accepted as the name of an organisation. `source` is the detector's name. */
export function isValidOrgName(text: string, confidence = 0, source = ''): boolean {
  if (WELL_KNOWN_ORG_NAMES.has(text)) return true;
  if (isOrgFragment(text)) return false;
  if (isGovernanceClause(text) || isSecuritiesTerm(text) || text === '国家市场监督管理总局') return false;
  if (isChineseOrgSentenceNoise(text)) return false;
  if (text.length <= SHORT_NAME_LENGTH) {
    if (includesAny(source, DEFINING_SOURCES)) return confidence >= 0.6;
    if (!isConfidentShortName(text, confidence, source)) return false;
  }
  return !ORG_REFUSAL_TESTS.some(({ test }) => test(text));
}

/** Whether a text is certainly not an organisation: a piece of a sentence, a label, a generic reference, a statute. */
export function isOrgFragment(text: string): boolean {
  return !WELL_KNOWN_ORG_NAMES.has(text) && ORG_FRAGMENT_TESTS.some(({ test }) => test(text));
}

/** Whether a Chinese candidate reads like a sentence instead of a name. */
export function isChineseOrgSentenceNoise(text: string): boolean {
  return readsLikeSentence(text);
}
