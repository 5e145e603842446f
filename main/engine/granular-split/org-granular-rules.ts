/*
 * Turns one organisation match into separate names, each with its position in the text.
 * applyOrgRules hands the match from rule to rule: an array ends the run, a single match goes on,
 * possibly corrected. The edges are repaired first, because the later rules judge a name by its
 * ending and look for it from its start. splitCandidates can also be called alone, with the same
 * context. checkFinalOrg is a separate last pass over one match, which drops known non-names and
 * moves a name that does not stand at its position.
 */
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { endsWithAny } from '#main/entities/word-matching.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { fieldsOf } from '#shared/unknown-values.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { nameStart } from '../names/bounds/org-name-start.ts';
import { indexInWindow } from '../text/text-windows.ts';
import { cleanOrgCandidate } from './org-candidate-cleaning.ts';

/** An answer ends the split; a match goes on to the next rule, possibly corrected. */
export type OrgRuleOutcome = PIIMatch[] | PIIMatch;

interface OrgRuleContext {
  text: string;
  isContract: boolean;
}

type OrgRule = (match: PIIMatch, context: OrgRuleContext) => OrgRuleOutcome;

/** How far from its old place an organisation is looked for. */
const SEARCH_REACH = 500;
/**
 * Smaller than SEARCH_REACH: the completed name is expected almost exactly where its Latin part
 * was matched.
 */
const LATIN_NAME_REACH = 48;
/** A name that stands very often is placed among its first occurrences only. */
const MAX_RELOCATIONS = 20;

const COMPANY_ENDINGS = ['股份有限公司', '有限责任公司', '有限公司', '集团有限公司', '集团公司', '公司'];

// 其中一笔对于深圳ABC科技有限公司: words that introduce a reported claim or finding
const LEADING_CLAIM_WORDS = [
  '其中一笔',
  '其中',
  '一笔',
  '对于',
  '关于',
  '认定的',
  '判决认定的',
  '一审判决认定的',
  '主张的',
  '决认定的',
  '中认定的',
  '于',
  '在',
  '向',
  '从',
  '对',
  '与',
  '及',
  '日',
];

// 某某区人民法院, 某某银行深圳分行: the endings in the order in which they are tried
const CANDIDATE_ENDINGS = [
  '人民法院',
  '高级人民法院',
  '中级人民法院',
  '基层人民法院',
  '检察院',
  '人民检察院',
  '银行[\u4e00-\u9fa5]{0,12}(?:分行|支行|营业部|分理处)',
  ...'分行 支行 营业部 分理处 银行 商业银行 股份有限公司 有限责任公司 有限公司 股份公司 公司'.split(' '),
  ...'企业集团 集团公司 律师事务所 会计师事务所 事务所 重点实验室 研究中心 交易中心 服务中心 技术中心'.split(
    ' ',
  ),
  ...'医疗中心 业主委员会 业委会 中心 公安局 司法局 财政局 税务局 工商局 市场监督管理局 局'.split(' '),
  ...'委员会 办公室 人民政府 政府 部 厅 署 研究院 法学院 商学院 医学院 学院 大学 中学 小学'.split(' '),
  ...'学校 医院 诊所 药店 超市 商场 市场 酒店 宾馆 餐厅 咖啡厅 基金会 协会 商会'.split(' '),
  ...'社 店 厂 场 团 站 队 组 馆 所'.split(' '),
];

// A name may begin with other characters: 3M中国有限公司
const CANDIDATE = new RegExp(
  `(?:(?<![A-Za-z\\d])[A-Za-z\\d&.]{1,12})?[\u4e00-\u9fa5（）()]{2,40}(?:${CANDIDATE_ENDINGS.join('|')})`,
  'g',
);
/**
 * A blank is missing here, but no candidate can run across one, since CANDIDATE has no place for
 * it.
 */
const LIST_SEPARATORS = /[，、；。：,;:\n]+/;

/** 某某会计师事务所（特殊普通合伙）, 某某大学（深圳） */
const ENDS_IN_BRACKETS = new RegExp(
  `^[（(](?:有限合伙|普通合伙|特殊普通合伙|集团|中国|华[东南西北中]|${REGION_NAMES.join('|')})[）)]$`,
);

/**
 * These must equal the whole name, while a sentence fragment rejects a name that holds it
 * anywhere.
 */
const NOT_ORGANISATIONS = new Set(['乡镇集体企业', '用人单位', '仲裁委', '村委会']);
const SENTENCE_FRAGMENTS = [
  '后以银行',
  '医疗保险导致其不能享受保险待遇所',
  '具体补偿数额法院',
  '加倍支付迟延履行',
];

// The rules

const ORG_RULES: readonly OrgRule[] = [
  keepLawyerLetterFinding,
  reanchorName,
  completeLatinName,
  placeDefinedShortName,
  splitCandidates,
];

/** Turns one organisation match into one clean organisation per match, or passes it on. */
export function applyOrgRules(match: PIIMatch, text: string, isContract: boolean): OrgRuleOutcome {
  let current = match;
  for (const rule of ORG_RULES) {
    const outcome = rule(current, { text, isContract });
    // An array of one ends the run too, so a name settled by completeLatinName or
    // placeDefinedShortName is not searched for a list afterwards.
    if (Array.isArray(outcome)) return outcome;
    current = outcome;
  }
  return current;
}

/**
 * Stands first among the rules so that such a finding leaves with the name and position it came
 * with, before any edge repair.
 */
function keepLawyerLetterFinding(match: PIIMatch): OrgRuleOutcome {
  if (!match.original || match.meta?.source !== 'lawyer_letter_pattern') return match;
  return [match];
}

// 深圳ABC科技有限公司 when only a part of it was matched
function completeLatinName(match: PIIMatch, { text }: OrgRuleContext): OrgRuleOutcome {
  const name = match.original;
  if (!endsWithAny(name, COMPANY_ENDINGS)) return match;
  const latin = /[A-Za-z]{2,12}/.exec(name);
  if (!latin) return match;
  // For 其中一笔对于深圳ABC科技有限公司 the Latin part is at index 8. The words before it shrink to 深圳, the rest
  // is 科技有限公司, and the full name is expected at start + 8 - 2, six characters into the match.
  const prefix = latinNamePrefix(name.slice(0, latin.index));
  const rest = LATIN_NAME_REST.exec(name.slice(latin.index + latin[0].length));
  // Without two Chinese characters before the Latin part there is nothing to complete, and
  // ABC科技有限公司 goes on to the next rule.
  if (prefix.length < 2 || !rest) return match;
  const full = prefix + latin[0] + rest[0];
  const expected = match.position.start + latin.index - prefix.length;
  if (expected >= 0 && text.startsWith(full, expected)) return [placed(match, full, expected)];
  const found = indexInWindow(
    text,
    full,
    expected - LATIN_NAME_REACH,
    expected + full.length + LATIN_NAME_REACH,
  );
  return found < 0 ? match : [placed(match, full, found)];
}

/**
 * The lazy quantifier ends the name at the first company ending behind the Latin part.
 */
const LATIN_NAME_REST =
  /^[\u4e00-\u9fa5]{0,20}?(?:有限责任公司|股份有限公司|有限公司|集团有限公司|集团公司|公司)/;

/**
 * Introducing words can follow one another, so they are cut until none fits: 其中一笔对于深圳 becomes 对于深圳
 * and then 深圳. Of a longer remainder the last eight characters count.
 */
function latinNamePrefix(before: string): string {
  let prefix = /[\u4e00-\u9fa5]{2,20}$/.exec(before)?.[0] ?? '';
  for (let word = leadingWord(prefix); word; word = leadingWord(prefix)) prefix = prefix.slice(word.length);
  return prefix.slice(-8);
}

function leadingWord(prefix: string): string | undefined {
  return LEADING_CLAIM_WORDS.find((word) => prefix.startsWith(word));
}

/** The others are names that callers outside the application use. */
const SHORT_NAME_SOURCE =
  /org_short_form_definition|pattern2\.5|pattern2-abbrev-definition|doc_abbrev_fulltext|defined_in_document_abbrev/;

/** （以下简称“甲乙公司深圳办”）: what the document itself calls a firm is one name. */
function placeDefinedShortName(match: PIIMatch, { text }: OrgRuleContext): OrgRuleOutcome {
  const name = match.original;
  const { source, clusterInfo } = fieldsOf(match.meta);
  // Joined into one string, so that a single pattern can test the source of the match and those of
  // its cluster together.
  const sources = [source, fieldsOf(clusterInfo).sources].flat().join('|');
  if (!name || !SHORT_NAME_SOURCE.test(sources)) return match;
  const { start } = match.position;
  const place = text.startsWith(name, start)
    ? start
    : indexInWindow(text, name, start - SEARCH_REACH, start + SEARCH_REACH);
  // An array even when the name was not found, because splitCandidates must not see it: outside a
  // contract it would cut 甲乙公司深圳办 down to 甲乙公司.
  return [place < 0 ? match : placed(match, name, place)];
}

/** 甲乙 智能硬件研发中心, but not 原告 北京甲乙科技有限公司, 收款单位 北京甲乙科技有限公司 or 甲方 北京甲乙科技有限公司 */
function isFirmBeforeBlank(name: string, before: string): boolean {
  if (!/\p{L}\s/u.test(before) || /^[甲乙丙丁]方/.test(before)) return false;
  return nameStart(name) === 0 && !isListedLabel(before.trim());
}

// 北京甲乙科技有限公司、上海丙丁贸易有限公司
export function splitCandidates(match: PIIMatch, context: OrgRuleContext): OrgRuleOutcome {
  const { text } = context;
  const name = match.original;
  const { start } = match.position;
  // Must come before the search for candidates, where a line break separates names and would tear
  // a wrapped one in two.
  if (isWrapped(name, context)) return match;
  const candidates = findCandidates(match, context);
  if (candidates.length >= 2) {
    const emitted: PIIMatch[] = [];
    // The search goes on behind the previous candidate. In 北京甲乙科技有限公司、上海丙丁贸易有限公司 the first name
    // covers 0 to 10, the cursor moves to 10, and the second is found at 11 and expected at start
    // + 11.
    let cursor = 0;
    for (const candidate of candidates) {
      const index = name.indexOf(candidate, cursor);
      if (index < 0) continue;
      cursor = index + candidate.length;
      const place = placeNear(text, candidate, start + index);
      if (place !== undefined) emitted.push(placed(match, candidate, place));
    }
    return emitted.length > 0 ? emitted : [match];
  }
  const [candidate] = candidates;
  if (!candidate || candidate === name) return match;
  // A legal form or region in brackets belongs to the name, so the match is left whole when
  // nothing else follows the candidate.
  if (name.startsWith(candidate) && ENDS_IN_BRACKETS.test(name.slice(candidate.length))) return match;
  const index = name.indexOf(candidate);
  // A candidate whose first character was restored by the cleaning does not occur in the matched
  // name, and the match then stays as it was.
  if (index < 0 || isFirmBeforeBlank(name, name.slice(0, index))) return match;
  const place = placeNear(text, candidate, start + index);
  return [place === undefined ? match : placed(match, candidate, place)];
}

/** 北京甲乙科技有限\n公司: one name over two lines, not a list of two. */
function isWrapped(name: string, { isContract }: OrgRuleContext): boolean {
  const lines = name.split(/\s*\n\s*/);
  // A first line that already ends as a company does is a complete name, so the two lines are a
  // list.
  if (lines.length !== 2 || endsWithAny(lines[0], COMPANY_ENDINGS)) return false;
  const whole = lines.join('');
  // The joined lines count as one name if cleaning finds nothing to cut or reject. The joined
  // string serves as its own text, hence the match start of 0.
  return cleanOrgCandidate(whole, { text: whole, isContract, matchStart: 0 }) === whole;
}

function findCandidates(match: PIIMatch, { text, isContract }: OrgRuleContext): string[] {
  // The set keeps the order of first appearance and drops repeats, so a firm listed twice in one
  // match counts once and does not make a list of two.
  const found = new Set<string>();
  for (const piece of match.original.split(LIST_SEPARATORS)) {
    for (const [raw] of piece.trim().matchAll(CANDIDATE)) {
      const candidate = cleanOrgCandidate(raw, { text, isContract, matchStart: match.position.start });
      if (candidate) found.add(candidate);
    }
  }
  return [...found];
}

function placeNear(text: string, name: string, expected: number): number | undefined {
  if (text.startsWith(name, expected)) return expected;
  const found = indexInWindow(text, name, expected - SEARCH_REACH, expected + SEARCH_REACH + name.length - 1);
  // Callers test for undefined, because 0 is a valid place at the beginning of the text.
  return found < 0 ? undefined : found;
}

// Re-anchoring: a name that lost or swallowed a few characters at its edges

interface OrgSpan {
  name: string;
  start: number;
  /**
   * Exclusive: text[end] is the first character behind the name, which appendFirmSuffix and
   * cutStrayDepartment read.
   */
  end: number;
}

/**
 * A repair that does not apply must return the very span it was given, because reanchorName
 * recognises a change by object identity.
 */
type EdgeRepair = (span: OrgSpan, text: string) => OrgSpan;

/**
 * The order counts: appendFirmSuffix and cutStrayDepartment can give a name the company ending
 * that prependLatinPart asks for.
 */
const EDGE_REPAIRS: readonly EdgeRepair[] = [
  cutListNumber,
  cutNumberedAddressee,
  appendFirmSuffix,
  cutStrayDepartment,
  prependLatinPart,
  cutTail,
];

function reanchorName(match: PIIMatch, { text }: OrgRuleContext): OrgRuleOutcome {
  if (!match.original) return match;
  const before: OrgSpan = { name: match.original, ...match.position };
  let span = before;
  for (const repair of EDGE_REPAIRS) span = repair(span, text);
  if (span === before) return match;
  // Once a repair has applied, the end is the start plus the length of the name, whatever end the
  // match came with.
  return { ...match, original: span.name, position: { start: span.start, end: span.end } };
}

function spanAt(name: string, start: number): OrgSpan {
  return { name, start, end: start + name.length };
}

function cutFront(span: OrgSpan, length: number): OrgSpan {
  return length === 0 ? span : spanAt(span.name.slice(length), span.start + length);
}

// 1）北京甲乙科技有限公司
function cutListNumber(span: OrgSpan): OrgSpan {
  return cutFront(span, /^[一二三四五六七八九十0-9]+[）)]\s*/.exec(span.name)?.[0].length ?? 0);
}

// 二向某某区人民法院
const AUTHORITY_WORDS = /法院|法庭|检察|仲裁|公安|司法|律师|海关|税务|工商/;

function cutNumberedAddressee(span: OrgSpan): OrgSpan {
  const lead = /^[一二三四五六七八九十0-9]+向/.exec(span.name)?.[0];
  // The numeral with 向 is cut just before an authority or law firm, so 二向某某区人民法院 loses two
  // characters, while a firm whose own name begins that way keeps them.
  return lead && AUTHORITY_WORDS.test(span.name.slice(lead.length)) ? cutFront(span, lead.length) : span;
}

// 上海甲乙会计师事务所 + 有限公司
function appendFirmSuffix(span: OrgSpan, text: string): OrgSpan {
  if (!/(?:律师事务所|会计师事务所|税务师事务所|司法鉴定所)$/.test(span.name)) return span;
  // Six characters are enough for the longer suffix, 有限责任公司.
  const suffix = /^(?:有限责任公司|有限公司)/.exec(text.slice(span.end, span.end + 6))?.[0];
  return suffix ? spanAt(span.name + suffix, span.start) : span;
}

// 北京甲乙科技有限公司部 + 分
function cutStrayDepartment(span: OrgSpan, text: string): OrgSpan {
  // 部 and the following 分 form the word 部分, of which the match swallowed the first half.
  if (!span.name.endsWith('部') || text[span.end] !== '分') return span;
  const name = span.name.slice(0, -1);
  return endsWithAny(name, COMPANY_ENDINGS) ? spanAt(name, span.start) : span;
}

// 深圳ABC + 科技有限公司
function prependLatinPart(span: OrgSpan, text: string): OrgSpan {
  if (/[A-Za-z]/.test(span.name) || !endsWithAny(span.name, COMPANY_ENDINGS)) return span;
  // The pattern takes at most 8 Chinese and 12 Latin characters, which 24 hold. It may pick up
  // prose such as 对于 before 深圳ABC; completeLatinName, the next rule, cuts that off again.
  const before = text.slice(Math.max(0, span.start - 24), span.start);
  const part = /[\u4e00-\u9fa5]{2,8}[A-Za-z]{2,12}$/.exec(before)?.[0];
  return part ? spanAt(part + span.name, span.start - part.length) : span;
}

const NAME_CHARACTER = '[\u4e00-\u9fa5A-Za-z0-9（）()·•-]';
const NAME_ENDING =
  '(?:有限责任公司|股份有限公司|有限公司|集团有限公司|集团公司|公司|银行|法院|检察院|中心|委员会|事务所|研究院)';
// 北京甲乙科技有限公司与其他公司
const NAME_WITH_OTHERS = new RegExp(`^(${NAME_CHARACTER}{4,60}?${NAME_ENDING})(?:将公司|与其他公司)$`);
// 认北京甲乙科技有限公司系北京丙丁科技有限公司
const NAME_FOUND_TO_BE = new RegExp(
  `^认(${NAME_CHARACTER}{4,60}?${NAME_ENDING})系${NAME_CHARACTER}{2,60}?${NAME_ENDING}$`,
);

/**
 * Keeps the first firm and drops what the sentence says about it, including a second firm behind
 * 系.
 */
function cutTail(span: OrgSpan): OrgSpan {
  const withOthers = NAME_WITH_OTHERS.exec(span.name)?.[1];
  if (withOthers) return spanAt(withOthers, span.start);
  const foundToBe = NAME_FOUND_TO_BE.exec(span.name)?.[1];
  // The added 1 skips 认, which stands before the name.
  return foundToBe ? spanAt(foundToBe, span.start + 1) : span;
}

// The final check

/** Every organisation leaves the split standing on its text, if the text holds it. */
export function checkFinalOrg(match: PIIMatch, text: string): PIIMatch[] {
  if (NOT_ORGANISATIONS.has(match.original)) return [];
  if (SENTENCE_FRAGMENTS.some((fragment) => match.original.includes(fragment))) return [];
  // Both corrections check the text before they move an edge, so a match that does not stand on
  // its text passes through them unchanged and is left to relocate.
  const corrected = restoreCapital(cutFormerly(match, text), text);
  const { original: name, position } = corrected;
  // A name that the text breaks over two lines stands where it should.
  const isPlaced = withoutSpace(text.slice(position.start, position.end)) === withoutSpace(name);
  return isPlaced ? [corrected] : relocate(corrected, text);
}

// 原北京甲乙科技有限公司
function cutFormerly(match: PIIMatch, text: string): PIIMatch {
  const { original, position } = match;
  // Below five characters 原 is taken as part of the name.
  if (!original.startsWith('原') || original.length < 5) return match;
  const name = original.slice(1);
  if (!text.startsWith(name, position.start + 1)) return match;
  return { ...match, original: name, position: { start: position.start + 1, end: position.end } };
}

// 北 + 京市朝阳区人民法院
function restoreCapital(match: PIIMatch, text: string): PIIMatch {
  const { original, position } = match;
  if (!original.startsWith('京') || position.start <= 0) return match;
  // One character more than the match, taken from before it: 京市朝阳区人民法院 at 5 reads from 4 to 14 and
  // gives 北京市朝阳区人民法院.
  const name = text.slice(position.start - 1, position.start + original.length);
  if (!name.startsWith('北京')) return match;
  return { ...match, original: name, position: { start: position.start - 1, end: position.end } };
}

/**
 * Looks around the old position first and then through the whole text, where the occurrence
 * closest to the old start wins and the earlier one wins a tie.
 */
function relocate(match: PIIMatch, text: string): PIIMatch[] {
  const { original: name, position } = match;
  const near = indexInWindow(text, name, position.start - SEARCH_REACH, position.start + SEARCH_REACH);
  if (near >= 0) return [placed(match, name, near)];
  let nearest = -1;
  let index = text.indexOf(name);
  for (let count = 0; index >= 0 && count < MAX_RELOCATIONS; count++) {
    if (nearest < 0 || Math.abs(index - position.start) < Math.abs(nearest - position.start)) nearest = index;
    index = text.indexOf(name, index + 1);
  }
  // Written otherwise, as with other brackets: what no stage can place is still a finding.
  return [nearest < 0 ? match : placed(match, name, nearest)];
}

/**
 * The mask and the other fields are copied from the match as they are, so a caller that needs a
 * mask for the new name must make it, as splitGroupedFinding does.
 */
function placed(match: PIIMatch, name: string, start: number): PIIMatch {
  return {
    ...match,
    original: name,
    position: { start, end: start + name.length },
  };
}
