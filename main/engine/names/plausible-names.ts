// Whether a text can be a name at all. Where it stands decides the rest.

import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { isTransliteratedName } from '#main/entities/people/transliterated-names.ts';
import { BlacklistManager } from '#main/entities/word-lists.ts';
import { isFunctionWord } from '../validators/name-span.ts';
import {
  holdsWordOfNoName,
  isPersonNameNoise,
  isPlausibleNameToken,
  isValidPersonName,
} from '../validators/person-name.ts';
import { BEGINS_WITH_REGION } from './bounds/org-name-start.ts';
import { TITLES } from './roles.ts';

/** Surnames that begin many more sentences than names. */
export const SENTENCE_SURNAMES =
  '向于经应和全时成能从有相关同须别常单都空连通支管解公充随依降初原达补占种起但望居终暨尚养';

/** 申报金额: the heading of the next column. */
export function isMadeOfWords(text: string): boolean {
  return wordsOf(text).every(({ word }) => word.length > 1);
}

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
