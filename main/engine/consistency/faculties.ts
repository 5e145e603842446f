// 贵校数理学院李青禾同学: what somebody belongs to stands right before his name, though the text names the school itself elsewhere.

import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { nameStart } from '../named-by-text/org-name-start.ts';
import { shortFormOf } from '../named-by-text/org-short-forms.ts';
import { placesOf } from '../text/span-index.ts';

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
