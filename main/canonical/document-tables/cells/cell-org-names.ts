// Complete organisation names as they stand in table cells.

import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { words } from '#main/entities/word-matching.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { compactCellText } from '../table-grid.ts';

const LONGEST_BEFORE_ENDING = 88;
const SHORTEST_NAME = 4;
const LONGEST_NAME = 100;

const BETWEEN_NAMES = /[，,；;：:“”"《》]/;
// 某某市发展和改革委员会
const INSTITUTION =
  /^[\u4e00-\u9fff]{4,60}(?:委员会|办公室|管理局|事务所|研究院|研究所|交易所|协会|银行|大学|学院|部)$/;
/** 甲方将款项汇入乙方在中国工商银行, 住南宁市西乡塘区大学: the line goes on in the next one. 指导老师周远青州大学: lines without their ends */
const HALF_SENTENCE =
  /^住(?![房建])|[甲乙丙丁]方|[汇转存打][入至到]|(?:参赛|获奖|指导|带队)(?:学生|队员|选手|老师|教师)/;
const NOT_IN_NAMES = /[^\u4e00-\u9fffA-Za-z0-9()·&.-]+/;
const PARTNERSHIP = '(?:\\(有限合伙\\))?';
/** 阳光五金企业, but neither 小型企业 nor 提供服务的中小企业 */
const ENTERPRISE = '(?<!中小|小微|[大中小微]型|的)企业';
const ORG_ENDING = new RegExp(
  `(?:股份有限公司|有限责任公司|有限公司|集团公司|有限合伙企业|合伙企业|${ENTERPRISE}|投资中心|中心|基金|事务所)${PARTNERSHIP}`,
  'g',
);
// 注册资本伍佰万元整名称甲科技有限公司, 称甲科技有限公司, 甲科技有限公司类型有限责任公司, 甲科技有限公司(盖章)
const FIELDS_BEFORE = /^(?:.*名称|称(?!心))(?=.{4})/;
const FIELDS_BEHIND =
  /(?<=公司)(?:类?型(?:其他)?(?:有限责任公司|(?:股份)?有限公司).*|[(（](?:盖章|公章|签章)[)）])$/;

/** Where in a text a name stands with which a scan has run the fields beside it together. */
export function ownNameIn(text: string): TextSpan {
  const start = FIELDS_BEFORE.exec(text)?.[0].length ?? 0;
  return { start, end: text.length - (FIELDS_BEHIND.exec(text)?.[0].length ?? 0) };
}

/** 甲基金 goes on to 甲基金管理有限公司 */
const CONTINUATIONS = [
  new RegExp(`^.{0,60}?(?:股份有限公司|有限责任公司|有限公司|合伙企业|事务所)${PARTNERSHIP}`),
  new RegExp(`^.{0,40}?(?:投资中心|中心|基金|${ENTERPRISE})${PARTNERSHIP}`),
];
// Acme Holdings Co., Ltd.
const ENGLISH_ENDING = /(?:Limited|Ltd|LLC|Inc|Corporation)(?![A-Za-z])/i;
const ENGLISH_NAME =
  /[A-Za-z0-9][A-Za-z0-9 .,&'()-]{2,100}?(?:Limited|Ltd\.?|LLC|Inc\.?|Corporation)(?![A-Za-z])/gi;

const GENERIC_REFERENCES: ReadonlySet<string> = new Set(
  words(`
    发行人 公司 集团 集团公司 本公司 本集团 本企业 持股平台 目标公司 上市公司 交易对方 有限合伙企业 合伙企业 有限责任公司 股份有限公司
    有限公司 个人独资企业 企业名称 公司名称
  `),
);

/** Words that stand for some company of the document and never name one. */
export function isGenericReference(text: string): boolean {
  return GENERIC_REFERENCES.has(text) || text.startsWith('本次') || /(?:协议|报告|意见书|合同)$/.test(text);
}

export function extractOrgNamesFromCellText(text: string): string[] {
  const pieces = compactCellText(text).split(BETWEEN_NAMES);
  const names = [
    ...pieces.filter((piece) => INSTITUTION.test(piece) && !HALF_SENTENCE.test(piece)),
    ...pieces.flatMap((piece) => piece.split(NOT_IN_NAMES).flatMap(namesInRun)).filter(isCompleteName),
    ...englishNames(text),
  ];
  const kept: { name: string; compact: string }[] = [];
  const longestFirst = [...new Set(names)]
    .map((name) => ({ name, compact: compactCellText(name) }))
    .sort((a, b) => b.compact.length - a.compact.length);
  for (const candidate of longestFirst) {
    if (!kept.some(({ compact }) => compact.includes(candidate.compact))) kept.push(candidate);
  }
  const found = new Set(kept.map(({ name }) => name));
  return [...new Set(names)].filter((name) => found.has(name));
}

/** Goes from ending to ending: whatever stands between two of them belongs to the second name. */
function namesInRun(run: string): string[] {
  const names: string[] = [];
  let start = 0;
  for (;;) {
    ORG_ENDING.lastIndex = start;
    const ending = ORG_ENDING.exec(run);
    if (!ending) return names;
    const first = Math.max(start, ending.index - LONGEST_BEFORE_ENDING);
    start = ORG_ENDING.lastIndex;
    const rest = run.slice(start, start + LONGEST_NAME);
    for (const continuation of CONTINUATIONS) {
      const more = continuation.exec(rest);
      if (!more) continue;
      start += more[0].length;
      break;
    }
    const name = run.slice(first, start);
    const own = ownNameIn(name);
    names.push(name.slice(own.start, own.end));
  }
}

function isCompleteName(name: string): boolean {
  return (
    name.length >= SHORTEST_NAME &&
    name.length <= LONGEST_NAME &&
    !isGenericReference(name) &&
    name.lastIndexOf('(') <= name.lastIndexOf(')') &&
    !/^(?:曾用名|系指|系发行人)/.test(name)
  );
}

function englishNames(text: string): string[] {
  if (!ENGLISH_ENDING.test(text)) return [];
  return (normalizeForMatch(text).match(ENGLISH_NAME) ?? []).map((name) => name.trim());
}
