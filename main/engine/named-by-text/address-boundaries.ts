// Where an address begins and ends. Rules and the model take a verb along in front of it, break off in the middle of its
// last word, or read the name of a company as a place.
import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { maskAddressByRegion } from '#shared/entities/type-masks.ts';
import { SpanIndex } from '../text/span-index.ts';
import { textAround } from '../text/text-windows.ts';
import { settleAddressEnd } from '../validators/address-end.ts';
import { nameStart } from './org-name-start.ts';

// 窜至东坡区湖滨路: a place follows the word, which is no part of it
const LEAD =
  /^[\u4e00-\u9fa5]{0,6}?(?:位于|坐落于?|地处|来到|前往|赶到|窜至|家住|住在|[至到往于在住])(?=[\u4e00-\u9fa5]{2,8}?[省市区县旗镇乡盟州])/;
// 公安交通警察支队作出第1309031202号道路
const SENTENCE = /作出|认定|判决|裁定|受理|第\d{7,}号/;
const SHORTEST = 5;

// 在临园路东段72号门口: the people of a town leave its name out.
const STREET_DOOR =
  /(?<stem>[\u4e00-\u9fa5]{2,12})(?:路|街|大道|大街|巷|弄)(?:[东西南北中]段)?\d{1,5}号(?:院|楼)?/g;

// 位于佳木斯市郊区长青乡万兴村的仓库
const VILLAGE =
  /(?<stem>[\u4e00-\u9fa5]{2,12}?)[市县区旗][\u4e00-\u9fa5]{1,8}?(?:乡|镇|街道)[\u4e00-\u9fa5]{1,6}?(?:村|社区|屯|嘎查)(?!民)(?:委会)?(?:[\d一二三四五六七八九十]{1,3}[组社队])?/g;

const SHORTEST_NAME = 2;

export function findUnlabeledPlaces(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = new SpanIndex();
  for (const { position } of matches) taken.add(position, position);
  return [...text.matchAll(STREET_DOOR), ...text.matchAll(VILLAGE)].flatMap(({ index, 0: place, groups }) => {
    const start = index + nameStart(groups!.stem!);
    const span = { start, end: index + place.length };
    if (index + groups!.stem!.length - start < SHORTEST_NAME || taken.overlaps(span)) return [];
    const original = text.slice(span.start, span.end);
    return [
      {
        type: 'address',
        original,
        masked: maskAddressByRegion(original),
        position: span,
        confidence: 0.86,
        context: textAround(text, span.start, span.end, 20),
        meta: { source: 'unlabeled_place' },
      },
    ];
  });
}

export function settleAddresses(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const organisations = new SpanIndex<TextSpan>();
  for (const { type, position } of matches) if (type === 'org_name') organisations.add(position, position);
  return matches.flatMap((match) => {
    if (match.type !== 'address') return [match];
    const { start, end } = match.position;
    if (isSureFinding(match)) {
      return [withSpan(text, match, { start, end: Math.max(end, settleAddressEnd(text, match.position)) })];
    }
    if (SENTENCE.test(match.original)) return [];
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

function withSpan(text: string, match: PIIMatch, { start, end }: TextSpan): PIIMatch {
  if (start === match.position.start && end === match.position.end) return match;
  const original = text.slice(start, end);
  return { ...match, original, masked: maskAddressByRegion(original), position: { start, end } };
}
