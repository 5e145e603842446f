// Where the name of an organisation begins in a sentence. Its end is easy to see, but nothing marks its start: 原告委托河南
// 点石律师事务所 begins behind 委托.

import { wordsOf } from '#main/entities/dictionary.ts';
import { words } from '#main/entities/word-matching.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { lastPartyEnd } from '../roles.ts';

/** Behind one of these words a name may begin; none of them stands in one. */
const WORDS_BEFORE: ReadonlySet<string> = new Set(
  words(`
    的 与 和 及 向 对 在 于 被 把 由 给 让 将 已 是 系 为 从 到 但 或 至 经 因 以 并 就 该 此 致 诉 称 按 按照 依照 参照 找 住 有 去 了 到了 打到 叫 名叫 机构 现 尚欠 款项
    投诉 举报 查处 已经 作为 委托 接受 指派 起诉 通过 经过 支付 付给 支付给 汇入 转入 转账 存入 收到 签订 就读 就读于 入住 前往 位于 关于 根据 属于 以及 或者 判令 责令 要求
    请求 申请 查封 冻结 划拨 驳回 撤销 办理 发现 同时 持有 名下 担任 任职 就职 入职 供职 受雇 代表 所在 所属 认为 证明 提供 提交 开立 开设 借款 欠款 出具 加盖 介绍 联系
    通知 告知 作出 派遣 聘请 聘任 承包 挂靠 向其 再向 改判 其中 其余 涉案 案涉 本案 上述 前述 关联 全资 子公司 母公司 发给 寄给 交给 借给 转给 开票 发票 抬头 单位 名称 户名
    开户行 公司 律师 经理 员工 股东 法定 代表人 负责人 先生 女士 号 元 年 月 日 兹 有关 相关 本次 参加 许可 授权 同意 批准 准许 允许 出资 设立 成立 收购 入股 即 报 赴 报请 已到 依法 各级 加入 组建 入驻
  `),
);
const REGION = new RegExp(REGION_NAMES.join('|'), 'g');
export const BEGINS_WITH_REGION = new RegExp(`^(?:${REGION_NAMES.join('|')})`);
/** Words that stand before a region where no name has begun yet: 数据已经广西…, 现投诉杭州… */
const COMMON_LEAD = /^(?:[\u4e00-\u9fa5]{2}|[现已尚曾再又仅均将故遂请叫])+$/;
// 不是, 均由
const LEADS_ON = /^[\u4e00-\u9fa5][是向与由给对在于被把]$/;
/** What many companies do, and none is called. */
export const TRADES_ONLY =
  /^(?:科技|技术|信息|网络|软件|电子|智能|贸易|商贸|实业|投资|控股|管理|咨询|服务|文化|传媒|传播|建设|工程|建筑|装饰|设计|物流|运输|餐饮|酒店|旅游|发展|股份|集团|产业|资产|基金|金融|保险|生物|医药|环保|能源|材料|制造|设备|机械|食品|农业|教育|体育|广告|开发|监理|数据|供应链|人力|资源|劳务|纺织|服装|医疗|物业|置业|地产|创业|资本|融资|租赁|股权|担保|信托|证券)+$/;

// 开户行贵州银行毕节支行: the dictionary takes these labels apart. On a licence the next line says 类型 有限责任公司.
const ACCOUNT_LABEL =
  /(?:(?<=\n)类型|开户名称?|开户行|开户银行|账户名称?|户名|收款单位|付款单位|收款行)[为是]?/g;

/** 申报单位(91350211M0001234XA)青州嘉禾贸易有限公司 */
const CODE_BEFORE = /^.*[（(][\dA-Z]{15,20}[）)]/s;

function lastLabelEnd(text: string): number {
  let end = 0;
  for (const { index, 0: label } of text.matchAll(ACCOUNT_LABEL)) end = index + label.length;
  return end;
}

/** Where in the text before a legal form the name begins: behind the last word that no name holds. */
export function nameStart(stem: string): number {
  const party = Math.max(lastPartyEnd(stem), lastLabelEnd(stem), CODE_BEFORE.exec(stem)?.[0].length ?? 0);
  let start = party;
  for (const { index, word } of wordsOf(stem.slice(party))) {
    const after = party + index + word.length;
    // 劳务派遣有限公司, 塞上红员工持股平台（有限合伙）
    if ((word === '派遣' && after === stem.length) || (word === '员工' && stem.startsWith('持股', after)))
      continue;
    // 财付通支付科技有限公司: what is left has to name something.
    if ((WORDS_BEFORE.has(word) || LEADS_ON.test(word)) && !TRADES_ONLY.test(stem.slice(after)))
      start = after;
  }
  start += leadBeforeRegion(stem.slice(start));
  // 天行（上海）科技: a bracket belongs to the name only together with its other half.
  const opened = /^[^（(]*[）)]/.exec(stem.slice(start));
  return start + (opened?.[0].length ?? 0);
}

function leadBeforeRegion(stem: string): number {
  const region = [...stem.matchAll(REGION)].at(0);
  if (!region || region.index === 0) return 0;
  const lead = stem.slice(0, region.index);
  // 国家税务总局湘潭市税务局
  if (/(?:总局|总公司|集团)$/.test(lead)) return 0;
  const isCommon = wordsOf(lead).every(({ word }) => COMMON_LEAD.test(word) && !TRADES_ONLY.test(word));
  return isCommon && wordsOf(stem).some(({ index }) => index === region.index) ? region.index : 0;
}
