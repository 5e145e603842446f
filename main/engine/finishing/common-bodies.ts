// 筹备委员会, 全体会员大会, 专家评审小组: a body that is called by nothing but its task is one of many, and tells of nobody. Rules of
// an association define such a name and use it on every page, so that it looks like the short form of a firm.

import { words } from '#main/entities/word-matching.ts';

const TASKS = words(`
  大会 大赛 论坛 全体 全校 全院 活跃 普通 正式 预备 候补 临时 常务 常设 专门 专项 专业 特别 联合 筹备 筹建 前期 后期 初期 工作 领导 指导 指挥 监督 监察 监事 纪律 纪检 审计
  评审 评标 评议 评选 评估 评定 评价 鉴定 专家 技术 学术 学位 学生 教师 教学 教务 教育 培训 培养 家长 家委 职工 员工 职称 工会 会员 理事 代表 股东 业主 村民 居民 社员 社区
  债权人 出资人 合伙人 持有人 党员 团员 青年 妇女 项目 工程 课程 设计 研究 研发 开发 测试 调查 调研 调解 协调 应急 管理 质量 安全 生产 验收 招标 采购 谈判 询价 磋商
  比选 投资 决策 战略 提名 薪酬 考核 考评 审查 审核 审议 执行 组织 宣传 策划 秘书 编辑 编写 改革 风险 控制 合规 伦理 第一 第二 第三 第[一二三四五六七八九十\\d]+ [一二三四五六]届 [本该各上下某]
`);
const BODIES = words(`
  (?:代表)?大会 (?:常务)?委员会 常委会 理事会 监事会 董事会 评委会 组委会 筹委会 主席团 秘书处 (?:工作|领导|专家)?小组 小组会议? [专课项][家题目]组 工作组 工作专班 领导班子
`);
const COMMON_BODY = new RegExp(`^(?:${TASKS.join('|')}){0,6}(?:${BODIES.join('|')})(?:办公室|成员|会议)?$`);

/** 人天, 自然月, 万元人民币: in what a form counts (单位：人天, 单位：人民币) */
const UNIT =
  /^(?:[人工](?:天|日|月|时|次|工时|年)|(?:人工|机械)?(?:工时|台班|工日)|自然[日月年]|(?:平方|立方|延长|延)米|千米|公里|千克|公斤|[千兆]瓦时?|百分比|(?:人民币)?[百千万亿]{0,2}元(?:人民币)?|人民币|[美欧日]元|港[币元]|英镑|[百千万亿]{1,2}(?:人?次|[条份]))$/;

/** Words of offices and trades that the dictionary takes apart, so that they look like short names. */
const OFFICE_WORDS = words(`
  运维 品宣 拉新 秒杀 复购 选品 竞品 痛点 中台 私域 带货 客单价 活跃度 风控 容灾 灾备 磁阵 楼宇 弱电 强电 家装 工装 精装 软装 机房 五金 交电 海报 工单 排班 调休
`);
const OFFICE_TERM = new RegExp(
  `^(?:${OFFICE_WORDS.join('|')}){1,2}(?:建设|配置|设计|资源|管理|方案|系统|冗余|电源)?$`,
);

export const isCommonBody = (name: string): boolean =>
  COMMON_BODY.test(name) || UNIT.test(name) || OFFICE_TERM.test(name);
