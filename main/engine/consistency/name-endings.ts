// ⟦青州大学读大学⟧, ⟦北岭精选⟧课程 beside 北岭大学: the name model reads on behind the name of a school or a firm, into the words that
// say who or what is there.

import { wordsOf } from '#main/entities/dictionary.ts';
import { isForcedFinding, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isKindOfFirm } from '../finishing/no-firms.ts';
import { ENDS_LIKE_ORGANISATION } from '../named-by-text/doubtful-organisations.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { withoutNeighbours } from '../validators/org-neighbours.ts';

/** 读大学, 大一学生, but not 学生会 */
const BEHIND_SCHOOL =
  /(?<=..(?:大学|学院|中学|学校|[院系]))(?:就?读.{0,4}|(?:大[一二三四]|研[一二三]|本科|硕士|博士|在读|毕业){0,2}(?:学生|新生|同学|毕业生|研究生)|副?教授|讲师|[\u4e00-\u9fa5]{0,8}(?:硕士|博士|学士))$/;
/** 青禾官网: its page isn't the firm. Earlier than here, the short name alone might count as a guess. */
const PAGE = /(?<=[\u4e00-\u9fa5]{2})(?:官方网站|官网|网站|公众号)$/;
/** 青州市劳动保⟧障监察大队, but not 劳动保⟧障和海州市公安局 */
const CUT_WORD = /^障(?:(?:(?![和与及])[\u4e00-\u9fa5]){0,6}?(?:[局厅站]|中心|[大支]队|机构))?/;
/** 云岭彝族回⟧族乡广场, and the model may as well read on to 族乡广⟧场: a township whose people are in its name */
const TOWNSHIP =
  /^[\u4e00-\u9fa5]{1,4}(?:[\u4e00-\u9fa5]{1,4}族){1,3}乡(?![村愁亲情音土])(?:(?:人民)?政府|卫生院|(?:中心|民族)?[中小]学)?/;
const LONGEST_TOWNSHIP = 24;
/** 青州大学⟧北岭函授站 */
const OUTPOST =
  /(?:大学|学[院校部]|本部|中心)⟧(?:学习中心)?(?:(?![与和及或各在的设建开办负承管])[\u4e00-\u9fa5]){2,6}(?:服务站|函授站|教学点|学习中心)(?![\u4e00-\u9fa5])/;
const OUTPOST_REACH = 16;
const SHORTEST = 2;
const LONGEST = 4;
const REACH = 6;

const isMadeOfWords = (text: string): boolean => wordsOf(text).every(({ word }) => word.length > 1);

/** 北岭 of 北岭大学 and 北岭贸易有限公司 */
function ownWordsOf(matches: readonly PIIMatch[]): ReadonlySet<string> {
  const found = new Set<string>();
  for (const { type, original } of matches) {
    if (
      type !== 'org_name' ||
      !hasOrgSuffix(original) ||
      isKindOfFirm(original) ||
      !/^[\u4e00-\u9fa5]{4,}$/.test(original)
    )
      continue;
    for (let length = SHORTEST; length <= LONGEST && length < original.length - 1; length++)
      if (isMadeOfWords(original.slice(length))) found.add(original.slice(0, length));
  }
  return found;
}

/** Where the words behind 北岭 go on with the sentence: 北岭学生互 before 动 */
function ownEnd(text: string, { start, end }: TextSpan, own: ReadonlySet<string>): number {
  for (let length = SHORTEST; length <= LONGEST && start + length < end; length++) {
    if (!own.has(text.slice(start, start + length))) continue;
    const rest = wordsOf(text.slice(start + length, end + REACH)).filter(
      ({ index }) => start + length + index < end,
    );
    const goesOn = /[\u4e00-\u9fa5]/.test(text.charAt(end));
    if (goesOn && rest.every(({ word }) => word.length > 1)) return start + length;
  }
  return end;
}

/** 云帆有限公司⟧ 公司税号, and 代理人：李⟧ above the number of the page */
const INTO_NEXT_FIELD: Readonly<Record<string, RegExp>> = {
  org_name: /(?<=有限(?:责任)?公司)\s?公司$/,
  name_cn: /(?<=^[\u4e00-\u9fa5]{1,4})[ \t]*\r?\n\s*\d{1,3}$/,
};

function withoutNextField(text: string, match: PIIMatch): PIIMatch {
  const { type, original, position, meta } = match;
  const tail = INTO_NEXT_FIELD[type]?.exec(original)?.[0];
  if (!tail || isForcedFinding(match) || meta?.visualTable || !text.startsWith(original, position.start))
    return match;
  const name = original.slice(0, -tail.length);
  const masked = generateMaskedText(type, name);
  return { ...match, original: name, masked, position: { ...position, end: position.end - tail.length } };
}

/** 云帆酒店(海宁路店⟧) and 云帆集团（⟧融家事业部） */
function withWholeBracket(text: string, match: PIIMatch): PIIMatch {
  const { type, original, position, confidence, meta } = match;
  if (type !== 'org_name' || isForcedFinding(match) || meta?.visualTable) return match;
  const opened = original.search(/[（(][^（()）]*$/);
  if (opened < 0 || !text.startsWith(original, position.start)) return match;
  const isBare = opened === original.length - 1;
  const end = isBare ? position.end - 1 : position.end + 1;
  if (!isBare && !/[）)]/.test(text.charAt(position.end))) return match;
  return end > position.start ? orgMatch(text, { start: position.start, end }, confidence, meta) : match;
}

export function withoutRunOns(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const own = ownWordsOf(matches);
  return matches.map((found) => {
    const match = withWholeBracket(text, withoutNextField(text, found));
    const { type, original, position, meta } = match;
    // Its box in a picture would stay as it is.
    if (type !== 'org_name' || isForcedFinding(match) || meta?.visualTable) return match;
    if (!text.startsWith(original, position.start)) return match;
    const township =
      original.includes('族') &&
      TOWNSHIP.exec(text.slice(position.start, position.start + LONGEST_TOWNSHIP))?.[0];
    // 云岭彝族回族乡广, but whole is 云岭彝族回族乡阿朵民宿
    const isCut = township && (township.length > original.length || township.length === original.length - 1);
    if (isCut && !ENDS_LIKE_ORGANISATION.test(original))
      return orgMatch(text, { ...position, end: position.start + township.length }, match.confidence, meta);
    const outpost = OUTPOST.exec(
      `${original.slice(-2)}⟧${text.slice(position.end, position.end + OUTPOST_REACH)}`,
    )?.[0];
    const rest =
      outpost?.replace(/^.*⟧/, '') ??
      (original.endsWith('保') && CUT_WORD.exec(text.slice(position.end, position.end + 9))?.[0]);
    if (rest) return orgMatch(text, { ...position, end: position.end + rest.length }, match.confidence, meta);
    const alone = withoutNeighbours(text, position);
    if (alone.start > position.start || alone.end < position.end)
      return orgMatch(text, alone, match.confidence, meta);
    const tail = (BEHIND_SCHOOL.exec(original) ?? PAGE.exec(original))?.[0].length ?? 0;
    const isGuess =
      tail === 0 && original.length <= 8 && !isSureFinding(match) && !ENDS_LIKE_ORGANISATION.test(original);
    const end = isGuess ? ownEnd(text, position, own) : position.end - tail;
    return end === position.end
      ? match
      : orgMatch(text, { start: position.start, end }, match.confidence, meta);
  });
}
