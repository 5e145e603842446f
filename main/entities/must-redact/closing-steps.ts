import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { contains, MatchList } from '../matches/match-list.ts';
import { dropTrailing, locateAddress, PROVINCE } from './address-parts.ts';
import { anyOf, CJK, HAN } from './characters.ts';
import type { MustRedactRule } from './findings.ts';

// ---- Words that an address rule took along

const ABBREVIATION_NOTE = /[(（](?:以下简称|下称|简称)/g; // （以下简称“甲方”）
/** 8号13800138000. A telephone without its area code stays with the address: alone, no rule would know it. */
const NUMBER_AFTER_DOOR = /(?<=\d(?:号|号楼|单元|室|门|层|栋))(?!\d{7,8}$)\d{3,}(?:-\d+)?$/;
const FIELD_AFTER_DOOR = new RegExp(
  `(?<=${anyOf('号、室、层、栋、楼、单元、幢、座、院、厂、厂房、大厦、中心、广场、花园、公寓、园区、开发区')})` +
    `(?:${anyOf('身份证号、身份证号码、统一社会信用代码、联系方式、联系电话、电话、手机、手机号、传真、邮政编码、邮编')}|的${HAN}{2,4}市?)$`, // 8号联系电话
);
const SHORTEST_AFTER_CUT = 6;

function trimAddressTail(address: string): string {
  let result = address;
  ABBREVIATION_NOTE.lastIndex = 5;
  const note = ABBREVIATION_NOTE.exec(result);
  if (note) result = result.slice(0, note.index);
  const number = result.search(NUMBER_AFTER_DOOR);
  if (number >= 0) result = result.slice(0, number);
  const field = result.search(FIELD_AFTER_DOOR);
  if (field >= SHORTEST_AFTER_CUT) result = result.slice(0, field);
  return result.length >= SHORTEST_AFTER_CUT ? result : address;
}

/** Also of 住址本市长宁区 and 住所本市长宁区 */
const LABEL_REST = new RegExp(
  `^${anyOf('址、所、在地为、所在地为、住址为、地址为')}(?=${PROVINCE}|本[省市县区])`,
);
const NEXT_LABEL = /联系方式|联系电话|联系号码|户籍所在地/g;
const FIELD_GAP = /[，,；;：:\s]/;
const SHORTEST_AFTER_LABEL = 7;

function withoutLabels(address: string): { text: string; offset: number } {
  const offset = LABEL_REST.exec(address)?.[0].length ?? 0;
  let text = address.slice(offset);
  NEXT_LABEL.lastIndex = SHORTEST_AFTER_LABEL;
  const next = NEXT_LABEL.exec(text);
  if (next) text = dropTrailing(text.slice(0, next.index), FIELD_GAP);
  return text.length < SHORTEST_AFTER_LABEL ? { text: address, offset: 0 } : { text, offset };
}

/** 801-805、809室, 12号、14号铺: the address goes on with its other rooms. */
const ROOMS = '[A-Z]?\\d{1,5}(?:\\s?[-－—~至]\\s?\\d{1,5})?号?[室房铺]?';
const MORE_ROOMS = new RegExp(
  `(?<=[\\dA-Z室房号铺楼层座栋幢])(?:[座栋幢]?\\s?${ROOMS})?(?:\\s?[、，,及和]\\s?${ROOMS}){1,20}(?<=[室房铺])`,
  'y',
);

function withMoreRooms(text: string, match: PIIMatch): PIIMatch {
  const { start, end } = match.position;
  MORE_ROOMS.lastIndex = end;
  const rooms = MORE_ROOMS.exec(text)?.[0];
  if (!rooms) return match;
  return { ...match, original: match.original + rooms, position: { start, end: end + rooms.length } };
}

/** Cuts off the labels and numbers that stand around an address without a separator. */
export function cleanAddresses(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  return matches.map((match) => {
    if (match.type !== 'address') return match;
    const { text: original, offset } = withoutLabels(trimAddressTail(match.original));
    if (original === match.original) return withMoreRooms(text, match);
    const position = locateAddress(text, match.position.start + offset, original);
    return withMoreRooms(text, { ...match, original, position });
  });
}

// ---- Duplicates

/** Drops exact duplicates, and addresses that lie inside a longer one. */
export function dedupeMustRedactMatches(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const distinct = new MatchList(text.length);
  for (const match of matches) if (!distinct.hasCopyOf(match)) distinct.addMatch(match);
  const removed = new Set<PIIMatch>();
  for (const outer of distinct.list()) {
    if (outer.type !== 'address' || removed.has(outer)) continue;
    for (const inner of distinct.overlapping(outer.position, 'address')) {
      if (inner === outer || !contains(outer.position, inner.position)) continue;
      if (outer.original.length < inner.original.length) continue;
      distinct.remove(inner);
      removed.add(inner);
    }
  }
  return distinct.list();
}

// ---- Companies in file names

const FILE_EXTENSION = /\.(?:docx|pdf|xlsx|pptx|doc|xls|ppt|txt)/i;
const FILE_NAME_COMPANY = new RegExp(
  `([${CJK}A-Za-z0-9]{2,30}(?:股份)?有限\\s*(?:责任\\s*)?公司)[\\s\\S]{0,50}?${FILE_EXTENSION.source}`, // 某某科技有限公司合同.docx
  'gi',
);

export const findFileNameCompanies: MustRedactRule = (text, findings) => {
  if (!FILE_EXTENSION.test(text)) return;
  for (const match of text.matchAll(FILE_NAME_COMPANY)) {
    const written = match[1];
    const original = withoutSpace(written);
    if (original.length < 4) continue;
    findings.add({
      rule: 'filename_company',
      ruleId: 'filename_company',
      type: 'org_name',
      original,
      start: match.index,
      end: match.index + written.length,
      confidence: 0.88,
    });
  }
};
