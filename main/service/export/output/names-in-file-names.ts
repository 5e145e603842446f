// A file may be named after somebody whom no document names: 贺兰芝证言
import type { DetectionRequests } from '#bridge/contract/detection.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { isAlsoWord } from '#main/entities/people/word-names.ts';
import { prepareEngine, routeKeyOf } from '#main/service/detection/detection-task.ts';
import type { ServiceParts } from '#main/service/service-state.ts';
import type { KnownName } from '#shared/entities/known-names.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isRuleSetForceDetectMatch } from '#shared/user-rules/forced-finding.ts';

type Request = Parameters<DetectionRequests['desensitization:find-names-in-file-names']>[0];

// The model has no sentence to go by, and takes 黄页 and Passport Copy for names, though mostly with more doubts than real
// ones. What it misses here is still masked where a document names it.
const LEAST = 0.97;
const LEAST_WITH_SURNAME = 0.93;

const HAN = /\p{Script=Han}/u;
/** Annex A */
const SINGLE_LETTER = /\b[A-Z]\b/i;
const LATIN_COMPANY = /\b(?:ltd|limited|inc|llc|llp|corp|gmbh|co|plc|pte)\b/i;

/** 顾惜朝, 王芳 */
function looksLikeName(text: string, confidence: number): boolean {
  return confidence >= LEAST_WITH_SURNAME && matchSurname(text, 'full') !== undefined && !isAlsoWord(text);
}

/** `isWhole`: no other word of the file's name speaks for it. */
function isCertain({ type, original, confidence, meta }: PIIMatch, isWhole: boolean): boolean {
  if (meta.source?.startsWith('must_redact')) return true;
  const isSure = confidence >= LEAST;
  const isHan = HAN.test(original);
  switch (type) {
    case 'name_cn':
      if (!isHan) return isSure && !SINGLE_LETTER.test(original);
      return isSure || (!isWhole && looksLikeName(original, confidence));
    case 'org_name':
      return isSure && (isHan || LATIN_COMPANY.test(original));
    case 'address':
      return isSure && /\d/.test(original);
    default:
      return false;
  }
}

export async function findNamesInFileNames(
  parts: ServiceParts,
  { names, ...ruled }: Request,
): Promise<KnownName[]> {
  // Each a sentence of one text: beside others of its kind a name is read better than alone, and much sooner.
  const text = names.map((name) => `${name}。`).join('\n');
  const { engine, rules } = await prepareEngine(parts, ruled, routeKeyOf(ruled));
  const whole = new Set(names);
  const { matches } = await engine.processTextInput(text, '');
  return rules
    .applyToFinal(matches, text)
    .filter((match) => isRuleSetForceDetectMatch(match) || isCertain(match, whole.has(match.original)))
    .map(({ type, original }) => ({ type, text: original }));
}
