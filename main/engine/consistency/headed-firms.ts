// 远山同行, and below it 远山同行专注于培训: many a firm is called by common words, which the name model passes over. A heading with
// which the text below it begins as well shows that they are a name, if that text speaks as one speaks of firms.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { isForcedFinding, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { orgPropagationContext } from '#main/entities/organisations/org-surface-tiers.ts';
import { cutsLatinWord } from '#main/entities/word-matching.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isCommonBody } from '../finishing/common-bodies.ts';
import { ENDS_LIKE_ORGANISATION } from '../named-by-text/doubtful-organisations.ts';
import { isModelMatch } from '../named-by-text/model-match.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { isMadeOfWords } from '../named-by-text/named-people.ts';
import { shortFormOf } from '../named-by-text/org-short-forms.ts';
import { placesOf, SpanIndex, spanContains } from '../text/span-index.ts';
import { isWholeWord } from './firm-short-names.ts';

/** 关于远山同行⏎远山同行专注于… */
const HEADED =
  /(?:^|\n)[ \t]*(?:(?:关于|走进|认识)|[\d一二三四五六七八九十]{1,3}[、.．][ \t]*)?(?<name>[\u4e00-\u9fa5A-Za-z\d·]{2,10})[：:]?[ \t]*\n\s*(?=\k<name>(?<goesOn>[^\n]{2,40}))/dg;
/** Nothing but a firm or a similar body is said to be so. */
const SPEAKS_OF_FIRM =
  /^(?:是[^，。；\n]{0,10}一家|(?:品牌)?(?:成立|创立|创办|创建|始创)于|(?:的?总部)(?:位于|设在|在))/;
/** Plans and methods aim at something, too, but they are called by words alone. */
const SPEAKS_OF_WORK =
  /^(?:专注|致力|深耕|聚焦|主营|主攻|擅长|旗下|以[^，。；\n]{2,30}(?:为主(?:营业务)?|为核心|见长|著称|闻名))/;
/** 本项目, 我们 */
const POINTS_TO = /^(?:[本该贵我其此这那各]|[他它]们)/;
const COMMON_SUBJECT =
  /^(?:公司|集团|企业|机构|学[校院]|医院|酒店|餐厅|商店|门店|工厂|协会|团队|平台|品牌|项目|基地|单位|产品|系统|[甲乙丙]方)(?:简介|介绍|概况)?$/;
/** Of a list whose headings are mostly firms, all are. */
const FEWEST_LISTED = 3;
const CONFIDENCE = 0.88;

interface Heading {
  name: string;
  /** The heading itself, and where the text below it begins. */
  places: readonly TextSpan[];
  goesOn: string;
}

function headingsOf(text: string): Heading[] {
  return [...text.matchAll(HEADED)].flatMap(({ 0: whole, index, groups, indices }) => {
    const { name, goesOn } = groups as { name: string; goesOn: string };
    if (POINTS_TO.test(name) || COMMON_SUBJECT.test(name) || isCommonBody(name)) return [];
    const [start, end] = indices!.groups!.name;
    const below = index + whole.length;
    return {
      name,
      goesOn,
      places: [
        { start, end },
        { start: below, end: below + name.length },
      ],
    };
  });
}

function firmsAmong(headings: readonly Heading[], known: ReadonlySet<string>): Heading[] {
  const isFirm = ({ name, goesOn }: Heading) =>
    known.has(name) || SPEAKS_OF_FIRM.test(goesOn) || (SPEAKS_OF_WORK.test(goesOn) && !isMadeOfWords(name));
  const firms = headings.filter(isFirm);
  const isListOfFirms = firms.length >= FEWEST_LISTED && firms.length * 2 > headings.length;
  return isListOfFirms ? headings.filter(({ name }) => !isDictionaryWord(name)) : firms;
}

const HAN = /[\u4e00-\u9fa5]/;
/** 覆盖 */
const isVerb = (rest: string): boolean =>
  rest.length === 2 && isDictionaryWord(rest) && !ENDS_LIKE_ORGANISATION.test(rest);

const BEGINS_CLAUSE = /(?:^|[^\u4e00-\u9fa5A-Za-z\d]|[与和及])$/;

/** 行动领先, but not 以行动领先同行, where the firm is called by words of the language */
function placeTest(text: string, name: string) {
  const isPhrase = isMadeOfWords(name);
  return (place: TextSpan): boolean =>
    isWholeWord(text, place) &&
    !cutsLatinWord(text, place) &&
    (!isPhrase || BEGINS_CLAUSE.test(text.slice(Math.max(0, place.start - 1), place.start)));
}

/** 远山⟦同行聚⟧焦, ⟦砺岚覆盖⟧财税: a guess of the model that knows nothing of the name; but ⟦砺岚酒店⟧ */
function isMisread(text: string, match: PIIMatch, place: TextSpan): boolean {
  const { type, original, position, meta } = match;
  if (type !== 'org_name' || !isModelMatch(match) || isSureFinding(match)) return false;
  // Its box in a picture would stay as it is.
  if (isForcedFinding(match) || meta?.visualTable) return false;
  if (!spanContains(position, place)) return true;
  const goesOn = HAN.test(original.charAt(0)) && HAN.test(text.charAt(position.end));
  return goesOn && position.start === place.start && isVerb(original.slice(place.end - place.start));
}

/** With the firms that stand as headings, wherever the text calls them so. */
export function withHeadedFirms(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const headings = headingsOf(text);
  if (headings.length === 0) return [...matches];
  const known = new Set(matches.flatMap(({ type, original }) => (type === 'org_name' ? original : [])));
  const firms = firmsAmong(headings, known);
  const shown = new Set(firms.flatMap(({ places }) => places.map(({ start }) => start)));
  const isMeantHere = orgPropagationContext(text);
  const taken = new SpanIndex<PIIMatch>();
  for (const match of matches) taken.add(match.position, match);
  const added: PIIMatch[] = [];
  for (const [name, places] of findPatternMatches(text, [...new Set(firms.map((firm) => firm.name))])) {
    const isName = placeTest(text, name);
    for (const place of places) {
      if (!shown.has(place.start) && !(isMeantHere(place.start, place.end) && isName(place))) continue;
      if (taken.firstOverlapping(place, (match) => !isMisread(text, match, place))) continue;
      added.push(orgMatch(text, place, CONFIDENCE, shortFormOf(name)));
    }
  }
  const addedAt = placesOf(added);
  return [...matches.filter(({ position }) => !addedAt.overlaps(position)), ...added];
}
