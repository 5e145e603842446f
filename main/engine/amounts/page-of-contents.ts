// The 27 of "6.3 违约金⇥27" is a page: a table of contents has its pages in order.

import type { AmountCandidate } from './amount-vetting.ts';

const LONGEST_LINE = 160;
/** 6.3 违约金⇥27, 第三章 费用……27, but not 第一期 还款⇥350 */
const LINE =
  /^(?:(?:\d{1,2}\.\d|第[^\s]{1,4}[章节条编篇部]|[一二三四五六七八九十]{1,3}[、.])[^\n]*\t|[^\n]*[.…·]{3}) *(\d{1,3})$/;
/** The lines beside it may be written otherwise. */
const PAGE_AT_END = /[\t.…· ](\d{1,3})\s*$/;
/** In pages. 一、房租⇥350 above 二、学费⇥860 are sums. */
const LONGEST_CHAPTER = 60;

export function isPageOfContents(text: string, { text: number, start }: AmountCandidate): boolean {
  const end = start + number.length;
  const behind = text.slice(end, end + LONGEST_LINE);
  // 500 is a sum rather than a page.
  if (!/^\d{1,3}$/.test(number) || number.endsWith('00') || !/^\s*(?:\n|$)/.test(behind)) return false;
  const lines = text.slice(Math.max(0, start - LONGEST_LINE), end).split(/\n\s*/);
  if (!LINE.test(lines.at(-1)!)) return false;
  const next = behind.trimStart().split('\n', 1)[0];
  const [last, following] = [lines.at(-2), next].map((line) => PAGE_AT_END.exec(line ?? '')?.[1]);
  const page = Number(number);
  const isNear = (other = number) => Math.abs(Number(other) - page) <= LONGEST_CHAPTER;
  return (
    !!(last || following) &&
    Number(last ?? 0) <= page &&
    page <= Number(following ?? page) &&
    isNear(last) &&
    isNear(following)
  );
}
