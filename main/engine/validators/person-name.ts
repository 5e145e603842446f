// Whether a short Chinese text can be a person's name. Models and rules propose many texts that only look like one:
// role words, pieces of sentences, streets.
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { literalPattern, words } from '#main/entities/word-matching.ts';
import { beginsWithCommonSurname } from '#shared/entities/surnames.ts';

const NAME_STOP_FRAGMENTS: readonly string[] = words(`
  某某 甲方 乙方 丙方 丁方 利待遇 方以下 以下账 福利 待遇 顾问费 支行 开户行 公章 联系 职务 职位 电话 权益受损 同时基
  居住 时处理 联系客户 向本院 关系程度 经济状况 投资人 创始人 受益人 发起人 出资人 控制人 须持 安全要求 任用前 任用中
  任用终 解其职责 高级职员 全体董事 全体董 会议以上 前述人士 会员 交易 保密资料 不排除其 公司改制 构成相 开放相
  创始人有 住址 连同
`);

/** Words of court documents that have the length of a name and stand where names stand. */
const LEGAL_WORDS: ReadonlySet<string> = new Set(
  words(`
    某某 甲方 乙方 公司 法院 人民 中华 共和 本院 原审 二审 一审 事实 理由 证据 法律 判决 裁定 诉讼 代理 委托 执行 申请
    被告 原告 第三 上诉 再审 复议 仲裁 调解 和解 撤诉 反诉 答辩 辩称 认为 查明 确认 支持 驳回 维持 具状 起诉 请求 主张 陈述
  `),
);

/** No name contains one of these. */
const REFUSED_PARTS = [
  ...NAME_STOP_FRAGMENTS,
  ...words(`
    本院 权益 受损 居住 处理 联系客户 同时 拒收 客观
    的 之 其 此 该 以下 以上 公司 中心 机构 集团 企业 工厂 商行 店铺
    损失 联方 元转 注册 发行 协议 合同 建设 著作 推广 研发 产品 劳动 庄农 南人 县祥 区东 省邳 市碧 招标 委派 指派 承担 政府
    机关 部门 委员 简历 严格 时间 如更 后生 任职 董事 职员 改制 保密 排除 资格 报备
  `),
];

const REFUSED_ENDINGS = words(`
  证券 保险 投资 银行 基金 资本 财富 金融 信托 期货
  自治 开发 族人 民族 地区 行政 政府 委员 部门 街道 社区 工业区 开发区 新城 市 县 区 镇 村 路 街
  机关 委员会 利率 政策 外汇 渠道 名称 自律 专线 工作组 成员 公示 说明 规则 制度 条款 流程 标准 原则 办法 规定 细则 方案 措施
  要求 职责 分工 排序 评分 评级 分类 分档 统计 公告 告知 承诺 管理 监督 考核 决议
`);

const PLACES = words(`
  安徽 云南 四川 浙江 江苏 湖北 湖南 广东 广西 福建 河北 河南 山东 山西 陕西 甘肃 贵州 江西 辽宁 吉林 黑龙江 内蒙古 新疆 西藏 宁夏
  海南 青海 北京 上海 天津 重庆 沈阳 南京 成都 武汉 深圳 广州 佛山
`);

const alternatives = (list: readonly string[]) => list.map(literalPattern).join('|');

const REFUSED_SHAPES: readonly RegExp[] = [
  new RegExp(alternatives(REFUSED_PARTS)), // 投资人
  new RegExp(`(?:${alternatives(REFUSED_ENDINGS)})$`), // 张三路
  new RegExp(`^(?:${alternatives(PLACES)}).`), // 云南白药
  /^[本任]|^.[本任]$/, // 任用
  /^..+[受以等或有无前后中上下来去到身与方转册失务者别动农集]$/, // 张三等
  /^...利$/, // 其他福利
  /[一二三四五六七八九十百千万]巷$/, // 李三巷
  /[岭山湖河]{2}/, // 马山河
  /^.[省市区县街镇乡村路].$/, // 江省人
  /^方...$|^方[委指承担派授].$/, // 方承担
];

const NUMBER = /^[一二两三四五六七八九十][十百千万]/; // 四百斤
const OTHER_PRONOUN = /^(?:那[里些个么时边]|这[里些个么时边]|今天|明天|昨天)/; // 那里拿走
const SECTOR_WITH_REST = /^(?:金融|科技|信息|数据|资产|资本|证券|保险|信托|互联网|电子商务)[\u4e00-\u9fa5]$/; // 金融部

/** 路费, 车费: surnames begin them, but 老费 is somebody. */
const EXPENSE = /^[^老小阿]费$/;

/** Words for roles, forms of address and products that the model reports as people. */
export const NAME_NOISE: ReadonlySet<string> = new Set(
  words(`
    身份 法定 联系 经办 经手 代办 委托 代理 收款 付款 发货 收货 签收 承保 投保 开户 出纳 财务 会计
    暨原 座机 时长 工号 东主 居间方 Email E-mail Tel Fax Address
    Buyer Seller Supplier Purchaser Party Title Borrower Lender Landlord Tenant Licensor Licensee
    Test Report Invoice Contract Agreement Certificate Statement Resume Catalogue Contents
    Shipper Consignee Carrier Forwarder Contractor Employer Employee Client Customer Vendor Guarantor Trustee Agent CEO
    文档 安卓 思政 全组 全员 候选人 侯选人 查体 主诉 同上 同前 同左 如上 不详 待定 暂无 代为 公公 婆婆 爷爷 奶奶 外公 外婆 姑姑 舅舅 叔叔 伯伯 阿姨
    学长 学姐 学弟 学妹 师兄 师姐 师弟 师妹
    大智慧 东方财 同花顺 支付宝 微信 钉钉 红包 马桶 花洒 封窗 金针菇 韭菜花 豆包 益生菌
    先生 女士 同志 老板 经理 主任 科长 部长 处长 局长 校长 院长 教授 医生 律师 法官
  `),
);

function containsWordOf(name: string, list: ReadonlySet<string>): boolean {
  for (let start = 0; start < name.length; start += 1) {
    for (let end = start + 2; end <= name.length; end += 1) {
      if (list.has(name.slice(start, end))) return true;
    }
  }
  return false;
}

/** With `anySurname` only the shape counts, not whether the first character is a known surname. */
export function isValidPersonName(
  name: string,
  blacklist?: ReadonlySet<string>,
  anySurname = false,
): boolean {
  if (!/^[\u4e00-\u9fa5]{2,4}$/.test(name)) return false;
  if (blacklist && containsWordOf(name, blacklist)) return false;
  if (REFUSED_SHAPES.some((shape) => shape.test(name))) return false;
  return anySurname || beginsWithCommonSurname(name);
}

/** Refused above, and given to many people all the same: 王建设 */
const GIVEN_NAMES: ReadonlySet<string> = new Set(words('建设 劳动 严格 同时 时间 政府'));
const WORDS_OF_NO_NAME = new RegExp(
  alternatives(REFUSED_PARTS.filter((part) => part.length > 1 && !GIVEN_NAMES.has(part))),
);

/** For a text that its place already shows to be a name: whether a word in it says otherwise. */
export function holdsWordOfNoName(text: string): boolean {
  return WORDS_OF_NO_NAME.test(text) || /[的该此]/.test(text);
}

export function isPlausibleNameToken(text: string): boolean {
  return /^[\u4e00-\u9fa5]{2,4}$/.test(text) && !LEGAL_WORDS.has(text);
}

/** 优秀班 */
const isSchoolClass = (name: string): boolean =>
  /^[\u4e00-\u9fa5]{2}班$/.test(name) && isDictionaryWord(name.slice(0, 2));

export function isPersonNameNoise(text: string): boolean {
  const name = text.trim();
  if (NAME_NOISE.has(name) || EXPENSE.test(name) || SECTOR_WITH_REST.test(name)) return true;
  if (OTHER_PRONOUN.test(name) || NUMBER.test(name)) return true;
  if (/[你您妳]/.test(name) || isSchoolClass(name)) return true;
  return /^[\x20-\x7e]*$/.test(name) && /[a-z]/i.test(name);
}

export const NameDetector = {
  name: 'NameDetector',
  entityTypes: ['name_cn'],
  isValidPersonName,
} as const;
