// What a line of a legal document is, as far as its text alone can tell.

const SENTENCE_END = /[。！？!?；;]$/;
const OPEN_END = /[：:]$/;
const MORE_TO_COME = /[，,、（(]$/;
/** "（车牌" */
const OPEN_REMARK = /[（(][^）)]*$/;
/** "合同编号：2024-01", but not "10:30" or "https://" */
const LABEL = /^([^：:\n]{1,20}(?:：|:(?!\/\/|(?<=\d:)\d\d)))\s*(.*)$/;
/** "乙方认为，理由：", "规定》第三条判决如下：": the end of a sentence that began before. */
const SENTENCE_MARK = /[，。；]/;
/** The end of "对账单载明：" or "判决如下：" where a line begins with it. */
const TORN_LABEL = /^(?:[明下为称是即]|如下|载明|认为|[辩诉]称)[：:]$/;
const BARE_LABEL = /^[^：:]{1,20}[：:]$/;
/** "第十二条", "第3章" */
const ARTICLE = /^第[一二三四五六七八九十百千万零〇\d]+[条章节篇部分]/;
/** "二、" */
const CHAPTER = /^[一二三四五六七八九十百]+、/;
const NAMED_SECTION = /^(?:目\s?录|释\s?义|正\s?文|法律意见书)$/;
const SECTION_LENGTH = 64;
/** "1.2 ", "（三） ", "4、 " */
const NUMBERING = /^(?:\d+(?:\.\d+)+|[（(][一二三四五六七八九十\d]+[)）]|\d+[.、．])(?:\s|$)/;
/** "1.2历史沿革", but not "3.2万元" */
const CLAUSE_NUMBER = /^\d{1,2}(?:\.\d{1,2})+(?=\p{Script=Han})(?![万亿元倍米吨克升公平亩股美年月日])/u;
/** "1、甲方" or "1. 甲方", but not "1.5 倍" */
const LIST_NUMBER = /^(\d+)[.、．](?!\d)\s*/;
/** "• 营业执照". The text layer drops the blank before Chinese text, and has signs of its own for Word's bullets. */
const BULLET = /^(?:[•·\uF06C\uF075\uF076\uF0A7\uF0B7\uF0D8]\s*|-(?:\s+|(?=\p{Script=Han})))/u;
/** "（一）", "(2)", but not the year of a case number: "（2023）苏0505民初4127号" */
const BRACKETED_NUMBER = /^[（(](?:[一二三四五六七八九十]+|\d{1,3})[)）]/;
/** "第一章 总则………3", "附件 .. 12" */
const LEADERS = /[.·…‧﹒]{3}|[.·…‧﹒]{2}[ \t\u3000]*\d{1,4}$/;
/** "- 3 -", "3/9", "第 3 页 共 9 页". A Word file may leave the numbers to whoever shows it: "第 页". */
const PAGE_NUMBER =
  /^(?:[-—–]?\s*(\d{1,4})\s*[-—–]?|(\d{1,4})\s*[/／]\s*\d{1,4}|(?:共\s*\d*\s*页[，,\s]*)?第\s*(\d*)\s*页(?:[，,/／\s]*共\s*\d*\s*页)?)$/;
const ASCII_WORD = /[A-Za-z0-9]/;
/** "第五百七十九条规定，判决如下：", "二、驳回其他诉讼请求。" */
const SENTENCE = /，|[。；;]$/;
const TYPED_HEADING_LENGTH = 30;
/** "（二）", "三、" */
const FULL_WIDTH_END = /[）、．。：]$/;

export interface Label {
  /** With its colon. */
  label: string;
  rest: string;
}

export interface NumberedItem {
  number: string;
  rest: string;
}

export const endsSentence = (text: string): boolean => SENTENCE_END.test(text);

export const endsWithColon = (text: string): boolean => OPEN_END.test(text);

/** "以下各项，" */
export const endsOpen = (text: string): boolean => MORE_TO_COME.test(text);

export const endsInRemark = (text: string): boolean => OPEN_REMARK.test(text);

export function labelOf(text: string): Label | undefined {
  const found = LABEL.exec(text);
  if (!found) return undefined;
  const [, label, rest] = found;
  const isNone = [SENTENCE_MARK, LIST_NUMBER, TORN_LABEL].some((mark) => mark.test(label));
  return isNone || !closesBrackets(label) ? undefined : { label, rest };
}

/** "租金为118,250元（大写：" has its colon in the middle of a remark. */
const closesBrackets = (text: string) => text.split(/[（(《]/).length === text.split(/[）)》]/).length;

export const isLabel = (text: string): boolean => labelOf(text) !== undefined;

/** A label that leaves its value to the next cell. */
export const isBareLabel = (text: string): boolean => BARE_LABEL.test(text);

const collapsed = (text: string) => text.replace(/\s+/g, ' ').trim();

export function isSectionHeading(text: string): boolean {
  const heading = collapsed(text);
  return (
    heading.length <= SECTION_LENGTH &&
    (ARTICLE.test(heading) || CHAPTER.test(heading) || NAMED_SECTION.test(heading))
  );
}

const isChapter = (text: string): boolean => CHAPTER.test(collapsed(text));

/** Neither a sentence nor a line of a table of contents. */
export const canBeHeading = (text: string): boolean => !SENTENCE.test(text) && !isLeaderLine(text);

export const sectionLevel = (text: string): number => (isChapter(text) ? 3 : 2);

/** Most contracts know no heading styles: "第三条 违约责任" is a paragraph like any other. */
export function typedHeadingLevel(text: string): number | undefined {
  const isHeading = text.length <= TYPED_HEADING_LENGTH && isSectionHeading(text) && canBeHeading(text);
  return isHeading ? sectionLevel(text) : undefined;
}

/** @param label The number that a word processor writes before a paragraph. */
export function withLabel(label = '', text: string): string {
  return !label || !text || FULL_WIDTH_END.test(label) ? label + text : `${label} ${text}`;
}

export const startsWithNumbering = (text: string): boolean =>
  NUMBERING.test(text) || CLAUSE_NUMBER.test(text);

export function numberedItemOf(text: string): NumberedItem | undefined {
  const found = LIST_NUMBER.exec(text);
  return found ? { number: found[1], rest: text.slice(found[0].length) } : undefined;
}

export const withoutBullet = (text: string): string => text.replace(BULLET, '');

export const startsList = (text: string): boolean =>
  BULLET.test(text) || LIST_NUMBER.test(text) || BRACKETED_NUMBER.test(text);

/** A line of a table of contents. */
export const isLeaderLine = (text: string): boolean => LEADERS.test(text.trimEnd());

/** Nothing for a text that says more than the number of its page, 0 where the number is left out. */
export function pageNumberOf(text: string): number | undefined {
  const found = PAGE_NUMBER.exec(text.trim());
  return found ? Number(found.slice(1).find(Boolean) ?? 0) : undefined;
}

export const startsNewBlock = (text: string): boolean =>
  isSectionHeading(text) || startsWithNumbering(text) || startsList(text) || isLabel(text);

/** Whether the two would read as one word or number without a blank. */
export const joinsWords = (left: string, right: string): boolean =>
  ASCII_WORD.test(left.slice(-1)) && ASCII_WORD.test(right.slice(0, 1));
