// 贵校数理学院李青禾同学: what somebody belongs to stands right before his name, though the text names the school itself elsewhere.

import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { orgPropagationContext } from '#main/entities/organisations/org-surface-tiers.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { nameStart } from '../named-by-text/org-name-start.ts';
import { shortFormOf } from '../named-by-text/org-short-forms.ts';
import { placesOf } from '../text/span-index.ts';
import { withWholeFindings } from './whole-findings.ts';

const BEFORE = /(?<stem>[\u4e00-\u9fa5]{2,12})学院\s?$/;
const REACH = 16;
/** 贵校数理, 我校的数理 */
const OF_SCHOOL = /^.*[贵我你本该]校的?/;
/** 我们学院, 二级学院: any of them */
const NAMES_NONE =
  /^(?:[我你他她]们|[一二两三四五]个?级?|[本该各某原]|[各某]?二级|感谢|现任|来自|所在|整个|同一|其[他它]|下属|全体|独立)$/;
const CONFIDENCE = 0.88;

export function findFaculties(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const found = matches.flatMap(({ type, position }) => {
    if (type !== 'name_cn') return [];
    const before = text.slice(Math.max(0, position.start - REACH), position.start);
    const stem = BEFORE.exec(before)?.groups?.stem?.replace(OF_SCHOOL, '');
    const own = stem?.slice(nameStart(stem));
    if (!own || own.length < 2 || NAMES_NONE.test(own)) return [];
    const end = position.start - (before.length - before.trimEnd().length);
    return { start: end - own.length - '学院'.length, end };
  });
  if (found.length === 0) return [];
  const taken = placesOf(matches);
  return found.flatMap((place) =>
    taken.overlaps(place)
      ? []
      : orgMatch(text, place, CONFIDENCE, shortFormOf(text.slice(place.start, place.end))),
  );
}

const FACULTY = '[\\u4e00-\\u9fa5]{2,14}?学[院部]';
/** 青岚大学数理与统计学院, 青岚大学潮汐与泥沙重点实验室 */
const OF_UNIVERSITY = new RegExp(`大学(${FACULTY}|[\\u4e00-\\u9fa5]{4,20}重点实验室)`);
/** 砺岚机械有限公司北岭分公司 */
const OF_FIRM = /^.*(?:公司|集团|银行)([\u4e00-\u9fa5]{2,10}(?:分公司|[分支]行|办事处|研究院))$/;
/** 所在院系：数理与统计学院 */
const IN_FORM = new RegExp(`(?:院系|学院|学部|系别)[：:][ \\t]*(${FACULTY})(?![\\u4e00-\\u9fa5])`, 'g');

/** With each place of a faculty or a branch that the text names behind its university or firm, or in the field of a form. */
export function withFaculties(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const named = matches.flatMap(({ type, original }) =>
    type === 'org_name' ? ((OF_UNIVERSITY.exec(original) ?? OF_FIRM.exec(original))?.[1] ?? []) : [],
  );
  const filled = [...text.matchAll(IN_FORM)].map(([, name]) => name);
  const names = [...new Set([...named, ...filled])]
    .filter((name) => !NAMES_NONE.test(name.slice(0, -2)))
    .sort((a, b) => b.length - a.length);
  if (names.length === 0) return [...matches];
  const isMeantHere = orgPropagationContext(text);
  const places = findPatternMatches(text, names);
  const found = names.flatMap((name) =>
    places
      .get(name)!
      .filter(({ start, end }) => isMeantHere(start, end))
      .map((place) => orgMatch(text, place, CONFIDENCE, shortFormOf(name))),
  );
  return withWholeFindings(matches, found);
}
