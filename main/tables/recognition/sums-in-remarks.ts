// "收过800预付金", "定金2000已付": in a remark nobody writes the currency, and the kind of the payment tells.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { calculatedSumsIn } from './calculated-sums.ts';
import { pricesOfKinds } from './priced-kinds.ts';
import { type Found, pricesInNotes } from './prices-in-notes.ts';
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import { LONG_NUMBER } from './recognition-text.ts';
import { sumsByNotes } from './sums-by-notes.ts';
import { tableMatch } from './table-match.ts';

/**
 * Stands on either side of a sum in SUMS, once in a lookbehind and once in a lookahead, so a new
 * kind added here works in both orders.
 */
const PAYMENT = '(?:[定订押租佣]金|额度|预付[款金]?|保证金|首付款?|尾款|余款|欠款|货款|借款)';
/**
 * It has no capturing group, since LOSSES and CALCULATED wrap it in their own and read that as
 * group 1. A k or w belongs to the sum unless a Latin letter follows: 5k is taken whole, but the k
 * of 5km is not.
 */
const SUM = '\\d+(?:,\\d{3})*(?:\\.\\d{1,2})?(?:[百千]?万|千|[kKwW](?![A-Za-z]))?';
/** No date, share or count: 定金3月15日付, 押金30%, 尾款2次付清 */
const NO_OTHER = '(?!\\d|[.,]\\d|\\s*(?:[年月日号天周个次期份%％]|[:：/-]\\d))';
/**
 * The first branch finds the 2000 of 定金2000已付, the second the 800 of 收过800预付金. The payment stands
 * in lookarounds, so the match is the bare sum and its index is where the sum starts.
 */
const SUMS = new RegExp(
  `(?=\\d)(?:(?<=${PAYMENT}(?:已|共|约|为|是|[收付交退欠]了?|[：:\\s]){0,4})${SUM}${NO_OTHER}|(?<![\\d.,:/-])${SUM}(?=元?的?${PAYMENT}))`,
  'gu',
);
/**
 * A bare number below this needs another sign that it is money; sumsInRemarks lists them.
 */
const SMALLEST = 10;
/** 进价4.28, 补差价3.2 */
const SMALL_PRICE = /(?:[进售单批原卖买现底差特供]|零售|批发|出厂|成本|拿货)价[：:]?\s?$/;
/**
 * As long as the longest lead that SMALL_PRICE can match: two characters of kind, 价, a colon and a
 * space. A longer word there needs a larger reach.
 */
const REACH = 5;
/**
 * The second character must be a unit, so a lone 三 is no sum, while 三万五 is taken whole.
 */
const IN_WORDS = '[一二两俩三四五六七八九][百千万][零一二两三四五六七八九十百千]{0,6}';
/** 丢失两千, 损失800, 被骗三万五, but not 损失50人 */
const LOSSES = new RegExp(
  `(?:丢[失了]?|损失|亏损?|[骗偷抢赔罚]|被扣|花费?|充值?|[多少][发给付收交])(?:了|掉|大?约|近|共){0,2}(${SUM}|${IN_WORDS})(?=[元块，。；、！？没未还已\\s]|$)`,
  'gu',
);

/** 每年多30块钱 */
const IN_EVERYDAY_WORDS = new RegExp(`(?<![\\d.,:/-])${SUM}\\s?块钱`, 'gu');

/** 卖3箱, 原价2次, 每箱24听, 价格5 KG; but 现价159桶装, 收300抽成, 官网价4650 K2芯片 and 售价3499 支持5G */
const NOTHING_COUNTED =
  '(?!\\d|\\.\\d|,\\d{3}|[A-Za-z]|\\s+(?:[a-z]|(?:KG|ML|[KGML])(?![A-Za-z\\d]))|\\s*(?:[年月日号天周个次期份%％箱斤件台套盒瓶本人名度米克吨升位张户家条只双层级折倍页分片粒枚颗卷千万]|笔(?!记)|成(?![交功本])|轮(?!胎)|支(?![持付])|[罐桶袋](?!装)|[听抽提根](?!\\p{Script=Han})|包(?!邮)|[:：/-]\\d))';
/** 500购物卡, 300运费 */
const PAID_WITH_OR_FOR =
  '(?:[购礼充加][物品值油]卡|代金券|优惠券|红包|(?:运|工|材料|人工|手续|服务|安装|搬运|配送|[水电油车餐网]|打车)费)';
/** 午饭18, 还款3444, 信用卡剩余7000, 含运720, 印象賣550, 出厂价2500, 补差价35, 现价159, 每箱85, 微信收300, 运费(减260) */
const PRICES = new RegExp(
  `(?<![\\d.])(?=\\d)(?!\\d{10}|20\\d\\d(?:0[1-9]|1[0-2])(?:[0-3]\\d)?(?!\\d))(?<=(?:含[运運税稅]费?|包[邮郵]|(?<![评評代])[价價]格?|[卖賣]|[仅只]售|[实實]付|(?<![分交首])付(?!(?:19|20)\\d\\d(?!\\d))|(?<![加递缩增]|满\\d{1,6}[元可就立]{0,2})减|(?:^|[，,；;\\s])差|[补補退]差|差[价價额]?[补補退]|优惠后|到手|便宜|红包|找零|每[箱斤件盒袋包瓶只套份车趟]|(?:微信|支付宝|代|[实實]|[应應]|多|少)收|[收付]多|基数|折现|结余|余额|优惠|(?:[涨降]价|价格?[涨降]|砍)[到至价]?|[欠退]|(?:运|工|材料|人工|手续|服务|安装|搬运|配送|[水电油车餐网]|打车)费|加油|修车|[早中午晚][饭餐](?!\\s?[12]?\\d点)|还款|[房车]贷|(?:卡|[花借]呗)剩余|险[：:]|[价價][+＋－-])(?:[：:为為是约約共了在]|\\s){0,3})${SUM}${NOTHING_COUNTED}|(?<![A-Za-z\\d.,:/-])(?!(?:19|20)\\d\\d(?:0[1-9]|1[0-2])?(?!\\d))${SUM}(?=元?的?${PAID_WITH_OR_FOR})`,
  'gu',
);
/** Behind 2500: 减去900+150 */
const CALCULATED = new RegExp(`\\s?(?:[减減加扣][去掉上]?|[+＋－-])\\s?(${SUM})(?!\\d|[.,:：/-]\\d)`, 'uy');
/**
 * The unit is required, and what follows must end the phrase or be 以上, 左右 and the like: 最高3万转
 * fails at 转.
 */
const THOUSANDS =
  '(?:\\d+(?:\\.\\d{1,2})?\\s?[万千wWkK]|[一二两三四五六七八九十]{1,3}[万千])多?(?=以[上下内]|左右|[，。；;、！!？?/／|)）（(\\s]|$)';
/** 多卡最高3万, 最大一张卡一万多, but not 最高3万转 */
const HIGHEST = new RegExp(
  `(?<![\\d.])(?=[\\d一二两三四五六七八九十])(?<=最[高大多低少](?:[一单]张?卡?|可[贷借]|能?[贷借批下]|额度|为|是|到){0,2}\\s?)${THOUSANDS}`,
  'gu',
);
/** 1张5千以上 */
const AT_LEAST = new RegExp(
  `(?=[\\d一二两三四五六七八九十])(?<![\\d.,一二两三四五六七八九十])${THOUSANDS}(?=以[上下内]|左右)`,
  'gu',
);
/** 每人85, 每月300 */
const EACH =
  /(?<=(?:每人|人均|AA)\s?)\d{2,6}(?:\.\d{1,2})?(?=[，。；、,;\s）)]|$)|(?<=每(?:[月年天晚周]|学期|季度)\s?)(?!(?:19|20)\d\d(?!\d))\d{3,6}(?=[，。；、,;\s）)]|$)/gu;
/** 6100一平方, 6块/平, 3500一吨, 1200一天, but neither 2023一年 nor 2个一组 nor 产能3000/天 */
const BY_MEASURE =
  /(?<![\d.,A-Za-z:：/~～-])(?:\d{1,6}(?:\.\d{1,2})?(?:块|(?=[一每]))|\d{2,6}(?=[/／]))(?=\s?[一每/／]\s?(?:平(?:方米?|米)?(?![\p{Script=Han}])|㎡|m²|亩|公?斤|吨))|(?<![\d.,A-Za-z:：/~～-]|(?:产能|[产销]量|[人客车水]流量|转速)[约达为是到可超近：:\s]{0,3})(?!(?:19|20)\d\d\D)\d{3,6}(?=\s?(?:[一每]\s?(?:天|晚|个月)|[/／](?:[月年天晚人]|学期))(?!\p{Script=Han}))/gu;
/** 防水另计5/m2, 费用8/平米, 拉砖3车660 */
const SURCHARGES =
  /(?<=(?:费用?|另[计加收]|加[收价])\s?)\d{1,5}(?:\.\d{1,2})?(?=\s?[/／](?:m[2²]|㎡|平|米))|(?<=\d[车趟]\s?)\d{3,5}(?=[\s，。；、,;]|$)/gu;
/** 王总2.5万，其余人均9千 */
const FOR_PEOPLE = new RegExp(`(?<=\\p{Script=Han}{2})(?=\\d)${THOUSANDS}`, 'gu');
const OF_WAGES = /工资|薪[资酬水]|奖金|提成|分红/;
/**
 * One such word anywhere in the cell rules out its limits and wages: 播放量最高3万 gives nothing.
 */
const COUNTS_OTHER = /播放|浏览|阅读|粉丝|转速|人[数口次]|[产销]量|库存|里程|面积|像素/;
/** 3箱*120=360, 2车x260=520 */
const OF_GOODS = '[箱斤件盒袋包瓶只套份车趟]\\s?[*×xX]\\s?';
/**
 * Takes both the price and the result: in 3箱*120=360 the first branch finds 120, the second 360.
 */
const TOTALS = new RegExp(
  `(?<![\\d.])(?=\\d)(?:(?<=${OF_GOODS})${SUM}(?=\\s?[=＝]\\s?\\d)|(?<=${OF_GOODS}\\d{1,7}\\s?[=＝]\\s?)${SUM})`,
  'gu',
);
/** 4150   2025/7/30 beside 房贷: what is due, and when */
const WITH_DAY =
  /(?<![^\s；])\d{3,7}(?:\.\d{1,2})?(?=[ \t\u3000]+(?:19|20)\d\d[-/.年]\d{1,2}[-/.月]\d{1,2}日?\s*(?:；|$))/gu;
const OF_DEBT = /贷|信用卡|[花借]呗|按揭|月供|还款|欠款/;

/** Of cells that hold nothing else. */
function sumsWithDays({ text, spans }: RecognitionChunk): Found[] {
  const found = [...text.matchAll(WITH_DAY)].flatMap(({ 0: sum, index: start }) => {
    const cell = spanAround(spans, { start, end: start + sum.length });
    // The pattern also matches after a space inside a cell, so the cell must begin with the sum:
    // 备注 4150 2025/7/30 is dropped.
    return cell?.value.trimStart().startsWith(sum) ? [{ sum, start, row: rowOf(cell.cellRef) }] : [];
  });
  return inRowsOf(OF_DEBT, spans, found);
}

/**
 * Keeps the candidates whose row has one of the words in any of its spans, be it a label, a
 * heading or the cell of the sum itself.
 */
function inRowsOf(
  words: RegExp,
  spans: RecognitionChunk['spans'],
  found: (Found & { row: string })[],
): Found[] {
  if (found.length === 0) return [];
  const rows = new Set(spans.filter(({ value }) => words.test(value)).map(({ cellRef }) => rowOf(cellRef)));
  return found.filter(({ row }) => rows.has(row));
}

/** 发放工资 | 王总2.5万，其余人均9千 */
function wagesOfPeople({ text, spans }: RecognitionChunk): Found[] {
  const found = [...text.matchAll(FOR_PEOPLE)].flatMap(({ 0: sum, index: start }) => {
    const cell = spanAround(spans, { start, end: start + sum.length });
    // The row comes from the cell, so a number for which no cell is found is dropped.
    return cell && !COUNTS_OTHER.test(cell.value) ? [{ sum, start, row: rowOf(cell.cellRef) }] : [];
  });
  return inRowsOf(OF_WAGES, spans, found);
}

/** 725.5 in a line above a remark, 940.5+31 */
const WITH_MORE = /^\s*(?=\d+\.|\d{3})(?!(?:19|20)\d\d\s)\d+(?:\.\d{1,2})?(?=[ \t]*(?:\n|[+＋]\s?\d))/;

/** Of columns of sums. */
const sumsWithMore = (spans: RecognitionChunk['spans']): Found[] =>
  spans.flatMap(({ field, isUnderHeader, value, start }) => {
    const sum = field === '金额' && isUnderHeader ? WITH_MORE.exec(value)?.[0].trim() : undefined;
    // The sum is the first thing in the cell after any blanks, so indexOf finds this very one: in
    // "  940.5+31" it is at 2.
    return sum ? [{ sum, start: start + value.indexOf(sum) }] : [];
  });

/**
 * Yields each price, then whatever is added to or taken from it directly behind: 出厂价2500减去900+150
 * gives 2500, 900 and 150.
 */
function* pricesIn(text: string): Generator<Found> {
  for (const { 0: sum, index: start } of text.matchAll(PRICES)) {
    yield { sum, start };
    // CALCULATED is sticky and shared, so it must be set to the end of the price before each walk.
    // Every hit moves it on to the next term, and a miss ends the loop.
    CALCULATED.lastIndex = start + sum.length;
    for (let next = CALCULATED.exec(text); next; next = CALCULATED.exec(text))
      yield { sum: next[1], start: next.index + next[0].length - next[1].length };
  }
}

/** They are sought in the whole text at once, since few cells have them. */
export function sumsInRemarks(chunk: RecognitionChunk): PIIMatch[] {
  const { text, spans } = chunk;
  // Each match is used whole, with any unit that it takes in: 6块/平 gives 6块, which passes the test
  // of size below because it doesn't end in a digit.
  const payments = [
    ...text.matchAll(SUMS),
    ...text.matchAll(IN_EVERYDAY_WORDS),
    ...text.matchAll(BY_MEASURE),
    ...text.matchAll(EACH),
    ...text.matchAll(SURCHARGES),
  ].map(({ 0: sum, index }) => ({
    sum,
    start: index,
  }));
  // Here the match includes the word before the sum, and nothing after it, so the start is counted
  // back from the end: 损失800 has five characters, the sum three, and it starts at 2.
  const losses = [...text.matchAll(LOSSES)].map(({ 0: whole, 1: sum, index }) => ({
    sum,
    start: index + whole.length - sum.length,
  }));
  const limits = [...text.matchAll(HIGHEST), ...text.matchAll(AT_LEAST)].flatMap(
    ({ 0: sum, index: start }) => {
      const cell = spanAround(spans, { start, end: start + sum.length });
      return cell && !COUNTS_OTHER.test(cell.value) ? [{ sum, start }] : [];
    },
  );
  const totals = [...text.matchAll(TOTALS)].map(({ 0: sum, index: start }) => ({ sum, start }));
  // Matches come out in the order of these sources, not of the text, and a sum that two patterns
  // find, such as 最高3万以上, stays in twice.
  const found: Found[] = [
    ...[...payments, ...losses, ...pricesIn(text), ...limits, ...totals],
    ...calculatedSumsIn(chunk),
    ...sumsWithDays(chunk),
    ...wagesOfPeople(chunk),
    ...sumsWithMore(spans),
    ...pricesInNotes(chunk),
    ...sumsByNotes(chunk),
    ...pricesOfKinds(chunk),
  ];
  // isSure spares a sum only the test of size; LONG_NUMBER and the check of its span still apply.
  return found.flatMap(({ sum: original, start, isSure }) => {
    // The order before its 定金
    if (LONG_NUMBER.test(original)) return [];
    const position = { start, end: start + original.length };
    // A small number passes with a unit, with a slash behind it as in 另计5/m2, or after a price
    // word as in 进价4.28. The test for a last non-digit comes before Number, which would make NaN
    // of 3千. Math.max keeps slice from counting a negative start from the end of the text.
    const isSum =
      isSure ||
      /\D$/.test(original) ||
      Number(original.replaceAll(',', '')) >= SMALLEST ||
      /^\s?[/／]/.test(text.slice(position.end, position.end + 2)) ||
      SMALL_PRICE.test(text.slice(Math.max(0, start - REACH), start));
    const span = spanAround(spans, position);
    // Sums in headings or in spans that aren't values are dropped only here, so the finders above
    // needn't check for them.
    return isSum && span?.target === 'value' && !span.isHeading
      ? [tableMatch('contract_amount', original, position)]
      : [];
  });
}
