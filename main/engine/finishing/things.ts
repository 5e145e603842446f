// 轴承配件, 细石砼, VGM: what is sold, built or shipped stands in lists beside those who sell it, so that the name model takes it for a
// firm. A name has at least one word that tells no kind of thing: 永固螺丝 and 东风配件 are firms.

import { words } from '#main/entities/word-matching.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { showsOrganisation } from '../named-by-text/doubtful-organisations.ts';

const KINDS = words(`
  汽车 摩托车 电动车 自行车 电脑 手机 空调 打印机 不锈钢 铝合金 塑料 塑胶 橡胶 金属 铸铁 智能 电子 电动 气动 液压 数控 机械 五金 水暖 卫浴 消防 照明
  气缸 油缸 轴承 齿轮 电机 水泵 油泵 阀门 管道 模具 发动机 变速箱 大门 房门 入户门 防盗门 玻璃门 指纹 密码 感应 家用 办公 装饰 包装
  普通 细石 商品 预拌 干混 泵送 润[泵管] 砌筑 抹灰 防水 抗渗 水泥 生肖 婚宴 散装
`);
const THINGS = words(`
  [配零备]件 耗材 接头 管件 门?锁 螺[丝栓母钉] 垫片 密封圈 轴承 齿轮 电机 水泵 油泵 阀门 [油水气]管 钢丝绳 电[线缆] 开关 插座 丝[攻锥] 车刀 铣刀 镗刀 钻头 刀[片柄杆具] 砂[轮纸]
  焊[条丝] 切削液 润滑油 液压油 [机柴汽]油 胶[带水] 工具 砂浆 混凝土 砼 石膏板 瓷砖 涂料 油漆 酒
`);
const THING = new RegExp(`^(?:${KINDS.join('|')}){0,3}(?:${THINGS.join('|')})$`);
/** Of a price list for concrete, and parts of a building */
const OF_BUILDINGS =
  /^(?:润[泵管]|[塌坍]落度|(?:商业|住宅|办公|配套|附属|公建|物业)+用房|主体(?:结构|工程)?)$/;
/** 青禾⟦汽车配件⟧, ⟦汽车配件⟧经营部: half of a name is better masked than nothing. */
const GOES_ON =
  /^\s*(?:有限|股份|公司|集团|[厂店行城]|商[行店贸]|经营|销售|批发|门市|中心|加工|制[造品]|贸易|市场|大?世界)/;

/** What shippers and makers of electronics abbreviate. Somebody may be called SMT for short. */
const ABBREVIATIONS: ReadonlySet<string> = new Set(
  words('VGM FCL LCL ETD ATD FOB CIF CFR EXW DDP DDU HBL MBL MOQ MSDS BOM PCB PCBA SMT MOSFET'),
);
const OF_GOODS = /(?:产品|商品|货物|物料|材料)名称[：:]\s*$/;
const CLIENT = /(?:客户|供应商|厂家|公司)$/;
/** 供应商：五金螺丝, as a table reads 机构名称： before it: a shop may be called after what it sells. */
const SELLER =
  /(?:客户|供[应货]商|厂家|商户|[供需买卖甲乙丙丁]方|收款[人方]|收款单位|机构)(?:名称)?[：:]\s*$/;

/** Of 6.4英寸 八核 超感光夜拍 */
const SPECIFICATION =
  /[\d八四六]\s?(?:英?寸|核|万像素|mAh|毫安|Hz)|\d\+\d+\s?G|全网通[45]G|骁龙|天玑|处理器|芯片|AMOLED|影像系统|双卡/i;
const FEATURE = new RegExp(
  `^(?:${words(`
    第[一二三四]代 全新 动态 超级? 大 巨 全 高亮 弧度 曲面 护眼 顺滑 极速 真空 稳劲 瑰丽 尊[享奢] 掌心 视觉? 感光 影像 亮 英?寸 毫安
  `).join('|')}){1,4}(?:动态|夜拍(?:系统)?|视?屏|全视|全网通|边框|铰链|机身|电池|性能|彩镀|折叠设计)$`,
);
/** 8+256G全网通5G原封(图)⟦雾海蓝⟧ */
const VARIANT_BEFORE =
  /(?:\d[GT]B?|全网通|[集独]显|触屏|\d寸|[高简标]配|原封|激活)(?:[（(][^（）()]{1,8}[）)])?$/i;
const COLOUR = /^[\u4e00-\u9fa5]{1,4}[蓝绿金银黑白灰紫粉橙红青](?:$|[\s（(])/;

const REACH = 30;
const LAST_CHARACTER = /^[\u4e00-\u9fa5](?![\u4e00-\u9fa5])/;

/** What is sold tells nobody's name, though the model may leave out its last character. */
export function isThingNoFirm({ original, position }: PIIMatch, text: string): boolean {
  const { start, end } = position;
  const name = withoutSpace(original);
  const before = text.slice(Math.max(0, start - REACH), start);
  const behind = text.slice(end, end + REACH);
  if (SELLER.test(before)) return false;
  if (ABBREVIATIONS.has(name))
    return OF_GOODS.test(before) || !(CLIENT.test(before) || showsOrganisation(text, position));
  const whole = name + (LAST_CHARACTER.exec(behind)?.[0] ?? '');
  if ([name, whole].some((thing) => THING.test(thing) || OF_BUILDINGS.test(thing)))
    return !/[\u4e00-\u9fa5]$/.test(before) && !GOES_ON.test(behind);
  if (VARIANT_BEFORE.test(before) && COLOUR.test(original + behind)) return true;
  const phrase = name + /^[\u4e00-\u9fa5]*/.exec(behind)![0];
  const line = `${before.split('\n').at(-1)} ${behind.split('\n', 1)[0]}`;
  return FEATURE.test(phrase) && SPECIFICATION.test(line);
}
