import { hasOrgSuffix, unquotedName } from './org-suffix.ts';
import { CITY_NAMES, PROVINCE_NAMES } from './region-names.ts';

/** Words that stand for some party or thing and never name one. */
const GENERIC_PARTY_WORDS: ReadonlySet<string> = new Set(
  `公司 本公司 该公司 我公司 贵公司 双方公司 甲方 乙方 丙方 丁方 双方 各方 一方 另一方 对方 委托方 受托方 承包方
  发包方 承租方 出租方 转让方 受让方 出让方 买方 卖方 供方 需方 采购方 服务方 用人单位 劳动者 目标公司 标的公司
  项目公司 发行人 保荐机构 主承销商 本合同 本协议 合同 协议 本工程 本项目 本案 本标 本次 本所律师 律师工作报告
  本激励计划 本次激励计划 激励计划 法律法规 上市公司证券 公开发行证券 公司章程 本章程 章程 合格退出
  改制为股份有限公司 上市中介机构中会计师事务所 上市中介机构中律师事务所 上市中介机构中证券公司 补救致使公司 投资方
  第三方 联合体 独立财务顾问 合格审计机构 韩国律师 认购方 回购方 认购对象 发行对象 交易对方 标的资产 控股股东
  实际控制人 保证方 保证人 担保人 债务人 债权人 认购人 出资方 合作方 协议方 相关方 财务顾问 共管账户 发行价格
  评估基准日 加期评估基准日 差额部分 承诺金额 锁定期 股份登记日 本次发行 本次交易 本次转让 问询函
  审核中心意见落实函 子午胎`.split(/\s+/),
);

// 因与被上诉人…: a stretch of a judgment, not a name
const PARTY_ROLE_PREFIX =
  /^(?:(?:因与|因被|与|及|被)?(?:原审|一审|二审)?(?:被?上诉人|原告|被告|第三人|被?申请人|被?申诉人|被?执行人)|原审判决)/;

/** 常州市锦川机械厂: many parties are no companies. */
const SMALL_FIRM = /.{4}(?:厂|店|经营部|合作社|工作室)$/;

/** Whether the first text can be a short form that a document defines for the second. */
export function isFullNameOfAlias(alias: string, fullName: string): boolean {
  const short = unquotedName(alias);
  const full = unquotedName(fullName);
  return (
    short.length >= 2 &&
    short.length <= 20 &&
    full.length > short.length &&
    !GENERIC_PARTY_WORDS.has(short) &&
    !GENERIC_PARTY_WORDS.has(full) &&
    !PARTY_ROLE_PREFIX.test(full) &&
    (hasOrgSuffix(full) || SMALL_FIRM.test(full))
  );
}

const REGION = new RegExp(
  `^(?:(?:${PROVINCE_NAMES.join('|')})(?:省|市|(?:壮族|回族|维吾尔)?自治区)?)?(?:(?:${CITY_NAMES.join('|')})市?)?(?:[\\u4e00-\\u9fa5]{2,3}[县市区])?`,
);
const COMPANY_AT_END = /(?:公司|集团|合伙企业|\(有限合伙\))$/;
const BRANCH_AT_END = /[分支子]公司$/;
const OWNER_OF_BRANCH = /^(.*?公司)(.{2,}公司)$/;
const SOME_COMPANY = /^[贵我本该]公?司(?=.{5})/;
const LEGAL_FORM = /^(?:股份|有限|责任|集团|\(集团\))*公司$/;
const NAME_AND_TRADE = /^([\u4e00-\u9fa5]{2})([\u4e00-\u9fa5]{2})(?:公司)?$/;
const LEGAL_FORM_AT_END = new RegExp(LEGAL_FORM.source.slice(1));
const SHORT_KIND = /(?:公司|集团)$/;

const isWholeName = (name: string) => name.includes('有限');

/** 成都锦川建材有限公司 begins with 锦川 for whoever speaks of it. */
function withoutRegion(name: string): string {
  return name.replace(REGION, '');
}

/**
 * Whether the first text is how people shorten the second: 锦川, 锦川公司 or 锦川建材公司 for 成都锦川建材有限公司. One with
 * 有限 in it is a whole name, 锦川集团 is another company than 锦川建材, and 北京大学 another than its hospital.
 */
function isShortFormOf(short: string, full: string): boolean {
  if (short === full || isWholeName(short)) return false;
  if (BRANCH_AT_END.test(full)) return short.length < full.length && isShortForBranch(short, full);
  if (!COMPANY_AT_END.test(full) || !isFullNameOfAlias(short, full)) return false;
  if (short.endsWith('集团') && !full.includes('集团')) return false;
  const core = short.replace(SHORT_KIND, '');
  if (withoutRegion(core).length < 2) return false;
  const beginning = [full, withoutRegion(full)].find((form) => form.startsWith(core));
  return beginning !== undefined && (!hasOrgSuffix(core) || LEGAL_FORM.test(beginning.slice(core.length)));
}

/** 锦川建材 for 成都锦川新型建材有限公司: the name and the trade, without what stands between them */
function isNameAndTradeOf(short: string, full: string): boolean {
  const [, name = '', trade = ''] = NAME_AND_TRADE.exec(short) ?? [];
  if (!name || hasOrgSuffix(name + trade)) return false;
  const stem = full.replace(LEGAL_FORM_AT_END, '');
  return stem !== full && withoutRegion(stem).startsWith(name) && stem.endsWith(trade);
}

/** 昆山分公司, 贵司昆山分公司 or 锦川昆山分公司 for 成都锦川建材有限公司昆山分公司 */
function isShortForBranch(short: string, full: string): boolean {
  if (!BRANCH_AT_END.test(short)) return false;
  if (full.endsWith(short.replace(SOME_COMPANY, ''))) return true;
  const [, owner = '', branch = ''] = OWNER_OF_BRANCH.exec(full) ?? [];
  return branch !== '' && short.endsWith(branch) && isShortFormOf(short.slice(0, -branch.length), owner);
}

/** Only names for which this is the same can be short for one another. */
export function shortFormGroupOf(name: string): string {
  // Thousands of names in a large table may begin with 中国.
  return BRANCH_AT_END.test(name) ? name.slice(-5) : withoutRegion(name).replace(/^中国/, '').slice(0, 2);
}

/** Those of the names that the text can be short for; of one company only its fullest name. */
export function fullNamesFor(short: string, names: Iterable<string> = []): string[] {
  if (isWholeName(short)) return [];
  const all = [...names];
  const direct = all.filter((name) => isShortFormOf(short, name));
  const fitting = direct.length > 0 ? direct : all.filter((name) => isNameAndTradeOf(short, name));
  return fitting.filter((name) => !fitting.some((longer) => isShortFormOf(name, longer)));
}
