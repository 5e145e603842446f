// 将⟦李明家⟧放在一楼的酒盗走: the name model takes the family's home for the end of a name. Where the text speaks of the house, the
// last character is none of the name.

import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { maskNameAfterFirst } from '../validators/person-name.ts';

const REACH = 24;
const HAN = /[\u4e00-\u9fa5]/;
const HOUSEHOLD = /^[\u4e00-\u9fa5]{2,3}家$/;
const HOUSE_BEHIND =
  /^的?(?:房[屋子顶产]|院[子内墙里]|屋[子内里后前]|大?门[口前外]|[东南西北前后]?墙|窗|楼[上下顶]|客厅|卧室|厨房|猪圈|菜地|隔壁)/;
/** 将李明家放在一楼的酒: nobody can be put there. */
const TAKES = /[将把]$/;
const KEPT_THERE = /^(?:放|存放|停放|摆放|晾晒|种植|饲养|养)(?:[在于的]|[^\u4e00-\u9fa5])/;
const SPEAKS =
  /^(?:[辩诉陈供]?[称述]|说|认为|表示|报警|到庭|出庭|签[字名]|[，,（(][男女]|[向系以应欠诉]|支付|多次|与[^，。；]{1,20}(?:签订|达成|约定|结婚|离婚|口角))/;
/** 被告林昌家与…, but not 到被告林昌家中 */
const PARTY_BEFORE = /(?:[原被]告人?|第三人|[请诉证害]人)$/;
const AT_HOME = /^[中里内的后前附旁]/;

/** 申请人：⟦沈兰被⟧申请人：, where a text has lost its line ends */
const PASSIVE = /^[\u4e00-\u9fa5]{2,3}被$/;

export function withoutHouseholds(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const homes = new Set<string>();
  const people = new Set<string>();
  for (const { type, original, position } of matches) {
    if (type !== 'name_cn' || !HOUSEHOLD.test(original)) continue;
    const behind = text.slice(position.end, position.end + REACH);
    const isKept = TAKES.test(text.charAt(position.start - 1)) && KEPT_THERE.test(behind);
    const isHome = isKept || HOUSE_BEHIND.test(behind);
    if (isHome) homes.add(original);
    const before = text.slice(Math.max(0, position.start - 4), position.start);
    if (!isHome && PARTY_BEFORE.test(before) && !AT_HOME.test(behind)) people.add(original);
    // 联系人：李明家
    const isAlone = !HAN.test(text.charAt(position.start - 1)) && !HAN.test(behind.charAt(0));
    if (isAlone || SPEAKS.test(behind)) people.add(original);
  }
  return matches.map((match) => {
    const { type, original, position, meta } = match;
    const isHome = homes.has(original) && !people.has(original);
    if (type !== 'name_cn' || !(isHome || PASSIVE.test(original))) return match;
    // Its box in a picture would stay as it is.
    if (isForcedFinding(match) || meta?.visualTable || !text.startsWith(original, position.start))
      return match;
    const name = original.slice(0, -1);
    const span = { ...position, end: position.end - 1 };
    return { ...match, original: name, masked: maskNameAfterFirst(name), position: span };
  });
}
