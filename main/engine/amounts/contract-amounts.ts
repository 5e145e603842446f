// Money amounts. The passes stand in order of priority: a later one never overlaps what an earlier one has taken.

import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { doAtOnce, type LongWork } from '#shared/long-work.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { overlapFinder } from '../text/overlap-finder.ts';
import {
  CAPITAL,
  CAPITAL_CENTS,
  COMPOUND_UNIT,
  DIGIT_CENTS,
  ENGLISH_SUM,
  FIGURE,
  FOREIGN_CURRENCY,
  isBlankSum,
  isWrittenAmount,
  NUMERALS,
  PLAIN_YUAN,
  WRITTEN_AMOUNT,
  WRITTEN_YUAN,
  withUsualThrees,
  YUAN,
} from './amount-forms.ts';
import { type AmountCandidate, isMoney } from './amount-vetting.ts';
import { listedAmounts } from './listed-amounts.ts';
import { isPageOfContents } from './page-of-contents.ts';
import { sumsInColumns } from './sums-in-columns.ts';
import { datedPurchases, itemsOfLedgers, signedPayments } from './sums-in-ledgers.ts';
import { otherLimits, sumsInSentences } from './sums-in-sentences.ts';
import { sumsOfYears } from './sums-of-years.ts';
import { sumsOnBills } from './sums-on-bills.ts';
import { wrappedAmounts } from './wrapped-amounts.ts';

const AMOUNT_LABEL =
  '(?:合同(?:总)?(?:价款|金额|价格|总价|报价)|工程(?:总)?(?:造价|价款|款|金额)|结算(?:金额|价款|总额|总价)|中标(?:价格?|金额)|' +
  '暂定(?:价格?|金额)|服务(?:费|金额|总额)|采购(?:金额|总价|总额)|付款(?:金额|总额|总计)|(?:定金|预付款|首付款|尾款|阶段款)(?:金额)?|' +
  '质量保证金|违约金(?:金额)?|赔偿(?:金额|总额)|含税(?:总)?(?:价款|金额|价格|总价)|不含税(?:总)?(?:价款|金额|价格|总价)|' +
  '税(?:费|金|额)(?:金额)?|监理(?:费用?|酬金|报酬)|(?:勘察|设计|施工|建造|建设)费用?|(?:股权)?转让(?:价款|价格|金额)|租(?:金|赁费)|' +
  '借款金额|借款本金|投资(?:金额|总额)|(?:作价|估价|估值|折价|入股价格?|转让作价|认购价格?|增资价格?|对价)(?:金额|款)?|' +
  '总(?:价款|价格|金额|费用)|(?:合同)?总?费用(?!户)(?:金额)?|(?:报酬|薪酬|工资|劳务费|咨询费|代理费|手续费|管理费|维护费)(?:金额)?|' +
  '(?:案件)?(?:受理费|诉讼费|保全费|执行费|公告费|鉴定费|评估费|拍卖费|罚金|罚款|退赔款|违法所得|追缴款)(?:金额)?|' +
  '(?:利息|逾期利息|罚息|本金|欠款|货款|借款本金|损失(?!率))(?:金额)?)';
// The look-ahead takes colons, blanks and line ends as one piece that is never given back: a long run of blanks
// behind a label would otherwise be tried in every division.
const LABEL_SEPARATOR =
  '(?=([：: \\t]*(?:\\n[ \\t]*){0,3}))\\1(?:[（(][^）)\\n]{0,20}[）)])?[^\\n¥￥。！？；]{0,24}?' +
  '(?=[¥￥ \\t\\d壹贰叁肆伍陆柒捌玖拾一二两三四五六七八九十]|$)';

/** The value below a label on a line of its own, which a colon, a remark on the unit or its currency may part from it. */
const VALUE_BELOW = /^[^\n]{0,30}?[：: \t]*(?:\n[ \t]*){1,3}(?:人民币[ \t]*)?$/;
/** Damages and interest on a line of their own: the number below them may belong to the next row of a table. */
const LOOSE_LABEL = /(?:利息|罚息|本金|欠款|货款|损失)(?:金额)?[：: \t]*(?:\n[ \t]*){1,3}$/;
const MONEY_WORD = /金额|人民币|RMB|CNY|[¥￥元圆万萬亿億]/i;

const LABELS_OF_BARE_NUMBERS =
  '金额人民币（大写）|金额人民币|含税金额合计|税金合计|价税合计|合同金额|合同价款|总价款|总金额|分包金额(?:（如有）)?小写|车辆价款|' +
  '该房屋总价为|抵押金额为|金额|￥|¥';
const LABELS_BEFORE_YUAN =
  '含税金额合计|税金合计|价税合计|分包金额(?:（如有）)?小写|该房屋总价为|抵押金额为|车辆价款(?:[:：]?\\s*人民币)?|金额[:：]?';
const BARE_NUMBER = '(\\d{4,}(?:\\.\\d{1,6})?)(?!\\d)';

function digitsIn(text: string): number {
  return text.match(/\d/g)?.length ?? 0;
}

interface Found extends AmountCandidate {
  /** The whole match; the candidate is its end. */
  whole: string;
}

interface AmountPass {
  source: string;
  confidence: number;
  find: (text: string) => Iterable<Found>;
}

/** The candidate is the last group of the pattern, which has to end the match, or the whole match without one. */
function matching(pattern: RegExp, keep: (found: Found, text: string) => boolean = () => true) {
  return function* find(text: string): Iterable<Found> {
    for (const match of text.matchAll(pattern)) {
      const whole = match[0];
      const candidate = match.length > 1 ? match.at(-1)! : whole;
      const start = match.index + whole.length - candidate.length;
      const found = { text: candidate, start, whole };
      if (keep(found, text)) yield found;
    }
  };
}

const BLANK = '[ \\u00a0\\u3000]';
/** 1 200 000.00, but not the 200 and the account behind it */
const SPACED_NUMBER = new RegExp(`\\d{1,3}(?:${BLANK}\\d{3})+(?!\\d)(?:\\.\\d{1,6})?|${FIGURE}`, 'g');

/**
 * Numbers, perhaps with blanks in them, that a unit follows. Each number is read once; a pattern that may begin at
 * any digit would read a long one again from each of its digits.
 */
function numbersBefore(unit: RegExp, notBehind: RegExp, keep: (found: Found) => boolean = () => true) {
  return function* find(text: string): Iterable<Found> {
    const numbers = new RegExp(SPACED_NUMBER);
    const tail = new RegExp(unit, 'y');
    for (let number = numbers.exec(text); number; number = numbers.exec(text)) {
      tail.lastIndex = numbers.lastIndex;
      if (!tail.test(text)) continue;
      let start = number.index;
      if (notBehind.test(text[start - 1] ?? '')) {
        // What stands behind a blank may be a number of its own; half a number is never an amount.
        const next = number[0].search(/\s\d/);
        if (next < 0) continue;
        start += next + 1;
      }
      const whole = text.slice(start, tail.lastIndex);
      numbers.lastIndex = tail.lastIndex;
      if (keep({ text: whole, start, whole })) yield { text: whole, start, whole };
    }
  };
}

/** Neither an address of the internet nor a list of numbers; 1,2000元 is a slip of the pen. */
function isWellFormedYuan({ text }: Found): boolean {
  return /^\d[\d,，]{0,20}(?:\.\d+)?$/.test(withoutSpace(text).replace(/[元圆圓].*$/, ''));
}

function isWorthAsking({ text }: Found): boolean {
  return /[¥￥万千百元块]/.test(text) || digitsIn(text) >= 3;
}

function isBareAmount(found: Found, text: string): boolean {
  const end = found.start + found.text.length;
  // 2024年, (2024), 2024 Q1
  return found.text.length !== 4 || !/^(?:[年）)-]| ?[HQfq]\d?)/.test(text.slice(end, end + 3));
}

/** 摘要 工资 above the next entry of a list: only a label that has its line to itself announces what is below it. */
function isBelowItsLabel(found: Found, text: string): boolean {
  const label = found.whole.slice(0, found.whole.length - found.text.length);
  if (!label.includes('\n')) return true;
  const start = found.start - label.length;
  const isAlone = text.slice(text.lastIndexOf('\n', start) + 1, start).trim() === '';
  return (isAlone || /[：:][ \t]*\n/.test(label)) && VALUE_BELOW.test(label);
}

/** 上课, but neither 未付 nor 左右 */
const GOES_ON = /^(?![元多左未已没给到整])[\u4e00-\u9fa5]/;
const textBehind = ({ text: found, start }: Found, text: string) => text.charAt(start + found.length);

function isLabelledAmount(found: Found, text: string): boolean {
  if (digitsIn(found.text) < 2 || !isBelowItsLabel(found, text) || isPageOfContents(text, found))
    return false;
  const label = found.whole.slice(0, found.whole.length - found.text.length);
  // 工资以外没有津贴，246上课
  if (/^\d{1,3}$/.test(found.text) && /[，,]/.test(label) && GOES_ON.test(textBehind(found, text)))
    return false;
  return !LOOSE_LABEL.test(label) || MONEY_WORD.test(found.whole) || /\d{3}\.\d{2}$/.test(found.text);
}

/**
 * 总计⏎412061⏎412083: recognition reads the numbers of the goods below the last word of the column before. What was agreed
 * and what was paid are as alike, but round or the same.
 */
function isCodeAboveCodes({ text: number, start, whole }: Found, text: string): boolean {
  if (!whole.includes('\n') || !/^\d{5,}$/.test(number) || number.endsWith('00')) return false;
  const next = /^\s*\n(\d+)\s*(?:\n|$)/.exec(
    text.slice(start + number.length, start + 3 * number.length),
  )?.[1];
  return next !== number && next?.length === number.length && next.startsWith(number.slice(0, 3));
}

const MONEY_CUE =
  '(?:[给借欠还付赔花赚亏垫凑转退罚刷骗缴扣费]|(?<![总词])汇|[收交分拿]了|[转到入]账|[还尚]差|[收退罚汇付还赔]款|取现|(?:银行|柜台|卡)[里上中]?[提取]了|[货借欠存贷尾余房]款|[本定押租现奖]金|彩礼|工资|利息|首付|[要报出开造估]价|钱|第[一二三四五六七八九十\\d]{1,2}[笔期次]|[首末每]笔|[两三]笔|[一总]共|[共合总]计|(?:一个|每)(?:[月人]|疗程))';
/** 借给老王, 欠了钟大海 */
const MONEY_FOR_SOMEBODY = '(?:[借赔还付转交]给|[欠借赔给付]了)[\\u4e00-\\u9fa5]{2,4}?\\n?';
/** 3.5万, 二十多万, 两万三, 一万二我先不付, but not 二十万人 */
const SPOKEN_SUM =
  '(?:\\d{1,5}(?:\\.\\d{1,2})?|[一二两三四五六七八九十][零一二两三四五六七八九十百千]{0,6})[多几]?[万千](?:[一二两三四五六七八九]千[一二两三四五六七八九百]{0,3}多?|[\\d一二两三四五六七八九]千?(?!\\d|(?![我你他她先])[\\u4e00-\\u9fa5]))?' +
  '(?![多余]?[一二两三四五六七八九百千\\d万单票分个人名次字条张只头户股份吨米斤克亩平立公件台辆箱年天步粉册套])';

/** 三百来万, 七万八, 4万8 */
const TENS_OF_THOUSANDS =
  '(?:\\d{1,5}(?:\\.\\d{1,4})?|[一二两三四五六七八九十][零一二两三四五六七八九十百千]{0,6})[来多余几]?[万亿](?:\\d千?|[零一二两三四五六七八九十百千]{0,6}多?)';
/** 120万，, 20万+30万, 5万/年, 3000万流贷, 520万卖给, but not 20万人 */
const NOTHING_COUNTED =
  '(?=[，。；、！？）)\\s+＋=]|,(?!\\d)|$|[/／][年月天日次件]|左右|的?(?![平立吨米公亩人次股])[\\u4e00-\\u9fa5]{0,3}[款钱金费债贷]|用(?!户)|[给于为是由已未归向蚊]|来自|卖|买|购|收购|受让|转让|成交|人民币)';
const ASKS_FOR_SUM = /(?:[了给概要只打转拿收交差剩花赚亏挣汇凑垫补扣罚]|(?<![产输])出)$/;
const SPEAKS_OF_MONEY =
  /[钱款欠付赔价费贷账帐租卖买]|补偿|额度|借(?![阅书鉴])|\d元|存折|押金|投资|利息|工资|收入|[者责寿损]险|人民币/;
const SENTENCE_REACH = 20;

/** 员工2万, 寿命100万: behind a noun a number counts that, unless the sentence speaks of money. */
function isSumInSentence({ text: sum, start }: Found, text: string): boolean {
  const before = text.slice(Math.max(0, start - SENTENCE_REACH), start).replace(/.*[。；]/s, '');
  if (!/[\u4e00-\u9fa5]$/.test(before) || ASKS_FOR_SUM.test(before)) return true;
  const end = start + sum.length;
  return SPEAKS_OF_MONEY.test(before + text.slice(end, end + SENTENCE_REACH).replace(/[。；].*/s, ''));
}

/** 三百, 八百多, 两千四: in words, where it is sure that money is meant */
const SMALL_SUM =
  '[一二两三四五六七八九][零一二两三四五六七八九十百千]{0,6}[百千][一二三四五六七八九]?十?多?(?![零一二两三四五六七八九十百千万])';
/** 每个月拿六千，做成一单加三百。, but not 增加三百。 */
const MONEY_VERB = '(?<![增参追施强重需主只不将])[拿加要补扣退赚]';
/** 问：值多少钱？⏎答：电脑四千，桌子八百多 */
const ANSWER_ON_PRICE = /(?:多少钱|什么价|价格是?多少)[^\n]{0,4}[？?]\s{0,4}答[：:][^\n]{2,200}/g;

const PRICE_IN_ANSWER = new RegExp(`${SMALL_SUM}(?=[，。；、！？\\s]|$)`, 'g');
/** 还款记录：3月5日 8000，4月6日还5000 */
const PAYMENTS_BY_DAY =
  /(?:[还借付汇收欠]款|转账|利息|租金|工资)[^，。；：:\n]{0,6}[：:][^\n]{0,4}\d{1,2}[日号][^\n]{3,200}/g;
const PAYMENT_OF_DAY =
  /(?<=\d[日号][：: ]{0,2}(?:[还借付转汇收][了款]?)?)\d{3,8}(?:\.\d{1,2})?(?=[，。；、\s]|$)/g;

/** Every sum of a stretch of text that speaks of nothing else. */
function sumsWithin(stretch: RegExp, sum: RegExp) {
  return function* find(text: string): Iterable<Found> {
    for (const { index, 0: talk } of text.matchAll(stretch)) {
      for (const found of talk.matchAll(sum))
        yield { text: found[0], start: index + found.index, whole: found[0] };
    }
  };
}

/** 播放量120万 */
const COUNTED_BEFORE =
  '粉丝|用户|出货|播放|阅读|浏览|点击|点赞|转发|下载|关注|访问|观众|群众|人口|人[次数]|会员|订单|产能|量|里程|面积|库存|股[本数份]|持股|像素';

const ADDEND = '\\d{1,5}(?:\\.\\d{1,4})?[万亿]元?';
/** 点赞3万 isn't paid, even beside 投入2万元. */
const PAID_ADDEND = new RegExp(`(?<!\\d|\\d\\.|(?:${COUNTED_BEFORE})[\\u4e00-\\u9fa5]{0,6})${ADDEND}`, 'g');
/** 物料费3万+搭建5万+人工2万, but neither 粉丝3万+会员5万 nor 3万+门店 */
const ADDED_UP = new RegExp(
  `(?=\\d)(?<=[\\u4e00-\\u9fa5])(?<!(?:${COUNTED_BEFORE})[^，。；\\n]{0,6})${ADDEND}(?:[+＋][\\u4e00-\\u9fa5]{1,12}${ADDEND}){1,20}(?![\\u4e00-\\u9fa5\\d])`,
  'g',
);

/** Where one addend is a sum, so are the others. */
function* otherAddends(text: string, sums: readonly TextSpan[]): Iterable<Found> {
  const sumsAt = overlapFinder(sums, (sum) => sum);
  for (const { 0: chain, index } of text.matchAll(ADDED_UP)) {
    if (sumsAt({ start: index, end: index + chain.length }).length === 0) continue;
    for (const { 0: sum, index: at } of chain.matchAll(PAID_ADDEND))
      yield { text: sum, start: index + at, whole: sum };
  }
}

/** Only near a word of payments: drawings and reports have +0.50 as well. */
const SIGNED_SUM =
  /(?<word>账单|交易|收支|流水|余额|[付收退转汇]款|转账|红包|支付|消费|发票|税额|价税)|(?<=(?:^|[\s|｜：:])[+＋−－-] ?)(?<sum>\d{1,3}(?:,\d{3})+\.\d{2}|\d{1,9}\.\d{2})(?=$|[\s|｜，。；）)元])(?!\s?(?:[度℃°%％]|(?!(?:CNY|RMB|USD|HKD|EUR|GBP|JPY)(?![A-Za-z]))[A-Za-z]|[毫厘]?米|公?[斤里克]|吨))/gm;
const NEAR_PAYMENTS = 600;

function* signedSums(text: string): Iterable<Found> {
  let lastWord = -Infinity;
  for (const { index, groups } of text.matchAll(SIGNED_SUM)) {
    const sum = groups!.sum;
    if (sum === undefined) lastWord = index;
    else if (index - lastWord < NEAR_PAYMENTS) yield { text: sum, start: index, whole: sum };
  }
}

/** 申请人律师任远：7150, 我方主张7230，, 就15300的一半, but not 申请人工号：7150 */
const BARE_IN_TALK =
  /(?<=^(?=[^\n：:]{0,16}(?:律师|代理人|申请人|[原被]告|第三人|仲裁|审判|法官|书记|证人))[^\n：:]{2,20}(?<![号码数话编龄次])[：:] ?)\d{3,7}(?:\.\d{1,2})?(?=[，。；！？ ]|$)|(?<=(?:主张|强调|认可)[的还也就都是]{0,5})\d{3,7}(?:\.\d{1,2})?(?=[，。；！？]|构成|$)|(?<!\d[.,，]?|-)\d{3,7}(?:\.\d{1,2})?(?=的一半|构成自认)/gm;
const TALKS_OF_MONEY = /工资|补偿金|赔偿金|[货借欠房价]款|租金|押金|\d元/;
const NEAR_MONEY = 300;

function* spokenSums(text: string): Iterable<Found> {
  for (const { index, 0: sum } of text.matchAll(BARE_IN_TALK)) {
    const around = text.slice(Math.max(0, index - NEAR_MONEY), index + NEAR_MONEY);
    if (TALKS_OF_MONEY.test(around)) yield { text: sum, start: index, whole: sum };
  }
}

const FOREIGN_SUM = '\\d{1,12}(?:\\.\\d{1,4})?(?:[多余]?[万亿])?';

/** 1,200元5角, 3万5千元整, 50万 */
const SUM = `${FIGURE}(?:${COMPOUND_UNIT}?${YUAN}${DIGIT_CENTS}|[万千百])?[整正]?`;

const PASSES: readonly AmountPass[] = [
  {
    // 1,200,⏎000元
    source: 'wrapped',
    confidence: 0.9,
    find: wrappedAmounts,
  },
  {
    // 借款12万5,000，: what is grouped behind 万 or 亿 belongs to it, with or without 元
    source: 'thousand_sep',
    confidence: 0.88,
    find: matching(
      new RegExp(
        `(?<![\\d.,])(?=\\d[\\d.]{0,6}[万萬亿億]\\d{1,3},\\d{3})\\d{1,5}(?:\\.\\d{1,4})?${COMPOUND_UNIT}(?:${YUAN}${DIGIT_CENTS}[整正]?)?`,
        'g',
      ),
    ),
  },
  {
    // 合同总价款：¥1,200,000元
    source: 'label',
    confidence: 0.93,
    find: matching(
      new RegExp(`${AMOUNT_LABEL}${LABEL_SEPARATOR}([¥￥]?[ \\t]*${SUM})`, 'g'),
      isLabelledAmount,
    ),
  },
  {
    // 金额：80万, 押金 3500, 收⏎费金额（万元）：2.35
    source: 'label',
    confidence: 0.93,
    find: matching(
      new RegExp(
        `(?<!【)(?:金额|[价货尾余欠]款|[单总售]价|[押订]金|保证金|补偿金|赔偿金|(?<![免消付收自计])费用?)(?:[（(](?:人民币)?[百千万亿]?元[）)](?=[：:]))?[：: \\t为]{0,4}([¥￥]?${SUM})`,
        'g',
      ),
      ({ text }) => digitsIn(text) >= 2,
    ),
  },
  {
    // 合同价款：壹佰贰拾万元整
    source: 'label',
    confidence: 0.93,
    find: matching(
      new RegExp(`${AMOUNT_LABEL}${LABEL_SEPARATOR}(${WRITTEN_AMOUNT})`, 'g'),
      (found, text) => isWrittenAmount(found.text) && isBelowItsLabel(found, text),
    ),
  },
  {
    // ￥5000元
    source: 'currency',
    confidence: 0.92,
    find: matching(
      new RegExp(`[¥￥]\\s*${SUM}`, 'g'),
      ({ text }) => digitsIn(text) >= 2 && !/^[¥￥]\s*0\d/.test(text),
    ),
  },
  {
    // Y1,470.00, ?35.00, and 至29.43 on a line of its own: what a scan makes of ¥
    source: 'currency',
    confidence: 0.88,
    find: matching(
      /(?:(?<![A-Za-z\d/?？])[YＹ?？] ?|^至(?=[\d,.]+$))(?:\d{1,3}(?:,\d{3})+|\d{1,9})\.\d{2}(?![\d.%])/gm,
    ),
  },
  {
    // 286.40 13% 37.23: an invoice has the rate between the price and its tax
    source: 'listed',
    confidence: 0.88,
    find: matching(
      /(?<![\d.,])\d[\d,]{0,11}\.\d{2}(?=\s{1,3}\d{1,2}%\s{1,3}\d[\d,]{0,11}\.\d{2}(?!\d))|(?<=\.\d{2}\s{1,3}\d{1,2}%\s{1,3})\d[\d,]{0,11}\.\d{2}(?!\d)/g,
    ),
  },
  {
    // RMB 5,000, USD7300, NT$ 1250, HK$480
    source: 'currency',
    confidence: 0.92,
    find: matching(
      new RegExp(
        `(?<![A-Za-z])(?:(?:RMB|CNY|USD|HKD|TWD|EUR|GBP|JPY)|(?:NT|HK|US|MOP|AU?|CA?|SG?)?[$]|[€£])[ \\t]*${SUM}`,
        'gi',
      ),
      ({ text }) => digitsIn(text) >= 2,
    ),
  },
  {
    // 人民币伍万元整
    source: 'currency',
    confidence: 0.92,
    find: matching(
      new RegExp(
        `人民币[ \\t]*(?:${FIGURE}${COMPOUND_UNIT}?${YUAN}${DIGIT_CENTS}[整正]?|${WRITTEN_AMOUNT})`,
        'g',
      ),
      ({ text }) => /\d/.test(text) || isWrittenAmount(text),
    ),
  },
  {
    // 给其6、7千元
    source: 'standalone',
    confidence: 0.82,
    find: matching(/(?<![\d.,、年月第])[1-9]、[1-9][百千万]{1,2}元/g),
  },
  {
    // 1 200万元, 2300余万元, 4万多元, 800余元, 3万5千元
    source: 'standalone',
    confidence: 0.82,
    find: numbersBefore(
      new RegExp(`\\s*${COMPOUND_UNIT}\\s*${YUAN}(?!化)${DIGIT_CENTS}[整正]?`),
      /[零一二三四五六七八九十百千万亿壹贰叁肆伍陆柒捌玖]/,
    ),
  },
  {
    // 大写：伍仟元整
    source: 'uppercase',
    confidence: 0.91,
    find: matching(new RegExp(`大写[）)]*[：:]?[ \\t]*(${WRITTEN_AMOUNT})`, 'g'), ({ text }) =>
      isWrittenAmount(text),
    ),
  },
  {
    // 大写_叁千贰百_元, 大写：_贰_万_伍_仟_元整, （大写：零元整）, but not 大写：___万___仟___元
    source: 'uppercase',
    confidence: 0.91,
    find: matching(
      new RegExp(
        `大写[）)]*[：:]?[_ \\t]*([两${NUMERALS}](?:[两${NUMERALS}_ ]{0,30}[两${NUMERALS}])?[_ ]{0,20}${WRITTEN_YUAN})`,
        'g',
      ),
      ({ text }) => /^零\s?元/.test(text) || isWrittenAmount(text.replace(/[_ ]/g, '')),
    ),
  },
  {
    // （小写：600000）
    source: 'currency',
    confidence: 0.91,
    find: matching(
      /小写[）)]*[：:]?[ \t]*(\d{1,3}(?:[,，]\d{3})+(?:\.\d{1,2})?|\d{3,12}(?:\.\d{1,2})?)(?![\d,，.]*[\d万亿元])/g,
    ),
  },
  {
    // RMB 7,000 (say: seven thousand yuan only)
    source: 'currency',
    confidence: 0.9,
    find: matching(ENGLISH_SUM),
  },
  {
    // 5000元人民币
    source: 'currency',
    confidence: 0.9,
    find: matching(new RegExp(`(?<![\\d,，.])${FIGURE}元人民币`, 'g'), ({ text }) => digitsIn(text) >= 3),
  },
  {
    // （500￥）, 12万（CNY）, 5000 USD, 35000.00⏎RMB
    source: 'currency',
    confidence: 0.88,
    find: matching(
      new RegExp(
        `(?<![\\d.,A-Za-z¥￥-]|[¥￥] )(?=\\d{2}|\\d[\\d.]{0,5}[万亿])${FOREIGN_SUM}(?:(?=(?: |(?<=\\d{4}|\\.\\d\\d)\\n)?[（(]?(?:RMB|CNY|USD|HKD|EUR|GBP|JPY)(?![A-Za-z]| ?\\d))| ?[¥￥](?! ?\\d))`,
        'g',
      ),
    ),
  },
  {
    // 午餐 -12.50, 退款 +45.00
    source: 'listed',
    confidence: 0.85,
    find: signedSums,
  },
  {
    // 还款 -1300 工资卡 in a list of payments
    source: 'listed',
    confidence: 0.85,
    find: signedPayments,
  },
  {
    // 3.15买水管80左右已开票
    source: 'listed',
    confidence: 0.82,
    find: datedPurchases,
  },
  {
    // 2、窗帘：650 above 合计：2150
    source: 'listed',
    confidence: 0.82,
    find: itemsOfLedgers,
  },
  {
    // 合计 | 12,500.00
    source: 'table_summary',
    confidence: 0.84,
    find: matching(
      /(?:合计|小计|总计)[：: \t|｜]*(?:\n\s*)?((?:\d{1,3}(?:[,，]\d{3})+|\d{3,})(?:\.\d{1,6})?)(?![\d,，.])/g,
      (found, text) => !isCodeAboveCodes(found, text),
    ),
  },
  {
    // 车辆价款 125000
    source: 'labeled_bare_number',
    confidence: 0.88,
    find: matching(
      new RegExp(`(?:${LABELS_OF_BARE_NUMBERS})[^\\n\\d]{0,72}?${BARE_NUMBER}`, 'g'),
      isBareAmount,
    ),
  },
  {
    // 该房屋总价为（元）：1250000
    source: 'post_yuan_bare_number',
    confidence: 0.89,
    find: matching(new RegExp(`(?:${LABELS_BEFORE_YUAN})[^\\n]{0,48}?元[^\\n\\d]{0,32}?${BARE_NUMBER}`, 'g')),
  },
  {
    // 欠我500, 微信转账8000
    source: 'conversation_payment',
    confidence: 0.89,
    find: matching(
      /(?:还欠|欠|还给|还我|还你|转给|转我|转你|借给|借我|借你|付给|付我|付你|收到|[收拿交花赔卖还付退转汇取发]了|(?:转账|[汇打]款|现金|[欠借收]条)(?![^\d\n]{0,3}[A-Za-z])|月还|[一每]人)[^\d¥￥\n]{0,4}([¥￥]?\d{1,9}(?:\.\d{1,2})?\s{0,4}[万千百]?(?:元|块钱|块)?)(?!\d|[,，]\d{3}|[个人名位步户天只头棵封]|小时|分钟)/g,
      isWorthAsking,
    ),
  },
  {
    // 500元, but not 2024元旦
    source: 'standalone_yuan',
    confidence: 0.8,
    find: numbersBefore(
      new RegExp(
        `\\s*${YUAN}${DIGIT_CENTS}[整正]?(?!年|数据|[${NUMERALS}\\d]{1,9}次(?:方程|多项式|不等式)|\\s*[/／]\\s*股)`,
      ),
      /[¥￥\d.]/,
      isWellFormedYuan,
    ),
  },
  {
    // 2000（贰仟元）: the words in brackets say that it is no year
    source: 'before_words',
    confidence: 0.85,
    find: matching(
      /(?<![\d.,，A-Za-z-])\d{1,9}(?:\.\d{1,2})?(?=\s?[（(](?:人民币)?[壹贰叁肆伍陆柒捌玖][零壹贰叁肆伍陆柒捌玖拾佰仟万亿]{0,16}[元圆])/g,
    ),
  },
  {
    // 5元/股
    source: 'per_share_price',
    confidence: 0.92,
    find: matching(
      /(?<![\d.,]|\d，)[+-]?(?:\d{1,3}(?:[,，]\d{3})+|\d+)(?:\.\d{1,6})?[ \t]*(?:人民币)?(?:港元|元)\s{0,3}[/／]\s{0,3}股(?!\d)/g,
    ),
  },
  {
    // 1,250,000.00
    source: 'thousand_sep',
    confidence: 0.85,
    find: matching(
      /(?<![\d,])\d{1,3}(?:,\d{3})+(?!\d)(?:\.\d{1,6})?(?:元(?:圆整|整|正)?)?/g,
      ({ text }) => digitsIn(text) >= 4,
    ),
  },
  {
    // 5000美元, 20万欧元, 800万日⏎元, 港币8000
    source: 'currency',
    confidence: 0.85,
    find: matching(
      new RegExp(
        `(?<![\\d.,])${FOREIGN_SUM}(?=(?: |(?<=\\d{4}|\\.\\d\\d)\\n)?${FOREIGN_CURRENCY})|(?<![\\d.,])\\d{1,12}(?:\\.\\d{1,4})?[多余]?[万亿](?=(?:[美欧日港澳韩加]\\n元|人\\n?民\\n?币)(?!旦))|(?<=${FOREIGN_CURRENCY} ?)(?=\\d{3}|[\\d.]{1,6}[万亿])${FOREIGN_SUM}(?![\\d年])`,
        'g',
      ),
    ),
  },
  {
    // 六万元, 两万三千元: it gives away the 60,000元 that is hidden beside it
    source: 'standalone_uppercase',
    confidence: 0.82,
    find: matching(
      new RegExp(
        `(?<![${NUMERALS}第])(?:两?[一二两三四五六七八九壹贰叁肆伍陆柒捌玖][十百千万亿拾佰仟萬億]|[十拾][余多]?[万萬])(?:[两余多${NUMERALS}]){0,12}${WRITTEN_YUAN}(?!年)`,
        'g',
      ),
      ({ text }) => !isBlankSum(text),
    ),
  },
  {
    // 伍仟元整
    source: 'standalone_uppercase',
    confidence: 0.82,
    find: matching(
      new RegExp(`(?<![${NUMERALS}])(?:${WRITTEN_AMOUNT}|${CAPITAL_CENTS})`, 'g'),
      // A person may be called 陆元.
      ({ text }) => text.length >= 4 && isWrittenAmount(text),
    ),
  },
  {
    // 叁佰肆拾贰图整: recognition takes the 圆 of an invoice for what looks like it.
    source: 'standalone_uppercase',
    confidence: 0.82,
    find: matching(
      new RegExp(`(?<![${NUMERALS}])[${CAPITAL}][${CAPITAL}零拾佰仟万亿]{2,20}[\\u4e00-\\u9fa5][整正]`, 'g'),
    ),
  },
  {
    // 1OO元, 1口元: the zeros as recognition reads them
    source: 'standalone_yuan',
    confidence: 0.8,
    find: matching(new RegExp(`(?<![\\dA-Za-z.,])\\d{1,6}[Oo〇○口]{1,4}(?:\\.\\d{1,2})?${PLAIN_YUAN}`, 'g')),
  },
  {
    // 1500块钱, 5万块, 36.25块, 两万块, 七千来块, but not 三块地
    source: 'conversation_payment',
    confidence: 0.85,
    find: matching(
      /(?:\d{1,9}(?:\.\d{1,2})?[万千百]?块钱|\d{1,9}(?:\.\d{1,2})?[万千]块|\d{3,9}块|(?<![\d.])\d{1,6}\.\d{1,2}块(?=[已左，。；！\s]|$)|[一二两三四五六七八九][十百千万][零一二两三四五六七八九十百千万]{0,7}[来多几]?块(?:钱)?)(?![地田石砖板布])/g,
    ),
  },
  {
    // 先给二十万, 借了3.5万, but not 给二十万人
    source: 'conversation_payment',
    confidence: 0.82,
    find: matching(
      new RegExp(
        `(?:${MONEY_CUE}[了过掉走的我你他她们是为有约共计到\\n]{0,4}|${MONEY_FOR_SOMEBODY})(${SPOKEN_SUM})`,
        'g',
      ),
    ),
  },
  {
    // 大概七万八，其中120万来自: without a word that speaks of money
    source: 'conversation_payment',
    confidence: 0.82,
    find: matching(
      new RegExp(
        `(?=[\\d一二两三四五六七八九十])(?<![${NUMERALS}\\d第数上]|\\d[.,，]|(?:${COUNTED_BEFORE})[^，。；]{0,6})${TENS_OF_THOUSANDS}${NOTHING_COUNTED}`,
        'g',
      ),
      isSumInSentence,
    ),
  },
  {
    source: 'conversation_payment',
    confidence: 0.82,
    find: matching(
      new RegExp(
        `(?:${MONEY_VERB}|${MONEY_CUE}[了过掉走的我你他她]{0,3}|${MONEY_FOR_SOMEBODY})(${SMALL_SUM})(?=[，。；！？\\s]|$)`,
        'g',
      ),
    ),
  },
  {
    // 只肯给8000，第二次5000，还剩3000没还, but not 总机转8001
    source: 'conversation_payment',
    confidence: 0.82,
    find: matching(
      new RegExp(
        `(?:${MONEY_CUE}(?<![\\d■机线-] ?转)|[还只]剩)[了过掉走的我你他她交付还才只就]{0,3}(\\d{3,8}(?:\\.\\d{1,2})?)(?=[，。；！？）)\\n]|[也没不就吧]|的[，。]|[今明昨]天|多(?![个人名位户天次])|左右|$)`,
        'g',
      ),
    ),
  },
  {
    source: 'conversation_payment',
    confidence: 0.82,
    find: sumsWithin(ANSWER_ON_PRICE, PRICE_IN_ANSWER),
  },
  {
    source: 'conversation_payment',
    confidence: 0.82,
    find: sumsWithin(PAYMENTS_BY_DAY, PAYMENT_OF_DAY),
  },
  {
    // 申请人律师任远：7150, and 就15300的一半 in the same record
    source: 'conversation_payment',
    confidence: 0.82,
    find: spokenSums,
  },
  {
    // 保额3万, 每月300补贴
    source: 'listed',
    confidence: 0.82,
    find: sumsInSentences,
  },
  {
    // 2024年：300 below 营收(万元)
    source: 'listed',
    confidence: 0.85,
    find: sumsOfYears,
  },
  {
    // 24 1360.25 32646.00 on a bill
    source: 'listed',
    confidence: 0.85,
    find: sumsOnBills,
  },
  {
    // 38.20 below 金额12.50
    source: 'listed',
    confidence: 0.82,
    find: sumsInColumns,
  },
  {
    // 单位：元 above 王建国 1468.97
    source: 'listed',
    confidence: 0.85,
    find: listedAmounts,
  },
];

class AmountCollector {
  readonly matches: PIIMatch[] = [];
  /** As the patterns read it. */
  readonly text: string;
  private readonly written: string;
  /** One mark per character that an accepted amount covers. */
  private readonly taken: Uint8Array;

  constructor(text: string, found: readonly PIIMatch[] = []) {
    this.written = text;
    this.text = withUsualThrees(text);
    this.taken = new Uint8Array(text.length);
    for (const { position } of found) this.taken.fill(1, position.start, position.end);
  }

  addAmountCandidate(
    candidate: string,
    start: number,
    source: `contract_amount:${string}`,
    confidence: number,
  ): void {
    const amount = isMoney(this.text, { text: candidate, start }, source);
    if (!amount) return;
    const end = amount.start + amount.text.length;
    if (this.taken.subarray(amount.start, end).includes(1)) return;
    this.taken.fill(1, amount.start, end);
    this.matches.push({
      type: 'contract_amount',
      original: this.written.slice(amount.start, end),
      position: { start: amount.start, end },
      confidence,
      meta: { source },
    });
  }
}

/** In order of acceptance. */
export function detectAmounts(text: string): PIIMatch[] {
  return doAtOnce(amountWork(text));
}

export function* amountWork(text: string): LongWork<PIIMatch[]> {
  const amounts = new AmountCollector(text);
  for (const { source, confidence, find } of PASSES) {
    for (const found of find(amounts.text)) {
      amounts.addAmountCandidate(found.text, found.start, `contract_amount:${source}`, confidence);
    }
    yield;
  }
  const found = amounts.matches.map(({ position }) => position);
  for (const other of [...otherLimits(text, found), ...otherAddends(text, found)]) {
    amounts.addAmountCandidate(other.text, other.start, 'contract_amount:listed', 0.82);
  }
  return amounts.matches;
}

/** For pages that were searched one by one: the heading of a long list stands only on the first of them. */
export function findListedAmounts(text: string, found: readonly PIIMatch[]): PIIMatch[] {
  const amounts = new AmountCollector(text, found);
  for (const { text: sum, start } of listedAmounts(text)) {
    amounts.addAmountCandidate(sum, start, 'contract_amount:listed', 0.85);
  }
  return amounts.matches;
}
