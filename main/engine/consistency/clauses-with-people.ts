// ⟦沈岚帮助任远支付⟧律师费, ⟦任远等三人提出改聘会计师事务所⟧: the name model takes a whole clause for a firm, because its last word may end
// the name of one, and so hides who acts in it.

import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isKindOfFirm } from '../finishing/no-firms.ts';
import { findLegalForms, orgMatch } from '../named-by-text/named-organisations.ts';
import { nameMatch } from '../named-by-text/named-people.ts';

/** Most firms show at once that they are no clause. */
const MAY_BE_CLAUSE = /(?:等.{1,3}[人名]|帮助|整理|提出|要求|报告).*(?:银行|事务所|公司)$|支付$/;
/** 沈岚⟧为任远支付, but neither 沈岚⟧律师事务所 nor 沈岚⟧为民银行 */
const ACTS =
  /^(?:等[一二两三四五六七八九十\d]{1,3}[人名]|(?:帮助|代替?|替|为)[\u4e00-\u9fa5]{2,4}支付$|支付$|帮助|整理|提出|要求(?!银行)|报告)/;
const STEPS =
  '等[一二两三四五六七八九十\\d]{1,3}[人名]|帮助|整理|提出|要求|报告|更换|改聘|改为|聘请|委托|[为由向]';
/** 等两人提出改聘 before the office */
const LEAD = new RegExp(`^(?:${STEPS})+`);
/** What may stand around them: of 沈岚帮助青禾公司支付 the firm would else be readable. */
const OTHER_WORDS = new RegExp(`^(?:${STEPS}|[替代和与、]|支付|(?:会计师|律师)事务所)*$`);
const PERSON = /^[\u4e00-\u9fa5]{2,4}$/;
const CONFIDENCE = 0.9;

/** Each of the known people in a clause, in which at least one of them acts. */
function peopleIn(clause: string, people: readonly string[]): TextSpan[] {
  const found = people
    .flatMap((name) => {
      const start = clause.indexOf(name);
      return start < 0 ? [] : { start, end: start + name.length };
    })
    .toSorted((a, b) => a.start - b.start || b.end - a.end);
  return found.some(({ end }) => ACTS.test(clause.slice(end)))
    ? found.filter(({ start }, at) => start >= (found[at - 1]?.end ?? 0))
    : [];
}

/** Whether a clause holds more than known people, the firms behind them and what they do. */
function hidesOthers(
  clause: string,
  people: readonly TextSpan[],
  rest: number,
  firms: readonly PIIMatch[],
): boolean {
  const between = people.map(({ start }, at) => clause.slice(people[at - 1]?.end ?? 0, start));
  const behind = firms.reduce((left, { original }) => left.replace(original, ''), clause.slice(rest));
  return [...between, behind].some((words) => !OTHER_WORDS.test(words) && !isKindOfFirm(words));
}

/** With the people alone, and whatever firm stands behind them. */
export function withoutClauses(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  let known: readonly string[] | undefined;
  return matches.flatMap((match) => {
    const { type, original, position, meta } = match;
    // Its box in a picture would stay as it is.
    if (type !== 'org_name' || !MAY_BE_CLAUSE.test(original) || isForcedFinding(match) || meta?.visualTable)
      return match;
    known ??= [
      ...new Set(
        matches.flatMap((other) =>
          other.type === 'name_cn' && PERSON.test(other.original) ? other.original : [],
        ),
      ),
    ];
    const people = peopleIn(original, known);
    if (people.length === 0 || !text.startsWith(original, position.start)) return match;
    const { start } = position;
    const last = people.at(-1)!.end;
    const rest = last + (LEAD.exec(original.slice(last))?.[0].length ?? 0);
    const firms = findLegalForms(original.slice(rest));
    if (hidesOthers(original, people, rest, firms)) return match;
    return [
      ...people.map((place) =>
        nameMatch(text, { start: start + place.start, end: start + place.end }, CONFIDENCE, 'nickname'),
      ),
      ...firms.map(({ position: place, confidence, meta: shown }) =>
        orgMatch(
          text,
          { start: start + rest + place.start, end: start + rest + place.end },
          confidence,
          shown,
        ),
      ),
    ];
  });
}
