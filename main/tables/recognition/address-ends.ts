// 苕溪路12号翠湖人家: behind the number of the house the engine no longer knows that it reads an address. Under its heading
// the rest of the cell belongs to it.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';

/** 翠湖人家3栋, but not 联系电话 */
const REST = /^(?!\s*(?:电话|手机|联系|邮编|收[件货]))[\p{Script=Han}A-Z\d#-]{1,16}\s*$/iu;

export function withAddressEnds(
  { text, spans }: RecognitionChunk,
  findings: readonly PIIMatch[],
): PIIMatch[] {
  const starts = new Set(findings.map(({ position }) => position.start));
  return findings.map((match) => {
    if (match.type !== 'address') return match;
    const { start, end } = match.position;
    const span = spanAround(spans, match.position);
    if (span?.field !== '联系地址' || !span.isUnderHeader || !REST.test(text.slice(end, span.end)))
      return match;
    // 苕溪路12号王小明 names somebody.
    for (let at = end; at < span.end; at++) if (starts.has(at)) return match;
    return { ...match, original: text.slice(start, span.end), position: { start, end: span.end } };
  });
}
