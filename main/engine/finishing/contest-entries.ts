// Lists of winners are full of fancy names: 破浪 青州大学 一等奖. They belong to teams and their works, not to firms.

import type { TextSpan } from '#shared/entities/pii-match.ts';

/**
 * 破浪战队, 星火支教团: who takes part together, and no firm unless the text says what it has signed. 青禾劳务服务队 lives by it.
 */
const TEAM =
  /(?:小分队|小队|战队|参赛队|代表队|先锋队|突击队|护卫队|(?:实践|支教|宣讲|调研|(?:志愿|公益|党员|青年|学生)服务)(?:支?队|团队?)|服务团)$/;
/** 星芒——一种面向浅水的探测器: an invention, behind whose name stands what it is */
const TELLS_INVENTION = /^[”"」]?(?:——?|--?|––?)(?:基于|一种|面向|新型|新一代)/;
/** 青禾智能——新一代财务软件 praises a firm. */
const KIND_OF_FIRM = /(?:科技|智能|软件|网络|信息|数据|商贸|物流|[店厂馆行堂铺坊])$/;
/** 破浪 青州大学 一等奖: a work or a team that won a prize, with the school where it comes from */
const WON_PRIZE =
  /^[^\n]{0,40}?\s+[\u4e00-\u9fa5]{2,14}(?:大学|[学书]院|学校|[中小]学)(?:[（(][^（）()]{1,6}[）)])?\s+(?:特|[一二三]|优秀|[金银铜])(?:等?奖|\s|$)/;
/** 破浪队 沈岚 二等奖; in 青禾商贸 沈岚 二等奖 he works there */
const TEAM_OF_WINNER = /^\s+[\u4e00-\u9fa5]{2,3}\s+(?:特|[一二三]|优秀|[金银铜])等?奖/;
const REACH = 80;

export const isTeam = (name: string): boolean => TEAM.test(name);

/** Whether a work or a team is called so at this place. A school keeps its name. */
export function isContestEntry(text: string, { start, end }: TextSpan): boolean {
  const name = text.slice(start, end);
  const behind = text.slice(end, end + REACH);
  if (/[学校院]$|大学|学院/.test(name)) return false;
  return (
    (TELLS_INVENTION.test(behind) && !KIND_OF_FIRM.test(name)) ||
    WON_PRIZE.test(behind) ||
    (/[队组团号]$/.test(name) && TEAM_OF_WINNER.test(behind))
  );
}
