import { endsWithAny, words } from '../word-matching.ts';
import {
  isGovernanceClause,
  isSecuritiesTerm,
  ORG_REFUSAL_TESTS,
  readsLikeSentence,
} from './org-candidate-tests.ts';
import { ORG_FRAGMENT_TESTS } from './org-fragment-tests.ts';
import { ORG_NAME_SHAPE, SHORT_ORG_SECTOR_ENDINGS, WELL_KNOWN_ORG_NAMES } from './org-lists.ts';

const SHORT_NAME_LENGTH = 4;

/** A short text with one of these endings is an organisation far more often than anything else. */
const TELLING_SHORT_ENDINGS = words('银行 法院 高院 中院 政府 律所');

/** Whether a short text may pass on to the general tests. */
function isConfidentShortName(text: string, confidence: number): boolean {
  if (!ORG_NAME_SHAPE.test(text) && !endsWithAny(text, SHORT_ORG_SECTOR_ENDINGS)) return false;
  return confidence >= (endsWithAny(text, TELLING_SHORT_ENDINGS) ? 0.55 : 0.95);
}

/** Whether a detector's candidate is accepted as the name of an organisation. */
export function isValidOrgName(text: string, confidence = 0): boolean {
  if (WELL_KNOWN_ORG_NAMES.has(text)) return true;
  if (isOrgFragment(text)) return false;
  if (isGovernanceClause(text) || isSecuritiesTerm(text) || text === '国家市场监督管理总局') return false;
  if (isChineseOrgSentenceNoise(text)) return false;
  if (text.length <= SHORT_NAME_LENGTH && !isConfidentShortName(text, confidence)) return false;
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
