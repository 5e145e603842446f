import type { TextEntityType } from '#shared/entities/entity-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { wordsOf } from '../dictionary.ts';
import { isAcceptedOrganisation } from '../matches/match-integrity.ts';
import { MatchList } from '../matches/match-list.ts';
import { isSureFinding } from '../matches/sure-finding.ts';
import { normalizeOcrDigits } from '../must-redact/characters.ts';
import type { StructuredTextOptions } from '../must-redact/options.ts';
import { includesAny, words } from '../word-matching.ts';
import { findLabeledLawyerLicenses } from './contact-extractors.ts';
import { fieldNamed, isListedLabel } from './field-vocabulary.ts';
import { findMerchantNames, findSocialInsuranceFields } from './payment-fields.ts';

const FORM_FIELD_WORDS = words(`
  姓名 性别 民族 出生日期 身份证号 户籍地址 调查人 申请人 当事人 工作单位 联系电话 营业执照 注册号 开户行 账号 金额 发票抬头
  纳税人名称 合同联系人 银行账号 银行帐号
`);
const FEWEST_FORM_WORDS = 3;

const PAYMENT_SCREEN_WORDS = words(`
  微信支付 支付宝 转账 收款 付款 交易 订单 商户 商家 余额 零钱 账单 社会保险 参保证明 社保电脑号 参保人姓名 缴费明细
`);

/** A label and the kind of value that it announces. */
interface LabelTypeRule {
  /** Global, so whoever searches with it needs a copy of the rule. */
  label: RegExp;
  type: LabelledType;
  /** The most characters that its value may have. */
  maxLength: number;
}

const YUAN = '(?:元|\\(元\\))?';
const SEPARATORS = '[：:\\s]*';
/** 身份证号码为： */
const SEPARATORS_AND_VERB = `${SEPARATORS}(?:[为是]${SEPARATORS})?`;

/** At one place the first word of the list wins, not the longest. Words may be small patterns. */
function rule(
  type: LabelledType,
  maxLength: number,
  labels: string,
  separators = '',
  notBehind = '',
): LabelTypeRule {
  const label = new RegExp(`${notBehind}(?:${words(labels).join('|')})${separators}`, 'g');
  return { label, type, maxLength };
}

const LICENCE_LABELS = `
  律师执业证号(?:码|编号)? 律师执业证书号(?:码|编号)? 执业证号码 执业证号 执业证编号 执业证书编号
`;
const CREDIT_CODE_LABELS =
  '统一社会信用代码 社会信用代码 信用代码 纳税人识别号 税号 纳税人登记号 社会信用码 企业信用代码 机构信用代码';
const REGISTRATION_LABELS =
  '营业执照号 营业执照编号 登记号 注册号 工商注册号 统一社会信用代码证号 企业统一代码 统一代码 统一社会信用码';
const AMOUNT_LABELS = `
  金额${YUAN} 总金额${YUAN} 付款金额 支付金额 转账金额 合同金额 合同总价 合计 小计 总价 价款 总费用 费用合计 含税金额 不含税金额
  应付款 实付金额 结算金额 含税单价 不含税单价 单价 报价(?:金额)? 服务费用? 劳务费 咨询费 顾问费 承包费 工程款 工程总价 工程合同价
  采购金额 采购总额 订单金额 订单总额 签约金额 签约价格 约定金额 合同价格 合同总金额 税前金额 税后金额 应收金额 应付金额 实收金额
  折扣后金额 余款 首付款 尾款 预付款 进度款 保证金 押金 定金 订金 违约金 赔偿金 补偿金 大写金额 金额大写 小写金额 金额小写
  发票金额 交易金额 中标金额 报销金额 本金 利息 税额 工资 薪资 薪酬 剩余金额 合计金额 总计
`;

/** Labels that need no colon: a scan loses it, or the value stands on the next line. */
const TABLE_LABEL_TYPE_RULES: readonly LabelTypeRule[] = [
  rule(
    'name_cn',
    4,
    `
      甲方姓名 乙方姓名 甲方联系人 乙方联系人 付款人 支付人 收款人 持卡人 姓\\s*名 调查人姓名 被调查人 申请人 当事人 经办人 合同联系人
      联系人 负责人 联系方 对接人 联络人 经手人 签署人 收件人 寄件人 代理人 见证人 保证人 担保人 委托人 被委托人 借款人 贷款人
      出借人 承租人 出租人 甲方代表 乙方代表 丙方代表 项目负责人 项目联系人 授权代表 授权人 被授权人 合伙人 发起人 户名 客户姓名
      员工姓名 汇款人 受益人 投保人 被保人 被保险人 车主 驾驶员 产权人 房东 房主 法定代表
    `,
    SEPARATORS,
  ),
  rule(
    'org_name',
    60,
    `
      甲方公司 乙方公司 付款方 收款方 付款单位 收款单位 单位名称 调查人单位 工作单位 所属单位 公司名称 企业名称 开户行 开户银行
      开户支行 发票抬头 开票单位 开票公司 纳税人名称 合作方 委托方 被委托方 托管方 发包方 承包方 分包方 代理商 经销商 服务商
      供应商 投资方 融资方 授权方 被授权方 甲方单位 乙方单位 总承包单位 施工单位 建设单位 监理单位 设计单位 勘察单位 出租方 承租方
      机构名称 发证机关 登记机关 主管部门 审批机构 学校名称 毕业学校 院校 医院名称 客户名称 对方单位 申报单位 中标单位 公司全称
      企业全称 单位全称 厂名 店铺名称 就职单位 雇主 机关 事业单位 社会团体 组织名称
    `,
    SEPARATORS,
  ),
  rule(
    'address',
    80,
    `
      户籍地址 家庭住址 联系地址 通讯地址 居住地址 现住址 住址 办公地址 注册地址 注册地 经营地址 营业地址 实际地址 现地址 送达地址
      邮寄地址 收件地址 发件地址 签约地址 常住地址 住所地址 住所 居所 工作地址 公司地址
    `,
    SEPARATORS,
  ),
  rule(
    'id_card',
    18,
    `
      公民身份号码 居民身份证号码 二代身份证号码 法人身份证号码 代理人身份证号码 身份证件号码 负责人证件号码 调查人证件号码 身份证号码
      身份证编号 法人证件号码 法人身份证号 代理人身份证号 二代身份证号 居民身份证号 身份证号 身份号码 负责人证件号 法人证件号
      证件编号 证件号码 证件号
    `,
    SEPARATORS_AND_VERB,
    '(?<!其他)',
  ),
  rule('cert_no', 20, LICENCE_LABELS, SEPARATORS_AND_VERB),
  rule(
    'phone',
    20,
    `
      联系电话 手机号码 电话号码 移动电话 固定电话 联系方式 联系号码 手机 座机 传真 手机号 固话 联系人电话 紧急联系电话 紧急联系方式
      办公电话 家庭电话 住宅电话 客服电话 售后电话
    `,
    SEPARATORS,
  ),
  rule(
    'bank_card',
    25,
    `
      银行卡号 银行账号卡号 银行账号 银行帐号 银行账户 收款账号 付款账号 开户账号 开户帐号 账户号码 账号 帐号 账户 卡号 银行账户号码
      银行卡账号 存款账号 转账账号 汇款账号 收款账户 付款账户 财务账户 公司账户 企业账户 账户编号 账号编码
    `,
    SEPARATORS_AND_VERB,
  ),
  rule('uscc', 18, `${CREDIT_CODE_LABELS} ${REGISTRATION_LABELS}`, SEPARATORS),
  rule('contract_amount', 24, `出资额?${YUAN} ${AMOUNT_LABELS}`, SEPARATORS),
];

/** 证券账号 and 资金账号 are no bank accounts. */
const OTHER_ACCOUNT = /(?:证券|资金|股东|交易)$/;
/** 0755-86543210/86543211, 86712345转801 */
const PHONE_NUMBER =
  /(?:\+?86[ (-]*)?(?<!\d)(?:(?:400|800)[ -]?\d{3,4}[ -]?\d{3,4}|\(?0\d{2,3}\)?[ -]?\d{7,8}|1[3-9]\d{9}|[2-9]\d{2,3}-?\d{4})(?!\d)(?:[转#-]\d{1,6}(?!\d))?(?:[/／、][2-9]\d{6,7}(?!\d)){0,3}/;
const ID_NUMBER = /(?<!\d)(?:\d{6}[ -]?\d{4}[ -]?\d{4}[ -]?\d{3}[\dXx×]|\d{15})(?![\dXx])/;
/** 6217 0012 3456 7890 123, but not the number of the next cell */
const ACCOUNT_NUMBER = /\d(?:-?\d){7,24}(?!-?\d)|\d{3,5}(?:[ -]\d{3,5}(?!\d)){1,6}/;
/** Credit codes and the older numbers of registers */
const REGISTER_NUMBER = /(?<![\dA-Za-z])(?=[A-Za-z]{0,4}\d)[\dA-Za-z]{8,18}(?![\dA-Za-z])/;
/** ¥1,200.50元, 伍万元整; neither a date, a time or a month nor a number of 13 digits */
const AMOUNT =
  /(?:[¥￥]\s*)?(?<![\d０-９])(?!(?:19|20)\d{2}[-/.年])(?=[\d０-９]{1,12}(?![\d０-９]))[\d０-９]+(?:[,，.．][\d０-９]+)*(?!\d|\s*[%％月薪]|[:：]\d)(?:\s*[百千万亿]{0,2}元[整正]?|[百千万亿]{1,2})?|(?:人民币)?[零一二三四五六七八九十百千万亿壹贰叁肆伍陆柒捌玖拾佰仟萬億]{1,20}[元圆](?:[零一二三四五六七八九壹贰叁肆伍陆柒捌玖]{1,2}[角分]){0,2}[整正]?/;

/** Forms and tables share the account rules' reading of misread digits. */
export const normalizeDigitConfusables = normalizeOcrDigits;

export function isFormLikeText(text: string): boolean {
  return FORM_FIELD_WORDS.filter((word) => text.includes(word)).length >= FEWEST_FORM_WORDS;
}

export function isPaymentOrInsuranceText(text: string): boolean {
  return includesAny(text, PAYMENT_SCREEN_WORDS);
}

/** Whether a text, which may say more than that, holds a number that a bank account can have. */
export function isAccountNumber(value: string): boolean {
  const readable = normalizeDigitConfusables(value);
  const longest = Math.max(...readable.split(/[^\d\s-]+/).map((piece) => piece.replace(/[\s-]/g, '').length));
  const digits = readable.replace(/\D/g, '');
  const isIdentityNumber = digits.length === 17 || digits.length === 18;
  return longest >= 8 && longest <= 25 && !isIdentityNumber && !/^1[3-9]\d{8,10}$/.test(digits);
}

/** Of 6217857300012345676（青禾银行） the number, misread digits included */
export function accountNumberIn(value: string): string | undefined {
  const found = ACCOUNT_NUMBER.exec(normalizeDigitConfusables(value));
  const account = found && value.slice(found.index, found.index + found[0].length);
  return account && isAccountNumber(account) ? account : undefined;
}

const firstOf = (pattern: RegExp) => (text: string) => pattern.exec(text)?.[0];

/** What the text behind a label says that is a value of the announced type. */
const ANNOUNCED_VALUES = {
  bank_card: accountNumberIn,
  id_card: firstOf(ID_NUMBER),
  phone: firstOf(PHONE_NUMBER),
  uscc: firstOf(REGISTER_NUMBER),
  contract_amount: firstOf(AMOUNT),
  // Prose has better rules for these; licence numbers have a finder of their own.
  name_cn: null,
  org_name: null,
  address: null,
  cert_no: null,
} satisfies Partial<Record<TextEntityType, ((text: string) => string | undefined) | null>>;

/** A type with labels. */
export type LabelledType = keyof typeof ANNOUNCED_VALUES;

/** A word in the row that heads a table says nothing about the beginning of the next row. */
function announcesNextLine(text: string, start: number, label: string): boolean {
  return /[：:]/.test(label) || text.slice(text.lastIndexOf('\n', start - 1) + 1, start).trim() === '';
}

function findLabelValues(text: string): PIIMatch[] {
  const found: PIIMatch[] = [];
  for (const { label, type, maxLength } of TABLE_LABEL_TYPE_RULES) {
    const announcedValue = ANNOUNCED_VALUES[type];
    if (!announcedValue) continue;
    for (const { 0: labelText, index } of text.matchAll(label)) {
      if (type === 'bank_card' && OTHER_ACCOUNT.test(text.slice(Math.max(0, index - 2), index))) continue;
      if (labelText.includes('\n') && !announcesNextLine(text, index, labelText)) continue;
      const from = index + labelText.length;
      // A value may begin behind a few words, and is read to its end.
      const line = text.slice(from, from + 2 * maxLength).split(/[\n\r\t。；;]/, 1)[0];
      const value = announcedValue(line);
      if (!value || line.indexOf(value) >= maxLength) continue;
      const start = from + line.indexOf(value);
      found.push({
        type,
        original: value,
        position: { start, end: start + value.length },
        confidence: 0.95,
        meta: { source: 'form_pattern', label: labelText },
      });
    }
  }
  return found;
}

function byPosition(a: PIIMatch, b: PIIMatch): number {
  return a.position.start - b.position.start || a.position.end - b.position.end;
}

/** Leaves one match of a kind at each place: the longer one, then the more confident, then the later one. */
function mergeByKind(matches: readonly PIIMatch[]): PIIMatch[] {
  const merged = new Set<PIIMatch>();
  // Kept matches of one kind don't overlap, so only the last of them can reach into the next.
  const lastOfKind = new Map<string, PIIMatch>();
  const lengthOf = ({ position }: PIIMatch) => position.end - position.start;
  for (const match of [...matches].sort(byPosition)) {
    const kind = match.type === 'mobile' ? 'phone' : match.type;
    const last = lastOfKind.get(kind);
    if (last && last.position.end > match.position.start) {
      const longer = lengthOf(last) - lengthOf(match);
      if (longer > 0 || (longer === 0 && last.confidence > match.confidence)) continue;
      merged.delete(last);
    }
    merged.add(match);
    lastOfKind.set(kind, match);
  }
  return [...merged].sort(byPosition);
}

/** 张明与青禾贸易有限公司 would take the company's place for its length, and be refused in the end as no name. */
function merchantsBeside(found: readonly PIIMatch[], text: string): PIIMatch[] {
  const organisations = new MatchList(text.length);
  for (const match of found) if (match.type === 'org_name') organisations.addMatch(match);
  return findMerchantNames(text).filter((merchant) => {
    const others = organisations.overlapping(merchant.position);
    if (others.length === 0) return true;
    return (
      isAcceptedOrganisation(merchant) && !addsWordsOnly(merchant, others) && !joinsFirms(merchant, others)
    );
  });
}

/** 石岭 of 石岭子公司 may be a firm that the model has missed. */
function mayNameFirm(text: string): boolean {
  const parts = wordsOf(text);
  const hasUnknownWord = parts.some(({ word }, at) => word.length === 1 && parts[at + 1]?.word.length === 1);
  return hasUnknownWord || findMerchantNames(text).length > 0;
}

/** 青禾钢铁有限公司与海川纺织有限公司, where the model has found both */
function joinsFirms({ original, position: { start } }: PIIMatch, others: readonly PIIMatch[]): boolean {
  const firms = others.filter(isSureFinding);
  const isInFirm = (at: number) => firms.some(({ position }) => position.start <= at && at < position.end);
  const beside = [...original].map((character, at) => (isInFirm(start + at) ? ' ' : character)).join('');
  return / \S+ /.test(beside) && !beside.split(/ +/).some(mayNameFirm);
}

/** 产品系公司大股东, 下属子公司: a company without a name */
const UNNAMED_COMPANY = /(?:^|[子母总本该期系为是由经])公司的?[\u4e00-\u9fa5]{0,6}$/;
const PAYS = /^(?:应付|已付|支付|付给|转给|汇给|退还|退回|返还|归还|偿还)$/;

/** 收款人为, 乙方, 付款单位, but neither 东方 nor 昆山: those begin names. */
function announcesParty(lead: string): boolean {
  const label = lead.replace(/[为是系]$/, '');
  if (fieldNamed(label) !== '当事人' && !/(?:单位|商)$/.test(label)) return false;
  const parts = wordsOf(label).map(({ word }) => word);
  const last = parts.pop() ?? '';
  const isLabel = isListedLabel(last) || last.endsWith('人');
  return isLabel && parts.every((word) => word.length > 1 || /[甲乙丙丁]/.test(word));
}

/** 系公司大股东青禾贸易有限公司, where the model has found the name: the longer text would take its place. */
function addsWordsOnly({ original, position }: PIIMatch, others: readonly PIIMatch[]): boolean {
  const known = others.find(
    (other) => other.position.end === position.end && other.position.start > position.start,
  );
  if (!known) return false;
  const lead = original.slice(0, known.position.start - position.start);
  if (PAYS.test(lead) || announcesParty(lead)) return isAcceptedOrganisation(known);
  if (!isSureFinding(known)) return false;
  return UNNAMED_COMPANY.test(lead) && !lead.includes('集团') && !mayNameFirm(lead);
}

/**
 * Adds what forms, payment screens and insurance records say in fields instead of sentences. `layout` tells which
 * lines of a page belong together.
 */
export function detectFormPatternMatches(
  text: string,
  matches: PIIMatch[] = [],
  layout?: StructuredTextOptions,
): PIIMatch[] {
  const isForm = isFormLikeText(text);
  const isPayment = isPaymentOrInsuranceText(text);
  if (!isForm && !isPayment) return matches;
  const found = matches.filter(
    ({ type, original }) => type !== 'address' || (original.match(/\n/g)?.length ?? 0) < 3,
  );
  if (isForm) found.push(...findLabeledLawyerLicenses(text, layout), ...findLabelValues(text));
  if (isPayment) found.push(...merchantsBeside(found, text), ...findSocialInsuranceFields(text));
  return mergeByKind(found);
}
