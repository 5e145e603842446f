/*
 * Decides which kind of document a text is, from its wording alone. Each of four types gets a
 * score from weighted phrase counts, to which headings and closings add fixed amounts for
 * complaints and replies. The decisions are then tried in order, first those with high thresholds,
 * then weaker ones that mostly ask for a telling phrase as well.
 */
import { countPhrases } from '../text/phrase-count.ts';

/** The document types that the granular split tells apart. */
export type SplitDocumentType = 'complaint' | 'reply' | 'judgment' | 'contract' | 'other';

interface ScoreRule {
  weight: number;
  phrases: readonly string[];
}

interface Scores {
  complaint: number;
  reply: number;
  judgment: number;
  contract: number;
}

const COMPLAINT_HEADING = /^(?:起诉状|民事起诉状|申请书|民事申请书|诉讼请求|事实和理由|事实与理由)/m;
/**
 * Either half is enough: a line that begins with 此致 or a line that ends in 人民法院.
 */
const COMPLAINT_CLOSING = /^此致|人民法院$/m;
/**
 * The heading must begin a line, but 答辩称 counts anywhere in the text.
 */
const REPLY_HEADING = /^(?:答辩状|民事答辩状|答辩意见)|答辩称/m;

const COMPLAINT_RULES: readonly ScoreRule[] = [
  { weight: 3, phrases: ['具状人', '原告…诉称', '请求…人民法院', '诉讼请求如下'] },
];

const REPLY_RULES: readonly ScoreRule[] = [
  { weight: 3, phrases: ['答辩人', '被告…答辩称', '被答辩人', '驳回…诉讼请求'] },
];

const JUDGMENT_RULES: readonly ScoreRule[] = [
  { weight: 1, phrases: ['原告', '被告', '上诉人', '被上诉人', '申请人', '被申请人'] },
  { weight: 3, phrases: ['审判长', '审判员', '书记员', '法官助理', '人民陪审员'] },
  { weight: 8, phrases: ['本院认为', '经审理查明', '综上所述', '依照…判决如下', '裁定如下'] },
  { weight: 2, phrases: ['一审', '二审', '终审', '再审', '上诉', '裁判文书'] },
  { weight: 4, phrases: ['案件受理费…负担', '驳回…诉讼请求', '撤销…判决'] },
  { weight: 3, phrases: ['[（(]20\\d{2}[)）]…号', '案号…20\\d{2}'] },
];

const CONTRACT_RULES: readonly ScoreRule[] = [
  { weight: 2, phrases: ['甲方', '乙方', '丙方', '丁方'] },
  { weight: 3, phrases: ['本合同', '本协议', '双方约定', '协议条款', '合同条款'] },
  { weight: 2, phrases: ['违约责任', '守约方', '违约方', '违约金'] },
  { weight: 1, phrases: ['第[一二三四五六七八九十\\d]+条', '签订日期', '生效日期', '合同编号'] },
];

/** The first decision that holds names the type. */
const DECISIONS: readonly (readonly [SplitDocumentType, (scores: Scores, text: string) => boolean])[] = [
  ['complaint', ({ complaint }) => complaint >= 15],
  ['reply', ({ reply }) => reply >= 10],
  ['judgment', ({ judgment, contract }) => judgment >= 15 && judgment > 1.3 * contract],
  ['contract', ({ judgment, contract }) => contract >= 10 && contract > 1.3 * judgment],
  ['judgment', ({ judgment }, text) => judgment > 8 && /本院认为|依照|判决如下|裁定如下|审判员/.test(text)],
  ['complaint', ({ complaint }, text) => complaint > 5 && /具状人|起诉状|诉讼请求/.test(text)],
  ['reply', ({ reply }, text) => reply > 5 && /答辩状|答辩人|答辩称/.test(text)],
  ['contract', ({ judgment, contract }, text) => contract > judgment && /甲方|乙方/.test(text)],
];

/** Judged on the text alone, whatever type the router or the user chose for the detection. */
export function detectDocumentType(text: string): SplitDocumentType {
  // A complaint heading is worth 40 and so passes the first threshold of 15 by itself. A reply
  // heading is worth 20 and passes its threshold of 10, provided that the complaint score stays
  // below 15.
  const scores: Scores = {
    complaint:
      (COMPLAINT_HEADING.test(text) ? 40 : 0) +
      (COMPLAINT_CLOSING.test(text) ? 5 : 0) +
      scoreOf(text, COMPLAINT_RULES),
    reply: (REPLY_HEADING.test(text) ? 20 : 0) + scoreOf(text, REPLY_RULES),
    judgment: scoreOf(text, JUDGMENT_RULES),
    contract: scoreOf(text, CONTRACT_RULES),
  };
  // With judgment at 20 and contract at 16 neither leads by the factor 1.3, since 20 is less than
  // 20.8. The later judgment decision, above 8 with a phrase such as 本院认为, can still settle it.
  return DECISIONS.find(([, holds]) => holds(scores, text))?.[0] ?? 'other';
}

function scoreOf(text: string, rules: readonly ScoreRule[]): number {
  return rules.reduce((sum, { weight, phrases }) => sum + weight * countPhrases(text, phrases), 0);
}
