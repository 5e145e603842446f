import { words } from '#main/entities/word-matching.ts';

/** Texts that a document repeats without naming anybody, grouped by where they come from. */
const NEVER_SEEDS = {
  moneyUnits: '万元 千元 百元 元 亿元 人民币 美元 港币',
  roleTailsAndLegalWords: `
    保人 告人 诉人 议人 理人 本院 被告 原告 上诉人 申请人 法院 人民 公司 有限 答辩人 辩护人 监理人 拆迁人
    出卖人 买受人 联系人 姓名 被上诉人 被申请人 第三人 代理人 法定代表人 负责人 审判长 审判员 书记员
  `,
  courtStages: `
    一审法院 二审法院 再审法院 原审法院 一审判决 二审判决 原审判决 终审判决 一审 二审 再审 原审 生效文书
    法律效力
  `,
  proceduralVerbs: `
    提起 提出 认为 认定 确认 主张 辩称 答辩 申请 请求 要求 撤销 变更 维持 驳回 支持 不予 准予 应予 予以
    依法 根据 经查
  `,
  placeholders: '某 甲 乙 丙 丁 现',
  contractRoles: `
    目标公司 转让方 受让方 交易对方 甲方 乙方 丙方 转让人 受让人 出让方 出让人 买方 卖方 委托方 受托方
    承包方 发包方 发包人 总承包人 监理单位 丁方 双方 各方 承包人 施工单位 建设单位 设计单位 勘察单位
  `,
  feesAndPayments: `
    水费 电费 物业费 租金 押金 税费 利息 广告费 评估费 加班费 进度款 结算款 质保金 暂列金 违约金 保证金
    诉讼费 受理费 律师费 工程款 货款 预付款
  `,
  staffRoles: `
    保安 保洁 维修工 客服 前台 经理 主管 专员 助理 顾问 项目经理 施工员 技术员 安全员 质量员 资料员 审核人
    批准人 总经理 董事长 监事 会计 出纳
  `,
  timeWords: '同时 之后 之前 期间 随后 当时 目前 多次 长期 经常 第一次 于次月 当日 次日 此后',
  complaintWords: '举报 投诉 申诉 上访 信访 检举 控告',
  constructionTerms: `
    裂缝 漏水 渗漏 开裂 建筑面积 平方米 层高 地下室 桩基 砼 混凝土 路基 路面 涵洞 桥墩 设计变更 工程量
    施工方案 竣工验收 K0+ m² ㎡ km 钢筋 模板 脚手架 隐蔽工程
  `,
  patentFragments: '软件 计算 发明人 明专利 技术特 技术领 软著 著权 植物新 商标标 实用新型 外观设计',
  cutPhrases: `
    不服本 已发生 生法律 的诉讼请 诉讼请求 包括但 公安机 行政机 范围内 处不 事实清 证据充 适用法 如不服
    内向本 上诉于
  `,
  places: `
    中国 北京 上海 天津 重庆 河北 山西 辽宁 吉林 黑龙江 江苏 浙江 安徽 福建 江西 山东 河南 湖北 湖南 广东
    海南 四川 贵州 云南 陕西 甘肃 青海 台湾 内蒙古 广西 西藏 宁夏 新疆 香港 澳门 深圳 广州 杭州 南京 武汉
    成都 西安 苏州 人民路 解放路 中山路 建设路 和平路
  `,
};

export const RESCAN_BLACKLIST: ReadonlySet<string> = new Set(Object.values(NEVER_SEEDS).flatMap(words));

/** Each disqualifies a text as a person's name. */
export const NAME_BLACKLIST_PATTERNS: readonly RegExp[] = [
  /^植物新/,
  /诺品$/,
  /^(?:一审|二审|再审)/,
  /^[\u4e00-\u9fa5]{2}(?:离婚|抚|抚养|诉|名下|所有|偿还|负担|支付|出具)$/,
  /费$/,
  /^的/,
  /元.*入/,
  /^、/,
  /部$/,
  /^(?:实际|通过|完成|合同|前|起至)/,
  /我们.*公司$/,
  /^(?:举报|投诉|申诉|上访|信访|检举|控告)/,
];
