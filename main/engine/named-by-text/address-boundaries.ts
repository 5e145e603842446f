// Where an address begins and ends. Rules and the model take a verb along in front of it, break off in the middle of its
// last word, or read the name of a company as a place.
import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGION_NAMES, REGIONS } from '#shared/entities/region-names.ts';
import { maskAddressByRegion } from '#shared/entities/type-masks.ts';
import { SpanIndex } from '../text/span-index.ts';
import { settleAddressEnd } from '../validators/address-end.ts';
import { endBeforeLabel } from './address-label-ends.ts';
import { isEnglishAddress, settleEnglishAddress } from './english-addresses.ts';

// 窜至东坡区湖滨路: a place follows the word, which is no part of it
const LEAD =
  /^[\u4e00-\u9fa5]{0,6}?(?:位于|坐落于?|地处|来到|前往|赶到|窜至|家住|住在|[至到往于在住])(?=[\u4e00-\u9fa5]{2,8}?[省市区县旗镇乡盟州])/;
// 公安交通警察支队作出第1309031202号道路
const SENTENCE = /作出|认定|判决|裁定|受理|第\d{7,}号/;
/** 百里山路, 十字路口: there are many of them. */
const ANY_ROAD =
  /^(?:[一二三四五六七八九十百千万两几]+[里条])?(?:[山水土小弯泥]路|[道马公铁]路|小巷|大街小巷|街头|(?:十字)?路口|[村巷]口)$/;
const SHORTEST = 5;
/** on March 5, 2001 */
const ENGLISH_DATE =
  /^(?:on |in )?(?:Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec)[a-z]*\.? \d{1,2}(?:st|nd|rd|th)?,? \d{4}$/;

export function settleAddresses(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const organisations = new SpanIndex<TextSpan>();
  for (const { type, position } of matches) if (type === 'org_name') organisations.add(position, position);
  return matches.flatMap((match) => {
    if (match.type !== 'address') return [match];
    const end = endBeforeLabel(text, match.position);
    const first = startOfNumber(text, startOfRegion(text, match.position.start));
    // 金桂国际 + 有限公司青州市…: a rule may begin within the firm that stands in the cell before.
    const firm = organisations.firstOverlapping({ start: first, end: first + 1 });
    const start = firm && firm.start < first && firm.end < end - SHORTEST ? firm.end : first;
    if (isEnglishAddress(match.original))
      return ENGLISH_DATE.test(match.original)
        ? []
        : [withSpan(text, match, settleEnglishAddress(text, { start, end }))];
    if (isSureFinding(match)) {
      return [withSpan(text, match, { start, end: Math.max(end, settleAddressEnd(text, { start, end })) })];
    }
    if (SENTENCE.test(match.original) || ANY_ROAD.test(match.original)) return [];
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

export function withSpan(text: string, match: PIIMatch, { start, end }: TextSpan): PIIMatch {
  if (start === match.position.start && end === match.position.end) return match;
  const original = text.slice(start, end);
  return { ...match, original, masked: maskAddressByRegion(original), position: { start, end } };
}
