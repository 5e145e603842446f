// Several people sign behind one label, and of a name in a running hand recognition may lose the surname: 签名：林晓舟、沈岚、口木子文.
// Beside a name that was found, whatever else stands there is one too.
import { nameMatch } from '#main/engine/names/matches.ts';
import { isMadeOfWords } from '#main/engine/names/plausible-names.ts';
import { TITLES } from '#main/engine/names/roles.ts';
import { wordsOf } from '#main/entities/dictionary.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

/** 授权人（全体队员签名）：, up to the end of the line or the next label */
const SIGNED = /(?:签名|签字)[^\n：:]{0,6}[：:](?<names>[^\n：:]+)(?<next>[：:]?)/g;
const NEXT_LABEL = /[^\s、，,]+$/;
const PIECE = /[\p{L}\d]{2,5}(?![\p{L}\d])/gu;
/** 2026年7, 年月日 */
const DATE = /\d\s*[年月日号]|^[年月日]/;
/** 见证人, 委托方 */
const ROLE = /[人员者方章]$/;
/** 不同意, 已核实, 一式两份, 财务部: what else is written there. But 未建国同意 names somebody. */
const REMARK =
  /^(?:(?:[已不均未经无没有本人以上]|情况|内容)*(?:核实|属实|同意|异议|到场|[按捺]?手印|[加盖公]*章|代签)|一式|..+[处部]$)/;
const CONFIDENCE = 0.86;

export function withSignedNames(text: string, matches: PIIMatch[]): PIIMatch[] {
  const added = [...text.matchAll(SIGNED)].flatMap(({ 0: line, index, groups = {} }) => {
    const names = groups.next ? groups.names.replace(NEXT_LABEL, '') : groups.names;
    const start = index + line.length - groups.next.length - groups.names.length;
    const found = matches.filter(
      ({ position }) => position.start < start + names.length && position.end > start,
    );
    if (!found.some(({ type }) => type === 'name_cn')) return [];
    const left = names.split('');
    for (const { position } of found)
      left.fill(' ', Math.max(0, position.start - start), position.end - start);
    return [...left.join('').matchAll(PIECE)].flatMap(({ 0: piece, index: at }) => {
      const span = { start: start + at, end: start + at + piece.length };
      return mayBeName(piece) ? nameMatch(text, span, CONFIDENCE, 'name_consistency_propagation') : [];
    });
  });
  return added.length > 0 ? [...matches, ...added] : matches;
}

function mayBeName(piece: string): boolean {
  if (!/\p{Script=Han}/u.test(piece) || DATE.test(piece)) return false;
  if (REMARK.test(piece) || TITLES.includes(piece)) return false;
  if (isPlausibleShortName(piece)) return true;
  const words = wordsOf(piece);
  const isWord = words.length === 1 || (words[0].word.length > 1 && ROLE.test(piece));
  return !isWord && !(piece.length > 3 && isMadeOfWords(piece));
}
