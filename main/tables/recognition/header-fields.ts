// What a header says about the values under it or beside it. The words for it stand in the vocabulary of fields. Those here
// only tell which texts are labels wherever they stand: every cell is asked that, and 律师 or 快递费 may be a value.
import { endingTest } from '#main/canonical/document-tables/cells/ending-test.ts';
import { isIdentityDocumentLabel } from '#main/canonical/document-tables/cells/identity-documents.ts';
import { type Field, fieldNamed } from '#main/entities/fields/field-vocabulary.ts';
import { headerInPlainWords } from '#main/entities/fields/header-words.ts';
import { withoutTranslation, withoutWordsBehind } from '#main/entities/fields/heading-marks.ts';
import { isRoomLabel } from '#main/entities/fields/room-numbers.ts';
import { words } from '#main/entities/word-matching.ts';
import { headsSumsOfPeriod, isUnitOfSums, namesCurrency } from './sums-by-heading.ts';

const AMOUNT_ENDINGS = words(`
  金额 余额 收入 支出 发生额 借方 贷方 期初数 期末数 本期数 上期数 本年累计 成本 费用 薪酬 工资 奖金 利润 盈利 毛利 现金流 资本开支 资产 负债 权益
  实收资本 资本公积 盈余公积 股本 比例 占比 同比 增长率 毛利率 利润率
`);
const MAX_AMOUNT_HEADER = 30;
/** Of claims, loans and payrolls. Unlike those above, they often end the text of a cell: 第3笔货款 */
const CLAIM_ENDINGS = words(`
  本金 利息 罚息 复利 违约金 滞纳金 保证金 赔偿金 补偿金 公积金 押金 定金 订金 租金 佣金 税额 标的 标的额 债权 债务 价款 总价 单价 造价 货款
  工程款 借款 贷款 欠款 尾款 扣款 退款 律师费 诉讼费 保全费 执行费 鉴定费 加班费 服务费 管理费 医疗费 应发 实发 津贴 补贴 提成 个税 所得税 社保 合计 总计 小计
`);
/** Without a number, which a cell that tells of a payment mostly has. */
const CLAIM_HEADER = /^\D{2,10}$/;
const TOTAL = /(?:合计|总计|小计|总额|净额)$/;

/** Persons or companies, as cases, claims and registers name them; 债权人姓名 and 债权人名称 are the same. */
const PARTIES: ReadonlySet<string> = new Set(
  words(`
    原告 被告 第三人 申请人 被申请人 再审申请人 上诉人 被上诉人 申请执行人 被执行人 被害人 被告人 债权人 债务人 借款人 贷款人 出借人 担保人
    保证人 抵押人 质押人 出质人 承租人 出租人 委托人 受托人 转让人 受让人 买受人 出卖人 投保人 被保险人 受益人 继承人 被继承人 权利人 申报人
    投资人 出资人 收款人 付款人 收件人 寄件人 签收人 户名 账户名 账户名称 开户名 股东 董事 监事 实际控制人 当事人 对方当事人 客户 法定代表人 法人 法人代表
    代理人 委托代理人 诉讼代理人 律师 代理律师 承办律师 主办律师 经办律师 协办律师 法官 承办法官 主审法官 审判长 审判员 书记员 承办人 配偶
    家属 户主 业务员 员工 机主 车主 业主 持卡人 发送人 接收人 发件人 患者 学员 会员
    甲方 乙方 丙方 丁方 买方 卖方 出租方 承租方 出借方 借款方 转让方 受让方
  `),
);
/** 经手人, 值班人员, 项目经理. They head other things too, so that the names under them have to agree. */
const isRole = endingTest(
  words(`
    人 员 者 师 司机 经理 主任 主管 会计 出纳 助理 秘书 学生 考生 医生 护士 家长 队长 组长 店长 班长 房东 租客 访客 旅客 乘客 嘉宾 买家 卖家
    甲方 乙方 丙方 买方 卖方 对方 付款方 收款方 父亲 母亲 子女 经手 值班 签收
  `),
);
const OF_NAME = /(?:姓名|名称|名)(?:[/／或、](?:姓名|名称))?$/;

/** Firms and people, and labels that say more than the vocabulary does. The first that fits decides; without a label the text is its own. */
const FIELD_RULES: readonly [header: RegExp, label?: string][] = [
  [
    /^(?:(?:对方|对手|交易对手|[收付]款[人方]?)?(?:开户(?:银?行|支行|网点)|银行|行名)(?:名?称|全称)?|[收付]款行|打印网点)$/,
    '开户行',
  ],
  [
    /^(?:公司|机构|单位|合作机构|交易对方|[收付]款人名称)$|(?:公司|单位|企业|机构|供应商|商户)(?:名称|全称)$/,
    '机构名称',
  ],
  [
    /^(?:姓|名|(?:项目|分部|业务|部门)?负责人|(?:紧急)?联[系络]人|(?:账户)?经办人|第一发明人)$|(?:姓名|昵称|户名|[车业户房船货机]主)$/,
    '姓名',
  ],
  [/^\p{Script=Han}{0,8}身份(?:证(?:号码?)?|号码)(?:[/／或、]\p{Script=Han}{1,10}[证照号码])?$/u, '身份证号'],
  [/执业证(?:书)?(?:编?号码?)$/, '律师执业证号'],
  [/^(?!修改|重置|忘记|找回|设置|更[改换]|是否)[\p{Script=Han}A-Z]{0,6}(?:密码|口令)$/u, '密码'],
  [/^(?:\p{Script=Han}{0,4}(?:经纬度|坐标)|[经纬]度)$/u, '坐标'],
  [/^(?:专利(?:申请)?号|备案编?号|(?:合同)?金额)$/],
  // The rules of texts know these labels themselves.
  [
    /^(?:车架号码?|车辆识别代[号码]|发动机号码?|工号|员工编号|学号|(?:病案|病历|住院|门诊|就诊卡)号|保险?单号码?|(?:快递|运|物流)单号|档案编?号)$/,
  ],
  [
    /^(?:产品(?:名称|全称|型号|\/服务)?|(?:厂牌|品牌)(?:型号)?|(?:车辆|规格)?型号|车型|软件[名全]称|商标(?:名称|文字)|[专权]利名称|业务分部)$/,
    '产品名称',
  ],
];

/** What ends so and announces a number or an address is never one itself, unlike the 支付宝 or 主叫 of a list. */
const endsLikeLabel = endingTest(
  words(`
    号 号码 账户 帐户 卡 代码 编号 电话 手机 座机 固话 传真 热线 联系方式 地址 住址 住所 住所地 坐落 微信 微信ID QQ qq 邮箱 电子邮件 网址 官网 网站 车牌 经营许可证
  `),
);
const NUMBERS_AND_PLACES: ReadonlySet<Field | undefined> = new Set<Field>([
  ...(['银行账号', '证券账号', '联系电话', '证件号码', '统一社会信用代码', '统一编号', '证照编号'] as const),
  ...(['身份证后四位', '联系地址', '微信号', '电子邮箱', '车牌号', '案号', '网址'] as const),
]);
/** 已打电话, 更换手机: what somebody did, but 不动产权证号 and 接待人电话 are headers. */
const ACTION =
  /^(?:已|未(?!成年|婚)|不(?!动产)|无(?!线)|没有?|请|是否|有无|(?:打|接|拨打?|回|留|查看?|更?换|更改|修改|核[实对]|确认|提供|填写)了?(?=电话|手机|座机|地址|住址|姓名|微信|QQ|卡))/i;
/** 手机2 */
const TRAILING_COUNT = /(?<=\p{Script=Han})[\d一二三]$/u;

/** 销售额第1天, 回款5月, 房费/晚 */
const PERIOD_BEHIND =
  /(?<=\p{Script=Han}{2})(?:第?[\d一二三四五六七八九十]{1,3}(?:个?[天日周月年期次]|季度?)|[/／每](?:[天日晚周月年次人节]|小时))$/u;

/** 投资部份, 工资总和, 已付款数, 投资规模 and 资金缺口 speak of the money itself; but 款数 may count styles, and 退款数 refunds. */
const WHICH_SUM =
  /(?:(?<=\p{Script=Han}{2})(?:部[分份]|总和)|(?<=钱|资金|金额|工资|薪资|收入|支出|结[余存]|费用|余额|[奖租押佣税罚]金|[已应未实][付收还]款|[欠到来收借贷拨汇]款)总?数|(?<=投资|资金|资产|[贷存借]款|[融投]资|营收|收入)规模|(?<=投资|资金|预算)(?:估算|计划|安排|需求|缺口|完成|分配|下达))$/u;

/** "手机号码（本人）", "项目地址（必填）（省，市，详细地址）" */
const TRAILING_NOTE = /(?:[（(][^）)]*[）)])+$/;
/** "卡（账）号", "身份证（护照）号码". It looks behind the bracket only once there is one. */
const OTHER_WORD = /[（(](?<=\p{Script=Han}[（(])\p{Script=Han}{1,4}[）)](?=\p{Script=Han}{1,4}$)/u;
/** 储蓄卡(6212): with which card somebody has paid */
const NAMED_CARD = /卡[（(]\d{4}[）)]$/;
/** 公司名字 heads no people. */
const NAME_OF_FIRM = /(?<=公司|企业|单位|机构|[厂商]家|店铺?)名字$/;
/** 平均工资计算 | 8350 */
const WORKED_OUT = /(?<=\p{Script=Han}{2})计算$/u;
/** "Tel.(电话）:" and "Name（品名）" say it twice, but Phone（公司）, Salary（员工） and Name（班级） tell more. */
const TRANSLATED = /^([A-Z][A-Z.]*)[（(](\p{Script=Han}{2,8})[）)][：:]?$/iu;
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

/** Prose and lists are no headers. */
const FIELD_HEADER = /^[\p{Script=Han}A-Z\d/／]{2,14}$/iu;

/** Most cells are no headers, and so pay for one search only. */
const ANY_FIELD_RULE = new RegExp(FIELD_RULES.map(([{ source }]) => source).join('|'), 'iu');

export function classifyHeaderField(text: string): string | undefined {
  const header = headerOf(text);
  return header && !isCountedTotal(text) ? fieldUnder(header) : undefined;
}

/**
 * The fields of 部门 and 楼层, and of 商品 and 产品, under which a bill may name the shop and an order the client. No label is
 * written before their values.
 */
export const NOTHING = '无';
export const GOODS = '商品';
/** Under these stands who somebody is. */
export const NAME_FIELDS: readonly (string | undefined)[] = ['姓名', '当事人', '机构名称', '开户行'];
/** The field of the short names of listed firms. */
const SHARE_NAME = '证券简称';
const LISTED_FIRM = /^(?:证券|股票)(?:名称|简称)$/;
export const isSilent = (field: string | undefined): boolean => field === NOTHING || field === GOODS;

/** 送货号, 重量（kg）: no money, whatever the numbers under it add up to. */
const COUNT_HEADER =
  /(?:号码?|[数重]量|[毛净皮]重|[件箱票页份个套人次天户台栋]数|工时|[面体容]积|尺寸)(?:[（(][^（）()]*[）)])?$/;
/** Item count, but neither Discount nor Account */
const ENGLISH_COUNT = /(?:^|[\s_])(?:count|qty|quantity)\s*$/i;
/** 异常合计(次), 加班合计（小时）, 数量总计; but 单价（件） is a sum. */
const COUNTED_TOTAL =
  /(?:[合总小共]\s?计\s?[（(](?:人?次|[人天日个件㎡]|[人工]天|[小工课]时|分钟?|hr?s?|k?g|平方米?|公?[斤里]|吨)[）)]|(?:[数重销产用]量|[面体容]积|[件箱票页份个套户台人次天]数|[工课学]时|时长|得票|出勤|[缺请][勤假])[合总小共]计)\s*$/;
/** 扣水电, 代扣党费, but not 扣分 */
const TAKEN_OFF =
  /^[代应实另]?扣(?![分件子板率点除押])\p{Script=Han}{2,4}(?<!原因|备注|说明|理由|机关|情况)$/u;
/** In front of a row it may count anything. */
const ENGLISH_TOTAL = /^\s*(?:sub|grand)?\s?total\s*$/i;
const isCountedTotal = (text: string): boolean => COUNTED_TOTAL.test(text);
export const isCountHeader = (header = ''): boolean =>
  COUNT_HEADER.test(header.replace(/\s|[：:]\s*$/g, '')) ||
  isCountedTotal(header) ||
  ENGLISH_COUNT.test(header);

/** 布控号, 设备识别码: a number that no list knows. */
const NUMBER_HEADER = /^([\p{Script=Han}A-Z]{1,12}?)(?:代?号码?|编[号码]|代码|识别码|ID|IMEI)$/iu;
/** Somebody has them, though 资质 and 学位 alone only say of which kind. */
const HELD_BY_SOMEBODY = /(?:资质|身份|学[历位]|户口|处方|诊断|[入出住]院|标识|信息|考勤|商标)$/;

/** 产品代号, 行业代码 and 渠道号 tell a thing or a kind from others, and nobody. */
function fieldOfNumbers(header: string): string | undefined {
  const owner = NUMBER_HEADER.exec(header)?.[1];
  if (!owner) return undefined;
  const field = HELD_BY_SOMEBODY.test(owner) ? undefined : fieldNamed(owner);
  return field === '产品名称' || field === '无' ? NOTHING : '证照编号';
}

/** 捐赠（单位/姓名）: who has given something, not how much */
const NAMES_IN_NOTE =
  /[（(](?:(?:单位|公司|企业|机构|个人)(?:名称)?[/／、或及和])?(?:个人)?姓名(?:[/／、或及和](?:单位|公司|企业|机构)(?:名称)?)?[）)]\s*$/;

/** 归属组织名称: so large programs call the firms of a group. */
const OF_ORGANISATIONS = /^(?!.*党)\p{Script=Han}{2,8}组织(?:名称|简称)?$/u;

/** 存放位置 may head shelves. */
const OF_SITES =
  /^(?:项目|工程|工地|楼盘|门店|店铺|房[屋源子产]|小区|地块|场地|公司|经营)(?:所在|具体|详细)?(?:位置|地)$/;

/** 是否付款, 有无欠款 */
const ASKS_WHETHER = /^\s*(?:是否|有无|能否|可否)(?=..)/;
export const asksWhether = (header: string): boolean => ASKS_WHETHER.test(header);

/** 股票/基金, 姓名/日期: below the first word names may stand, whatever the second says. */
const OF_TWO_WORDS = /^(\p{Script=Han}{2,6})[/／\\]\p{Script=Han}{2,6}$/u;

/**
 * What a text says of the values under it once its place has shown that it heads a column, so that the last character may
 * tell: 快递费, 领用人. Over 部门 or 楼层 stands "无": those hold neither names nor sums.
 */
export function fieldOfColumn(text: string): string | undefined {
  if (isUnitOfSums(text) || namesCurrency(text) || ENGLISH_TOTAL.test(text)) return '金额';
  const header = headerOf(text);
  if (!header) return undefined;
  if (LISTED_FIRM.test(header)) return SHARE_NAME;
  if (isCountedTotal(text)) return NOTHING;
  if (NAMES_IN_NOTE.test(text) && fieldNamed(header) === '金额') return '当事人';
  const matter = header.replace(PERIOD_BEHIND, '').replace(WHICH_SUM, '');
  if (matter !== header && !TOTAL.test(matter) && fieldNamed(matter) === '金额') return '金额';
  if (headsSumsOfPeriod(header)) return '金额';
  const label = fieldUnder(header);
  const field = fieldNamed(header.replace(TRAILING_COUNT, ''));
  if (field === '产品名称' && (!label || header === '产品')) return GOODS;
  if (field === NOTHING && !label) {
    const first = OF_TWO_WORDS.exec(header)?.[1];
    const ofFirst = first && fieldNamed(first);
    if (first && (!ofFirst || ofFirst === '姓名' || ofFirst === '当事人')) return ofFirst;
  }
  // 车架号 and 开户行 say more than 证照编号 and 机构名称.
  if (field && !(label && fieldNamed(label) === field)) return field;
  if (!label && OF_SITES.test(header)) return '联系地址';
  if (!label && OF_ORGANISATIONS.test(header)) return '机构名称';
  return label ?? fieldOfNumbers(header) ?? (TAKEN_OFF.test(header) ? '金额' : undefined);
}

function fieldUnder(header: string): string | undefined {
  const rule = ANY_FIELD_RULE.test(header) && FIELD_RULES.find(([pattern]) => pattern.test(header));
  if (rule) return rule[1] ?? header;
  if (isIdentityDocumentLabel(header)) return '证件号码';
  if (isRoomLabel(header)) return '房号';
  if (isParty(header)) return '姓名';
  if (isAmount(header.replace(TOTAL, '')) || isClaim(header)) return '金额';
  return FIELD_HEADER.test(header) && !ACTION.test(header)
    ? numberField(header.replace(TRAILING_COUNT, ''))
    : undefined;
}

/** Whose names the column under it may hold. Some headers stand over either: 交易对方 */
export function namesUnder(text: string): { people: boolean; firms: boolean } {
  const header = headerOf(text);
  const field = header && fieldUnder(header);
  return { people: !!header && (isRole(header) || field === '姓名'), firms: field === '机构名称' };
}

function numberField(header: string): string | undefined {
  const field = endsLikeLabel(header) ? fieldNamed(header) : undefined;
  return NUMBERS_AND_PLACES.has(field) ? field : undefined;
}

/** Such words are values as well: the 原告 of a list of parties, the 利息 of a bank statement. */
export function commonWordKind(text: string): 'party' | 'claim' | undefined {
  const header = headerOf(text);
  if (!header) return undefined;
  if (isParty(header)) return 'party';
  return isClaim(header) ? 'claim' : undefined;
}

const isAmount = endingTest(AMOUNT_ENDINGS);
const isClaimWord = endingTest(CLAIM_ENDINGS);
const isParty = (header: string) => PARTIES.has(header) || PARTIES.has(header.replace(OF_NAME, ''));
const isClaim = (header: string) =>
  CLAIM_HEADER.test(header) && isClaimWord(header.replace(TOTAL, '') || header);

function headerOf(text: string): string | undefined {
  if (text.length > MAX_HEADER || TABLE_NUMERIC_TEXT_PATTERN.test(text)) return undefined;
  const written = withoutTranslation(text).replace(/\s/g, '');
  if (NAMED_CARD.test(written)) return undefined;
  const [, english, chinese] = TRANSLATED.exec(written) ?? [];
  const ofChinese = chinese && fieldNamed(chinese);
  if (ofChinese) {
    const own = headerInPlainWords(english);
    const ofEnglish = fieldUnder(own) ?? fieldNamed(own);
    const isName = ofEnglish === '姓名' && ofChinese !== NOTHING;
    if (!ofEnglish || ofEnglish === ofChinese || isName) return chinese;
  }
  const bilingual = written
    .replace(TRAILING_NOTE, '')
    .replace(/(?:[：:=＝]|(?<=[你您].*)[?？])$/, '')
    .replace(OTHER_WORD, '');
  const header = withoutWordsBehind(bilingual);
  if (header.length > MAX_AMOUNT_HEADER) return undefined;
  return headerInPlainWords(header).replace(NAME_OF_FIRM, '名称').replace(WORKED_OUT, '');
}

const LABEL_BEFORE = /([\p{L}\p{N}][\p{L}\p{N}\s]{0,11})[：:]\s*$/u;
const LONGEST_LABEL = 20;

/** What "收货人：" within a cell says of the value behind it, whatever column the cell stands in. */
export function fieldLabelledBy(before: string): string | undefined {
  const label = LABEL_BEFORE.exec(before.slice(-LONGEST_LABEL))?.[1];
  return label && fieldOfColumn(label);
}
