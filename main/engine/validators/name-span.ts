// How far a person's name reaches that begins at a known place. Chinese writes no blanks between words, so 但小龙出庭
// has to be told from 但小龙: the dictionary that the JavaScript engine carries knows where the next word begins.

import { wordStarts } from '#main/entities/dictionary.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { words } from '#main/entities/word-matching.ts';

const HAN = /[\u4e00-\u9fa5]/;
/** Reaches past the longest name and the word behind it. */
const WINDOW = 10;

// Stand behind a name, hardly ever in one
const FUNCTION_CHARACTERS =
  '啊吧呢吗呀哦会去没才就的与及向对在于被把由给让不未已将曾并称说是系则还从到且但或这那你我他她也均以为因等骑';
const NEVER_GIVEN = new Set('都了骑的与及向对在于被把给让不未已将称说是但或也这那你我他她');
/** Verbs of legal texts that the dictionary takes apart. */
const VERBS: ReadonlySet<string> = new Set(
  words(`
    独任 家被 家里 家中 家人 名下 签收 签字 签名 签署 签订 出具 出庭 到庭 作为 作出 担任 接听 邀约 退赔 收取 收到 借给 转给 付给 驾车 持有 所有 所称 所述 涉嫌 一案 犯罪
    自愿 自行 应当 应与 应于 应向 应在 应按 应付 曾于 曾在 曾向 曾经 曾任
  `),
);
/** 被告沈某自2015年起, 书记员沈某二〇一四年 */
const DATE = /^(?:自\s?\d|自?(?:[一二][〇○]|二[零O]|一九[三四五六七八九]))/;
/** 书记员李四附：本案适用的法律条文 */
const APPENDIX = /^附(?:[：:]|本[案判]|[相有]关|法律|适用|裁判|判决)/;
const leadsOn = (text: string, start: number): boolean =>
  VERBS.has(text.slice(start, start + 2)) || beginsNextLine(text, start);

/** 学生⟦吴明于⟧ 2031 年 */
const AT_DATE = /^于[ \u3000]{0,2}(?:(?:19|20)\d\d|\d{1,2} ?月)/;

/** 审判员 ⟦沈方舟二⟧〇一四年: the name model takes the first character of the date or of the appendix along. */
export function beginsNextLine(text: string, start: number): boolean {
  const next = text.slice(start, start + 4);
  return DATE.test(next) || APPENDIX.test(next) || AT_DATE.test(text.slice(start, start + 8));
}

/** What somebody whose name is hidden does next; 某 ends most such names, but 沈某舟 is one as well. */
const BEHIND_HIDDEN_NAME =
  /^(?:[便又还共再仍遂将]|[以约](?![，,。、；）)])|附近|涉[及嫌案]|[拉扣吞](?![，,。、；）)]))/;
const HIDDEN_NAME = /^(?<name>[\u4e00-\u9fa5]{1,2}某{1,2})[\u4e00-\u9fa5]{1,2}$/;

/** ⟦沈正在⟧出差, ⟦孟急需⟧用钱: without the second half of the word the sentence can still be read. */
const SURNAME_AND_WORD = /^[\u4e00-\u9fa5](?:[正仍还现却]在|[急只仅亟]需|需要)$/;

/** Where the name ends in ⟦沈某便⟧离开, ⟦沈某某拉⟧的人, ⟦沈某涉及⟧八人 and ⟦沈正在⟧出差 */
export function hiddenNameEnd(text: string, start: number, end: number): number | undefined {
  // But 被告人任正在，男: no sentence ends behind such a word.
  if (SURNAME_AND_WORD.test(text.slice(start, end)) && /[^\s，,、；;。：:（()）]/.test(text.charAt(end)))
    return start + 2;
  const name = HIDDEN_NAME.exec(text.slice(start, end))?.groups?.name;
  const nameEnd = start + (name?.length ?? 0);
  return name && BEHIND_HIDDEN_NAME.test(text.slice(nameEnd, nameEnd + 2)) ? nameEnd : undefined;
}
/** Given names that hold such a character all the same. */
const GIVEN_NAMES: ReadonlySet<string> = new Set(
  words('向前 向东 向阳 向荣 向红 向军 向明 向党 向群 向南 向华 向辉 与时 在天'),
);
/** 游家和之妻, but 方敬之 */
const KINSHIP = /^之[父母妻夫子女兄弟姐妹]/;

// 巴特尔·苏和
const DOTTED_NAME =
  /^(?:(?![我你他她的是在和与对向被])[\u4e00-\u9fa5]){1,10}(?:\s?[·•‧・∙]\s?[\u4e00-\u9fa5]{1,10}){1,4}/;

/** Whether a word that no name holds begins at a place. */
export function isFunctionWord(text: string, start: number): boolean {
  return FUNCTION_CHARACTERS.includes(text.charAt(start)) || leadsOn(text, start);
}

/** The end of a name with several parts that begins at `start`. */
export function dottedNameEnd(text: string, start: number): number | undefined {
  const name = DOTTED_NAME.exec(text.slice(start, start + 48))?.[0];
  if (!name) return undefined;
  // 买买提·艾合买提在庭审中: nothing but the words behind it ends the last part.
  let end = start + name.search(/[^·•‧・∙]+$/) + 1;
  const longest = start + name.length;
  while (end < longest && (!isFunctionWord(text, end) || /^不[都力拉]/.test(text.slice(end, end + 2))))
    end += 1;
  return end;
}

function mayBeGiven(text: string): boolean {
  return GIVEN_NAMES.has(text) || ![...text].some((character) => NEVER_GIVEN.has(character));
}

/** The end of the name that begins with a surname at `start`; nothing when no name can begin there. */
export function personNameEnd(text: string, start: number): number | undefined {
  const window = text.slice(start, start + WINDOW);
  const surname = matchSurname(window, 'full');
  if (!surname) return undefined;
  const run = /^[\u4e00-\u9fa5]+/.exec(window)![0].length;
  const lengths = [surname.length + 2, surname.length + 1].filter(
    (length) => length <= run && mayBeGiven(window.slice(surname.length, length)),
  );
  const starts = wordStarts(window);
  const isFollowed = (length: number) => {
    const next = window.charAt(length);
    if (!HAN.test(next) && !leadsOn(window, length - 1)) return true;
    if (leadsOn(window, length)) return true;
    if (leadsOn(window, length - 1)) return false;
    if (next === '的' || KINSHIP.test(window.slice(length, length + 2))) return true;
    return starts.has(length) && (FUNCTION_CHARACTERS.includes(next) || !starts.has(length + 1));
  };
  const [long, short] = lengths;
  const length =
    lengths.find(isFollowed) ?? lengths.find((other) => starts.has(other) && !leadsOn(window, other - 1));
  if (length === undefined) return undefined;
  // 苏州澜川公司: the surname is only the beginning of a longer word.
  const isCutFromWord = !starts.has(surname.length) && [...starts].some((at) => at > 0 && at < length);
  if (isCutFromWord && length < run) return undefined;
  // 李勇和王芳, but 游家和之妻
  const joinsNames =
    length === long &&
    short !== undefined &&
    window[short] === '和' &&
    matchSurname(window.slice(length)) !== undefined;
  return start + (joinsNames ? short : length);
}
