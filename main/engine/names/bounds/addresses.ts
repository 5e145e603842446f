// Where an address begins and ends. Rules and the model take a verb along in front of it, break off in the middle of its
// last word, or read the name of a company as a place.

import { settleAddressEnd } from '#main/engine/validators/address-end.ts';
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGION_NAMES, REGIONS } from '#shared/entities/region-names.ts';
import { indexOrgSpans } from '../known/org-consistency.ts';

// 窜至东坡区湖滨路: a place follows the word, which is no part of it
const LEAD =
  /^[\u4e00-\u9fa5]{0,6}?(?:位于|坐落于?|地处|来到|前往|赶到|窜至|家住|住在|[至到往于在住])(?=[\u4e00-\u9fa5]{2,8}?[省市区县旗镇乡盟州])/;
const SHORTEST = 5;

const GAP = /\s+/g;
/** Email:, Branch Address:, 联系电话： */
const LABEL_LINE = /^(?:[A-Za-z][A-Za-z .-]{1,24}|\p{Script=Han}{2,8})[ \t]?[：:]/u;
const LONE_WORD = /^(\p{Script=Han}{2,8})(?=[\s：:]|$)/u;
/** 解放路 学校 3号楼 goes on behind the word. */
const GOES_ON = /[路村弄号栋幢楼室]/;
/** 单元 and 小区 may be the end of a wrapped address. */
const PART_OF_ADDRESS = /[省市区县镇乡村楼栋层室号房园院城厦场店厅]$|单元/;
const SHORTEST_BEFORE_LABEL = 3;
/** Behind a longer rest the address goes on: 分公司 经营场所\n深圳市… */
const LONGEST_REST = 10;

/** 8号甲 + 、乙双方根据 */
const PARTIES = /^[、，]?乙/;

/** Where an address ends that may hold the next label. */
export function endBeforeLabel(text: string, { start, end }: TextSpan): number {
  if (text[end - 1] === '甲' && PARTIES.test(text.slice(end, end + 2))) return end - 1;
  for (const { 0: gap, index } of text.slice(start, end).matchAll(GAP)) {
    const next = start + index + gap.length;
    if (index < SHORTEST_BEFORE_LABEL || end - next > LONGEST_REST) continue;
    const line = text.slice(next, next + 32);
    const word = LONE_WORD.exec(line)?.[1];
    const isLabel =
      (gap.includes('\n') && LABEL_LINE.test(line)) ||
      (word &&
        isListedLabel(word) &&
        !PART_OF_ADDRESS.test(word) &&
        !GOES_ON.test(text.slice(next + word.length, end)));
    if (isLabel) return start + index;
  }
  return end;
}

export function settleAddresses(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const organisations = indexOrgSpans(matches);
  return matches.flatMap((match) => {
    if (match.type !== 'address') return [match];
    const end = endBeforeLabel(text, match.position);
    const first = startOfNumber(text, startOfRegion(text, match.position.start));
    // 金桂国际 + 有限公司青州市…: a rule may begin within the firm that stands in the cell before.
    const firm = organisations.firstOverlapping({ start: first, end: first + 1 });
    const start = firm && firm.start < first && firm.end < end - SHORTEST ? firm.end : first;
    if (isSureFinding(match)) {
      return [withSpan(text, match, { start, end: Math.max(end, settleAddressEnd(text, { start, end })) })];
    }
    const organisation = organisations.firstOverlapping({ start: end - 1, end });
    if (organisation && organisation.end > end && organisation.start > start) {
      // 办理杭州鹿鸣山居酒店管理有限公司 holds no place of its own.
      const isPlace = /\d/.test(text.slice(start, organisation.start));
      return isPlace ? [withSpan(text, match, { start, end: organisation.start })] : [];
    }
    const lead = LEAD.exec(match.original)?.[0].length ?? 0;
    const from = match.original.length - lead < SHORTEST ? start : start + lead;
    return [withSpan(text, match, { start: from, end: settleAddressEnd(text, { start: from, end }) })];
  });
}

const LONGEST_REGION = Math.max(...REGION_NAMES.map((name) => name.length));

/** 寄给广 + 州市天河区: the model may begin in the middle of a region's name. */
function startOfRegion(text: string, start: number): number {
  for (let end = start + 1; end < start + LONGEST_REGION; end++) {
    if (!/[省市州盟]/.test(text.charAt(end))) continue;
    for (let from = start - 1; from >= Math.max(0, end - LONGEST_REGION); from--)
      if (REGIONS.has(text.slice(from, end))) return from;
  }
  return start;
}

/** 修缮82 + 号5楼: the model may also leave the number of the house. */
function startOfNumber(text: string, start: number): number {
  if (!/[号號弄栋棟幢]/.test(text.charAt(start))) return start;
  return (
    start - (/(?<![\dA-Za-z.-])\d{1,4}$/.exec(text.slice(Math.max(0, start - 5), start))?.[0].length ?? 0)
  );
}

function withSpan(text: string, match: PIIMatch, { start, end }: TextSpan): PIIMatch {
  if (start === match.position.start && end === match.position.end) return match;
  const original = text.slice(start, end);
  return { ...match, original, position: { start, end } };
}
