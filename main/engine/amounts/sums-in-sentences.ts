// Sums without a currency that the words, the calculation or the column around them tell: 保额3万, 每月300补贴

import type { TextSpan } from '#shared/entities/pii-match.ts';
import { isPageOfContents } from './page-of-contents.ts';

export interface Sum {
  text: string;
  start: number;
  whole: string;
}

const OF_MONEY =
  '(?:注册|实[缴收]|认缴|投入)资本|资本[额金]|股本|出资额?|投资[额款]|待遇|[总余差限]额|(?:成交|贷款|标的|放款)额|产值|[净总]资产|负债|[礼赏]金|红包|彩礼|聘礼|嫁妆|本息|补助|佣金|提成|分红|' +
  '股息|[奖助]学金|(?:养老|退休|抚恤|抚慰|慰问|救助|滞纳|诚意|补偿|赔偿)金|全勤奖?|结余|[概决]算|授信|充值|门票|[实应已未]付|价[格钱]|(?:[进底原现特市均车标定卖买票要工拍]|控制|限)价|' +
  '(?:[车房善垫拨回赔贷存借付还收]|进度|补偿|拆迁|安置|应[收付])款|[工零花]钱|' +
  '[贷借授信][款用]?额度|提现|保额|绩效|收入|[月年底时日周]薪|薪[资水酬]|工资|流水|营业额|交易额|销售额|预算|经费|投入|成本|利润|资金(?:缺口)?|花[费销]|开[支销]|支出|[融筹]资到?|估值|市值|价值|造价|房贷|[补津]贴|生活费|学费|奖金|[房月年]租|租金|月供|报价|[押定订]金|首付|尾款|到手|[实应]发|[日周]结|扣款|(?:公积金|社保|缴费|缴存)基数|成交价|机票|含税价?|年包|捐款|房价|Room Rate';
/** 不超过, 可以调整到, 大约 */
const AS_MUCH_AS =
  '(?:[：: \\t\\u00a0]|税[前后]|[高低]?[（(]|不?超过?|不[低少]于|不[足到]|最[多高少低]|至少|高?达到?|将?近|大?约|大概|为|是|共|[总合]计|可以?|调整?[到至为]|[涨降升加提]高?[到至]|[有仅只就了被扣除掉])';
const COUNTED_BEHIND =
  '(?![\\dA-Za-z%％.]|,\\d|\\s?[*×÷]|[ \\t\\u00a0]?(?:[个人名位户天日月年小次件套台辆吨米斤份股平亩分条张页号篇字单倍折家笔室栋幢克升度℃°项强]|票(?![据款面])|头[牛猪羊]|积分|[wWkK]|hm²))';
/** 2万5, 4千, 8W, 15k, 3.65亿 */
const WITH_MAGNITUDE = `\\d{1,5}(?:\\.\\d{1,2})?(?:万?亿|[万千]\\d?|[wWkK])多?${COUNTED_BEHIND}`;
/** 700多, 3000, 2000, but neither the year 2023 nor the day 20310506 */
const PLAIN = `(?!(?:19|20)\\d\\d(?!\\d)(?<!000)|20\\d\\d(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\\d|3[01])(?!\\d))\\d{3,9}(?:\\.\\d{1,2})?(?=[多余来]?${COUNTED_BEHIND})`;

const BEHIND_WORD = new RegExp(
  `(?=\\d)(?<=(?:${OF_MONEY})${AS_MUCH_AS}{0,4})(?:${WITH_MAGNITUDE}|${PLAIN})`,
  'gm',
);
/** 捐赠5000，, but not 捐赠5000双 */
const GIVEN = new RegExp(
  `(?=\\d)(?<=(?:募集|筹集|[筹募]款|捐[赠助]|[赞资]助|报销)${AS_MUCH_AS}{0,4})(?:${WITH_MAGNITUDE}|${PLAIN})(?=[，。；、！？）)\\s]|,(?!\\d)|$)`,
  'gm',
);
/** 每月300补贴, 7300岗位工资 */
const BEFORE_WORD =
  /(?<![\dA-Za-z.,，年第号-]|\d月)(?!(?:19|20)(?:[1-9]\d|0[1-9])(?!\d))\d{3,6}(?=[多余]?\s?的?(?:岗位|职务|基本|基础|绩效|工龄|加班|计件|固定|浮动|保底)?(?:[餐房车交话饭]?[费通]?[补津]贴|[餐房车饭]补|补助|底薪|工资|奖金|[房月]租|[租押定订]金|份子钱|礼金|罚款|运费|学费|生活费|彩礼|现金|保证金)(?![表单卡条]))/g;
/** …*50%=4410000 (441万) */
const RESULT = /(?<=[=＝]\s?)\d[\d,]{2,12}(?:\.\d{1,2})?(?=\s?[（(]\s?约?\d[\d.]{0,8}[万亿千])/g;
/** __2600___元, 【80】万元, [13500]元: what somebody has written into a form */
const FILLED_IN = /(?<=[_【[])\d[\d,]{0,12}(?:\.\d{1,2})?(?=[_】\]][_】\] ]{0,20}[万亿]?元)/g;

/** 壹万元整（10000） */
const IN_FIGURES =
  /(?<=[壹贰叁肆伍陆柒捌玖拾佰仟万零][元圆][整正]?\s?[)）]?\s?[（(]\s?(?:小写)?[：:]?\s?)\d[\d,]{1,12}(?:\.\d{1,2})?(?=\s?[)）])/g;
/** 试用期3.8k转正4.6k, 4-6K, where the text speaks of work, but not 4K视频 */
const IN_THOUSANDS =
  /(?<![\dA-Za-z.:：/-])(?:\d{1,2}(?:\.\d)?[kK]?[-~～—至到])?\d{1,2}(?:\.\d{1,2})?[kK](?![A-Za-z\d]|\s?(?:视频|[大显]?屏|[高超]清|电视|画质|分辨率))/g;
const OF_WORK = /工资|薪|转正|试用期|待遇|offer|面试|招聘|岗位|提成/i;
const WORK_REACH = 60;
/** 餐补35, 车补15 */
const ALLOWANCE =
  /(?<=(?:[餐饭车房]|话费|交通|加班)补贴?[：: 每天是为]{0,3})\d{2,3}(?![\d.,%％]|\s?[个人次天月年])/g;
/** 元角分￥：320, at the foot of a delivery note */
const BEHIND_SIGN = /(?<=(?:元 ?角 ?分|[¥￥]) ?[：:] ?)\d[\d,]{1,12}(?:\.\d{1,2})?(?![\d%％])/g;

/** 三者险50万(含不计免赔) */
const INSURED = new RegExp(
  `(?<=(?:[者责寿损伤疗]|座位|意外)险(?:责任)?(?:[保限]额)?[：:为是各]?)\\d{1,5}(?:\\.\\d{1,2})?[万千]${COUNTED_BEHIND}(?![用客保]户)`,
  'g',
);
/** 案件受理费十元，减半收取五元 */
const SMALL_FEE =
  /(?<=(?:受理|诉讼|保全|执行|公告|申请|手续|工本)费用?[^，。；\n\d元]{0,8}|减半(?:[收交缴]取?)?(?:[计为]|人民币)?)(?<![零一二两三四五六七八九十百千])[一二两三四五六七八九十]元(?=[^\u4e00-\u9fa5]|[由已整]|$)/g;

/** 248*1 $248 on a receipt: of one piece the price is the sum itself, and of more it leads there. */
const PRICE_OF_ONE =
  /(?<![\d.,*×xX-])\d{1,6}(?:\.\d{1,2})?(?=\s?[*×xX]\s?\d{1,3}\s{0,3}[/=＝]?\s{0,3}(?:NT)?[$¥￥]\s?\d)/g;

/** 3.65亿专项资金, 50万专项贷款, but not 2亿用户的投资 */
const MILLIONS_BEFORE =
  /(?<![\d.,])\d{1,5}(?:\.\d{1,2})?(?:万?亿|万)(?=(?![元美港欧日])(?:(?![人名户股吨度条])[\u4e00-\u9fa5]){0,6}(?:资金|贷款|货款|欠款|债[务权券]))/g;
/** 青禾出行-35.00交易成功, on the page of a payment */
const PAID =
  /(?<=[+＋−－-] ?)\d{1,9}(?:,\d{3}){0,3}\.\d{2}(?=\s?(?:交易|支付|付款|收款|转账|退款|提现|充值|还款|缴费)(?:成功|完成|关闭))/g;
/** 失业保险⏎45 on a wage slip */
const DEDUCTED =
  /(?=\d\d)(?<=^[ \t]*(?:(?:养老|医疗|失业|工伤|生育)保险|(?:住房)?公积金|大额互助金?|(?:企业|职业)年金)[ \t]*\n[ \t]*)(?!(?:19|20)\d\d(?!\d))\d{2,6}(?:\.\d{1,2})?(?=[ \t]*$)/gm;
/** 6台电扇[每台4百~6百]，2台水壶【3百】: what the things of an inventory are worth */
const OF_THING =
  /(?=\d)(?<=[（(【[]\s?每[台张个套件把只组盏部架][约价：:]?|[一二两三四五六七八九十\d](?:[台张套件把只组盏部架]|个(?!视频|文[章件]|[微班客]|群|村|学[校院]|单位|公司|项目|账号))[\u4e00-\u9fa5]{1,8}\s?[（(【[]\s?[各约]?)(?:\d{1,4}(?:\.\d)?[百千万]?\s?[-~～—至到]\s?)?\d{1,4}(?:\.\d)?[百千万](?=\s?[】\])）])/g;
/** 活动预算⏎8500以内 */
const BELOW_BUDGET =
  /(?=\d{3})(?<=^[ \t]*[\u4e00-\u9fa5]{0,4}(?:预算|经费|费用|报价)[\u4e00-\u9fa5]{0,4}[：:]?[^\S\n]*\n\s*)\d{3,9}(?=\s?(?:以[内下]|之内|左右|上下)[ \t]*$)/gm;
/** 人均约90 */
const PER_HEAD = new RegExp(
  `(?<=人均(?:消费|费用|餐标)?[：: ]?(?:大?约|不?超过?|控制在)? ?)\\d{2,5}(?:\\.\\d{1,2})?${COUNTED_BEHIND}(?![本岁公千万亿后题])`,
  'g',
);
/** 260/间/天, 共520 */
const PER_ROOM =
  /(?<![\d.,/-])\d{2,6}(?=[/／][间晚桌](?![\u4e00-\u9fa5]))|(?<=\d[/／][间晚桌人位](?:[/／][天晚夜])?[,，]? ?共)\d{2,6}(?![\d.]|\s?[人间天位晚])/g;

/** His monthly salary is 18,500. */
const ENGLISH_SUM_OF =
  /(?=\d{1,3},\d{3})(?<=\b(?:salary|wages?|income|rent|fee|price|amount|deposit|payment|total|budget|cost|bonus)(?: (?:is|was|of|to|amounts to|amounted to))?[:：]? )\d{1,3}(?:,\d{3})+(?:\.\d{2})?(?![\d%]| ?(?:people|employees|users|shares|items|pieces|units|times))/gi;

const PATTERNS = [
  OF_THING,
  BELOW_BUDGET,
  MILLIONS_BEFORE,
  PER_HEAD,
  PAID,
  DEDUCTED,
  PER_ROOM,
  ENGLISH_SUM_OF,
  PRICE_OF_ONE,
  BEHIND_WORD,
  GIVEN,
  BEFORE_WORD,
  RESULT,
  FILLED_IN,
  IN_FIGURES,
  ALLOWANCE,
  BEHIND_SIGN,
  INSURED,
  SMALL_FEE,
];

/** 第一个月4000第二个月4500, 你每月12800+社保 */
const OF_MONTH = new RegExp(
  `(?<=(?:第[一二两三四五六七八九十\\d]{1,2}个?|每个?|[首头次上下]个?)[月年](?:[：:]|[给发付]你?|是|为)?\\s?)${PLAIN}|(?<![\\d.,-])\\d{3,6}(?=\\s?[+＋加]\\s?(?:社保|五险|公积金|提成|奖金|绩效|[房餐车全]))`,
  'g',
);
/** 水费46，电费188.3，一共234.3 */
const ALTOGETHER = new RegExp(
  `(?=\\d\\d)(?<=(?:一共|总共|共计|[总合]计)[是为花了用付]{0,2}[：: ]?)(?!(?:19|20)\\d\\d(?!\\d))\\d{2,6}(?:\\.\\d{1,2})?${COUNTED_BEHIND}(?!\\s?[起处票题课场辆套])`,
  'g',
);
const OF_MONEY_HERE = /[费款钱]\s?[：: ]?\d|[元块]/;

const OF_PAY = /工资|薪|[补津]贴|生活费|提成|社保|奖金|[房租]租|租金|[还借]款/;

/** Numbers that are money only where the text around them speaks of it. */
const NEAR_WORDS: readonly (readonly [RegExp, RegExp])[] = [
  [IN_THOUSANDS, OF_WORK],
  [OF_MONTH, OF_PAY],
  [ALTOGETHER, OF_MONEY_HERE],
];

export function* sumsInSentences(text: string): Iterable<Sum> {
  for (const pattern of PATTERNS)
    for (const { 0: sum, index } of text.matchAll(pattern)) {
      const found = { text: sum, start: index, whole: sum };
      if (!isPageOfContents(text, found)) yield found;
    }
  for (const [pattern, words] of NEAR_WORDS)
    for (const { 0: sum, index } of text.matchAll(pattern)) {
      const around = text.slice(Math.max(0, index - WORK_REACH), index + WORK_REACH);
      if (words.test(around)) yield { text: sum, start: index, whole: sum };
    }
}

const LIMIT = '\\d{1,9}(?:,\\d{3}){0,3}(?:\\.\\d{1,2})?[亿万千百]?';
/** But 2000 – 4000元 is a sum. */
const YEAR = '(?:19|20)\\d\\d(?!\\d)(?<!00)';
const UP_TO = '\\s?(?:[涨升降加提调]?高?[到至为]|[-~～—–])\\s?';
const LOWER = new RegExp(`(?<![\\d.,A-Za-z年月第号/-])(?!${YEAR})${LIMIT}(?=${UP_TO}$)`);
const UPPER = new RegExp(
  `(?<=^${UP_TO})(?!${YEAR})(?=\\d{3}|[\\d.]{1,6}[亿万千])${LIMIT}\\d?${COUNTED_BEHIND}(?![-年月日])`,
);
/** ~6k behind 3k */
const UPPER_THOUSANDS = new RegExp(`(?<=^${UP_TO})\\d{1,3}(?:\\.\\d)?[kKwW]${COUNTED_BEHIND}`);
/** 1200（定金）+3600（尾款）: so does what is added to a sum, before it and behind it. */
const ADDEND = `(?!${YEAR})\\d{3,7}(?:\\.\\d{1,2})?`;
const NOTE = '(?:[（(][^（()）\\n]{1,10}[）)])?';
const ADDED_BEFORE = new RegExp(`(?<![\\dA-Za-z.,:：/-])${ADDEND}(?=${NOTE}\\s?[+＋]\\s?$)`);
const ADDED_BEHIND = new RegExp(
  `(?<=^[）)]?${NOTE}\\s?[+＋]\\s?)${ADDEND}(?=\\s?(?:[+＋=＝，。；、（()）\\n]|$))`,
);
const REACH = 24;
const SAYS_MONEY = /\d{3}|[^\d.]/;

function addedBehind(text: string, end: number): Sum | undefined {
  const added = ADDED_BEHIND.exec(text.slice(end, end + REACH));
  return added ? { text: added[0], start: end + added.index, whole: added[0] } : undefined;
}

/** Of 1万到1万5, 500-1000元 and 3k~6k the limit that no other rule has found. */
export function* otherLimits(text: string, sums: readonly TextSpan[]): Iterable<Sum> {
  const starts = new Set(sums.map(({ start }) => start));
  for (const { start, end } of sums) {
    // 85-112 are pages.
    if (!SAYS_MONEY.test(text.slice(start, end))) continue;
    const from = Math.max(0, start - REACH);
    const lower = LOWER.exec(text.slice(from, start));
    if (lower) yield { text: lower[0], start: from + lower.index, whole: lower[0] };
    const behind = text.slice(end, end + REACH);
    // 5k到8000
    const upper = (/[kKwW]/.test(text.charAt(end - 1)) && UPPER_THOUSANDS.exec(behind)) || UPPER.exec(behind);
    if (upper) yield { text: upper[0], start: end + upper.index, whole: upper[0] };
    const added = ADDED_BEFORE.exec(text.slice(from, start));
    if (added) yield { text: added[0], start: from + added.index, whole: added[0] };
    // What stands behind a sum that was found is told by that one.
    let next = addedBehind(text, end);
    while (next && !starts.has(next.start)) {
      yield next;
      next = addedBehind(text, next.start + next.text.length);
    }
  }
}
