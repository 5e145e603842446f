// 青禾海桐⟧花园一期 at one place and 青禾海桐花⟧园一期 at another: owners write of their estate by a name that the name model cuts anywhere.
// All places of it go on with the same characters, up to one with which estates end.

import { propagatedOrg } from '#main/engine/consistency/org-consistency.ts';
import { withWholeFindings } from '#main/engine/consistency/whole-findings.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';

const OF_OWNERS = /业主|楼盘|交房|购房|小区/;
const NAME = /^[\u4e00-\u9fa5]{3,10}$/;
/** With what an estate's name ends; but neither 青州市政府 nor 青州城管, and not the words of a sentence: 青禾海川的一期, 青禾海川开发一期 */
const REST =
  /^(?:(?!开发|承建|工程|项目|工地|楼盘|交[付房]|业主|[的在就与及对从到于已把被给是没售卖买盖欠停购])[\u4e00-\u9fa5]){0,5}?(?:(?:花园|家园|华庭|豪庭|公寓|新村|雅居|广场|公馆|国际|新城|[苑邸墅郡轩湾]|(?<!政)府|城(?![市管区乡建投镇关中东南西北]))[一二三四五六七八九十]?期?|[一二三四五六七八九十]期)/;
const LONGEST_REST = 8;
const CONFIDENCE = 0.88;

/** As a pattern that also finds it over the end of a line */
const anywhere = (name: string): RegExp => new RegExp([...name].join('\\s?'), 'g');

function wholeName(text: string, name: string): string | undefined {
  const rests = [...text.matchAll(anywhere(name))].map(({ 0: place, index }) =>
    withoutSpace(text.slice(index + place.length, index + place.length + 2 * LONGEST_REST)),
  );
  if (rests.length < 2) return undefined;
  let shared = 0;
  while (shared < LONGEST_REST && rests.every((rest) => rest[shared] && rest[shared] === rests[0][shared]))
    shared++;
  const rest = REST.exec(rests[0].slice(0, shared))?.[0];
  return rest && name + rest;
}

/** Also without the town before it: 海桐花园一期, where the text speaks of 青禾市 */
function namesOf(text: string, whole: string): string[] {
  const town = whole.slice(0, 2);
  const isInTown = whole.length > 5 && [...'市县区'].some((kind) => text.includes(town + kind));
  return isInTown ? [whole, whole.slice(2)] : [whole];
}

export function withWholeEstates(text: string, matches: PIIMatch[]): PIIMatch[] {
  if (!OF_OWNERS.test(text)) return matches;
  const cut = matches.filter(({ type, original }) => type === 'org_name' && NAME.test(original));
  const names = new Set(
    [...new Set(cut.map(({ original }) => original))].flatMap((name) => {
      const whole = wholeName(text, name);
      return whole ? namesOf(text, whole) : [];
    }),
  );
  const found = [...names]
    .sort((a, b) => b.length - a.length)
    .flatMap((name) =>
      [...text.matchAll(anywhere(name))].map(({ 0: place, index }) =>
        propagatedOrg(text, name, { start: index, end: index + place.length }, CONFIDENCE, {
          source: 'org_consistency_propagation',
        }),
      ),
    );
  return withWholeFindings(matches, found);
}
