// 与美岳、Kirmo、恒斐系统对接: who stands in a list of firms is one of them, also where the name model has passed over it.

import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { placesOf } from '../text/span-index.ts';
import { isProgram } from '../validators/org-noise.ts';
import { NAME_NOISE } from '../validators/person-name.ts';
import { orgMatch } from './named-organisations.ts';

const LIKELY = 0.85;
const CONFIDENCE = 0.88;
/** Kirmo, TechBridge */
const LATIN_NAME = /^[A-Z][A-Za-z]{2,20}(?: [A-Z][A-Za-z]{1,20})?(?![A-Za-z\d.@+#/-])/;
/** 岚禾购 in 砺岚优选、岚禾购、远山团购等企业 */
const SHORT_NAME = /^[\u4e00-\u9fa5]{2,5}(?=、)/;
const REACH = 48;

/** 质量 between two firms is no third one. */
const hasOwnWord = (name: string): boolean =>
  !isDictionaryWord(name) && wordsOf(name).some(({ word }) => word.length === 1);

/** The brands and short names that follow a firm in its list. */
export function findListedFirms(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = placesOf(matches);
  const firms = matches.filter(({ type, confidence }) => type === 'org_name' && confidence >= LIKELY);
  const ends = new Set(firms.map(({ position }) => position.end));
  // 恒斐系统, where 恒斐 is a firm at another place
  const known = new Map<number, TextSpan>();
  for (const places of findPatternMatches(text, [...new Set(firms.map(({ original }) => original))]).values())
    for (const place of places)
      if (place.end > (known.get(place.start)?.end ?? 0)) known.set(place.start, place);
  const found: PIIMatch[] = [];
  for (const { index } of text.matchAll(/、/g)) {
    if (!ends.has(index)) continue;
    const start = index + 1;
    const item = text.slice(start, start + REACH);
    const short = SHORT_NAME.exec(item)?.[0];
    const name = short ?? LATIN_NAME.exec(item)?.[0];
    const isFirm = short
      ? known.has(start + short.length + 1) && hasOwnWord(short)
      : name && !isProgram(name) && !NAME_NOISE.has(name);
    const span = known.get(start) ?? (name && isFirm ? { start, end: start + name.length } : undefined);
    if (!span || taken.overlaps(span)) continue;
    ends.add(span.end);
    found.push(orgMatch(text, span, CONFIDENCE, { source: 'org_short_form' }));
  }
  return found;
}
