import { CITY_NAMES, PROVINCE_NAMES } from './region-names.ts';

/** What the mask leaves readable at the end. The first entry that a name ends with is taken, so the order counts. */
const KINDS: readonly string[] = `
  股份有限公司 有限责任公司 有限合伙企业 集团有限公司 职业技术学校 有限公司 股份公司 分公司 支公司 集团公司 合伙企业
  实业公司 发展公司 投资公司 控股公司 置业公司 物业公司 咨询公司 科技公司 服务公司 物流公司 公司 集团
  农村商业银行 商业银行 村镇银行 信用合作社 证券公司 保险公司 基金公司 银行 支行 分行 信用社
  律师事务所 会计师事务所 税务师事务所 资产评估事务所 司法鉴定所 事务所 工作室 仲裁委员会 调解中心 公证处
  研究中心 技术中心 研发中心 培训中心 专科学校 研究院 医学院 大学 学院 中学 小学 学校 幼儿园
  高级人民法院 中级人民法院 基层人民法院 人民法院 人民检察院 人民政府 监督管理局 管理局 公安局 派出所 看守所 拘留所
  卫生局 住建委 法院 检察院 委员会 办公室 总队 支队 大队 管委会 指挥部 项目部 办事处 代表处 政府 厅 局
  疾控中心 人民医院 专科医院 中医院 保健院 医院 诊所 卫生院 卫生所 基金会 协会 商会 联合会 促进会 中心
`
  .trim()
  .split(/\s+/);

/** Every town has many of these; of courts, hospitals and schools it has so few that its name would tell which one. */
const COMMON_KIND = /(?:公司|集团|企业|事务所|工作室)$/;

const WIDE_REGION = new RegExp(
  `^(?:中华人民共和国|中[国华]|全国|(?:${PROVINCE_NAMES.join('|')})(?:省|市|(?:壮族|回族|维吾尔)?自治区|特别行政区)?)`,
);
const TOWN = new RegExp(`^(?:${CITY_NAMES.join('|')})市?`);

/**
 * 北京某某科技有限公司 becomes 北京**有限公司: region and kind stay, what tells which one it is goes. Of 中国银行 and
 * 浙江大学 that is the region itself.
 */
export function maskOrgNameStarContext(name: string): string {
  const kind = KINDS.find((ending) => name.endsWith(ending)) ?? '';
  const town = COMMON_KIND.test(kind) ? TOWN.exec(name) : null;
  const region = (WIDE_REGION.exec(name) ?? town)?.[0] ?? '';
  const hidden = name.slice(region.length, name.length - kind.length).trim();
  return `${hidden ? region : ''}**${kind}`;
}
