// Which organisations are certainly public. Private firms carry many of the endings that authorities and banks have:
// 经营部, 商行, 美容中心, 口腔诊所, 餐厅, 加工行, 中铁二十局. A party's name must never stay readable as an authority's, so
// this knows only endings that no firm has; whatever else looks public is masked.

import { REGION_NAMES } from '#shared/entities/region-names.ts';

const oneOf = (words: string): string => `(?:${words.trim().split(/\s+/).join('|')})`;

/** Before 局 and 厅, as in 人力资源和社会保障局 and 财政厅. */
const FIELDS = oneOf(
  `公安 安全 监察 司法 民政 财政 税务 审计 统计 教育 体育 科技 科学技术 信息化 商务 改革 发改 保障 人社 人事 劳动 资源 国土
  规划 建设 住建 房产 房管 征收 环境 环保 水利 水务 农业 农村 林业 草原 园林 交通 运输 公路 海事 文化 旅游 电视 出版 卫生
  健康 卫健 医保 应急 消防 执法 城管 工商 监管 监督 行政管理 监督管理 应急管理 邮政管理 监狱管理 外汇管理 产权 专利 版权 档案
  信访 粮食 物价 气象 地震 事务 审批 专卖 外事 侨务 保密`,
);
const MINISTRIES = oneOf(
  `外交 国防 教育 科技 科学技术 工信 工业和信息化 公安 安全 民政 司法 财政 人社 人力资源和社会保障 自然资源 生态环境 住建
  住房和城乡建设 交通 交通运输 水利 农业 农业农村 商务 文旅 文化和旅游 应急管理`,
);
const SHORT_BANK = oneOf('农行 工行 建行 中行 交行 招行 央行 农商行 广发行 深发展 浦发');
const BRANCH = oneOf('分行 支行 营业部 营业厅 营业室 分理处 储蓄所');
/** 甲市, 乙省甲县 and 杭州, but not 宏发超市 or 仁康院区. */
const PLACE = `(?:.{0,10}[^城都超门夜]市|.{0,10}[^社小院校园厂]区|.{1,10}[省县旗镇乡]|${REGION_NAMES.join('|')})`;
/** 第一, 第27, 六 */
const NUMBER = '第?[一二三四五六七八九十百\\d]{1,4}';

const ENDINGS = {
  judicial: oneOf('法院 检察院 高院 中院 基院 看守所 派出所 公安局 分局 公证处 仲裁委员会 仲裁委 治安队'),
  government:
    `政府|${FIELDS}(?:总?局|厅)|^(?:中华人民共和国|国家)?${MINISTRIES}部|${oneOf('政府 委员会 管委会 街道 局 厅')}办公[室厅]|` +
    oneOf(
      `街道办事处 街道办 村民委员会 村委会 居民委员会 居委会 监察委员会 管理委员会 管委会 改革委员会 健康委员会
      司法所 税务所 工商所 财政所 国土所 车辆管理所 车管所 政务服务中心 便民服务中心 不动产登记中心 公积金管理中心
      疾病预防控制中心 法律援助中心 公共资源交易中心 综合行政执法队 消防站 监管司 村民小组 经济合作社 经合社`,
    ) +
    `|${oneOf('公安 交警 警察 巡警 刑警 特警 刑侦 经侦 治安 禁毒 执法 消防 救援')}[总支大中]队`,
  financial:
    `${oneOf('银行 信用合作社 信用社 信用合作社联合社 证券交易所 期货交易所')}(?:(?:股份)?有限(?:责任)?公司)?|` +
    `${oneOf('银行 信用合作社 信用社 联合社')}.{0,24}${BRANCH}|` +
    // 宏工行 and 加工行 are shops: the short names of banks stand alone or behind a place.
    `^(?:.{1,10}[省市区县])?(?:中国)?${SHORT_BANK}(?:.{0,16}${BRANCH})?`,
  institution:
    `大学|大学.{0,12}(?:学院|医院|研究院|研究所)|${oneOf(
      '人民医院 中心医院 附属医院 妇幼保健院 卫生院 科学院 师范学院 附中 附小',
    )}|` +
    // A private one bears a name of its own: 甲市仁康医院.
    `^${PLACE}(?:${NUMBER})?(?:医院|中学|小学|学院)|` +
    // Others bear the name of who founded them: 王建国慈善基金会.
    `^${oneOf('中国 中华 全国')}.*${oneOf('基金会 协会 研究会')}`,
};
const PUBLIC_BODIES = new Map<string, RegExp>(
  Object.entries(ENDINGS).map(([category, endings]) => [category, new RegExp(`(?:${endings})$`)]),
);

/** 华信公司办公室 and 宏发集团管理委员会 belong to a firm. */
const OF_A_FIRM = /公司|集团|企业|工厂/;

export function isCertainlyPublic(name: string, category: keyof typeof ENDINGS): boolean {
  return (
    PUBLIC_BODIES.get(category)?.test(name) === true && (category === 'financial' || !OF_A_FIRM.test(name))
  );
}
