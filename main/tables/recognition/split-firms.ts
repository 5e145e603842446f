// 云舟记河西悦城购物中心店: of a long name the engine takes the shop and the house that it stands in for two firms, and leaves the
// character between them readable.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';

/** But neither 青禾与云舟 nor 青禾付云舟 */
const LINK = /[与和及跟同、对向在到至为给付收转欠还借诉或代]/;
const HAN = /\p{Script=Han}/u;

export function withoutGaps({ text, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const firms = new Map(
    findings.flatMap((match) => (match.type === 'org_name' ? [[match.position.start, match] as const] : [])),
  );
  const joined = new Set<PIIMatch>();
  const whole = findings.map((match) => {
    const { start, end } = match.position;
    const gap = text.charAt(end);
    const next = match.type === 'org_name' && HAN.test(gap) && !LINK.test(gap) && firms.get(end + 1);
    const span = next ? spanAround(spans, { start, end: next.position.end }) : undefined;
    if (!next || span?.start !== start || span.end !== next.position.end) return match;
    joined.add(next);
    const position = { start, end: next.position.end };
    return { ...match, original: text.slice(position.start, position.end), position };
  });
  return joined.size > 0 ? whole.filter((match) => !joined.has(match)) : whole;
}
