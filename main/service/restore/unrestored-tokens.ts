// Pseudonyms that still stand in a restored document: no table knows them, or somebody has damaged them. A damaged one
// may stand for either of two people, so that none is ever guessed.
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { removeEntityTextSpaces } from '#shared/entities/identity-text.ts';
import { PSEUDONYM_TYPE_LABELS } from '#shared/entities/pseudonym-token.ts';

const LABELS = Object.values(PSEUDONYM_TYPE_LABELS).join('|');
/** 姓名001, 秦某1, 原告张某, 某公司; not 附件1 or 重要提示 */
const SHAPE = new RegExp(`^(?:(?:${LABELS})\\d{3,}|\\p{Script=Han}{0,8}某\\p{Script=Han}{0,12}\\d*)$`, 'u');
/** Not 案号2023 or 账号6222… */
const NUMBERED = new RegExp(`(?:${LABELS})0\\d\\d(?!\\d)`, 'gu');
/** [秦某1], 【 秦某1 】, 【秦某1] */
const IN_BRACKETS = /[【［[〔〖⟦][^\S\n]*([^【】［］[\]〔〕〖〗⟦⟧\n]{1,40}?)[^\S\n]*[】］\]〕〗⟧]/gu;
const ENDS_IN_NUMBER = /\p{L}\d+$/u;
const DIGIT = /\d/;

/** As they stand there, one for each place. `mappings`: from token to original. */
export function unrestoredTokensIn(text: string, mappings: Readonly<Record<string, string>>): string[] {
  const inner = new Set(
    Object.keys(mappings).map((token) => removeEntityTextSpaces(token).replace(/^【(.+)】$/s, '$1')),
  );
  // A court may have written 张某1 itself.
  const written = Object.values(mappings).join('\n');
  const restored = findPatternMatches(written, [...inner]);
  const isFree = (name: string) => !restored.get(name)?.length;
  const bare = findPatternMatches(
    text,
    [...inner].filter((name) => ENDS_IN_NUMBER.test(name) && isFree(name)),
  );
  const places = [
    ...[...text.matchAll(IN_BRACKETS)].filter(([, name]) => {
      const compact = removeEntityTextSpaces(name);
      return (inner.has(compact) && isFree(compact)) || (SHAPE.test(compact) && !written.includes(name));
    }),
    ...[...text.matchAll(NUMBERED)].filter(([name]) => !written.includes(name)),
  ].map(({ 0: { length }, index }) => ({ start: index, end: index + length }));
  places.push(...[...bare.values()].flat().filter(({ end }) => !DIGIT.test(text[end] ?? '')));

  const tokens: string[] = [];
  let taken = 0;
  for (const { start, end } of places.sort((a, b) => a.start - b.start || b.end - a.end)) {
    if (start < taken) continue;
    tokens.push(text.slice(start, end));
    taken = end;
  }
  return tokens;
}
