// Whether a text can be a name at all. Where it stands decides the rest.

import { BEGINS_WITH_REGION } from '#main/engine/names/bounds/org-name-start.ts';
import { SENTENCE_SURNAMES } from '#main/engine/names/plausible-names.ts';
import { ROLES, TITLES } from '#main/engine/names/roles.ts';
import { isFunctionWord } from '#main/engine/validators/name-span.ts';
import {
  holdsWordOfNoName,
  isPersonNameNoise,
  isPlausibleNameToken,
  isValidPersonName,
} from '#main/engine/validators/person-name.ts';
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { isTransliteratedName } from '#main/entities/people/transliterated-names.ts';
import { BlacklistManager } from '#main/entities/word-lists.ts';

// 给儿子买婚房
const PURCHASE = /^买.{0,2}[房车票药菜货酒烟单]$/;

// 牧仁，蒙古族，台胞证号06123456; 姓名 覃玉梅 性别女 民族壮; 候选人姓名 得赞成票
const PERSONAL_DATA = /..[族号]$|用名$|票数?$|^(?:性别|民族|年龄|籍贯|国籍|学历|职业|婚姻|出生|住址)/;

/** 被告同意吗 */
const ASKS = /[吗呢吧啊嘛]$/;

export function isName(text: string): boolean {
  if (PURCHASE.test(text) || PERSONAL_DATA.test(text) || ASKS.test(text)) return false;
  // 被告向法官陈述
  if (SENTENCE_SURNAMES.includes(text[0]) && TITLES.includes(text.slice(1))) return false;
  if (isTransliteratedName(text) && !isDictionaryWord(text)) return true;
  const { combinedNameBlacklist } = BlacklistManager.getInstance();
  if (!isPlausibleNameToken(text) || isPersonNameNoise(text) || combinedNameBlacklist.has(text)) return false;
  if (isValidPersonName(text, combinedNameBlacklist, true)) return true;
  return matchSurname(text, 'full') !== undefined && !holdsWordOfNoName(text) && !isDictionaryWord(text);
}

/** 老边, 宜昌市第一: two characters that make no word, or a place with its unit. */
export function isProperName(stem: string): boolean {
  if (stem.length < 2 || stem.length > 16 || /[这那该某哪几]/.test(stem)) return false;
  const parts = wordsOf(stem);
  const isSingle = (at: number) => parts[at]?.word.length === 1 && !isFunctionWord(parts[at].word, 0);
  if (stem.length > 3 && BEGINS_WITH_REGION.test(stem)) return true;
  return (
    /^[\u4e00-\u9fa5]{2,8}?[省市县]/.test(stem) || parts.some((_, at) => isSingle(at) && isSingle(at + 1))
  );
}

const ROLE_AT_END = new RegExp(`(?:${ROLES.join('|')})$`);
const LONGEST_ROLE = 8;

/** Whether a role, a mark or nothing stands before a place, so that a name may begin there. */
export function mayBeginName(text: string, start: number): boolean {
  const before = text.slice(Math.max(0, start - LONGEST_ROLE), start);
  return !/[\u4e00-\u9fa5]/.test(before.at(-1) ?? '') || ROLE_AT_END.test(before);
}
