// What a header says about the values under it or beside it.

const AMOUNT_ENDING =
  /(?:金额|余额|收入|支出|发生额|借方|贷方|期初数|期末数|本期数|上期数|本年累计|成本|费用|薪酬|工资|奖金|利润|盈利|毛利|现金流|资本开支|资产|负债|权益|实收资本|资本公积|盈余公积|股本|比例|占比|同比|增长率|毛利率|利润率)(?:合计|总计|小计|总额|净额)?$/;
const MAX_AMOUNT_HEADER = 30;

/** The first that fits decides; without a label the text is its own. */
const FIELD_RULES: readonly [header: RegExp, label?: string][] = [
  [
    /^(?:银行卡(?:号码?|\/账号)?|(?:银行|[收付还放扣]款|储蓄|借记|信用)?卡号|[账帐]户号码?|[账帐]号\/卡号|卡号\/[账帐]号|工资卡号?|银行账[号户]|开户账号|(?:工资|结算|回款|收付|客户付款|分红收款|[收付还放扣贷]款人?|汇出|汇入|基本户|对方|交易对方)?[账帐]号|[账帐]户)$/,
    '银行账号',
  ],
  // 交易对手账卡号, 供应商银行账号. The 账号 of a client or user may be a login, so each of these speaks of money.
  [
    /^(?:\p{Script=Han}{1,10}银行(?:卡号|[账帐]卡?号|[账帐]户)|(?:(?:交易)?(?:对手|对方)(?:方|户)?|交易|本方|我方|[收付借贷]方|[收付]款方|转[入出账]|[汇打退]款|代发|发薪|对公|监管|保证金)(?:[账帐]卡?号|卡号|[账帐]户))$/u,
    '银行账号',
  ],
  [
    /^(?:(?:(?:紧急)?联系人?|经办人?|客户|当事人|本人|家庭|办公|单位|移动|固定)?(?:电话|手机|座机)(?:号码?)?|联系方式|tel|phone|mobile)$/i,
    '联系电话',
  ],
  [/^(?:(?:公司|机构|单位)(?:名称)?|合作机构|交易对方|[收付]款人名称)$/, '机构名称'],
  [
    /^(?:(?:员工|职工|客户)?姓名|(?:项目|分部|业务|部门)?负责人|(?:紧急)?联系人|(?:账户)?经办人|第一发明人)$/,
    '姓名',
  ],
  [/^(?:客户|当事人|公民|居民)?身份(?:证件?(?:号码?)?|号码)$/, '身份证号'],
  [/^证件号码?$/, '证件号码'],
  [/^(?:(?:联系|通讯|注册)?地址|住址)$/, '联系地址'],
  [/^(?:网址|网站(?:地址)?|官网)$/, '网址'],
  [/^(?:邮箱|电子邮[箱件]|email)$/i, '电子邮箱'],
  [/^(?:微信(?:号|id)|wechat(?:id)?)$/i, '微信号'],
  [/^(?:(?:统一社会|社会|主体|客户|权利人)?信用代码|纳税人识别号)$/, '统一社会信用代码'],
  [/^(?:证券|资金|股东)账[号户]$/],
  [/^车牌(?:号码?)?$/, '车牌号'],
  [/^(?:案号|案件编号)$/, '案号'],
  [/^(?:(?:律师)?执业证号|律师执业证书编号)$/, '律师执业证号'],
  [/^(?:专利(?:申请)?号|备案编?号|(?:合同)?金额)$/],
  [/^(?:(?:开户)?证照编号|证[书照]号|许可证号|经营许可证|登记号)$/, '证照编号'],
  [/^(?:产品(?:名称|全称|型号|\/服务)?|软件[名全]称|商标(?:名称|文字)|[专权]利名称|业务分部)$/, '产品名称'],
];

/** "手机号码（本人）" */
const TRAILING_NOTE = /[（(][^）)]*[）)]$/;
/** No header is that long, and the search for a note would take quadratic time in a cell full of brackets. */
const MAX_HEADER = 500;

/** " -1,200.5e3 %" */
export const TABLE_NUMERIC_TEXT_PATTERN = /^\s*[+-]?\d[\d,]*(?:\.\d+)?(?:[eE][+-]?\d+)?\s*(?:[%％]\s*)?$/;

export const TABLE_FIELD_ENTITY_TYPES: ReadonlyMap<string | undefined, string> = new Map([
  ['姓名', 'name_cn'],
  ['机构名称', 'org_name'],
  ['联系电话', 'phone'],
  ['银行账号', 'bank_card'],
  ['电子邮箱', 'email'],
]);

/** In these fields a long number is no amount, whatever stands beside it and however it is formatted. */
export function isPhoneOrAccount(field: string | undefined): boolean {
  return field === '联系电话' || field === '银行账号';
}

export function classifyHeaderField(text: string): string | undefined {
  if (text.length > MAX_HEADER || TABLE_NUMERIC_TEXT_PATTERN.test(text)) return undefined;
  const header = text
    .replace(/\s/g, '')
    .replace(TRAILING_NOTE, '')
    .replace(/[：:]$/, '');
  if (header.length > MAX_AMOUNT_HEADER) return undefined;
  const rule = FIELD_RULES.find(([pattern]) => pattern.test(header));
  if (rule) return rule[1] ?? header;
  return AMOUNT_ENDING.test(header) ? '金额' : undefined;
}
