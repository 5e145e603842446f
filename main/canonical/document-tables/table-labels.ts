// How table detection reads a cell as a label: which kind of value it announces, and which words only head a table.

import { isNoNameOrPlace, isNoValue, typeInField } from '#main/entities/fields/field-values.ts';
import type { Field } from '#main/entities/fields/field-vocabulary.ts';
import { plainHeading, withoutWordsBehind } from '#main/entities/fields/heading-marks.ts';
import { fieldOfLabel, labelledFields } from '#main/entities/fields/labelled-fields.ts';
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { words } from '#main/entities/word-matching.ts';
import type { TextEntityType } from '#shared/entities/entity-type.ts';
import { withoutSpace } from '#shared/without-space.ts';

/** What a field mostly holds; of the others no value is looked for. */
export const TYPE_OF_FIELD: Readonly<Partial<Record<Field, TextEntityType>>> = {
  姓名: 'name_cn',
  当事人: 'org_name',
  机构名称: 'org_name',
  金额: 'contract_amount',
  银行账号: 'bank_card',
  证券账号: 'securities_account',
  联系电话: 'phone',
  证件号码: 'id_card',
  统一社会信用代码: 'uscc',
  统一编号: 'uscc',
  身份证后四位: 'cert_no',
  证照编号: 'cert_no',
  联系地址: 'address',
  微信号: 'wechat_id',
  车牌号: 'plate_cn',
  案号: 'case_number',
};

/** What stands there may also be a word on them: 已重置 beside 密码 */
export const BY_FORM_ALONE: ReadonlySet<Field> = new Set<Field>(['密码', '坐标']);

/**
 * The ends of words that are labels wherever they stand. Others may be values too, as 会计 under 岗位, 工程款 under 用途 and
 * 杭州市 under 城市: only their place shows what they are.
 */
const SURE_LABELS: Readonly<Record<Field, RegExp | true>> = {
  姓名: /(?:(?<![本他个工])人|姓名|户名|代表|签[字名])$/,
  当事人: /(?:(?<![本他个工])人|(?<![东西南北远地小老阿])(?<=[\u4e00-\u9fa5])方|户名|账户名|名称|抬头)$/,
  机构名称:
    /(?:名称|全称|单位|机构|抬头|开户(?:银?行|支行)|(?:供应|服务|经销|代理|承包|开发)商|机关|院校|厂名)$|^(?:公司|企业|学校|医院)$/,
  金额: /(?:金额|价[款格]|[总单]价|合计|[总小]计|费用|余额|款额|总额|税额|收入|支出|发生额|[本资]金|工资|薪[资酬])$/,
  银行账号: true,
  证券账号: true,
  联系电话: true,
  证件号码: /(?:号码?|编号|代码)$/,
  统一社会信用代码: true,
  统一编号: true,
  身份证后四位: true,
  证照编号: true,
  联系地址: /(?:地址|住址|住所地?|居所|所在地|注册地|坐落|地点|场所|位置)$/,
  房号: true,
  微信号: /(?<!支付宝)$/,
  电子邮箱: true,
  车牌号: true,
  案号: true,
  网址: true,
  密码: true,
  坐标: true,
  产品名称: /(?:名称|品名|型号)$/,
  无: /(?:日期|时间|比例|方式|形式|类型|性质|[税利]率|期限|数量|性别|民族|职[务称位]|年龄|学历|籍贯|国籍|部门|岗位|序号|规格|单号|状态)$/,
};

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

/** Heads of columns that begin like names or aren't sure to be labels elsewhere. */
const LIKE_PEOPLE: ReadonlySet<string> = new Set(
  words('班级 付款人 法人 经手人 股东 房主 国籍 曾用名 监事 董事 籍贯 营业执照'),
);

function withoutRemarks(text: string): string {
  return text.replace(/[(（][^()（）]*[)）]/g, '');
}

/** 联系电话（必填）： and 联系电话 are the same label. */
export function toLabelKey(text: string): string {
  return withoutWordsBehind(withoutRemarks(plainHeading(normalizeForMatch(text))).replace(/[：:]/g, ''));
}

/** 130人, 13800138000: labels begin and end in words, unless something stands behind a mark that parts them. */
const ENDS_LIKE_VALUE = /^\d|^[^(（/／、]*\d[\dA-Za-z]$/;
const LONGEST_LABEL = 24;

/** They say nothing about their values, and are none. */
const BARE_LABELS: ReadonlySet<string> = new Set(words('备注 摘要 说明 名称 项目 内容 其他 编号'));

interface LabelReading {
  isLabel: boolean;
  field: Field | undefined;
}

/** Shared by the thousands of values that are no label. */
const NO_LABEL: LabelReading = { isLabel: false, field: undefined };
const BARE_LABEL: LabelReading = { isLabel: true, field: undefined };

function readLabel(text: string): LabelReading {
  const key = toLabelKey(text);
  if (!key || key.length > LONGEST_LABEL || ENDS_LIKE_VALUE.test(key)) return NO_LABEL;
  const field = fieldOfLabel(key);
  if (!field) return BARE_LABELS.has(key) ? BARE_LABEL : NO_LABEL;
  const sure = SURE_LABELS[field];
  return { isLabel: sure === true || key.split(/[/、]/).some((word) => sure.test(word)), field };
}

export interface LabelReader {
  /** Whether a text is a label, wherever it stands. */
  isLabel(text: string): boolean;
  /** What a text announces where its place shows that it is a label. */
  fieldOf(text: string): Field | undefined;
}

/** For one pass over many cells, which asks about the same texts again and again. */
export function labelReader(): LabelReader {
  const known = new Map<string, LabelReading>();
  const read = (text: string) => {
    let reading = known.get(text);
    if (!reading) known.set(text, (reading = readLabel(text)));
    return reading;
  };
  return { isLabel: (text) => read(text).isLabel, fieldOf: (text) => read(text).field };
}

/** Whether a value is only a word that heads tables. */
export function isTableHeaderWord(type: string, value: string): boolean {
  const word = withoutSpace(normalizeForMatch(value).replace(/[：:]/g, ''));
  if (!word) return true;
  if (type !== 'name_cn') return type === 'org_name' && TABLE_ORG_HEADER_WORDS.has(word);
  if (LIKE_PEOPLE.has(word) || TABLE_ORG_HEADER_WORDS.has(word)) return true;
  return readLabel(word).isLabel && !isPlausibleShortName(word);
}

/** [青禾公司][李四]日期:2021-03-04 */
const DATE_BEHIND_BRACKET = /(?<=\])\s*日期:\s?\d.*$/;
const IN_BRACKETS = /^(?:\[[^[\]]+\]\s*){2,}$/;

export interface InlineValue {
  type: TextEntityType;
  value: string;
}

/** Of 交款人：王小明交款人统一社会信用代码：, two lines that a picture's cell holds without a gap. */
const START_OF_CODE_LABEL = /(?:(?:[交付缴收]款|纳税)人|[购买销售付收]{1,2}方|单位)?统一$/;

/** Behind 商户：青禾商行；未入账 a remark may follow, or the next firm. */
const NAMED: ReadonlySet<TextEntityType | undefined> = new Set<TextEntityType>(['org_name', 'name_cn']);

/** 青禾贸易有限公司，以下简称“公司” */
const CALLED_BELOW = /(?<![\s,(])[\s,(]*以下[^,。:]{0,6}称.*$/s;

/**
 * The value as it stands in the cell, where it has to be found again: 青禾（海州）贸易有限公司, which was read without its
 * brackets.
 */
export function asWritten(text: string, value: string): string {
  if (text.includes(value)) return value;
  const signs = Array.from(withoutSpace(value), (sign) => {
    const wide = /[!-~]/.test(sign) ? `|${String.fromCharCode(sign.charCodeAt(0) + 0xfee0)}` : '';
    return `(?:${sign.replace(/[^\p{L}\d]/u, '\\$&')}${wide})`;
  });
  return new RegExp(signs.join('(?:\\s|[(（][^()（）]*[)）])*')).exec(text)?.[0] ?? value;
}

/** The pairs inside one cell: 姓名：张三 电话：13800138000 */
export function extractInlineLabelValues(text: string): InlineValue[] {
  if (!/[：:]/.test(text)) return [];
  // The comparison form would close the gaps between the pairs.
  const plain = withoutRemarks(text.normalize('NFKC')).trim();
  return [...labelledFields(plain)].flatMap(({ field, value: { start, end } }) => {
    const found = plain.slice(start, end);
    const isCode = plain.startsWith('社会信用代码', end);
    // What parts it from the next pair.
    const value = (isCode ? found.replace(START_OF_CODE_LABEL, '') : found)
      .replace(DATE_BEHIND_BRACKET, '')
      .replace(CALLED_BELOW, '')
      .replace(/[\s,，;；、。]+$/, '');
    if (IN_BRACKETS.test(value))
      return value.split(/[[\]\s]+/).flatMap((piece) => {
        const type = typeInField('当事人', piece);
        return type ? [{ type, value: piece }] : [];
      });
    const [first, ...others] = NAMED.has(TYPE_OF_FIELD[field]) ? value.split(/\s*;\s*/) : [value];
    if (others.length > 0)
      return [first, ...others].flatMap((piece, at) => {
        const type = typeInField(field, piece) ?? (at === 0 ? TYPE_OF_FIELD[field] : undefined);
        const isWhole = !/[：:](?!\d)/.test(piece) && !isNoValue(piece) && !isNoNameOrPlace(piece);
        return type && isWhole ? [{ type, value: piece }] : [];
      });
    const type = typeInField(field, value) ?? TYPE_OF_FIELD[field];
    // A cell has no sign between its paragraphs: 甲方（盖章）：青禾公司授权代表：李明
    return value && type && !/[：:](?!\d)/.test(value) && !isNoNameOrPlace(value) ? [{ type, value }] : [];
  });
}
