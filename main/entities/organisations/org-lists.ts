import { words } from '../word-matching.ts';

/** Short names that are an organisation wherever they stand. */
export const WELL_KNOWN_ORG_NAMES: ReadonlySet<string> = new Set(
  words(`
    深交所 上交所 北交所 港交所 深证交所 上证交所
    抖音 腾讯 快手 华为 华为公司 京东 京东集团 美团 支付宝 小红书 网易 百度 拼多多 饿了么 滴滴 淘宝 天猫
    阿里 阿里巴巴 字节 字节跳动 微信 微博 哔哩哔哩 米哈游 科大讯飞 大疆 比亚迪 蔚来 理想 小鹏 小米 小米集团
    中国移动 中国联通 中国电信 广汽集团 五粮液集团 郎酒集团 泰康保险 盈峰环境 顾家家居 红杉资本 创新工场 鼎晖投资
    招商银行 中信银行 兴业银行 光大银行 浦发银行 华夏银行 平安银行 民生银行 广发银行 邮储银行
    北京银行 江苏银行 宁波银行 上海银行 浙商银行 渤海银行 恒丰银行
    清华大学 北京大学 复旦大学 浙江大学 上海交通大学 长江商学院 中欧国际工商学院
    国务院 网信办 发改委 证监会 银保监会 央行 税务总局
  `),
);

/** Texts that detectors like to report as an organisation and that never name one. */
export const ORG_NOISE_PHRASES: ReadonlySet<string> = new Set(
  words(`
    原告公司 被告公司 上述公司 该公司 我公司 贵公司 本公司 其公司 属于母公司
    物业公司 保险公司 担保公司 置业公司 上市公司 有限责任公司 股份有限公司 限责任公司 来水公司
    标的股份 标的股权 标的资产 标的债权 标的物业 本次股份转让 本次增资 本次发行 本次交易
    投资人 原股东 交易对方 竞争企业 剥离资产转让款
    企业类型 经营范围 成立日期 注册资本
    公司章程 本章程 章程 章程修正案 股东大会 董事会 监事会 公司董事会 公司监事会 董事会秘书
    股东名册 股权登记日 合格退出 改制为股份有限公司
    同行业可比公司 同行业可比企业 同行业公司 同行业企业 可比公司 可比企业 对标公司 行业可比公司 行业可比企业 可比上市公司
    街道办 居委会 村委会 人民法院 高级人民法院 中级人民法院
    本所律师 律师工作报告 本激励计划 本次激励计划 激励计划 法律法规 上市公司证券 公开发行证券
    纠正期限

    案涉公司 涉案公司 涉诉公司 上述银行 上述机构 前述公司 前述机构 所在公司 所在单位 用人单位 用工单位
    以下简称公司 以下称公司 限公司 份有限公司 有限责任公 股份有限公 有限公司法 民法院 级人民法院 院人民法院
    人民法院院 原审法院 受诉法院 执行法院 管辖法院 有管辖权法院 依法向法院 遂诉至法院 故诉至法院 现诉至法院
    诉至本院 起诉至法院 请求法院 恳请法院 望判如所请法院 公司员工 公司印章 公司公章 公司账户 公司股东 公司名下
    公司住所 公司经营所 收款银行 付款银行 经办银行 发卡银行 股东会 银行卡 银行转账
    网上银行 手机银行 电话银行 微信红包 恭喜发财 大吉大利
  `),
);

/** Short pieces in which a name runs into the next word, or of which the beginning was cut off. */
export const ORG_NOISE_SNIPPETS: ReadonlySet<string> = new Set(
  words(`
    市药监局 市监局 某在公司 某至公司 某到公司 某与公司 某系公司 镇人民政 人民政府镇 道办事处 街道办事 县人民政 区人民政
  `),
);

/** 青禾科技有限公司, 某某区法院: at least two characters in front of a word that ends organisation names. */
export const ORG_NAME_SHAPE =
  /..(?:公司|集团|工作室|银行|法院|检察院|公安|局|院|所|中心|委员会|协会|事务所|学校|医院|研究院|分行|支行|分局|派出所|公证处|交易所|仲裁委|商会|联盟|联合会|信托|基金|酒店|驾校|客运段|业委会|加工店)$/;

/** Endings that may close a short form of up to four characters. */
export const SHORT_ORG_SECTOR_ENDINGS = words(
  '科技 实业 软件 信托 基金 酒店 驾校 证券 保险 业委会 客运段 合伙',
);

/** The particle 的 marks a piece of a sentence, except in 美的集团 and its companies. */
export const PARTICLE = '的(?<!美的(?=集团|控股|置业|电器|制冷|空调|暖通|厨|洗|智能|生活))';
