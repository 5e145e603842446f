// What people are in a document: a name may begin behind each of these words.
import { words } from '#main/entities/word-matching.ts';

/** The longest first, so that 被告人 is not read as 被告. */
export const ROLES: readonly string[] = words(`
  申请执行人 再审申请人 被申请人 被上诉人 被申诉人 被答辩人 被执行人 被告人 申请人 上诉人 申诉人 答辩人 反诉原告 反诉被告 原审原告 原审被告 一审原告 一审被告 原告 被告 第三人 案外人
  具状人 起诉人 自诉人 犯罪嫌疑人 嫌疑人 罪犯 被害人 受害人 死者 伤者 证人 鉴定人 被继承人 继承人 监护人 担保人 保证人 借款人 出借人 债权人 债务人 出租人 承租人 买受人 出卖人
  委托人 受托人 投保人 被保险人 受益人 委托诉讼代理人 诉讼代理人 委托代理人 法定代理人 代理人 辩护人 法定代表人 授权代表 委派代表 签约代表 职工代表 代表人 负责人 经营者 审判长
  代理审判员 审判员 人民陪审员 陪审员 法官助理 书记员 执行员 检察员 检察官助理 检察官 公诉人 首席仲裁员 仲裁员 调解员 执法人员 侦查员 民警 承办人 翻译人员 被询问人 被讯问人 询问人
  讯问人 记录人 主持人 见证人 在场人 介绍人 中间人 联系人 联络人 收件人 收货人 寄件人 收款人 付款人 收款方 付款方 户名 姓名 经办人 经手人 签收人 项目负责人 项目经理 副总经理
  总经理 副董事长 董事长 执行董事 独立董事 董事 监事会主席 监事 财务总监 总监 财务负责人 经理 专家 财务 前台 理事长 秘书长 调查人 审批人 中介 老板娘 老板 女友 男友 会计 出纳
  股东 合伙人 司机 驾驶员 驾驶人 员工 职工 同事 工人 导游 秘书 助理 顾问 保安 保洁 业主 主管 班长 队长 师傅 徒弟 学生 老师 教师 导师 医生 护士 患者 房东 邻居 朋友 同学 厂长
  店长 站长 院长 校长 主任 科长 所长 妻子 丈夫 老婆 老公 前妻 前夫 父亲 母亲 长孙 孙子 孙女 外孙 外孙女 侄子 侄女 外甥 女婿 儿媳 嫂子 儿子 女儿 长子 次子 长女 次女 婚生子
  承诺人 立据人 借款方 出借方 抵押人 出质人 质权人 立遗嘱人 赠与人 受赠人 受让人 转让人 投资人 权利人 产权人 投诉人 举报人 本名 原名 真名
  婚生女 哥哥 弟弟 姐姐 妹妹 叔叔 舅舅 岳父 岳母 媳妇 妹夫 姐夫 表哥 表弟 表姐 表妹 堂哥 堂弟 堂姐 堂妹 医师 麻醉师 领班 柜员 安全员 施工员 班组长 配偶 实际控制人 车主 警察 辅警 人事
`).sort((a, b) => b.length - a.length);
/** What stands behind the surname of somebody who is spoken of or to: 余经理. */
export const TITLES: readonly string[] = words(`
  总监 总工 总裁 董事长 董事 经理 副总 主任 主管 主席 书记 支书 秘书 干事 会计 出纳 工程师 理事长 秘书长 护士长 厨师长 监理
  厂长 店长 站长 院长 校长 科长 处长 局长 所长 队长 组长 班长 社长 会长 行长 庭长 镇长 乡长 村长 区长 县长 市长 部长 园长 连长 矿长 船长
  工长 馆长 股长 台长 团长 排长 楼长 科员 专员 管家 助理 总助 安全员 施工员 监理员 质检员 资料员 辅警 民警 法医 社工 记者
  法官 审判员 审判长 陪审员 书记员 检察官 检察员 仲裁员 调解员 公证员 警官 警员 律师 老师 教练 教授 博士 医生 大夫 医师 护士
  师傅 老板娘 老板 先生 女士 小姐 太太 同志 同学 阿姨 叔叔 大爷 大妈 大姐 大哥 大叔 大娘 大嫂 奶奶 爷爷 婆婆 姑娘 老爷子 老太太 老汉
`).sort((a, b) => b.length - a.length);

const ANY_PARTY = new RegExp(ROLES.filter((role) => /[人告]$/.test(role)).join('|'), 'g');

/** Where the last party of a text ends, as in 被告; 0 without one. Other roles also stand in names of companies. */
export function lastPartyEnd(text: string): number {
  let end = 0;
  for (const { index, 0: party } of text.matchAll(ANY_PARTY)) end = index + party.length;
  return end;
}
