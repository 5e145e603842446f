// How the plain layout reads and writes the text of a line.

import { backslashEscapeMarkdown } from '#main/markdown/markdown-escapes.ts';
import { withPlainBreaks } from '../layout/block-texts.ts';
import { joinsWords } from '../layout/text-tests.ts';

const CJK = String.raw`\p{Script=Han}\u2E80-\u2FFF`;
const OPENING = '（(《【〔〈“‘';
const CLOSING = '）》】〕〉”’';
const CJK_STOPS = '，。！？；：、';
const STOPS = `${CJK_STOPS},.!?;:`;

/**
 * Only the characters matched here go through NFKC, which turns radicals such as "⼄" into the
 * ordinary "乙". Run over the whole text, it would also turn the full-width "：" into ":".
 */
const CJK_CHARACTER = new RegExp(`[${CJK}]`, 'gu');
/** Blanks between such characters are an accident of the layout: "甲 方 ：" */
const NEEDLESS_BLANKS = [
  [CJK, String.raw`${CJK}\p{N}*${OPENING}`],
  [String.raw`${CJK}\p{N}*)${CLOSING}${STOPS}`, CJK],
  [CJK_STOPS, String.raw`\p{L}\p{N}*${OPENING}`],
  [OPENING, String.raw`\p{L}\p{N}*`],
  [String.raw`\p{L}\p{N}\u2E80-\u2FFF*`, CLOSING + STOPS],
  [CLOSING, STOPS],
].map(([left, right]) => new RegExp(`(?<=[${left}])[ \\t]+(?=[${right}])`, 'gu'));

/** "第一章", "第3节", "二、" */
const CHAPTER = /^(?:第[一二三四五六七八九十百千\d]+[章节篇部分]|[一二三四五六七八九十]+、)/;
/** "1.2 定义", "1.2定义" */
const NUMBERED_TITLE = /^\d+(?:\.\d+)+\D/;
const HEADING_LENGTH = 60;
const BULLET = /^[-•·]\s+/;
/** "(1) ", "2）" */
const BRACKETED_NUMBER = /^\(?\d+[)）]/;
/** "(1) Delivery" */
const LISTED_NUMBER = /^\(?\d+\)\s+/;
const LIST_NUMBER = /^\d+[.、．]/;
const LABEL = /^[^：:\n]{1,20}[：:]/;
const ENDS_IN_CJK = new RegExp(`[${CJK}]$`, 'u');
const STARTS_IN_CJK = new RegExp(`^[${CJK}]`, 'u');

/**
 * Folds the characters first, then runs the patterns in turn, each on the result of the one
 * before. "甲 方 ：" first loses the blank between its characters, and a later pattern takes the one
 * before the colon. Just blanks and tabs are matched, so line breaks stay.
 */
export function normalizeCjkSpacing(text: string): string {
  const plain = withPlainBreaks(text).replace(CJK_CHARACTER, (character) => character.normalize('NFKC'));
  return NEEDLESS_BLANKS.reduce((spaced, blanks) => spaced.replace(blanks, ''), plain);
}

/**
 * Chinese beside a Latin letter gets a blank, so "合同" and "ABC" give "合同 ABC". The tidying
 * afterwards leaves that blank, but would take one between "共" and "12页".
 */
export function joinLegacyText(left: string, right: string): string {
  const isApart =
    joinsWords(left, right) ||
    (ENDS_IN_CJK.test(left) && /^[A-Za-z]/.test(right)) ||
    (/[A-Za-z]$/.test(left) && STARTS_IN_CJK.test(right));
  return normalizeCjkSpacing(isApart ? `${left} ${right}` : left + right);
}

/**
 * 0 means no heading. The length is measured after the blanks are gone. "第一章 总则" gives 1 and "1.2
 * 定义" gives 2, but a bare "1.2" gives 0 because a character that is no digit must follow.
 */
function legacyHeadingLevel(text: string): number {
  const heading = normalizeCjkSpacing(text).trim();
  if (heading.length > HEADING_LENGTH) return 0;
  if (CHAPTER.test(heading)) return 1;
  return NUMBERED_TITLE.test(heading) ? 2 : 0;
}

export const startsLegacyBlock = (text: string): boolean =>
  legacyHeadingLevel(text) > 0 || [BULLET, BRACKETED_NUMBER, LIST_NUMBER].some((start) => start.test(text));

export const startsLegacyBlockOrLabel = (text: string): boolean =>
  startsLegacyBlock(text) || LABEL.test(text);

/**
 * The heading test comes first. Otherwise a line is an item only if a mark was taken off: "(1)
 * Delivery" becomes "- Delivery", while "2）付款" keeps its number, since only the ASCII bracket with
 * a blank after it is removed.
 */
export function legacyRowMarkdown(text: string): string {
  const level = legacyHeadingLevel(text);
  if (level > 0) return `${'#'.repeat(level)} ${backslashEscapeMarkdown(text)}`;
  const item = text.replace(BULLET, '').replace(LISTED_NUMBER, '');
  return item === text ? backslashEscapeMarkdown(text) : `- ${backslashEscapeMarkdown(item)}`;
}
