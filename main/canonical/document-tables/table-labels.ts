// How table detection reads a cell as a label: which kind of value it announces, and which words only head a table.
import {
  EXTRA_TABLE_LABEL_TYPE_RULES,
  type LabelTypeRule,
  TABLE_LABEL_TYPE_RULES,
} from '#main/entities/fields/form-fields.ts';
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { endsWithAny, words } from '#main/entities/word-matching.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { IDENTITY_DOCUMENT_LABELS } from './cells/identity-documents.ts';

const LABEL_RULES = [...TABLE_LABEL_TYPE_RULES, ...EXTRA_TABLE_LABEL_TYPE_RULES].map((rule) => ({
  ...rule,
  whole: new RegExp(`^(?:${rule.label.source})$`),
}));

/** What a label announces. */
export type AnnouncedValue = Pick<LabelTypeRule, 'type' | 'maxLength'>;

/** For labels that no rule knows whole: 付款方账号 */
const TABLE_LABEL_SUFFIX_RULES: readonly (AnnouncedValue & { endings: readonly string[] })[] = [
  { endings: ['金额', '费用', '价款', '价格', '单价'], type: 'contract_amount', maxLength: 24 },
  { endings: ['姓名'], type: 'name_cn', maxLength: 4 },
  { endings: ['地址', '住址'], type: 'address', maxLength: 80 },
  { endings: ['电话', '传真'], type: 'phone', maxLength: 20 },
  { endings: IDENTITY_DOCUMENT_LABELS, type: 'id_card', maxLength: 20 },
  { endings: ['微信', '微信号', '微信账号', '微信号码', 'QQ号', 'QQ号码'], type: 'wechat_id', maxLength: 20 },
  { endings: ['账号', '账户'], type: 'bank_card', maxLength: 25 },
];

const CURRENCY_CAPTION =
  /\(\s*(?:单位\s*[：:]\s*)?(?:人民币\s*)?(?:万元|千元|百元|亿元|元|美元|港元|欧元|英镑|日元)\)/; // 注册资本(万元)
export const CURRENCY_CAPTION_RULE: AnnouncedValue = { type: 'contract_amount', maxLength: 24 };

const TABLE_LABEL_ONLY_WORDS: ReadonlySet<string> = new Set(
  words(`
    税率 电子邮箱 微信号码 甲方签字 乙方签字 签字日期 持股比例 出资比例 认缴比例 实缴比例 出资方式 出资形式 认缴时间 实缴时间 出资时间
  `),
);

export const TABLE_ORG_HEADER_WORDS: ReadonlySet<string> = new Set(
  words(`
    序号 姓名 甲方姓名 乙方姓名 公司 甲方公司 乙方公司 公司名称 住址 地址 出资 身份证号 电话 税率 电子邮箱 微信号码 纳税人登记号
    法定代表人 委托代理人 付款方 收款方 签字日期 甲方签字 乙方签字 联系方式 手机 传真 甲方 乙方 丙方 买方 卖方 委托方 发包方 承包方
    对接人 联络人 联系方 信用代码 营业执照号 注册号 登记号 账户编号 账号编码 机构 机关 户名 受益人 投保人 车主 驾驶员 产权人 房东
    汇款人 雇主 院校 医院 厂名 大写金额 金额大写 小写金额 金额小写 本金 利息 税额 工资 薪资 剩余金额 合计金额 总计 公司地址 法定代表
    企业类型 公司类型 组织形式 成立日期 成立时间 经营范围 经营期限 营业期限 存续期限 注册资本 注册资金 实缴资本 实收资本 主要经营场所
    主营业务 纳税人识别号 本公告披露日 企业性质 企业状态 认缴出资总额 实缴出资总额 执行事务合伙人 执行董事 实际控制人 控股股东 主要股东
    第一大股东 主要办公地点 办公地点 注册地址 住所地 是否为失信被执行人 是否属于失信被执行人 失信被执行人
    是否为失信被执行人或限制高消费人员 是否失信被执行人 主要财务数据 是否为关联方 关联关系
  `),
);

export const TABLE_PERSON_HEADER_WORDS: ReadonlySet<string> = new Set(
  words(`
    姓名 甲方姓名 乙方姓名 联系人 甲方联系人 乙方联系人 付款人 支付人 收款人 持卡人 法人 法定代表人 法人代表 负责人 电子邮箱 微信号码
    甲方签字 乙方签字 签字日期 对接人 联络人 联系方 代理人 经手人 签署人 收件人 见证人 保证人 担保人 委托人 借款人 贷款人 出借人
    承租人 出租人 合伙人 股东 户名 客户姓名 员工姓名 汇款人 受益人 投保人 被保人 车主 驾驶员 产权人 房东 房主 法定代表 国籍 曾用名
    监事 董事 职务 性别 民族 籍贯 学历 住所 通讯地址 身份证号 营业执照 成立日期 注册资本 经营范围 持股比例 出资比例 出资方式
  `),
);

const TRANSACTION_PARTY_LABELS = words(`
  交易对方 交易对方名称 承诺方 承诺方名称 自然人交易对方 自然人交易对方名称
`);
const PROJECT_ROLE_LABELS = words(`
  安全员 施工员 资料员 质量员 测量员 取样员 见证员 材料员 预算员 造价员 技术员 监理员 标准员 机械员 劳务员 质检员 安全负责人
  质量负责人 技术负责人 施工负责人 项目经理 项目负责 项目总工 总监 专业监理工程师 监理工程师 执行经理 校对人 审核人 批准人 取样人
  送样人 交底人 负责人 经办人 联系人
`);
const PERSON_LIST_LABELS: ReadonlySet<string> = new Set([
  ...TRANSACTION_PARTY_LABELS,
  ...PROJECT_ROLE_LABELS,
]);

function withoutRemarks(text: string): string {
  return text.replace(/[(（][^()（）]*[)）]/g, '');
}

/** 联系电话（必填）： and 联系电话 are the same label. */
export function toLabelKey(text: string): string {
  return withoutSpace(withoutRemarks(normalizeForMatch(text)).replace(/[：:]/g, ''));
}

function ruleForKey(key: string): AnnouncedValue | undefined {
  return LABEL_RULES.find(({ whole }) => whole.test(key));
}

/** For a text that is no known label as a whole. */
function ruleForPart(text: string): AnnouncedValue | undefined {
  if (/[/／、]/.test(text)) {
    for (const piece of text.split(/[/／、]/)) {
      const found = ruleForKey(toLabelKey(piece));
      if (found) return found;
    }
  }
  if (/[(（]/.test(text) && CURRENCY_CAPTION.test(normalizeForMatch(text))) return CURRENCY_CAPTION_RULE;
  return TABLE_LABEL_SUFFIX_RULES.find(({ endings }) => endsWithAny(text, endings));
}

interface LabelReading {
  isLabel: boolean;
  rule: AnnouncedValue | undefined;
}

/** 13800138000: labels end in words, unless something stands behind a mark that parts them. */
const ENDS_LIKE_VALUE = /^[^(（/／、]*[\dA-Za-z]$/;
/** Shared by the thousands of values that are no label. */
const NO_LABEL: LabelReading = { isLabel: false, rule: undefined };

function readLabel(text: string): LabelReading {
  const key = toLabelKey(text);
  const whole = ruleForKey(key);
  if (whole) return { isLabel: true, rule: whole };
  const isLabel = key !== '' && (!!ruleForPart(key) || TABLE_LABEL_ONLY_WORDS.has(key));
  const rule = ruleForPart(text);
  return isLabel || rule ? { isLabel, rule } : NO_LABEL;
}

export interface LabelReader {
  isLabel(text: string): boolean;
  /** What a text announces if it is a label. The endings are looked for in the text as it stands, colon and all. */
  ruleOf(text: string): AnnouncedValue | undefined;
}

/** For one pass over many cells, which asks about the same texts again and again. */
export function labelReader(): LabelReader {
  const known = new Map<string, LabelReading>();
  const read = (text: string) => {
    if (ENDS_LIKE_VALUE.test(text)) return NO_LABEL;
    let reading = known.get(text);
    if (!reading) known.set(text, (reading = readLabel(text)));
    return reading;
  };
  return { isLabel: (text) => read(text).isLabel, ruleOf: (text) => read(text).rule };
}

/** Whether a value is only a word that heads tables. */
export function isTableHeaderWord(type: string, value: string): boolean {
  const word = withoutSpace(normalizeForMatch(value).replace(/[：:]/g, ''));
  if (!word) return true;
  if (type === 'name_cn') return TABLE_PERSON_HEADER_WORDS.has(word);
  return type === 'org_name' && TABLE_ORG_HEADER_WORDS.has(word);
}

/** Whether a label introduces a list of persons. Takes the compact text of a cell. */
export function isPersonListLabel(compact: string): boolean {
  return PERSON_LIST_LABELS.has(withoutRemarks(compact));
}

export interface InlineValue extends AnnouncedValue {
  value: string;
}

interface InlineLabel extends AnnouncedValue {
  start: number;
  end: number;
}

/** The pairs inside one cell: 姓名：张三 电话：13800138000 */
export function extractInlineLabelValues(text: string): InlineValue[] {
  if (!/[：:]/.test(text)) return [];
  const plain = withoutRemarks(normalizeForMatch(text)).trim();
  const labels = findInlineLabels(plain);
  return labels.flatMap(({ end, type, maxLength }, index) => {
    const value = plain
      .slice(end, labels[index + 1]?.start)
      .replace(/^[：:\s]+/, '')
      // What parts it from the next pair.
      .replace(/[\s,，;；、。]+$/, '');
    return value && value.length <= 3 * maxLength ? [{ type, value, maxLength }] : [];
  });
}

function findInlineLabels(text: string): InlineLabel[] {
  const found: InlineLabel[] = [];
  for (const { label, type, maxLength } of LABEL_RULES) {
    for (const { 0: labelText, index: start } of text.matchAll(label)) {
      const end = start + labelText.length;
      const isFollowed = /[：:\s]/.test(text.charAt(end)) || /[：:]/.test(labelText.slice(-4));
      if (isFollowed) found.push({ start, end, type, maxLength });
    }
  }
  found.sort((a, b) => a.start - b.start || b.end - a.end);
  const kept: InlineLabel[] = [];
  for (const label of found) if (label.start >= (kept.at(-1)?.end ?? 0)) kept.push(label);
  return kept;
}
