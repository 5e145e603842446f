import type { TextSpan } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { endsWithAny, words } from '../word-matching.ts';
import type { LetterFinding } from './letter-finding.ts';

const ORG_SUFFIXES = words(`
  人民检察院 人民法院 检察院 法院 公安局分局 公安局 公安分局 分局 发展和改革委员会 商务局 教育局 管理局 委员会
  银行股份有限公司 商业银行 银行支行 银行分行 银行 支行 分行 总行 集团有限公司 有限公司 公司
`);
const TITLES = '调取证据通知书|证据移送清单|立案决定书|决定书|通知书|清单';
const TITLE = new RegExp(TITLES);
const DOCUMENT_WORD = new RegExp(`${TITLES}|通知|通告|公告|通报|函|批复|请示|公示|办法|意见|规定|细则|制度`);

const ORG_NAME = `[一-龥（）()]{2,60}(?:${ORG_SUFFIXES.join('|')})`;
const ANY_ORG = new RegExp(`(${ORG_NAME})`, 'g');
const LABELLED_ORG = new RegExp(
  `(?:单位名称|公司名称|机构名称|签章单位|签发单位|盖章单位)[：:]?(${ORG_NAME})`,
  'g',
);

const LONGEST_NAME = 20;
/** Letterhead and signature: how far from either end of the text an issuer or addressee stands. */
const EDGE = 200;
const DOCUMENT_WORD_REACH = 40;
const BANK = /银行|支行|分行/;

const OWN_COMPANY = /我公司|本公司|贵公司|该公司|公司各部门/;
const CONTRACT_PARTY = /甲方公司|乙方公司|甲方|乙方|全资子公司|关联公司/;
const CONTRACT_WORDS: ReadonlySet<string> = new Set(
  words('目标公司 标的公司 转让方 受让方 出让方 承租房间 本工程 本项目 本案 本标 本次'),
);
const BEGINS_A_CLAUSE: readonly RegExp[] = [
  /^(?:可|应|需|须|应当|需要|可以|能够|必须)(?:向|提交|至|到|去|交|给)/,
  /^[或且及并][向到至给对从]/,
  /^(?:双方|甲方|乙方|各方)(?:同意|约定|确认|认可)[由向让请]/,
  /^(?:如|若|倘|假如|假设)[向至到给]/,
  /^(?:就保守|能为|具有实用性并经|乙方作为|使用|持有|保管|履行|负责|管理|经营)/,
];
const FRAGMENTS: ReadonlySet<string> = new Set(
  words(`
    集团公司 关于各分公司 日至今的银行 全面负责公司 审查了全部 人退赔违法所 年下半年工作推进会议的通知各分行 人民检察院 区人民检察院
    中国银行 号调取证据通知书 号证据移送清单 号立案决定书 号决定书 号通知书
  `),
);
const PARTY_WORD =
  /原告|被告|上诉人|被上诉人|申诉人|申请人|被申请人|案外人|拆迁人|借款人|出借人|债权人|债务人/;
const CONJUNCTION = /^(?:并|故|日|对|因|在|于|的|该|本|其|另|以及|同时)/;
/** Places and trades that begin with the character of a conjunction. */
const CONJUNCTION_IS_PART_OF_NAME = /^(?:日照|于都|于洪|本溪|故城|对外|在线)/;
const COURT_ACTION = /禁止|驳回|撤销|取得|认为|认定|主张|表示|请求|要求|审查|处理|提交|证明|确认|[\d号]/;

/** The text without white space, and where its characters stand in the source. */
interface CompactText {
  text: string;
  offsets: number[];
}

function compactText(source: string): CompactText {
  const offsets: number[] = [];
  for (let at = 0; at < source.length; at += 1) if (!/\s/.test(source.charAt(at))) offsets.push(at);
  return { text: withoutSpace(source), offsets };
}

interface Candidate extends TextSpan {
  name: string;
  pattern: string;
}

/** Cuts the title of a document in front of a name: 立案决定书青禾市公安局. */
function withoutTitle(candidate: Candidate): Candidate | undefined {
  const title = TITLE.exec(candidate.name);
  if (!title) return candidate;
  const cut = title.index + title[0].length;
  const name = candidate.name.slice(cut);
  return name.length >= 2 ? { ...candidate, name, start: candidate.start + cut } : undefined;
}

/** (原)系青禾公司: what a person was there is no part of the name. */
function withoutRelation(candidate: Candidate): Candidate {
  const relation = /^(?:原系|系)/.exec(candidate.name)?.[0].length ?? 0;
  const name = candidate.name.slice(relation);
  if (!relation || name.length < 4 || !endsWithAny(name, ORG_SUFFIXES)) return candidate;
  return { ...candidate, name, start: candidate.start + relation };
}

function isNoise(name: string): boolean {
  return (
    OWN_COMPANY.test(name) ||
    FRAGMENTS.has(name) ||
    PARTY_WORD.test(name) ||
    (CONJUNCTION.test(name) && !CONJUNCTION_IS_PART_OF_NAME.test(name)) ||
    COURT_ACTION.test(name) ||
    /^关于.*(?:分公司|子公司)$/.test(name)
  );
}

function isClause(name: string): boolean {
  return (
    CONTRACT_PARTY.test(name) ||
    CONTRACT_WORDS.has(name) ||
    BEGINS_A_CLAUSE.some((pattern) => pattern.test(name))
  );
}

/** A finding that is only a part of another one says nothing new. */
function withoutParts(candidates: readonly Candidate[]): Candidate[] {
  const names = [...new Set(candidates.map(({ name }) => name))];
  const occurrences = findPatternMatches(names.join('\n'), names);
  return candidates.filter(({ name }) => occurrences.get(name)!.length === 1);
}

/** The organisations that issued an official document or to which it is addressed. */
export function findOfficialOrganisations(source: string): LetterFinding[] {
  const compact = compactText(source);
  const candidatesBy = (pattern: string, expression: RegExp): Candidate[] =>
    [...compact.text.matchAll(expression)].map(({ 0: found, 1: name = '', index }) => ({
      name,
      pattern,
      start: index + found.length - name.length,
      end: index + found.length,
    }));
  const isAtEdge = ({ start, end }: Candidate) => start < EDGE || end > compact.text.length - EDGE;
  const isInDocumentContext = ({ name, start, end }: Candidate) => {
    const from = Math.max(0, compact.offsets[start] - DOCUMENT_WORD_REACH);
    const to = compact.offsets[end - 1] + 1 + DOCUMENT_WORD_REACH;
    return BANK.test(name) && DOCUMENT_WORD.test(source.slice(from, to));
  };

  const unlabelled = candidatesBy('official_org_name', ANY_ORG)
    .map(withoutRelation)
    .filter(({ name }) => name.length <= LONGEST_NAME)
    .flatMap((candidate) => withoutTitle(candidate) ?? [])
    .filter((candidate) => !isNoise(candidate.name) && !isClause(candidate.name))
    .filter((candidate) => isAtEdge(candidate) || isInDocumentContext(candidate));
  const labelled = candidatesBy('official_org_name_label', LABELLED_ORG)
    .filter(({ name }) => name.length <= LONGEST_NAME)
    .flatMap((candidate) => withoutTitle(candidate) ?? [])
    .filter((candidate) => !isNoise(candidate.name) && (BANK.test(candidate.name) || isAtEdge(candidate)));

  return withoutParts([...unlabelled, ...labelled]).map(({ pattern, start, end }) => ({
    type: 'org_name',
    pattern,
    confidence: pattern === 'official_org_name_label' ? 0.88 : 0.86,
    start: compact.offsets[start],
    end: compact.offsets[end - 1] + 1,
  }));
}
