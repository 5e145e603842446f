// 夫妻公司, 大型服装加工厂, 国际医疗中心: what kind of firm is meant. A name has at least one word that doesn't tell a kind.

import { words } from '#main/entities/word-matching.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { withoutSpace } from '#shared/without-space.ts';

const QUALITIES = words(`
  所有 任何 某些 某家 某个 不同 哪些 哪家 各类 各家 多家 几家 其[他它] 其余 同类 同行 默认 自定义 个性化
  [大中小]型 大中型 中小型? 微型 中?小微 知名 著名 正规 优秀 优质 龙头 头部 无良 黑心 皮包 骗子 垃圾 靠谱 奇葩 白嫖 新创 初创 创业 上市 夫妻 家族
  国有 国营 民营 私营 私人 外资 合资 独资 外贸 传统 新兴 实体 线上 线下 互联网 电商 连锁 直营 加盟 自营 合作 外地 本地 当地 海外 境外 境内 国外 国内 国际 普通 重点
  社区 小区 团购 会员 医疗 体检 美容 食品 服装 加工 生产 制造 外包 派遣 劳务 短信 装修 家装 快递 物流 搬家 保洁 中介 猎头 培训 贷款 催收 定点 指定 就诊 住院
  商品 销售 购物 积分 礼品 预订 秒杀 拼团 掌上(?=医院) 智慧(?=医院)
`);
const BODIES = words(`
  公司 企业 单位 机构 工厂 厂家 加工厂 养殖场 店铺? 门店 商店 实体店 商城 平台 医院 诊所 中心 酒店 学校 院校
`);
const DESCRIBED = new RegExp(`^(?:${QUALITIES.join('|')}){0,4}(?:${BODIES.join('|')})$`);
/** 新兴公司 and 国际酒店 are called so; 新兴企业 and 国际医疗中心 are only described. */
const MAY_BE_NAME =
  /^(?:新兴|国际|龙头|优质)(?:公司|工厂|加工厂|养殖场|门店|商店|店铺?|商城|医院|诊所|酒店)$/;
/** 加盟商 */
const DEALER =
  /^(?:(?:城市|区域|全国|一级|二级)?(?:加盟|供应|经销|代理|分销|零售|批发|运营|服务|渠道))商(?:列表|名称|大会|合作)?$/;
/** 逕洽廠商, 得标厂商: how somebody was chosen, or who among others */
const CONTRACTOR =
  /^(?:逕洽|[得中投决]標|[得中投决]标|協力|协力|合作|承[包攬揽]|供[應应]|設備|设备|原|各|本|其他|相關|相关|合格|指定)(?:廠商|厂商)(?:名[稱称])?$/;
/** 因有关部门和银行, 业主贷款银行, 每月底向乙方报告银行: what a letter says of banks; who is named there has other words, too. */
const ANY_BANK =
  /^(?:[因由在对向与和及或各该贵本]|[一二三四五六七八九十百千万多余几两\d]+[家户名个]|我们|他们|全体|所有|业主|购房者|开发商|[相有]关|单位|部门|政府|监管|[现目][在前]|暂停|停止|要求|贷款|放[贷款]|按揭|信贷|涉事|违规|[甲乙丙丁]方|[需须应]|每(?:周末?|月底?|日|天)|报告|查询|提供|含)+银行$/;
/** 另找第三方专业评估师事务所 */
const ANY_OFFICE = /^(?:第三方|另一?家|其他)(?:独立|专业|正规)*的?(?:律师|会计师|税务师|评估师)事务所$/;
/** 青州市高校, 海州区所有医院, 杭州大佬, but not 沈老总 */
const OF_PLACE = new RegExp(
  `^(?:(?:${REGION_NAMES.join('|')})[省市]?|[\\u4e00-\\u9fa5]{2,3}[省市区县])(?:大佬|老总|高校|高等(?:学校|院校)|中小学校?|(?:所有|各大?|其他)(?:医院|学校|高校|企业|公司|单位|机构))$`,
);
/** 青州省中等职业学校 in general; that of a town is called so. */
const OF_PROVINCE =
  /^(?:全国|[\u4e00-\u9fa5]{2,3}省|[\u4e00-\u9fa5]{2,6}自治区|[\u4e00-\u9fa5]{2,3}市(?=第))(?:第[一二三四五六七八九十\d]{1,3}届)?(?:普通|中等|高等|中高等|[高中]职|高专|本科|职业|专科|技工){1,3}(?:院校|学校|高校)$/;
/** Date of Issue, Person in Charge on a certificate */
const PRINTED =
  /^(?:(?:Date|Place|Term|Scope|Type|Name|Number|No\.?|Title|Signature|Seal|Stamp|Authority|Person|Issue|Issued|Issuing|Valid|Validity|Expiry|Birth|Charge|Certificate|Registration|Level|Grade|Score|Result|Payment|Total|ID|of|in|and|the|until|from)(?: |$)){2,6}$/i;
/** Supplier Name and SKU Code over a column, Senior Sales Manager below a signature */
const LABEL =
  /^(?:[A-Z]{2,5} (?:Code|ID|No\.?|Number|Name|Type|Date|Status)|(?:Authorized|Supplier|Buyer|Seller|Vendor|Customer|Client|Company|Tenderer|Bidder|Bank|Item|Contact|Consignee|Shipper)(?: (?:Name|Location|Address|Signature|Signatory|Code|No\.?|Stamp|Date|Person))*|(?:(?:Senior|Junior|Chief|General|Assistant) )*(?:HR|Sales|Project|Product|Marketing|Finance|Operations?) (?:Manager|Director|Officer|Specialist|Assistant))$/;

export function isDescribedFirm(name: string): boolean {
  const whole = withoutSpace(name);
  const isDescribed = DESCRIBED.test(whole) && !MAY_BE_NAME.test(whole);
  return (
    LABEL.test(name) ||
    PRINTED.test(name) ||
    OF_PROVINCE.test(whole) ||
    isDescribed ||
    ANY_BANK.test(whole) ||
    ANY_OFFICE.test(whole) ||
    DEALER.test(whole) ||
    CONTRACTOR.test(whole) ||
    OF_PLACE.test(whole)
  );
}
