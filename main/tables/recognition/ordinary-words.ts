// 大型超市 under 门店类型, 图像小组 among those who report, 徐闻 under 城市: ordinary words, of which the engine or their column makes a firm
// or somebody. Where such a word may be a name after all, as 大型超市 among shops, it stays one.
import { isDepartment } from '#main/entities/organisations/departments.ts';
import { isNobodysName } from '#main/entities/people/non-person-name-words.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { toSimplified } from '#shared/entities/traditional-script.ts';
import { COUNTIES_LIKE_NAMES } from './counties.ts';
import { NAME_FIELDS } from './header-fields.ts';
import { hasOtherSurname } from './other-surnames.ts';
import type { RecognitionSpan } from './recognition-text.ts';

/** 门店类型, 二级渠道 */
const OF_KINDS = /(?:类[型别]?|种类|业态|渠道|级别|等级|性质|客户组|客群)(?:名称)?$/;
const MANNER_OF_SHOP =
  '(?:[特超]?[大中小微]型|非?自选|单体?|连锁|直营|加盟|学校|校园|社区|乡镇|县城|城区|传统|现代|独立|综合|普通|仓储|会员|折扣|其他)[式制]?';
/** 大型超市, 单店, S-便利店 */
const KIND_OF_SHOP = new RegExp(
  `^(?:[A-Za-z\\d]{1,12}\\s?[-–—]\\s?(?:${MANNER_OF_SHOP})*|(?:${MANNER_OF_SHOP})+)(?:超市|[大小]?卖场|便利店|食杂店|杂货店|小卖部|百货店?|商[场店]|专[卖营]店|购物中心|药[店房]|餐饮店|餐厅|批发部|门?店)$`,
);

/** 所在城市, 县/区 */
const OF_PLACES =
  /^(?:所[在属]|客户|门店|店铺|工作|到达|出发)?(?:省份?|城市|[市县区]|地市|省市|[市区]县|县[／/、]?[市区]|市[／/、]县)(?:名称)?$/;
const REGION_BEHIND = /(?<=..)[省市县区]$/;
const COUNTY = /^\p{Script=Han}{1,3}[县州]$/u;
/** Every city has one. */
const ANY_ZONE = /^(?:(?:国家级?|经济|高新|技术|产业)*开发区|高新区|经开区|新区|[城市郊]区|县城|市中心)$/;

/** The 阿尔兹 of a list of cars; but 郑敏 may drive one. */
const OF_VEHICLES = /^车[型系款](?:大类|名称|分类)?$/;

const GROUP = /^(\p{Script=Han}{2,6})小组$/u;
const WORK =
  /^(?:图[像形]|影像|语音|文本|数据|算法|模型|[前后]端|[软硬]件|嵌入式|结构|机械|光学|电子|化学|生[物信化]|理论|实验|仿真|临床|教学|课题|学习|讨论|论文|写作|翻译|宣传|活动|策划|摄影|视频|美工|领导|工作|专项|攻关|应急|筹备){1,3}$/;

/** 博三, over the students of a year */
const YEAR_OF_STUDY = /^[博硕研大][一二三四五六]$/;
/** 5月22号, 4月7号晚, 7月, 3.3 */
const DAY =
  /^(?:1[0-2]|0?[1-9])(?:月(?:(?:[12]\d|3[01]|0?[1-9])[日号]?(?:[早晚]上?|[上中下]午|凌晨)?)?|\.(?:[12]\d|3[01]|0?[1-9]))$/;
export const isDay = (text: string): boolean => DAY.test(text);
/** What is signed for may go there. */
const ANYWHERE = /^(?:展厅|别墅|散户|设计师|样品|备货|门店|现场|库房)$/;
/** 注：橙底为新增信息 */
const LOOK_OF_CELL = /^[红橙黄绿青蓝紫灰白黑粉]色?(?:底色?|字体?|填充)$/;
const TOTAL = /^(?:sub|grand)?\s?total$/i;
/** 中小微企业, 半包装修公司 */
const KIND_OF_FIRM =
  /^(?:中小微?型?|小?微型?|大中?型|民营|国有|外资|合资|私营|上市|规模以上|[半全清]包|整装|装修|装饰|搬家|物业|家政|保洁|中介)+(?:企业|公司)$/;
/** 养老服务路径 in a title */
const WAY_TO_DO = /(?:服务|发展|实现|优化|提升|创新|转型|治理|建设|融合|营销|培育|实践|改革|教育|管理)路径$/;
/** The 房老师 of 库房老师 */
const ROOM_BEFORE = /[库药病机票厨客]$/;
const ROOM = /^房(?:老师|主任|经理|医生|师傅|护士)$/;

/** 臺中 of 臺中市和平區, but not 吴忠 of 吴忠市场部 and 吴忠市内打车 */
const REGION_GOES_ON = /^(?:[縣县]|市(?![场場内]))/;
/** SLC5a, as a protein is written. Many a log-in looks like that, too. */
const PROTEIN = /^[A-Z]{2,5}\d{1,2}[a-z]$/;
const OF_PROTEINS = /蛋白|基因|抗体|受体|细胞|肿瘤|转运|突变|通路/;
/** The 海外投资事务 of 机构及海外投资事务中心: a part of a firm, which names nobody */
const MATTERS =
  '(?:国际|国内|海外|全球|公司|机构|零售|数字|金融|投资|资本|市场|支付|贸易|商业|法务|法律|事务|业务|服务|管理)';
const MATTER = new RegExp(`^${MATTERS}+$`);
const UNIT_BEHIND = new RegExp(`^${MATTERS}*(?:中心|事业部|部门?|处|组|科|室|团队)$`);
const IS_JOINED = /[及和与]$/;

/** 小米电饭煲 and 苹果充电器 are things that everybody may buy; but 小米电器 may be a shop, 三星仪表 a firm and 苹果园浴池 a place. */
const ARTICLE =
  /^(?:小米|华为|苹果|三星|九阳|美的|苏泊尔|格力|海尔|飞利浦|松下|西门子|方太|奥普|戴森|公牛|联想|罗技)\p{Script=Han}{0,2}(?:电饭[煲锅]|(?:压力|高压|[炒蒸])锅|(?:充电|显示|路由|热水|净水|吸尘|加湿)器|(?:洗衣|打印|豆浆|油烟|吹风|投影|破壁|榨汁|料理|饮水|咖啡|照相|耳|手)机|[水茶]壶|[台吊]灯|吸顶灯|浴霸|风扇|换气扇|手[表环]|电脑|电视|空调|冰箱|键盘|鼠标|插座|开关)$/u;
/** 厨卫电器 in a budget */
const KIND_OF_GOODS = /^(?:全屋|厨卫|厨房|卫浴|家用|生活|办公)(?:电器|家电|家具|洁具|用品)$/;
/** 青柚中果4260 in an order: a fruit, its size and its code; but of 青禾果业大果4260 the firm stays one. */
const FRUIT = /^\p{Script=Han}{0,2}(?:[柚橙橘桔柑梨桃芒杏枣莓]|爱媛|百香果)[特大中小]果\d{3,5}$/u;

/** The 金芒 of 5斤金芒, but neither 林小桃 nor 张杏, whose parcel it is */
const FRUIT_NAME = /^[金红青黄白紫绿水甜蜜香贵台脐冰血油雪][芒橙橘桔柑梨桃杏枣莓柚蕉瓜薯]$/;
const WEIGHT_BEFORE = /\d\s?(?:[斤箱盒]|[公千]克|kg)装?$/i;

/** Of 豪华装修 */
const STANDARD = /^(?:豪华|[精简]|[精简中]等?|高档|中档|普通)$/;

const isPlace = (name: string): boolean =>
  REGIONS.has(name) || COUNTIES_LIKE_NAMES.has(name) || COUNTY.test(name);

/** 图像小组, but neither 林晓舟小组 nor 青禾小组 */
function isWorkGroup(name: string): boolean {
  const matter = GROUP.exec(name)?.[1];
  return matter !== undefined && (WORK.test(matter) || isDepartment(`${matter}组`));
}

export function isOrdinaryWord(
  { field, value, start, heading = '', isDate }: RecognitionSpan,
  { type, original, position }: PIIMatch,
): boolean {
  const name = original.trim();
  const cell = value.trim();
  if (type === 'address' && WAY_TO_DO.test(name)) return true;
  if (type !== 'org_name' && TOTAL.test(name)) return true;
  if (type !== 'name_cn' && type !== 'org_name') return false;
  if (isDate) return true;
  const column = heading.replace(/\s/g, '');
  if (OF_KINDS.test(column) && KIND_OF_SHOP.test(cell)) return true;
  if (isWorkGroup(name) || LOOK_OF_CELL.test(name) || KIND_OF_FIRM.test(name)) return true;
  if (ROOM.test(name) && ROOM_BEFORE.test(value.slice(0, position.start - start))) return true;
  const behind = value.slice(position.end - start);
  if (FRUIT_NAME.test(name) && WEIGHT_BEFORE.test(value.slice(0, position.start - start))) return true;
  if (type === 'org_name') {
    if (
      MATTER.test(name) &&
      IS_JOINED.test(value.slice(0, position.start - start)) &&
      UNIT_BEHIND.test(behind)
    )
      return true;
    if (
      !NAME_FIELDS.includes(field) &&
      (KIND_OF_GOODS.test(name) || ARTICLE.test(name + behind) || FRUIT.test(name + behind))
    )
      return true;
  }
  if (STANDARD.test(name) && behind.startsWith('装修')) return true;
  if (REGION_GOES_ON.test(behind) && REGIONS.has(toSimplified(name))) return true;
  if (PROTEIN.test(name) && OF_PROTEINS.test(cell)) return true;
  if (OF_PLACES.test(column) && isPlace(name) && cell.replace(REGION_BEHIND, '') === name) return true;
  if (name !== cell) return false;
  // 7月 may be a shop.
  if (ANY_ZONE.test(name) || (isDay(name) && !name.endsWith('月'))) return true;
  if (type === 'org_name') return false;
  return (
    YEAR_OF_STUDY.test(name) ||
    ANYWHERE.test(name) ||
    // 付清 may be called so.
    (isNobodysName(name) && !(field === '姓名' && matchSurname(name, 'full'))) ||
    (OF_VEHICLES.test(column) && matchSurname(name) === undefined && !hasOtherSurname(name))
  );
}
