// 沈青、周沈一禾、李知秋: who has the surnames of both parents has a name of four characters. The model cuts it or misses it, and
// the people beside it in the list show who is meant.

import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { asIntroduced, nameMatch } from '../named-by-text/named-people.ts';
import { isLongName } from '../named-by-text/people-among-people.ts';
import { SpanIndex } from '../text/span-index.ts';

const ITEM =
  /(?<=(?:^|[、，,；;/／])[ \t\u3000]{0,4})[\u4e00-\u9fa5]{4}(?=[ \t\u3000]{0,4}(?:[、，,；;/／]|$))/gm;
const BEFORE = /[\u4e00-\u9fa5](?=[ \t\u3000]{0,4}[、，,；;/／][ \t\u3000]{0,4}$)/;
const BEHIND = /(?<=^[ \t\u3000]{0,4}[、，,；;/／][ \t\u3000]{0,4})[\u4e00-\u9fa5]/;
const REACH = 10;
const CONFIDENCE = 0.87;

export function withLongNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const names = new SpanIndex<PIIMatch>();
  const taken = new SpanIndex<PIIMatch>();
  for (const match of matches) (match.type === 'name_cn' ? names : taken).add(match.position, match);
  const isPerson = (at: number) => names.overlaps({ start: at, end: at + 1 });
  const widened = new Map<PIIMatch, PIIMatch>();
  const added: PIIMatch[] = [];
  for (const { 0: name, index: start } of text.matchAll(ITEM)) {
    const span: TextSpan = { start, end: start + name.length };
    const from = Math.max(0, start - REACH);
    const before = BEFORE.exec(text.slice(from, start));
    const behind = BEHIND.exec(text.slice(span.end, span.end + REACH));
    const beside = [...(before ? [from + before.index] : []), ...(behind ? [span.end + behind.index] : [])];
    if (beside.length === 0 || !beside.every(isPerson) || !isLongName(name) || taken.overlaps(span)) continue;
    const known = names.firstOverlapping(span);
    if (known && (known.position.start !== start || known.position.end >= span.end || isForcedFinding(known)))
      continue;
    const whole = asIntroduced(nameMatch(text, span, CONFIDENCE, 'nickname'));
    if (known) widened.set(known, whole);
    else added.push(whole);
  }
  return [...matches.map((match) => widened.get(match) ?? match), ...added];
}
