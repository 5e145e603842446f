// Where the words around a place speak of a company: 供货方：沐春, 付给沐春, 沐春的货款.

import { actsAt } from '#main/entities/people/person-places.ts';
import { words } from '#main/entities/word-matching.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';

export const ENDS_LIKE_ORGANISATION = new RegExp(
  `(?:${words(`
    公司 集团 企业 银行 [支分]行 法院 检察院 事务所 律所 委员会 [仲编纪党监工]委 中心 协会 学会 商会 大学 中学 小学 学校 学院 医院 基金会? 联盟
    [厂局厅院所社店行馆站场矿队校园坊] 部 部门 科技 商贸 实业 证券 保险 信托 物流 传媒 餐饮 酒店 广场 大厦 超市 食品 药业 酒业 物业 地产 置业 钢铁 建材 石化 石油 电力 通[信讯] 移动 联通 电信
    合伙 资本 国际 配送 出行 小组 [)）]
  `).join('|')})(?=\\s|$)`,
);

const REACH = 12;
/** 乙方：沐春风, 归沐春风所有, 与奔腾, but neither 乙方执壹份 nor 向动火 */
const BEFORE = new RegExp(
  `(?:${[
    '(?:[方人位司商户]|名称|户名|抬头)(?:[（(][^（）()]{1,8}[）)])?[：:]\\s{0,4}',
    '(?:[甲乙丙丁]方|户名|抬头|客户|供应商|公司名称)(?:[（(][^（）()]{1,8}[）)])?(?:\\s*\\n\\s*|[为是系]\\s?)',
    '[原被]告|第三人|[与跟归欠找替由]|(?<![走迈奔朝引转面一])向|通知|转给|付给|卖给|[入任就离]职于?|受雇于|挂靠在?|收购|入股|代理|加盟|控股',
  ].join('|')})$`,
);
const BEHIND =
  /^(?:应(?:[当于向在按]|承担)|至今|逾期|多次|违约|交付|起诉|[尚仍还]欠|[与和、][^，。；\n]{1,12}(?:签订|合作|之间|共同)|签[订署约]|向[我本贵]司|拖欠|供货|发货|交货|催款|发函|来函|中标|开[具票]|所有|名下|货款|欠款|尾款|股[权份东]|公司|集团|的(?:股[权东]|法定代表人|老板|员工|货|账[户号]|厂|车间|仓库|要求|报价)|(?:法务|财务|采购|销售|人事|客服|仓库|员工|老板|总部|门店)(?![费管]))/;

/** LANFENG on a line of its own: the head of a letter. */
const LETTERHEAD = /^[A-Z]{5,24}$/;

/** 供货方：沐春, 付给沐春, 沐春的货款: the words around a place speak of a company. */
export function showsOrganisation(text: string, { start, end }: TextSpan): boolean {
  const isLine =
    /(?:^|\n)[ \t]*$/.test(text.slice(Math.max(0, start - 4), start)) &&
    /^[ \t]*(?:\r?\n|$)/.test(text.slice(end, end + 4));
  return (
    (isLine && LETTERHEAD.test(text.slice(start, end))) ||
    BEFORE.test(text.slice(Math.max(0, start - REACH), start)) ||
    BEHIND.test(text.slice(end, end + REACH * 2)) ||
    actsAt(text, { start, end })
  );
}
