// Pseudonyms that still stand in a restored document: no table knows them, or somebody has damaged them. A damaged one
// may stand for either of two people, so that none is ever guessed.

import { pseudonymSpelling } from '#main/entities/pseudonym-spelling.ts';
import type { PseudonymMappingTable } from '#main/storage/pseudonym-tables/table.ts';
import { isDistinctPseudonym, TELLS_ITSELF } from '#shared/entities/distinct-pseudonym.ts';
import { foldFullWidth, normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { PSEUDONYM_TYPE_LABELS } from '#shared/entities/pseudonym-token.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import type { RestoreStats } from '#shared/pseudonym-table.ts';
import { textOf } from '#shared/unknown-values.ts';

const LABELS = Object.values(PSEUDONYM_TYPE_LABELS).join('|');
/** What converters to traditional characters make of 联系 and 代码. */
const OTHER_LABELS = '联络|程式码';
/** 姓名001, 姓名一, 秦某1, 原告张某, 某公司; not 附件1 or 重要提示 */
const SHAPE = new RegExp(
  `^(?:(?:${LABELS}|${OTHER_LABELS})(?:\\d+|[一二三四五六七八九十]+)|(?:\\p{Script=Han}{0,8}|[A-Za-z]{1,20})某(?:\\p{Script=Han}{0,12}|[A-Za-z]{1,20})\\d*)$`,
  'u',
);
/** What translations make of them: Name001, ORG 001, Qin Mou 1, Party A Mou Company; not Annex 1 or Amount */
const LATIN_SHAPE =
  /^[\p{Script=Latin} .'_-]{3,40}0\d\d$|^(?=[\p{Script=Latin} .'_\d-]+$).*(?:Mou(?!\p{Ll})|\p{L}mou ?\d)/u;
/** Not 案号2023 or 账号6222… */
const NUMBERED = new RegExp(`(?:${LABELS})0\\d\\d(?!\\d)`, 'gu');
/** [秦某1], 【 秦某1 】, 【秦某1], and one that a line end parts */
const IN_BRACKETS = /[【［[〔〖⟦]([^【】［］[\]〔〕〖〗⟦⟧]{1,40})[】］\]〕〗⟧]/gu;
/** "【**姓名001**】", "【机构\\_002】" */
const MARKUP = /[*_~`>\\-]/g;
const GOES_ON = /[\d某]/;
/** Tom Leeson is not Tom Lee. */
const LONGER_WORD = /^\p{Script=Latin}{2}$/u;
/** What an assistant calls 【原告张某】 for short. */
const WITHOUT_ROLE = /\p{Script=Han}某\d*$/u;

/** By which a document was restored. */
type RestoredBy = Pick<PseudonymMappingTable, 'mappings' | 'occurrences' | 'foreignTokens'>;

const spellingOf = (token: string) => pseudonymSpelling(normalizeEntityIdentityText(token));

/** Of a restored document; without its text nobody can say whether something is left. */
export function leftIn(
  text: string | undefined,
  table: RestoredBy,
): Pick<RestoreStats, 'residual_tokens' | 'is_unchecked' | 'has_others_tokens'> {
  if (text === undefined) return { residual_tokens: [], is_unchecked: true };
  const left = unrestoredTokensIn(text, table);
  const foreign = new Set(table.foreignTokens?.map(spellingOf));
  const hasOthers = left.some((token) => foreign.has(spellingOf(token)));
  return { residual_tokens: left, ...(hasOthers && { has_others_tokens: true }) };
}

/** As they stand there, one for each place. */
export function unrestoredTokensIn(
  text: string,
  { mappings, occurrences, foreignTokens: foreign = [] }: RestoredBy,
): string[] {
  const inner = new Set(
    [...Object.keys(mappings), ...foreign].map((token) => spellingOf(token).replace(/^【(.+)】$/s, '$1')),
  );
  const read = pseudonymSpelling(text);
  // A court may have written 张某1 itself, for somebody who has his full name at other places.
  const atPlaces = Array.isArray(occurrences) ? occurrences.map((place) => textOf(place?.original)) : [];
  const canonical = pseudonymSpelling(Object.values(mappings).join('\n'));
  const written = `${canonical}\n${pseudonymSpelling([...new Set(atPlaces)].join('\n'))}`;
  // 甲, which left without brackets
  const words = Object.keys(mappings).filter((token) => /\p{L}/u.test(token) && !isDistinctPseudonym(token));
  const named = [...words, ...foreign.filter((token) => !token.startsWith('【'))];
  const telling = [...[...inner].filter((name) => TELLS_ITSELF.test(name)), ...named.map(pseudonymSpelling)];
  const shortOf = (name: string) => WITHOUT_ROLE.exec(name)?.[0];
  const short = telling.flatMap((name) => shortOf(name) ?? []);
  const restored = findPatternMatches(written, [...inner, ...short]);
  // 【原告张某某】 stands for its 张某某, before which it has 原告 anyway.
  const isFree = (name: string) =>
    ![name, shortOf(name)].some((form) => form !== undefined && restored.get(form)?.length);
  // 秦某１
  const folded = foldFullWidth(read);
  const bare = findPatternMatches(folded, [...telling, ...short].filter(isFree));
  const looksLikeOne = (name: string, compact: string) =>
    SHAPE.test(compact) || LATIN_SHAPE.test(name.trim());
  const places = [
    ...[...read.matchAll(IN_BRACKETS)].filter(([, name]) => {
      const compact = normalizeEntityIdentityText(name).replace(MARKUP, '');
      return (
        (inner.has(compact) && isFree(compact)) || (looksLikeOne(name, compact) && !canonical.includes(name))
      );
    }),
    ...[...read.matchAll(NUMBERED)].filter(([name]) => !written.includes(name)),
  ].map(({ 0: { length }, index }) => ({ start: index, end: index + length }));
  const isWhole = ({ start, end }: TextSpan) =>
    !GOES_ON.test(folded[end] ?? '') &&
    !LONGER_WORD.test(folded.slice(Math.max(0, start - 1), start + 1)) &&
    !LONGER_WORD.test(folded.slice(end - 1, end + 1));
  places.push(...[...bare.values()].flat().filter(isWhole));

  const tokens: string[] = [];
  let taken = 0;
  for (const { start, end } of places.sort((a, b) => a.start - b.start || b.end - a.end)) {
    if (start < taken) continue;
    tokens.push(text.slice(start, end));
    taken = end;
  }
  return tokens;
}
