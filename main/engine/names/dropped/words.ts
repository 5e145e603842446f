// Words that name nobody, whoever has taken them for a name: roles, kinds of firms, what forms print, regions alone. Each test here
// knows all the words that it means; none has room for another one.

import { isListedAsNoName } from '#main/engine/validators/listed-words.ts';
import { isProgram, TECHNICAL_TERMS } from '#main/engine/validators/org-noise.ts';
import { NAME_NOISE } from '#main/engine/validators/person-name.ts';
import { BLANK_DATE } from '#main/entities/fields/field-values.ts';
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { isDepartment } from '#main/entities/organisations/departments.ts';
import { isTickList } from '#main/entities/organisations/tick-list.ts';
import { DEPARTMENTS, isNobodysName, WORDS_FOR_PEOPLE } from '#main/entities/people/non-person-name-words.ts';
import { words } from '#main/entities/word-matching.ts';
import { PROVINCE_NAMES, REGIONS } from '#shared/entities/region-names.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { ROLES, TITLES } from '../roles.ts';

/** Of construction, staff and meetings, most of them cut by a detector */
const NOT_NAMES: ReadonlySet<string> = new Set(
  words(`
    施工单 安全环 安全文 关键部 会议汇 文件首 段管控 施工合 建设工 监理方 施工方 施工图 竣工图 设计图
    施工过 监理过 安全生 文件管 检测员 施工员 安全员 监理员 质量员 资料员 测量员 取样员 见证员 材料员
    标准员 机械员 劳务员 技术员 预算员 造价员 校核员 校对人 审核人 批准人 取样人 见证人 送样人 监理师
    监理工程师 施工图纸 施工方案 混凝土 钢筋混凝土 竣工验收 施工进度 安全文明 施工质量 工程造价 工程进度
    工程质量 工程量 建筑材料 消防设施 加班费 出勤 节假日 全过程 严禁 公平 梁类 国家 冷弯 于次月 范围
    程中涉 交底人 于次 时召开 归档管 安全锁 须经 会议管 程师主 兼总经 兼副总 保证本 万辆 付责任 安排
    当时那 小队 有口 无口 是口 否口 男口 女口 甘特图 性别 全组 页号 页码
    具体事实 基本事实 事实理由 法人人格 高级管 号案件 利益 利益时 时性
    高中低 周一二 万千百
  `),
);

const KINDS_OF_FIRMS: ReadonlySet<string> = new Set(
  words(`
    网上银行 手机银行 电子银行 电话银行 个人网银 企业网银 网银 网上支付 在线支付 快捷支付 移动支付 扫码支付 第三方支付 跨行转账 开户银行 开户行
    火锅店 烧烤店 奶茶店 咖啡店 咖啡馆 面馆 饭店 饭馆 餐馆 餐厅 酒店 宾馆 旅馆 药店 书店 花店 便利店 小卖部 超市 理发店 照相馆 健身房 网吧 食堂 零售店 专卖店 直营店
    发证机关 登记机关 审批机关 主管部门 发证机构 中央企业 央企 国企 民企 外企 私企 中小微企业 个体工商户 个人独资企业 派出所 当地派出所 属地派出所
  `),
);

/** 单位：人民币 and 单位：人天 name no body. */
const UNITS: ReadonlySet<string> = new Set(
  words(
    '人民币 美元 港币 港元 欧元 日元 元 万元 亿元 千元 百万元 人天 人月 工日 小时 平方米 立方米 公斤 千克',
  ),
);

const TYPE_OF_COMPANY =
  /^(?:其他)?(?:有限责任公司|(?:股份)?有限公司|个人独资企业|个体工商户|(?:有限|普通)?合伙企业)(?:分公司)?(?:[（(](?:自然人|法人|外商|台港澳|国有|独资|控股|投资|合资|或|[、,，]){1,8}[）)])?$/;

/** [待补充], （请填写）, 待定: what a form asks for */
const PLACEHOLDER =
  /^[[【（(<《]?\s?(?:待(?:补充|补|填写?|定|确[认定]|提供|完善|更新)|请(?:填写?|输入|补充|选择)(?:姓名|名称|单位|地址|内容)?|未填写?|此处填写?(?:姓名|名称|单位|地址|内容)?)\s?[\]】）)>》]?$/;

/** 一楼会议室, 一楼厨房东侧: every house has them. */
const ANY_ROOM =
  /^(?:公司|单位|本部|总部|社区|小区|物业|(?:管理|服务|活动|党群服务)(?:中心|处|委员会)|[居村]委会)*(?:[一二三四五六七八九十\d]{1,3}[楼层])?(?:[大小]?(?:会议室|办公室|会客室|接待室|培训室|多功能厅|活动室)|(?:客厅|[主次]卧|卧室|厨房|阳台|走廊|楼道|楼梯|过道|卫生间|厕所|院子|[东南西北左右][边侧面间]|[的内里]){1,6})$/;
/** 百里山路, 十字路口: there are many of them. */
const ANY_ROAD =
  /^(?:[一二三四五六七八九十百千万两几]+[里条])?(?:[山水土小弯泥]路|[道马公铁]路|小巷|大街小巷|街头|(?:十字)?路口|[村巷]口)$/;
/** ××省××市××县: a pattern to fill in, or hidden as a whole */
const HIDDEN_ADDRESS = /^(?=[*＊×○xX])(?:[*＊×○xX]+(?:[省市县区旗乡镇村路号组栋室]|街道))*[*＊×○xX]*$/;

const PROVINCES: ReadonlySet<string> = new Set(PROVINCE_NAMES);

/** What a form says itself, also behind the label of a party: its other labels, roles, departments, what is still to be filled in */
export function isPrintedWord(name: string): boolean {
  return (
    PLACEHOLDER.test(name) ||
    BLANK_DATE.test(name) ||
    NAME_NOISE.has(name) ||
    WORDS_FOR_PEOPLE.has(name) ||
    ROLES.includes(name) ||
    TITLES.includes(name) ||
    DEPARTMENTS.has(name) ||
    UNITS.has(name) ||
    /^[甲乙丙丁戊双各对]方$/.test(name) ||
    isListedLabel(name) ||
    isDepartment(name)
  );
}

const isNobody = (name: string): boolean =>
  NOT_NAMES.has(name) || isNobodysName(name) || PROVINCES.has(name) || isSoftware(name);

/** MySQL, Ubuntu Linux, ERP */
const isSoftware = (name: string): boolean =>
  /^[A-Za-z][\w.]*(?: [A-Za-z][\w.]*)*$/.test(name) &&
  name.split(' ').every((word) => isProgram(word) || TECHNICAL_TERMS.has(word) || NAME_NOISE.has(word));

function isNoFirm(name: string): boolean {
  return (
    KINDS_OF_FIRMS.has(name) ||
    TYPE_OF_COMPANY.test(name) ||
    REGIONS.has(name) ||
    isTickList(name) ||
    isSoftware(name)
  );
}

/** Whether a finding of this type is nothing but such a word. */
export function isWordOfNoName(type: string, text: string): boolean {
  // Words in Latin letters are told apart by their blanks.
  const name = /^[\x20-\x7e]+$/.test(text) ? text.trim() : withoutSpace(text);
  if (PLACEHOLDER.test(text) || BLANK_DATE.test(text)) return true;
  if (type === 'address')
    return (
      [ANY_ROOM, ANY_ROAD, HIDDEN_ADDRESS].some((place) => place.test(name)) || isListedAsNoName(type, name)
    );
  if (isPrintedWord(name) || isListedAsNoName(type, name)) return true;
  return type === 'name_cn' ? isNobody(name) : isNoFirm(name);
}
