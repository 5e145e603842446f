import { endsWithAny, includesAny, startsWithAny, words } from '../word-matching.ts';
import type { OrgNoiseTest } from './org-fragment-tests.ts';
import { ORG_NAME_SHAPE, PARTICLE } from './org-lists.ts';

const COMPANY_FORMS = words(
  '有限责任公司 股份有限公司 有限公司 集团有限公司 集团公司 股份公司 总公司 分公司 子公司',
);

const GOVERNANCE_CLAUSE_WORDS = words(`
  可能会 导致 负责 制订 董事会 股东会 监事 法定代表人 注册资本 增资 认购 身份 权益类 股权转让 治理结构 优先购买 随售 拖售 第三方的身份
`);

const SECURITIES_CLAUSE_WORDS = words(`
  购股权 权益类 等证券 类证券 认购 授予 优先购买 随售 拖售 拟转 新发行 注册资本 增资 违约 义务 职务 股权转让 交易条款
`);

const SENTENCE_PUNCTUATION = /[。！？；，、：]/;
const SENTENCE_WORDS = new RegExp(
  `年满|有权|认可|才会|不会|将会|亦会|即会|应当|应按|应向|应予|应自|按月|每月|经查明|另查明|给其|向其|照付|了|${PARTICLE}`,
);
const LONGEST_NAME_IN_HAN = 30;

const PARTY_ROLES = words(
  '原告 被告 第三人 原审 上诉人 被上诉人 申请人 被申请人 案外人 投资人 债权人 债务人',
);

const COURT_ACTIONS = words('判令 判决 裁定 分割 驳回 归还 命令 责令 委托 依法委托 高于 通过 提供');

/** The verb "towards", not the trade names 向阳 and 向日葵; 向阳江市 and its like are places again. */
const TOWARDS = '向(?!日葵|阳(?![江泉朔谷春信原城高曲新]))';

/** 张明向某某 (李四在, 王五与): a person and what he does. 对外 and 在线 stand inside company names. */
const PERSON_AND_RELATION = new RegExp(`^[一-龥]{2,4}(?:在(?!线)|生前系|${TOWARDS}|对(?!外)|与|及)[一-龥]`);
const REQUEST_TO_AUTHORITY = new RegExp(
  `[一-龥]{2,4}${TOWARDS}[一-龥]{1,6}(?:局|院|厅|委|部|司|庭|署|处|所|馆|中心)`,
);

const COURT_BY_FUNCTION =
  /^(?:选择|确定|协议|约定)?(?:管辖|受理|审判|执行|一审|二审|原审|再审|上一级|本级|专属|海事)(?:人民法院|法院)$/;
export const BARE_COMPANY_FORMS: ReadonlySet<string> = new Set(
  words(`
    有限公司 有限责任公司 股份公司 股份有限公司 集团公司 集团有限公司 总公司 分公司 子公司 合伙企业 有限合伙
  `),
);
const OBLIGATION_AND_ORG =
  /^(?:应遵守|应经|应在|须经|必须|不得|拟向|拟由|遵守|按照|根据|依照|依据)[一-龥]{2,}(?:协会|学会|委员会|公司|集团|银行|事务所|交易所|基金业协会|联合会|商会|研究院|研究所|中心)$/;
const BUSINESS_DESCRIPTIONS = words('主营 经营 从事 主要从事 专注 专营 主营业务 主要生产 生产销售 研发生产');
const LEVEL_OR_LEVEL = /(?:省|市|县|区|国家|总)级?[局部院委]?或(?:省|市|县|区|国家|总)级/;
const JOINT_VENTURE_CLAUSE =
  /(?:充分发挥|协商一致解散|占合资|合作运营方占|一致撤出|上报到双方)[一-龥]{0,10}(?:公司|集团|中心|委员会|协会|银行|法院|事务所|场馆|俱乐部|机构)$/;
const STATUTE_TITLE =
  /^中华人民共和国(?:公司|合同|民法|劳动|刑法|行政|证券|税务|商标|专利|仲裁|土地|环境|建筑)/;
const GENERIC_SCOPE_AND_ORG =
  /^(?:运营期内|当地政府职能|区等各级政府|全年累计|整个|招标单位指定|国内外各|各级|各地方|主要包括|国际单项体育)[一-龥]{0,8}(?:公司|委员会|部|协会|场馆|中心|局|事务所|俱乐部|机构)$/;

/** 随售权适用于公司 */
export function isGovernanceClause(text: string): boolean {
  return (
    text.endsWith('公司') && !endsWithAny(text, COMPANY_FORMS) && includesAny(text, GOVERNANCE_CLAUSE_WORDS)
  );
}

/** 授予购股权等证券 */
export function isSecuritiesTerm(text: string): boolean {
  return text.endsWith('证券') && includesAny(text, SECURITIES_CLAUSE_WORDS);
}

export function readsLikeSentence(text: string): boolean {
  const trimmed = text.trim();
  const hanCount = trimmed.match(/[一-龥]/g)?.length ?? 0;
  if (hanCount === 0) return false;
  return hanCount > LONGEST_NAME_IN_HAN || SENTENCE_PUNCTUATION.test(trimmed) || SENTENCE_WORDS.test(trimmed);
}

/** Asked of every candidate that the narrower tests let through; one that holds refuses the candidate. */
export const ORG_REFUSAL_TESTS: readonly OrgNoiseTest[] = [
  {
    example: '贵司法务中心',
    test: (text) => /^(?:[我贵该其本]|双方|各方)(?:公司|单位|司|集团|企业|机构)/.test(text),
  },
  { example: '协议管辖法院', test: (text) => COURT_BY_FUNCTION.test(text) },
  { example: '集团有限公司', test: (text) => BARE_COMPANY_FORMS.has(text) },
  { example: '债权人青禾公司', test: (text) => startsWithAny(text, PARTY_ROLES) },
  { example: '利率高于青禾银行', test: (text) => includesAny(text, COURT_ACTIONS) },
  { example: '名下青禾公司', test: (text) => text.startsWith('名下') },
  { example: '张明与青禾公司', test: (text) => PERSON_AND_RELATION.test(text) },
  {
    example: '全国同期商业银行',
    test: (text) => /(?:同期|贷款|基准)[一-龥]{0,4}银行$/.test(text) && /同期|基准/.test(text),
  },
  {
    example: '被继承人遗产',
    test: (text) =>
      text.length > 4 && !ORG_NAME_SHAPE.test(text) && /继承人|对被|被继|全部义务|已全部/.test(text),
  },
  {
    example: '鉴于青禾公司',
    test: (text) => /^(?:该|此|其中|其|上述|如前|依据|鉴于|经由|由于)[一-龥]/.test(text),
  },
  { example: '随后张明向住建局', test: (text) => REQUEST_TO_AUTHORITY.test(text) },
  { example: '本次发行上市', test: (text) => text === '本次发行上市' },
  { example: '遵守青禾协会', test: (text) => OBLIGATION_AND_ORG.test(text) },
  {
    example: '从事软件开发',
    test: (text) => !ORG_NAME_SHAPE.test(text) && startsWithAny(text, BUSINESS_DESCRIPTIONS),
  },
  { example: '青禾支行银行', test: (text) => endsWithAny(text, ['支行银行', '分行银行', '营业部银行']) },
  { example: '青禾开户行', test: (text) => includesAny(text, ['开户银行', '开户行']) },
  { example: '或青禾公司', test: (text) => text.startsWith('或') },
  { example: '青禾省级或市级中心', test: (text) => LEVEL_OR_LEVEL.test(text) },
  { example: '合作运营方占公司', test: (text) => text.length > 4 && JOINT_VENTURE_CLAUSE.test(text) },
  { example: '中华人民共和国劳动合同', test: (text) => STATUTE_TITLE.test(text) },
  { example: '各级体育协会', test: (text) => GENERIC_SCOPE_AND_ORG.test(text) },
  {
    example: '青禾青禾青禾青禾青禾青禾青禾青禾等全部公司',
    test: (text) => text.length > 18 && /已全|读和|等全部|文件等/.test(text),
  },
  {
    example: '体育场馆',
    test: (text) => /(?:场馆|闭馆)$/.test(text) && !/^[一-龥]{2,6}(?:场馆|闭馆)管理/.test(text),
  },
];
