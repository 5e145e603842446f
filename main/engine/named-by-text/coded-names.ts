// 钱X25400元, where 钱X2 is somebody: a judgment that calls its people by a letter and a digit lists what each of them has lost, and
// leaves nothing between the name and the sum.

import { listedSum } from '#main/engine/amounts/contract-amounts.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { overlapFinder } from '../text/overlap-finder.ts';
import { asIntroduced, CONFIDENCE, nameMatch } from './named-people.ts';

const CODED_NAME = /^[\u4e00-\u9fa5]{1,2}[XＸ×]\d{0,2}$/;
const WITH_SUM =
  /(?<name>[\u4e00-\u9fa5][XＸ×])(?<digits>\d{3,9}(?:,\d{3})*(?:\.\d{1,2})?)(?<unit>[余多]?万?元)?(?![\dA-Za-z])/g;
const LONGEST_CODE = 2;
const REPLACED: ReadonlySet<string> = new Set(['name_cn', 'contract_amount']);

export function withCodedNames(text: string, matches: PIIMatch[]): PIIMatch[] {
  const coded = new Set<string>();
  for (const { type, original, position } of matches)
    if (type === 'name_cn' && CODED_NAME.test(original) && !/\d/.test(text.charAt(position.end)))
      coded.add(original);
  if (coded.size === 0) return matches;
  const overlapping = overlapFinder(matches, ({ position }) => position);
  const replaced = new Set<PIIMatch>();
  const added: PIIMatch[] = [];
  for (const { index: start, 0: whole, groups } of text.matchAll(WITH_SUM)) {
    const { name, digits, unit } = groups!;
    if (!matchSurname(name, 'full')) continue;
    const code = codeOf(name, digits, coded);
    // 吴X319900 may be anything where nobody is called 吴X3.
    if (code === 0 && !unit) continue;
    const position = { start, end: start + whole.length };
    const found = overlapping(position);
    // 欧阳X5 begins before 阳X5000元.
    const isWithin = (match: PIIMatch) => match.position.start >= start && match.position.end <= position.end;
    if (!found.every((match) => REPLACED.has(match.type) && !isForcedFinding(match) && isWithin(match)))
      continue;
    for (const match of found) replaced.add(match);
    const end = start + name.length + code;
    added.push(
      asIntroduced(nameMatch(text, { start, end }, CONFIDENCE.bounded, 'role_line')),
      listedSum(text, { start: end, end: position.end }, 0.9),
    );
  }
  return added.length === 0 ? matches : [...matches.filter((match) => !replaced.has(match)), ...added];
}

/** How many of the digits belong to a name that the text knows elsewhere; a sum doesn't begin with 0. */
function codeOf(name: string, digits: string, coded: ReadonlySet<string>): number {
  for (let length = LONGEST_CODE; length > 0; length--)
    if (coded.has(name + digits.slice(0, length)) && /^[1-9]\d/.test(digits.slice(length))) return length;
  return 0;
}
