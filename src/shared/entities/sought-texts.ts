// What is masked in one place of a matter, sought in the texts of all others, in every form in which a reader takes it for
// the same.
import { literalSearch } from '../literal-finder.ts';
import { type FoldedRuleText, foldRuleText, rulePlace } from '../user-rules/folded-rule-text.ts';
import { normalizeEntityType } from './entity-type.ts';
import type { KnownName } from './known-names.ts';
import { isAmountOccurrence } from './occurrence-boundaries.ts';
import type { TextSpan } from './pii-match.ts';
import { parsePlainAmount } from './plain-amount.ts';

export interface FoundText extends TextSpan {
  sought: KnownName;
}

/** A single character stands in every other word, and 一、 before every other heading. */
const HAS_TWO_CHARACTERS = /[\p{L}\p{N}][^\p{L}\p{N}]*[\p{L}\p{N}]/u;

/** 007 in 13800071234, 700元 in 1,700元 */
const RUNS_ON = /(?:[a-z\d]|\d[.,])[a-z\d]$/i;
/** 13812345678Email: what is glued to so long a number doesn't make it another. */
const LONG_NUMBER = /^[\d -]{9,}$/;
const DIGIT = /\d/;
const WORD_CHARACTER = /[\p{L}\p{N}]/u;

/** 80000, ￥350,000.00: the only figure of its line or cell */
const FIGURE_ALONE = /^[^\S\n]*[¥￥]?(\d{1,3}(?:,\d{3})+(?:\.\d+)?|\d+(?:\.\d+)?)[^\S\n]*$/gm;
/** 350000元, 35万, 欠款35万待收, 叁拾伍万元整. 35万股 are no money. */
const SUM_IN_TEXT =
  /(?<!\d[.,]?)(?:\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?(?:[亿万千百]?元|[亿万](?:(?!\p{Script=Han})|(?<=[款付欠][\d.]+.)(?![美港欧日股]|.元)))|[零〇一壹二贰两三叁四肆五伍六陆七柒八捌九玖十拾百佰千仟万亿]+[元圆][零一壹二贰三叁四肆五伍六陆七柒八捌九玖角分整正]*/gu;
/** 88,888 and 1200.00 say by themselves that they are sums. */
const WRITTEN_SUM = /^\d{1,3}(?:,\d{3})+(?:\.\d+)?$|^\d+\.\d\d$/;
/** 500 and 2000 stand in every ledger, 80000 and 2050 hardly ever for something else. */
const TELLING_SUM = /^(?:\d{5}|(?=\d{4})\d{2,}(?:\.\d*)?[1-9])/;

/** 12, | 500 */
const GOES_ON_BELOW = /[,.，]\s*\n|\n\s*[,.，]/;

const isAmount = ({ type }: KnownName) => normalizeEntityType(type) === 'contract_amount';

function sumOf(text: string, isSum: boolean): number | undefined {
  const { number, scaleExp, sign } =
    parsePlainAmount(text, isSum || WRITTEN_SUM.test(text) ? '元' : '') ?? {};
  return number && !sign ? Number(`${number}e${scaleExp}`) : undefined;
}

/** On both sides the text ends, or something stands that no word goes on with: a cell, 经办：大地, （大地）, but neither 甲乙双方 nor 装甲车 */
export function standsByItself(text: string, { start, end }: TextSpan): boolean {
  return !WORD_CHARACTER.test(text.charAt(start - 1)) && !WORD_CHARACTER.test(text.charAt(end));
}

/** Of its cell or line there is nothing else. */
export function fillsItsLine(text: string, { start, end }: TextSpan): boolean {
  const before = text.lastIndexOf('\n', start - 1) + 1;
  const after = text.indexOf('\n', end);
  return !text.slice(before, start).trim() && !text.slice(end, after < 0 ? undefined : after).trim();
}

/**
 * 12 and 500 in neighbouring cells are no 12500. But a form may have a cell for each digit, and a sum that breaks at the end
 * of a line seldom has both lines for itself.
 */
export function isOfTwoCells(text: string, place: TextSpan, { text: sum, type }: KnownName): boolean {
  if (!isAmount({ text: sum, type }) || /\s/.test(sum.trim())) return false;
  const written = text.slice(place.start, place.end);
  const pieces = written.split(/\s*\n\s*/);
  // 万元 beside 35.6 is its unit.
  const areNumbers = pieces.every((piece) => /\d/.test(piece));
  const isFigure = pieces.some((piece) => /\d\D*\d/.test(piece));
  if (pieces.length !== 2 || !areNumbers || !isFigure) return false;
  return !GOES_ON_BELOW.test(written) && fillsItsLine(text, place);
}

function isPartOfLonger(text: string, { start, end }: TextSpan): boolean {
  if (LONG_NUMBER.test(text.slice(start, end)))
    return DIGIT.test(text.charAt(start - 1)) || DIGIT.test(text.charAt(end));
  const runsOn = (at: number) =>
    at > 0 && at < text.length && RUNS_ON.test(text.slice(Math.max(0, at - 2), at + 1));
  return runsOn(start) || runsOn(end);
}

/** Made once for all texts: what a search costs grows with the text that is searched, not with their number. */
export function textSeeker(texts: readonly KnownName[]): (text: string) => FoundText[] {
  const byForm = new Map<string, { sought: KnownName; rule: FoldedRuleText }>();
  const bySum = new Map<number | undefined, KnownName>();
  for (const sought of texts) {
    const rule = foldRuleText(sought.text);
    if (!HAS_TWO_CHARACTERS.test(rule.form) || byForm.has(rule.form)) continue;
    byForm.set(rule.form, { sought, rule });
    const sum = sumOf(sought.text, isAmount(sought));
    if (sum !== undefined && !bySum.has(sum)) bySum.set(sum, sought);
  }
  const search = literalSearch(byForm.keys());

  function sumsIn(text: string): FoundText[] {
    const alone = Array.from(text.matchAll(FIGURE_ALONE), ({ 0: line, 1: figure, index }) => {
      const sum = sumOf(figure, true);
      return {
        figure,
        start: index + line.indexOf(figure),
        sum: TELLING_SUM.test(`${sum}`) ? sum : undefined,
      };
    });
    const withUnit = Array.from(text.matchAll(SUM_IN_TEXT), ({ 0: figure, index }) => {
      return { figure, start: index, sum: sumOf(figure, true) };
    });
    return [...alone, ...withUnit].flatMap(({ figure, start, sum }) => {
      const sought = sum === undefined ? undefined : bySum.get(sum);
      return sought ? { sought, start, end: start + figure.length } : [];
    });
  }

  return (text) => {
    const within = foldRuleText(text);
    const found = bySum.size > 0 ? sumsIn(text) : [];
    search(within.form, (form, start) => {
      const { sought, rule } = byForm.get(form)!;
      const place = rulePlace(within, rule, start);
      if (!place || isPartOfLonger(text, place) || isOfTwoCells(text, place, sought)) return;
      const isOtherFigure =
        isAmount(sought) && !standsByItself(text, place) && !isAmountOccurrence(text, place, sought.text);
      if (!isOtherFigure) found.push({ ...place, sought });
    });
    return found;
  };
}

/** 晓雯 of 顾晓雯 alone would leave her surname, and one place is named once. */
export function withoutNested<Found extends TextSpan>(found: readonly Found[]): Found[] {
  let reached = 0;
  return found
    .toSorted((a, b) => a.start - b.start || b.end - a.end)
    .filter(({ end }) => {
      if (end <= reached) return false;
      reached = end;
      return true;
    });
}
