// "300400 - lilymay": whoever keeps the list finds the member by the number as well as by the name.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { GOODS } from './header-fields.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

const NUMBER_BEFORE = /^\s*(\d{5,10})\s*[-–—_|]\s*$/;
/** There the number is that of a thing. */
const OF_THINGS: readonly (string | undefined)[] = ['产品名称', GOODS];

export function memberNumbersBeside(
  { text, spans }: RecognitionChunk,
  findings: readonly PIIMatch[],
): PIIMatch[] {
  return findings.flatMap(({ type, position }) => {
    const span = type === 'name_cn' && spanAround(spans, position);
    if (!span) return [];
    if (span.target !== 'value' || OF_THINGS.includes(span.field)) return [];
    const before = text.slice(span.start, position.start);
    const original = NUMBER_BEFORE.exec(before)?.[1];
    if (!original || text.slice(position.end, span.end).trim()) return [];
    const start = span.start + before.indexOf(original);
    const number = { start, end: start + original.length };
    return [tableMatch('cert_no', original, number)];
  });
}
