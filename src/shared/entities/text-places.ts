// Where a text stands, however the place writes it: a document, a cell and a line of a picture are searched alike.
import { normalizeRuleMatchText, ruleFormOf } from '../user-rules/rule-match-text.ts';
import { normalizeEntityIdentityText } from './identity-text.ts';
import { isShortCode, standsAlone } from './occurrence-boundaries.ts';
import type { TextSpan } from './pii-match.ts';

function offsetsOf(text: string, count: number): Uint32Array {
  const offsets = new Uint32Array(count);
  let next = 0;
  for (let at = 0; at < text.length; at++) if (ruleFormOf(text.charAt(at))) offsets[next++] = at;
  return offsets;
}

/** "ace" is a part of "PALACE" by chance. Whoever wants one writes it as it stands there. */
function isPartOfWord(text: string, span: TextSpan, wanted: string): boolean {
  if (!isShortCode(wanted) || standsAlone(text, span)) return false;
  return (
    normalizeEntityIdentityText(text.slice(span.start, span.end)) !== normalizeEntityIdentityText(wanted)
  );
}

/** Made once for a text that is searched for many others. Overlapping places count. */
export function textPlaces(text: string): (wanted: string) => TextSpan[] {
  const form = normalizeRuleMatchText(text);
  let offsets: Uint32Array | undefined;
  return (wanted) => {
    const places: TextSpan[] = [];
    const own = normalizeRuleMatchText(wanted);
    if (!own) return places;
    for (let at = form.indexOf(own); at >= 0; at = form.indexOf(own, at + 1)) {
      offsets ??= offsetsOf(text, form.length);
      const place = { start: offsets[at], end: offsets[at + own.length - 1] + 1 };
      if (!isPartOfWord(text, place, wanted.trim())) places.push(place);
    }
    return places;
  };
}
