import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { wordsOf } from '../dictionary.ts';
import { NON_PERSON_NAME_WORDS } from '../people/non-person-name-words.ts';
import { matchSurname } from '../people/surnames.ts';
import { isTransliteratedName } from '../people/transliterated-names.ts';
import { words } from '../word-matching.ts';

/** 被申请人支付 and 供应商支付 say who pays, and 上传给监控中心 names no centre. */
const MERCHANT_SUFFIXES = words(`
  有限责任公司 股份有限公司 有限公司 集团有限公司 集团公司 股份公司 联营公司 连锁便利店 连锁超市 会员商店 会员店 专卖店 旗舰店
  便利店 超市 商城 商店 商行 店铺 店 (?<!公司|[人告]|供应商)支付(?!宝) 银行 商业银行 农村商业银行 律师事务所 法律服务所 会计师事务所 学院 大学 研究院 研究所
  基金会 协会 医院 (?<![给至接](?:监控|指挥|调度|数据|用户|采购))中心
`);
/** 今收到青禾便利店货款 */
const RECEIPT_LEAD = '(?:[今现兹已][收借欠]到?|(?:本人)?[收借]到)';
/** 青禾（滨江）便利店, also right behind 2023年9月; behind 在 or 向 a clause begins, not a name. */
const MERCHANT = new RegExp(
  `(?<![向因被由经对给为从至到在于与和及同跟本该某])(?:(?<=\\d\\s?)[年月日号]|${RECEIPT_LEAD})?([一-龥（）()]{2,30}(?:${MERCHANT_SUFFIXES.join('|')}))`,
  'g',
);
const NOT_A_MERCHANT: readonly RegExp[] = [
  /^[本该某一二三]/,
  /[等及和与或]$/,
  /^(?:微信|支付宝|银联|云闪付)$/,
  /^(?:不动产(?:登记|交易)?|(?:便民|政务|客户|社区)?服务|调解)中心$/,
  /^(?:如|若|假如|倘若|当).*(?:银行|支付)/,
  /^(?:国内|国外|境内|境外|省内|省外|市内)(?:支付|银行|转账)$/,
  // 工程款按进度支付, 分期支付; but 拉卡拉支付 is one, and 青禾商行货款支付 names one
  /^(?!.*(?:公司|集团|中心|大学|[店市城行厂所院会])).*(?:款|费(?!通)|按|后|通过|采用|使用|一次性|现金|转账|[甲乙丙双]方|[租押订定证佣约偿]金|[年月季日次期内前时应须需将已未不再并]支付$).*(?<=支付)$/,
  /^(?:[甲乙丙双]方)?(?:指定|收款|付款|开户)银行$|[为是]银行$/,
];
const CONFIDENCE_BY_WORD: readonly (readonly [RegExp, number])[] = [
  [/有限公司|股份公司|集团公司/, 0.92],
  [/连锁|会员|专卖|旗舰/, 0.85],
  [/便利店|超市|商城/, 0.78],
];
const PLAIN_MERCHANT_CONFIDENCE = 0.75;

/** 青禾星河信息科技..., but not 关键技术.............12 in a table of contents */
const TRUNCATED_COMPANY =
  /([一-龥]{4,18}(?:科技|能源|通信|网络|信息|技术|智能|数据|软件|电子|传媒|文化|教育|医疗|金融|投资|贸易|物流|建筑|装饰|设计|咨询|管理|服务))(?:\.{2,6}|…{1,2})(?![.…])/g;
const SAME_NAME_DISTANCE = 5;

/** 参保人姓名：张明, but not 姓名 性别, which heads a table */
const INSURED_PERSON =
  /(?:参保人姓名|姓\s*名)[：:\s]+(?!性别|民族|年龄|出生|身份|证件|单位|部门|职[务位]|电话|手机|金额|账号|卡号|银行|日期|备注)([一-龥]{2,4})(?=\s|$)/g;
/** 团长姓名 搜索, 姓名 商品: without a colon, the next heading or button may stand there. */
function mayBeInsured(before: string, value: string): boolean {
  if (/[：:]\s*$/.test(before)) return true;
  const isWord = wordsOf(value)[0].word.length > 1 && !isTransliteratedName(value);
  return !NON_PERSON_NAME_WORDS.has(value) && !(isWord && matchSurname(value, 'full') === undefined);
}
/** 社保电脑号：612345678 */
const INSURANCE_NUMBER = /(?:社保电脑号|社保号|电脑号)[：:\s]+(\d{9})(?=\s|$)/g;
/** 30112233 / 青禾星河科技有限公司 */
const EMPLOYER =
  /\d{8}\s*[/／]\s*([一-龥（）()]{5,40}(?:有限责任公司|股份有限公司|有限公司|集团有限公司|集团公司|会员商店有限公司|技术有限公司|科技有限公司|产业[^\r\n]{0,40}?集团有限公司))/g;
const LONGEST_EMPLOYER = 40;

interface Field {
  type: string;
  original: string;
  start: number;
  confidence: number;
  meta: PIIMatchMeta;
}

function toMatch({ start, ...field }: Field): PIIMatch {
  return { ...field, position: { start, end: start + field.original.length } };
}

/** 乙方（深圳青禾商行: the bracket began before the name, or ends what stands before it. */
function behindHalfBracket(run: string): string {
  let start = 0;
  const open: number[] = [];
  for (let at = 0; at < run.length; at++) {
    if (/[（(]/.test(run[at])) open.push(at);
    else if (/[）)]/.test(run[at]) && open.pop() === undefined) start = at + 1;
  }
  return run.slice(Math.max(start, (open.at(-1) ?? -1) + 1));
}

/** 小裘周三去不动产中心: a clause leads to the place. */
const LEADS_TO_PLACE: ReadonlySet<string> = new Set('去到找来在往把让跟是有说问');

function behindClause(run: string): string {
  const lead = wordsOf(run).findLast(({ word }) => LEADS_TO_PLACE.has(word));
  return lead ? run.slice(lead.index + lead.word.length) : run;
}

/** The shops and companies that payment records name. */
export function findMerchantNames(text: string): PIIMatch[] {
  const source = 'form_pattern_merchant';
  const merchants = [...text.matchAll(MERCHANT)]
    .map(({ 0: found, 1: run, index }) => ({ found, name: behindClause(behindHalfBracket(run)), index }))
    .filter(({ name }) => name.length > 2 && !NOT_A_MERCHANT.some((pattern) => pattern.test(name)))
    .map(({ found, name, index }) =>
      toMatch({
        type: 'org_name',
        original: name,
        start: index + found.length - name.length,
        confidence: CONFIDENCE_BY_WORD.find(([word]) => word.test(name))?.[1] ?? PLAIN_MERCHANT_CONFIDENCE,
        meta: { source, pattern: 'merchant_name' },
      }),
    );

  const starts = new Set(merchants.map(({ position }) => position.start));
  const isNearKnown = (start: number) => {
    for (let at = start - SAME_NAME_DISTANCE + 1; at < start + SAME_NAME_DISTANCE; at += 1) {
      if (starts.has(at)) return true;
    }
    return false;
  };
  const truncated = [...text.matchAll(TRUNCATED_COMPANY)]
    .filter(({ index }) => !isNearKnown(index))
    .map(({ 0: original, index }) =>
      toMatch({
        type: 'org_name',
        original,
        start: index,
        confidence: 0.85,
        meta: { source, pattern: 'truncated_company' },
      }),
    );
  return [...merchants, ...truncated];
}

/** Persons, numbers and employers of social-insurance records. */
export function findSocialInsuranceFields(text: string): PIIMatch[] {
  const fields = (expression: RegExp, type: string, confidence: number, pattern: string): PIIMatch[] =>
    [...text.matchAll(expression)].map(({ 0: found, 1: original = '', index }) =>
      toMatch({
        type,
        original,
        start: index + found.length - original.length,
        confidence,
        meta: { source: 'form_pattern_social_insurance', pattern },
      }),
    );
  return [
    ...fields(INSURED_PERSON, 'name_cn', 0.92, 'insured_name').filter(({ original, position }) =>
      mayBeInsured(text.slice(Math.max(0, position.start - 8), position.start), original),
    ),
    ...fields(INSURANCE_NUMBER, 'id_card', 0.95, 'social_security_number'),
    ...fields(EMPLOYER, 'org_name', 0.9, 'company_list').filter(
      ({ original }) => original.length <= LONGEST_EMPLOYER,
    ),
  ];
}
