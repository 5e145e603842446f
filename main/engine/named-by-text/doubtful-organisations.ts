// 利润, 动火, 护壁砼: the name model takes words of a trade for companies, because short names of companies are made of such
// words as well. It is seldom sure of them, so the text has to show that a company is meant.

import { wordsOf } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { WELL_KNOWN_ORG_NAMES } from '#main/entities/organisations/org-lists.ts';
import { actsAt } from '#main/entities/people/person-places.ts';
import { isPlausibleShortName, matchSurname } from '#main/entities/people/surnames.ts';
import { words } from '#main/entities/word-matching.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type { LongWork } from '#shared/long-work.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { placesOf } from '../text/span-index.ts';
import { isProgram } from '../validators/org-noise.ts';
import { LEGAL_ENDING } from './latin-short-forms.ts';
import { isModelMatch } from './model-match.ts';

/** Below this the model is wrong more often than right, unless the name ends like one or the text speaks of a company. */
const LIKELY = 0.78;
/** Below this it is so where the name ends in a word of the language: 动火作业, 日报. */
const LIKELY_WORDS = 0.87;
export const ENDS_LIKE_ORGANISATION = new RegExp(
  `(?:${words(`
    公司 集团 企业 银行 [支分]行 法院 检察院 事务所 律所 委员会 [仲编纪党监工]委 中心 协会 学会 商会 大学 中学 小学 学校 学院 医院 基金会? 联盟
    [厂局厅院所社店行馆站场矿队校园坊] 部 部门 科技 商贸 实业 证券 保险 信托 物流 传媒 餐饮 酒店 广场 大厦 超市 食品 药业 酒业 物业 地产 置业 钢铁 建材 石化 石油 电力 通[信讯] 移动 联通 电信
    合伙 资本 国际 配送 出行 小组 [)）]
  `).join('|')})(?=\\s|$)`,
);

const REACH = 12;
/** 乙方：沐春风, 归沐春风所有, 与奔腾, but neither 乙方执壹份 nor 向动火 */
const BEFORE = new RegExp(
  `(?:${[
    '(?:[方人位司商户]|名称|户名|抬头)(?:[（(][^（）()]{1,8}[）)])?[：:]\\s{0,4}',
    '(?:[甲乙丙丁]方|户名|抬头|客户|供应商|公司名称)(?:[（(][^（）()]{1,8}[）)])?(?:\\s*\\n\\s*|[为是系]\\s?)',
    '[原被]告|第三人|[与跟归欠找替]|转给|付给|卖给|[入任就离]职于?|受雇于|挂靠在?|收购|入股|代理|加盟|控股',
  ].join('|')})$`,
);
const BEHIND =
  /^(?:[与和、][^，。；\n]{1,12}(?:签订|合作|之间|共同)|签[订署约]|向[我本贵]司|拖欠|供货|发货|交货|催款|发函|来函|中标|开[具票]|所有|名下|货款|欠款|尾款|股[权份东]|公司|集团|的(?:股[权东]|法定代表人|老板|员工|货|账[户号]|厂|车间|仓库|要求|报价)|(?:法务|财务|采购|销售|人事|客服|仓库|员工|老板|总部|门店)(?![费管]))/;

/** LANFENG on a line of its own: the head of a letter. */
const LETTERHEAD = /^[A-Z]{5,24}$/;

// ---- Programs and terms

const LATIN_NAME = /^[A-Za-z][\p{Script=Latin}\d_.+#'’-]*(?:\s[\p{Script=Latin}\d_.+#-]+){0,2}$/u;
/** Larch theory, Larch-Elm⏎conjecture: science calls its terms after people. */
const TERM_OF_SCIENCE =
  /^[A-Z]\p{Script=Latin}+(?:['’]s)?(?:\s?[-–]\s?[A-Z]\p{Script=Latin}+)?\s+(?:theor(?:y|ies|ems?)|conjectures?|lemmas?|correspon[a-z-]+|variet(?:y|ies)|manifolds?|decompositions?|cohomology|loc(?:us|i)|polynomials?|equations?|algebras?|inequalit(?:y|ies))(?!\p{Script=Latin})/iu;
/** 熟悉 Kafka、Postgres; 基于Grafana */
const LEADS_TO_PROGRAM =
  /(?:熟[悉练]|掌握|精通|了解|[会使]用过?|基于|采用|集成) ?(?:[A-Za-z][\w.#()（）+/、 和与及-]*)?$/;
const LIST_BEFORE = /[\w.#()（）+/、，, -]*$/;
const LIST_BEHIND = /^[\w.#()（）+/、，, -]*/;
const LIST_REACH = 80;
/** 使用 Nordhaven 提供的仓库 */
const OF_FIRM =
  /^ ?(?:提供|供应|供货|生产|制造|交付|出品|所|的(?:货|产品|设备|服务|材料|仓库|场地|商标|名义|报价))/;

/** Whether somebody knows or uses here what is called so, or it stands in a list of programs or names a term. */
function isProgramAt(text: string, { start, end }: TextSpan): boolean {
  const before = text.slice(Math.max(0, start - LIST_REACH), start);
  const behind = text.slice(end, end + LIST_REACH);
  if (TERM_OF_SCIENCE.test(text.slice(start, end) + behind)) return true;
  if (OF_FIRM.test(behind) || BEHIND.test(behind.trimStart())) return false;
  if (LEADS_TO_PROGRAM.test(before)) return true;
  // An English sentence may hold such a word as well: only a whole item of a list counts.
  const others = `${LIST_BEFORE.exec(before)![0]}、${LIST_BEHIND.exec(behind)![0]}`.split(/ *[+/、，,] */);
  return others.some((item) => isProgram(item.trim()));
}

/** Kafka and Grafana, of which the model makes firms without being sure of any. */
function programsIn(text: string, matches: readonly PIIMatch[]): ReadonlySet<string> {
  const isName = ({ type, original }: PIIMatch) =>
    type === 'org_name' && LATIN_NAME.test(original) && !LEGAL_ENDING.test(original);
  const latin = matches.filter((match) => isModelMatch(match) && isName(match));
  const firms = new Set(latin.filter(isSureFinding).map(({ original }) => original));
  return new Set(
    latin.flatMap(({ original, position }) =>
      !firms.has(original) && isProgramAt(text, position) ? original : [],
    ),
  );
}

/** 供货方：沐春, 付给沐春, 沐春的货款: the words around a place speak of a company. */
export function showsOrganisation(text: string, { start, end }: TextSpan): boolean {
  const isLine =
    /(?:^|\n)[ \t]*$/.test(text.slice(Math.max(0, start - 4), start)) &&
    /^[ \t]*(?:\r?\n|$)/.test(text.slice(end, end + 4));
  return (
    (isLine && LETTERHEAD.test(text.slice(start, end))) ||
    BEFORE.test(text.slice(Math.max(0, start - REACH), start)) ||
    BEHIND.test(text.slice(end, end + REACH * 2)) ||
    actsAt(text, { start, end })
  );
}

/** 英杰海外访学项目: a scheme has a name too, and the model is less sure of it. */
const SCHEME_BEHIND = /^[\u4e00-\u9fa5]{0,8}(?:项目|计划)/;

function isDoubtful({ type, original, meta, position }: PIIMatch, text: string): boolean {
  const score = meta.ner?.score;
  if (type !== 'org_name' || score === undefined || score >= LIKELY_WORDS) return false;
  if (ENDS_LIKE_ORGANISATION.test(original) || WELL_KNOWN_ORG_NAMES.has(original)) return false;
  // 易沐禾 in a list of winners, 青州市 西坪 on a receipt: a person or a place, which the model has misread
  if (PLACE.test(original) || isLikePerson(original)) return false;
  return (
    score < LIKELY ||
    endsInWord(original) ||
    SCHEME_BEHIND.test(text.slice(position.end, position.end + REACH))
  );
}

const PLACE = /[省市县区镇乡村路街巷]/;

function isLikePerson(name: string): boolean {
  if (name.length > 3 || endsInWord(name) || !isPlausibleShortName(name)) return false;
  // 利润, 保进: rare surnames begin many a word of two characters
  return name.length === 3 || matchSurname(name) !== undefined;
}

const endsInWord = (name: string): boolean => (wordsOf(name).at(-1)?.word.length ?? 0) > 1;

/** Without the organisations that the model only guessed and that no place in the text shows to be any. */
export function* withoutDoubtfulOrganisations(
  text: string,
  matches: readonly PIIMatch[],
): LongWork<PIIMatch[]> {
  const programs = programsIn(text, matches);
  const maybeProgram = ({ type, original }: PIIMatch) => type === 'org_name' && programs.has(original);
  const doubtful = new Set(
    matches.filter((match) => isModelMatch(match) && (isDoubtful(match, text) || maybeProgram(match))),
  );
  if (doubtful.size === 0) return [...matches];
  const names = matches.filter(({ type }) => type === 'org_name' || type === 'name_cn');
  const sure = names.filter((match) => !doubtful.has(match));
  const sureAt = placesOf(sure);
  // 荣昌证券、华砺 and 佘定邦（前端）、QH
  const isListed = ({ start }: TextSpan) =>
    text[start - 1] === '、' && sureAt.overlaps({ start: Math.max(0, start - REACH), end: start });
  const known = sure.filter(({ type }) => type === 'org_name');
  const knownNames = [...new Set(known.map(({ original }) => withoutSpace(original)))];
  const guesses = [...new Set([...doubtful].map(({ original }) => withoutSpace(original)))];
  yield;
  // NORD is no part of NORDEN LTD.
  const latin = new Set(
    known.flatMap(({ original }) => [withoutSpace(original), ...original.split(/[^A-Za-z]+/)]),
  );
  // 沐春, beside 青州沐春水泥有限公司
  const shown = new Set(
    [...findPatternMatches(knownNames.join('\n'), guesses)].flatMap(([guess, places]) =>
      places.length > 0 && (!/^[A-Za-z]+$/.test(guess) || latin.has(guess)) ? guess : [],
    ),
  );
  yield;
  // 青禾快车, beside 青禾
  const parts = [...findPatternMatches(guesses.join('\n'), knownNames)];
  const held = parts.flatMap(([name, places]) => (places.length > 0 ? name : []));
  for (const guess of guesses) if (held.some((name) => guess.includes(name))) shown.add(guess);
  for (const match of doubtful) {
    const { original, position } = match;
    if (maybeProgram(match) && isProgramAt(text, position)) continue;
    if (isListed(position) || showsOrganisation(text, position)) shown.add(withoutSpace(original));
  }
  return matches.filter((match) => !doubtful.has(match) || shown.has(withoutSpace(match.original)));
}
