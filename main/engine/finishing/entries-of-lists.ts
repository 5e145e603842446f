// 拖车费, 小计￥, 一等奖, 晚宴: the entries and headings of lists. They stand beside names, in cells of their own, so that the name model takes
// them for firms.

import { wordsOf } from '#main/entities/dictionary.ts';
import { words } from '#main/entities/word-matching.ts';
import { withoutSpace } from '#shared/without-space.ts';

/** 单边拖车费, 原产地证书 */
const CHARGE =
  /^(?!.*(?:公司|集团))[\u4e00-\u9fa5]{1,5}(?:费|证书|产地证|许可证|健康证)(?:[（(]?[￥¥＄$元][）)]?)?$/;
const TOTAL =
  /^(?:[本全]?[页日月年期]|[大总])?(?:小计|合计|总计|共计|累计|毛利润?|纯利润?|结余)(?:[（(]?[￥¥＄$元][）)]?)?$/;
const PRIZE =
  /^(?:团体|个人|获得?|最佳|优秀|单项)?(?:奖项|奖次|奖级|(?:[特一二三四五]等|[金银铜]|优秀|优胜|鼓励|入围|组织)奖)(?:名单)?$/;
/** 青|帆|运费 names whom it was paid to: no word has two characters in a row that stand alone. */
function namesSomebody(text: string): boolean {
  const parts = wordsOf(text).map(({ word }) => word.length);
  return parts.some((length, index) => length === 1 && parts[index + 1] === 1);
}
/** Of programmes, notices and lists of marks, also what the state calls its policies by: “三变”改革 */
const WORDS: ReadonlySet<string> = new Set(
  words(
    '晚宴 午宴 茶歇 合影 开幕式 闭幕式 颁奖典礼 自由讨论 团建 年会 众筹 三变 三农 三权 双减 两会 五险 正考 补考 重修 缓考 免修',
  ),
);
/** 送样 of 按3月12日送样的式样开模, 5月3日送抵: what was done with the goods */
const SENT = /^(?:\d{1,2}月\d{1,2}[日号])?(?:[送寄封留取打]样|[送发到退换补交收]货|送[抵达]|寄出|签收)$/;
/** 增加网关支付方式: what a program does */
const ADDS_PAYMENT = /^(?:增加|新增|解决|使用|支持|接入|集成|实现|优化|组件化)[\u4e00-\u9fa5]{0,6}支付$/;
/** What every cash flow statement says of payments: 接受劳务支付 of 购买商品、接受劳务支付的现金 */
const CASH_FLOWS =
  '购买商品、接受劳务支付 支付给职工及为职工支付 支付给职工以及为职工支付 购建固定资产、无形资产和其他长期资产支付 投资支付 取得子公司及其他营业单位支付 偿还债务支付 分配股利、利润或偿付利息支付 子公司支付';
/** 他公司银行 below 其, 任何公司 */
const OTHERS = /^(?:其?[他它]|任何|某)(?:公司|单位|企业)(?:银行)?$/;
/** G / G / G: the ornament of a frame */
const LONE_LETTERS = /^[A-Za-z](?:[/|\\][A-Za-z])+$/;

export function isEntryOfList(name: string): boolean {
  const whole = withoutSpace(name);
  return (
    WORDS.has(whole) ||
    (CHARGE.test(whole) && !namesSomebody(whole)) ||
    (whole.endsWith('支付') && CASH_FLOWS.includes(whole)) ||
    [TOTAL, PRIZE, SENT, ADDS_PAYMENT, OTHERS, LONE_LETTERS].some((entry) => entry.test(whole))
  );
}
