import { LOCATION_PATTERNS } from '#shared/entities/masked-text.ts';
import { ORG_CATEGORY_SUFFIXES } from '#shared/entities/org-categories.ts';
import { endsWithAny, firstEnding, words } from '../word-matching.ts';

/** Endings that the mask leaves readable. The first entry that a name ends with is taken, so the order counts. */
const ORG_MASK_SUFFIXES = words(`
  股份有限公司 有限责任公司 有限合伙企业 集团有限公司 职业技术学校 有限公司 股份公司 分公司 支公司 集团公司 合伙企业
  实业公司 发展公司 投资公司 控股公司 置业公司 物业公司 咨询公司 科技公司 服务公司 物流公司 公司 集团
  农村商业银行 商业银行 村镇银行 信用合作社 证券公司 保险公司 基金公司 银行 支行 分行 信用社
  律师事务所 会计师事务所 税务师事务所 资产评估事务所 司法鉴定所 事务所 工作室 仲裁委员会 调解中心 公证处
  研究中心 技术中心 研发中心 培训中心 专科学校 研究院 医学院 大学 学院 中学 小学 学校 幼儿园
  高级人民法院 中级人民法院 基层人民法院 人民法院 人民检察院 人民政府 监督管理局 管理局 公安局 派出所 看守所 拘留所
  卫生局 住建委 法院 检察院 委员会 办公室 总队 支队 大队 管委会 指挥部 项目部 办事处 代表处 政府 厅 局
  疾控中心 人民医院 专科医院 中医院 保健院 医院 诊所 卫生院 卫生所 基金会 协会 商会 联合会 促进会 中心
`);

/** Beginnings that the mask leaves readable where no region pattern fits; again the first entry wins. */
const ORG_MASK_PREFIXES = words(`
  中华人民共和国 中国 中华 国家 中央 全国 中国华能 中国大唐 中国华电 国家电投 中国三峡 中国一汽 东风汽车 中国一重 中国二重
  中粮集团 中储粮 中国商飞 中国节能 中国建材 中国有色 中国黄金 中国保利 国家电网 南方电网 中国电信 中国移动 中国联通
  中车 中铁 中建 中交 中冶 中航 中船 中石油 中石化 中海油 中化 中粮 中煤
  中国工商 中国农业 中国银行 中国建设 中国邮政储蓄 国家开发 中国进出口 中国农业发展
  北京大学 清华大学 复旦大学 上海交通大学 浙江大学 南京大学 中国人民大学 北京师范大学
  北京市 上海市 天津市 重庆市 内蒙古自治区 广西壮族自治区 西藏自治区 宁夏回族自治区 新疆维吾尔自治区
  河北省 山西省 辽宁省 吉林省 黑龙江省 江苏省 浙江省 安徽省 福建省 江西省 山东省 河南省 湖北省 湖南省 广东省 海南省
  四川省 贵州省 云南省 陕西省 甘肃省 青海省 台湾省
  内蒙古 黑龙江 北京 上海 天津 重庆 河北 山西 辽宁 吉林 江苏 浙江 安徽 福建 江西 山东 河南 湖北 湖南 广东 海南
  四川 贵州 云南 陕西 甘肃 青海 台湾 广西 西藏 宁夏 新疆
  乌鲁木齐市 石家庄市 哈尔滨市 深圳市 广州市 杭州市 南京市 武汉市 成都市 西安市 苏州市 郑州市 长沙市 沈阳市 青岛市 大连市
  厦门市 宁波市 无锡市 佛山市 东莞市 合肥市 福州市 南昌市 昆明市 贵阳市 南宁市 长春市 太原市 兰州市 西宁市 银川市
  温州市 绍兴市 嘉兴市 金华市 台州市 湖州市 芜湖市 马鞍山市 安庆市 九江市 赣州市 烟台市 潍坊市 临沂市 洛阳市 开封市
  襄阳市 宜昌市 岳阳市 常德市 珠海市 汕头市 江门市 湛江市 中山市 惠州市
`);

export interface OrgMaskOptions {
  /** Without a region, keep the first characters of a name that has a known ending. */
  enableFallbackPrefix: boolean;
  fallbackPrefixLength: number;
  minOrgNameLength: number;
}

export const ORG_MASK_OPTIONS: OrgMaskOptions = {
  enableFallbackPrefix: true,
  fallbackPrefixLength: 2,
  minOrgNameLength: 2,
};

const DEPARTMENT = '部';
/** 部 ends many ordinary words; 服务部 and 财务部 are departments, 办公部 and 全部 are not. */
const BEFORE_DEPARTMENT = /[业交传利务化境安战护政术村法游源理织络育设输防障]\s*部$/;

const CATEGORY_ENDINGS = [...new Set(Object.values(ORG_CATEGORY_SUFFIXES).flat())];
const CATEGORY_ENDINGS_BUT_DEPARTMENT = CATEGORY_ENDINGS.filter((ending) => ending !== DEPARTMENT);

function readablePrefix(name: string): string {
  for (const pattern of LOCATION_PATTERNS) {
    const region = pattern.exec(name)?.[0];
    if (region) return region;
  }
  return ORG_MASK_PREFIXES.find((prefix) => name.startsWith(prefix)) ?? '';
}

/** 北京某某科技有限公司 becomes 北京**有限公司: region and legal form stay, what names the organisation goes. */
export function maskOrgNameStarContext(name: string, options: OrgMaskOptions = ORG_MASK_OPTIONS): string {
  if (!name || name.length < options.minOrgNameLength) return '**';
  const suffix = firstEnding(name, ORG_MASK_SUFFIXES) ?? '';
  let prefix = readablePrefix(name);
  const hidden = name.length - suffix.length;
  if (!prefix && suffix && options.enableFallbackPrefix && hidden > options.fallbackPrefixLength) {
    prefix = name.slice(0, options.fallbackPrefixLength);
  }
  return `${prefix}**${suffix}`;
}

export function hasOrgCategorySuffix(text: string): boolean {
  if (endsWithAny(text, CATEGORY_ENDINGS_BUT_DEPARTMENT)) return true;
  return text.endsWith(DEPARTMENT) && BEFORE_DEPARTMENT.test(text);
}
