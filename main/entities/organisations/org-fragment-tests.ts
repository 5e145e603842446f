import { endsWithAny, includesAny, startsWithAny, words } from '../word-matching.ts';
import { ORG_NOISE_PHRASES, ORG_NOISE_SNIPPETS, PARTICLE } from './org-lists.ts';

/** One reason why a text isn't an organisation, with a text that only this reason has to catch. */
export interface OrgNoiseTest {
  readonly example: string;
  readonly test: (text: string) => boolean;
}

const INSURANCE_AND_PARTY_WORDS = words('保险公司 原告公司 被告公司');
const SENTENCE_BEGINNINGS = words('进入 系 驾驶 年为 在 到 的 是 为 某');

/** Insurers whose short name has up to three characters: 平安保险公司 is a name, 方保险公司 is a piece of a sentence. */
const INSURER_SHORT_NAMES: ReadonlySet<string> = new Set(
  words(`
    平安 太平洋 太平 人保 人寿 泰康 新华 大地 阳光 中华 国寿 天安 永安 华泰 华安 中银 紫金 安诚 都邦 永诚
    亚太 英大 浙商 鼎和 众安 友邦 安盛 安联 渤海 民安 长安 富德 生命 合众 信达 国元 锦泰 诚泰 中意 中英
  `),
);

const REGISTRATION_LABELS = words(`
  企业类型 公司类型 企业性质 企业状态 组织形式 成立日期 成立时间 登记日期 经营范围 经营期限 营业期限 存续期限 合伙期限
  注册资本 注册资金 实缴资本 实收资本 认缴出资 认缴出资额 实缴出资 实缴出资额 认缴出资总额 实缴出资总额
  执行事务合伙人 主要经营场所 主营业务 纳税人识别号 本公告披露日
`);

const TRANSACTION_ROLES = words(
  '上市公司 目标公司 标的公司 关联公司 拟收购公司 被收购公司 挂牌公司 发行人公司 实际控制人公司',
);

const GENERIC_COMPANY_REFERENCES: ReadonlySet<string> = new Set(
  words(`
    集团公司 合资公司 合营公司 合作公司 母公司 子公司 分公司 总公司 新公司 原公司 对方公司 相应公司 存续公司 新设公司 项目公司
    关联公司 控股公司 参股公司 境内公司 境外公司 发起人公司 本集团 该集团 各方公司 双方公司 任何一方公司 另一方公司
  `),
);

const CLAUSE_VERBS = words(`
  变更 新设 裁员 协商 指定 协助 努力 章程 约定 如为 如系 拟由 或由 应当 不得 履行 清算 解散 终止 退出 加入 转让 聘请 聘任
  相应 否则 违反 经营范围的 经营范围内的
`);

const CONFIDENTIALITY_WORDS: ReadonlySet<string> = new Set(
  words(`
    保密信息 保密资料 保密义务 保密条款 商业秘密 技术秘密 敏感信息 个人信息 相关信息 相关资料 机密信息 涉密信息
  `),
);

const FIXED_FRAGMENTS: ReadonlySet<string> = new Set(
  words(`
    本案全部 日前清偿全部 日在北京市民政局 告本人颈部 包含双方签字及公司 授权委托书及律师事务所 详细记载了案发中心
    行政许可法 公司登记管理条例 财务报告内部 内部控制 意见陈述
    基于图像特征的检测算法研究所 三、由控股公司
    为了确保公司 融资方尚有全部 上一级人民法院 可以自公告之日起十日内向人民法院
  `),
);

export const BARE_ORG_WORDS: ReadonlySet<string> = new Set(
  words(`
    公司 集团 银行 法院 局 院 所 中心 委员会 合伙企业 企业 基金 协会 单位 机构 合伙人 基金管理人 基金托管人 投资基金 有限合伙
    控股子公司 全资子公司 参股子公司 直接控股公司 间接控股公司 主要控股子公司 下属子公司 合并报表子公司
  `),
);

const INSTITUTION_ENDINGS = words(`
  法院 检察院 公安局 公安分局 管理局 委员会 协会 事务所 学校 医院 研究院 研究所 中心 公司 集团 银行
`);

/** Longest first, so that the ending that starts earliest in the text is found first. */
const FUND_ENDINGS = words('基金管理人 基金托管人 合伙企业 有限合伙 投资基金 合伙人 基金');

const GENERIC_FUND_WORDS = words(`
  充分发挥 管理模式 出资认缴 受托管理 拟参与投资 拟参与投资的 股权投资 私募投资 私募 上市 非上市 境内 境外 目标 标的 底层 母 子
  新设 存续 发起设立 发起设立的 拟设立 拟设立的 拟成立 拟成立的 设立 管理 运营 经营 投资 受托 认缴 实缴 发起 组织 成立 清算 解散
  终止 变更 退出 加入 转让 增资 减资 参与 发挥 模式 制度 全部 各 本 该 其
`);

const OFFICE_ENDINGS = words(
  '事务所 律师事务所 法律服务所 鉴定所 派出所 交易所 研究所 公证处 营业所 服务所 律所',
);

const CLAUSE_WORDS_BEFORE_SUO = words(`
  原告 被告 诉请 请求 生活 财产 动产 前妻 生育 增加 超出 全部归 归原告 归被告 取得 依据前款 家庭日常 图像 因素
  上市公司 检测算法 眼部 股票市场 证券市场
`);

const NAMED_BANKS = words(`
  建设银行 工商银行 农业银行 中国银行 交通银行 招商银行 邮政储蓄银行 邮储银行 民生银行 光大银行 兴业银行 浦发银行 中信银行
  华夏银行 平安银行 北京银行 江苏银行 宁波银行 农村商业银行 信用社 合作银行 人民银行
`);
const BANK_CLAUSE_BEGINNINGS = words('从 向 对 在 由 经 按 通过 且 已 应 据 以 自认 用于 也不 告 方');
const BANK_CLAUSE_WORDS = words(
  '来源于 通过 流水 账号 账户 账单 存款 贷款 转账 汇款 购房款 广告费 土地作抵押',
);

const MINISTRY_ENDINGS = words(`
  司法部 财政部 教育部 公安部 商务部 民政部 外交部 组织部 宣传部 统战部 营业部 分部 总部
`);

/** 向星河科技有限公司, 由某某区法院 */
const PREPOSITION_AND_ORG =
  /^(?:受|在|向|对|由|经|从|给|与|按|依照|依据|根据|通过|针对|对于|自)[一-龥]{2,}(?:公司|集团|银行|法院|检察院|公安局|公安分局|分局|管理局|委员会|业主委员会|业委会|事务所|研究院|研究所|中心|医院|学校|政府|局|院|所)$/;

/** Places and trades that begin with the character of a preposition: 自贡市某某公司, 经济和信息化局, 从化区人民法院. */
const PREPOSITION_IS_PART_OF_NAME =
  /^(?:自贡|自然资源|自来水|自动化|自由贸易|自治区|从化|从江|经济(?!损失|补偿|赔偿|责任|纠纷|困难|利益|往来)|经开|经贸|经纬|经信|对外|向阳(?![江泉朔谷春信原城高曲新])|向日葵|在线|给水|给排水|按摩)/;

/** 一家从事软件开发的公司 */
const INDEFINITE_COMPANY =
  /^(?:一家|某家|该家|每家|多家|两家|三家|本事项|该事项|具体详见|详见|是否对|不会对|将对|拟对|拟由|将由|系一家|为一家).{0,24}公司$/s;

/** 告某某公安分局 */
const SUED_AUTHORITY =
  /^(?:告|被告|原告)[一-龥]{2,}(?:公安分局|公安局|市监局|人力社保局|社保局|管理局|法院|检察院|政府|局)$/;

/** 不服被告某某区人力社保局 */
const CHALLENGED_AUTHORITY =
  /^(?:不服被告|起诉被告|诉被告)[一-龥]{2,}(?:公安分局|公安局|市监局|人力资源和社会保障局|人力社保局|社保局|管理局|法院|检察院|政府|局)$/;

/** 依法设立的有限责任公司 */
const DESCRIBED_LEGAL_FORM = new RegExp(
  `${PARTICLE}(?:有限责任公司|有限公司|股份有限公司|集团有限公司|集团股份有限公司|有限合伙|有限合伙企业)$`,
);

const GOVERNANCE_CLAUSE =
  /^(?:(?:股东会|董事会|执行董事|监事会|监事|法定代表人)(?:负责|召集|主持|审议|批准|监督|行使|担任)|(?:依据|依照)?本章程(?:规定|行使|负责))/;

const GENERIC_PAIR =
  /^(?:(?:公司|企业|合伙企业|基金|合伙|机构|单位)(?:及|和|或|与|以及|、)(?:公司|企业|合伙企业|基金|合伙|机构|单位)|公司(?:及|和|与|以及)(?:控股子公司|全资子公司|参股子公司|下属子公司|附属公司|关联公司))$/;

function isInsuranceOrPartyPiece(text: string): boolean {
  if (text.length > 12 || /[A-Z]/.test(text) || !includesAny(text, INSURANCE_AND_PARTY_WORDS)) return false;
  const ending = INSURANCE_AND_PARTY_WORDS.find((word) => text.endsWith(word));
  const rest = ending ? text.slice(0, -ending.length) : text;
  if (ending === '保险公司' && INSURER_SHORT_NAMES.has(rest)) return false;
  return rest.length <= 3 || startsWithAny(rest, SENTENCE_BEGINNINGS);
}

/** Whether the text can be cut into these words without a rest. */
function consistsOfWords(text: string, vocabulary: readonly string[]): boolean {
  const reachable = new Set([0]);
  for (let at = 0; at < text.length; at += 1) {
    if (!reachable.has(at)) continue;
    for (const word of vocabulary) if (text.startsWith(word, at)) reachable.add(at + word.length);
  }
  return reachable.has(text.length);
}

function isGenericFund(text: string): boolean {
  const ending = FUND_ENDINGS.find((word) => text.endsWith(word));
  if (!ending || ending.length === text.length) return false;
  return consistsOfWords(text.slice(0, -ending.length), GENERIC_FUND_WORDS);
}

/** Asked in this order; the first that holds makes the text a fragment. */
export const ORG_FRAGMENT_TESTS: readonly OrgNoiseTest[] = [
  { example: '本公司', test: (text) => ORG_NOISE_PHRASES.has(text) },
  { example: '驾驶车辆向保险公司', test: isInsuranceOrPartyPiece },
  { example: '注册资本五百万元', test: (text) => includesAny(text, REGISTRATION_LABELS) },
  { example: '本次重组上市公司', test: (text) => text.length > 4 && endsWithAny(text, TRANSACTION_ROLES) },
  { example: '一家软件公司', test: (text) => INDEFINITE_COMPANY.test(text) },
  { example: '母公司', test: (text) => GENERIC_COMPANY_REFERENCES.has(text) },
  { example: '股权转让给公司', test: (text) => text.endsWith('公司') && includesAny(text, CLAUSE_VERBS) },
  {
    example: '依法设立的有限责任公司',
    test: (text) => DESCRIBED_LEGAL_FORM.test(text),
  },
  {
    example: '中外双方合资公司',
    test: (text) => text.length > 4 && endsWithAny(text, ['合资公司', '合营公司', '合资企业', '合营企业']),
  },
  { example: '商业秘密', test: (text) => CONFIDENTIALITY_WORDS.has(text) },
  { example: '市监局', test: (text) => ORG_NOISE_SNIPPETS.has(text) },
  { example: '告青禾公安分局', test: (text) => SUED_AUTHORITY.test(text) },
  { example: '不服被告青禾社保局', test: (text) => CHALLENGED_AUTHORITY.test(text) },
  { example: '内部控制', test: (text) => FIXED_FRAGMENTS.has(text) },
  {
    example: '向青禾科技有限公司',
    test: (text) => PREPOSITION_AND_ORG.test(text) && !PREPOSITION_IS_PART_OF_NAME.test(text),
  },
  { example: '答复二通意见陈述', test: (text) => /^答复[一二三四五六七八九十两]?通?意见陈述$/.test(text) },
  { example: '股东会审议批准', test: (text) => GOVERNANCE_CLAUSE.test(text) },
  {
    example: '不同意青禾公司',
    test: (text) => /^不同意[一-龥]{2,}(?:公司|集团|银行|法院|检察院|中心|委员会)$/.test(text),
  },
  { example: '本案当事人青禾公司的', test: (text) => /^本案当事人..+?(?:公司|集团|企业)./s.test(text) },
  {
    example: '工伤保险条例',
    test: (text) =>
      endsWithAny(text, ['法', '条例', '规定', '办法', '规则', '细则', '意见']) &&
      !endsWithAny(text, INSTITUTION_ENDINGS),
  },
  { example: '及青禾', test: (text) => text.length < 8 && /^[的在与及、，]/.test(text) },
  { example: '委员会', test: (text) => BARE_ORG_WORDS.has(text) },
  { example: '（一）青禾公司', test: (text) => /^[（(][一二三四五六七八九十百千\d]+[)）]/.test(text) },
  { example: '公司及企业', test: (text) => GENERIC_PAIR.test(text) },
  { example: '私募投资基金', test: isGenericFund },
  { example: '青的某公司', test: (text) => text.length < 6 && /的..?公司$/s.test(text) },
  {
    example: '青禾银行流水',
    test: (text) => /银行(?:流水|账户|账单|存款记录|贷款|转账|汇款|存取款|对账单)/.test(text),
  },
  {
    example: '婚后共同生活所',
    test: (text) =>
      text.endsWith('所') &&
      !endsWithAny(text, OFFICE_ENDINGS) &&
      (text.length <= 4 || includesAny(text, CLAUSE_WORDS_BEFORE_SUO)),
  },
  {
    example: '公司管理人员',
    test: (text) =>
      endsWithAny(text, ['内部', '干部', '人员', '图像和所', '因素所']) &&
      !endsWithAny(text, ['委员会', '研究所', '事务所', '派出所', '公证处']),
  },
  {
    example: '款项来源于银行',
    test: (text) =>
      text.endsWith('银行') &&
      !endsWithAny(text, NAMED_BANKS) &&
      (startsWithAny(text, BANK_CLAUSE_BEGINNINGS) || includesAny(text, BANK_CLAUSE_WORDS)),
  },
  {
    example: '行政主管部',
    test: (text) =>
      text.endsWith('部') &&
      !endsWithAny(text, MINISTRY_ENDINGS) &&
      (startsWithAny(text, ['基本', '逾期', '行政', '主管', '卫生行政', '省级卫生行政']) ||
        endsWithAny(text, ['有限公司部', '公司部', '集团部'])),
  },
];
