// 经营悠然⟦星禾托管中心⟧, 系悠然⟦广场2幢1单元⟧: the first word of many a name is a word of the language as well, and behind a
// verb the name model takes it for a part of the sentence. Other places of the document show that it belongs to the name.

import { wordsOf } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { maskAddressByRegion } from '#shared/entities/type-masks.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { BEGINS_WITH_REGION, WORDS_BEFORE } from '../named-by-text/org-name-start.ts';
import { ROLES } from '../named-by-text/person-roles.ts';
import { findContainers } from '../text/literal-occurrences.ts';
import { SpanIndex, spanContains } from '../text/span-index.ts';

const HAN = /[\u4e00-\u9fa5]/;
/** With 号 of 友谊路8号悠然广场, behind which a further part of the address begins. */
const BEGINNING =
  /(?:^|[^\u4e00-\u9fa5]|[省市区县旗镇乡村路街道巷弄号座幢栋楼层])((?:(?![省市区县旗镇乡村路街道巷弄号座幢栋楼层])[\u4e00-\u9fa5]){2,4})$/;
const BEHIND_MARK = /(?:^|[^\u4e00-\u9fa5A-Za-z\d])([\u4e00-\u9fa5]{2,4})$/;
const LONGEST_BEGINNING = 4;
const SHORTEST_ORGANISATION = 4;
/** At so many places the same word stands before a name because it belongs to it. */
const FEWEST_PLACES = 3;
/** 供应商, 施工单位, 本项目: what a text says in front of a name, time and again */
const SAYS_WHAT_IT_IS =
  /[方人者员商户主东于]$|单位|公司|机构|部门|项目|工程|小区|楼盘|品牌|客户|^[本该我贵其原]/;

/** 星禾托管中心, and of 广场2幢1单元 the words before the number */
function headOf({ type, original }: PIIMatch): string | undefined {
  if (BEGINS_WITH_REGION.test(original)) return undefined;
  if (type === 'org_name') return original.length >= SHORTEST_ORGANISATION ? original : undefined;
  return /^[\u4e00-\u9fa5]{2,}/.exec(original)?.[0];
}

function mayBelongToName(beginning: string): boolean {
  return (
    !SAYS_WHAT_IT_IS.test(beginning) &&
    !ROLES.some((role) => beginning.endsWith(role)) &&
    !wordsOf(beginning).some(({ word }) => WORDS_BEFORE.has(word))
  );
}

/** What other findings have in front of each head: 悠然 of 友谊路8号悠然广场3幢 */
function beginningsInFindings(heads: readonly string[], matches: readonly PIIMatch[]): Map<string, string[]> {
  const containers = findContainers(heads, [...new Set(matches.map(({ original }) => original))]);
  return new Map(
    [...containers].map(([head, holding]) => [
      head,
      holding.flatMap(({ text, index }) => BEGINNING.exec(text.slice(0, index))?.[1] ?? []),
    ]),
  );
}

/** The word that stands before all places of a name, behind a mark as well as inside a sentence. */
function beginningInText(text: string, places: readonly TextSpan[]): string | undefined {
  if (places.length < FEWEST_PLACES) return undefined;
  const before = places.map(({ start }) => text.slice(Math.max(0, start - LONGEST_BEGINNING - 1), start));
  const beginning = before.flatMap((piece) => BEHIND_MARK.exec(piece)?.[1] ?? []).at(0);
  if (!beginning || !before.every((piece) => piece.endsWith(beginning))) return undefined;
  const isInSentence = before.some((piece) => HAN.test(piece.charAt(piece.length - beginning.length - 1)));
  return isInSentence ? beginning : undefined;
}

const isNameOfPlace = ({ type }: PIIMatch): boolean => type === 'org_name' || type === 'address';

/** Widens organisations and addresses whose first word was left outside. */
export function withWholeBeginnings(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const places = matches.filter(isNameOfPlace);
  const isCut = (match: PIIMatch) => {
    const { original, position, meta } = match;
    return (
      !isForcedFinding(match) &&
      // Its box in the picture would stay as it is.
      !meta?.visualTable &&
      HAN.test(text.charAt(position.start - 1)) &&
      text.startsWith(original, position.start)
    );
  };
  const heads = new Map<PIIMatch, string>();
  for (const match of places) {
    const head = isCut(match) ? headOf(match) : undefined;
    if (head) heads.set(match, head);
  }
  if (heads.size === 0) return [...matches];
  const inFindings = beginningsInFindings([...new Set(heads.values())], places);
  const organisations = [...heads].flatMap(([{ type }, head]) => (type === 'org_name' ? head : []));
  const inText = new Map(
    [...findPatternMatches(text, [...new Set(organisations)])].map(([name, found]) => [
      name,
      beginningInText(text, found),
    ]),
  );
  const beginningOf = ({ type, position }: PIIMatch, head: string): string | undefined => {
    const known = type === 'org_name' ? inText.get(head) : undefined;
    return [...(inFindings.get(head) ?? []), ...(known ? [known] : [])]
      .sort((a, b) => b.length - a.length)
      .find(
        (beginning) =>
          text.startsWith(beginning, position.start - beginning.length) && mayBelongToName(beginning),
      );
  };

  const taken = new SpanIndex<PIIMatch>();
  for (const match of matches) taken.add(match.position, match);
  const covered = new Set<PIIMatch>();
  const widened = matches.map((match) => {
    const head = heads.get(match);
    const beginning = head && beginningOf(match, head);
    if (!beginning) return match;
    const { start, end } = match.position;
    const span = { start: start - beginning.length, end };
    // 悠然 alone, of which the model makes an address of its own
    const isPiece = (other: PIIMatch) =>
      isNameOfPlace(other) && !isForcedFinding(other) && spanContains(span, other.position);
    const lead = { start: span.start, end: start };
    if (taken.firstOverlapping(lead, (other) => !isPiece(other))) return match;
    const piece = taken.firstOverlapping(lead);
    if (piece) covered.add(piece);
    return withSpan(text, match, span);
  });
  return widened.filter((_, index) => !covered.has(matches[index]));
}

function withSpan(text: string, match: PIIMatch, position: TextSpan): PIIMatch {
  if (match.type === 'org_name') return orgMatch(text, position, match.confidence, match.meta);
  const original = text.slice(position.start, position.end);
  return { ...match, original, masked: maskAddressByRegion(original), position };
}
