// 项目部 and 综合科 stand in every firm and name none, also where a form asks for the 责任单位.
import { words } from '../word-matching.ts';

const DUTIES = words(`
  人力资源 客户服务 工程 项目 财务 会计 人事 行政 综合 技术 质检 质量 质安 安全 安质 生产 采购 物资 材料 设备 市场 销售 营销 商务 法务 法律 合规 风控 风险
  审计 客服 售后 研发 产品 运营 运维 信息 网络 仓储 仓库 物流 后勤 总务 保卫 企划 策划 设计 宣传 科研 教务 学工 招标 采招 预算 成本 合同 经营 计划 管理 服务
  维修 机电 电气 土建 监察 纪检 组织 档案 业务 信贷 资产 投资 战略 发展 培训 党群 党政 外联 公关 品牌 电商 招商 环保 消防 测量 试验 调度 运输 门诊 护理 医务
  药剂 检验 事务 控制 保障 支持 支撑 开发 施工 质管 工艺 包装 品质 品管 共享 政务 客房 常见 应用 基地 基础 架构
`);
const DEPARTMENT = new RegExp(
  `^(?:[各本该总]|集团|公司)?(?:${DUTIES.join('|')}){1,4}(?:部门?|科|室|处|组|股|办(?:公室)?)$`,
);

export const isDepartment = (text: string): boolean => DEPARTMENT.test(text);
