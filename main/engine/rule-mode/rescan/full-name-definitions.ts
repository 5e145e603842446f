import type { TextSpan } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';

/*
 * 北京甲乙科技有限公司（以下简称甲乙公司）: a document defines a short form right behind the full name.
 * From the short form, this finds the full name.
 */

const CANDIDATE_RUN = /[\u4e00-\u9fa5A-Za-z0-9（）()·-]+$/;
const CANDIDATE_ENDING = /(?:公司|中心|法院|检察院|律师事务所|单位|部门|银行|支行|分行)$/;
const MAX_CANDIDATE = 50;
const MIN_CANDIDATE = 4;
const WORD_BEFORE_CANDIDATE =
  /(?:与|和|及|或|原告|被告|第三人|上诉人|被上诉人|申请人|被申请人|向|对|找|联系)$/;

interface DefinitionForm {
  marker: string;
  before: string;
  after: string;
}

/** Tried in this order. */
const DEFINITION_FORMS: readonly DefinitionForm[] = [
  { marker: '以下简称', before: '（(', after: '）)' },
  { marker: '以下简称', before: '，', after: '' },
  { marker: '简称', before: '（(', after: '）)' },
];

const PARTY_ROLE =
  '(?:原告|被告|第三人|申请人|被申请人|上诉人|被上诉人|再审申请人|再审被申请人|抗诉人|复议申请人)';
const LEADING_ROLE = new RegExp(
  `^(?:原审|一审|二审|再审)?${PARTY_ROLE}(?:[（(][^（）()]{0,20}[）)])?[\\s、，]*(?=.)`,
);
// 张三因不服…
const LEADING_PARTY = /^[\u4e00-\u9fa5]{2,4}(?:因不服|因|不服|向|对|与|和|及)(?=.)/;
const ROLE_REMNANT = /^[告诉人方请审与及或](?=.{4})/;
const EVIDENCE_LABEL = /^证据 *\d+ *[.、:：]? *[对向与]?/;
const LEADING_ADDRESSEE =
  /^[对向与](?=[\u4e00-\u9fa5]{2,30}(?:公司|集团|法院|检察院|中心|事务所|银行|分行|支行|局|委员会)$)/;

const LEGAL_ENDING =
  /(?:有限责任公司|股份有限公司|集团有限公司|有限公司|集团公司|股份公司|联营公司|检察院|事务所|委员会|公司|集团|银行|法院|中心|单位|部门)$/;

const SENTENCE_PARTS = [/诉被告|诉原告/, /(?:原告|被告|上诉人|被上诉人).{0,8}(?:公司|集团|中心|事务所)/];
const NOT_FULL_NAMES = [
  /^(?:与|和|及|或|原告|被告|第三人|上诉人|被上诉人|申请人|被申请人)/,
  /^(?:该|此|其中|其|上述|依据|鉴于|经由|由于|的)[\u4e00-\u9fa5]/,
  /委托|通过|提供|高于|判令|判决|裁定/,
  /[与和及或向对]$/,
];
const FULL_NAME_ENDING = /(?:公司|中心|法院|检察院|律师事务所|单位|部门)$/;

/** The full name of each short form that the text defines, found in one pass for all of them. */
export function findFullNames(abbreviations: readonly string[], text: string): Map<string, string> {
  const markers = [...new Set(DEFINITION_FORMS.map(({ marker }) => marker))];
  const places = findPatternMatches(
    text,
    markers.flatMap((marker) => abbreviations.map((abbreviation) => marker + abbreviation)),
  );
  const fullNames = new Map<string, string>();
  for (const abbreviation of abbreviations) {
    for (const form of DEFINITION_FORMS) {
      const candidate = firstCandidate(text, places.get(form.marker + abbreviation) ?? [], form);
      const fullName = candidate && cleanFullName(candidate, abbreviation);
      if (!fullName) continue;
      fullNames.set(abbreviation, fullName);
      break;
    }
  }
  return fullNames;
}

function firstCandidate(
  text: string,
  places: readonly TextSpan[],
  { before, after }: DefinitionForm,
): string | undefined {
  for (const { start, end } of places) {
    if (start === 0 || !before.includes(text[start - 1])) continue;
    if (after && !(end < text.length && after.includes(text[end]))) continue;
    const candidate = candidateBefore(text, start - 1);
    if (candidate) return candidate;
  }
  return undefined;
}

function candidateBefore(text: string, end: number): string | undefined {
  const run = CANDIDATE_RUN.exec(text.slice(Math.max(0, end - MAX_CANDIDATE), end))?.[0] ?? '';
  if (!CANDIDATE_ENDING.test(run)) return undefined;
  for (let start = end - run.length; start <= end - MIN_CANDIDATE; start++) {
    if (!WORD_BEFORE_CANDIDATE.test(text.slice(Math.max(0, start - 4), start))) return text.slice(start, end);
  }
  return undefined;
}

function cleanFullName(candidate: string, abbreviation: string): string | undefined {
  let name = cutLeadingParties(candidate.trim()).replace(ROLE_REMNANT, '');
  name = restoreLeadingAnd(name, abbreviation);
  name = name.replace(EVIDENCE_LABEL, '').replace(LEADING_ADDRESSEE, '').trim();
  if (SENTENCE_PARTS.some((part) => part.test(name))) return undefined;
  if (name.length < 4 || name.length > 30 || NOT_FULL_NAMES.some((pattern) => pattern.test(name))) {
    return undefined;
  }
  return FULL_NAME_ENDING.test(name) ? name : undefined;
}

function cutLeadingParties(candidate: string): string {
  let name = candidate;
  for (;;) {
    const rest = LEADING_ROLE.test(name) ? name.replace(LEADING_ROLE, '') : name.replace(LEADING_PARTY, '');
    if (rest === name) return name;
    name = rest;
  }
}

/** 和平公司: the 和 that begins the name was taken for a conjunction. */
function restoreLeadingAnd(name: string, abbreviation: string): string {
  if (!abbreviation.startsWith('和') || !CANDIDATE_ENDING.test(abbreviation)) return name;
  const core = abbreviation.replace(LEGAL_ENDING, '');
  const rest = core.slice(1);
  if (rest.length < 2 || name.includes(core)) return name;
  return name.replace(rest, () => `和${rest}`);
}
