// 苕溪路12号翠湖人家: behind the number of the house the engine no longer knows that it reads an address. Under its heading
// the rest of the cell belongs to it.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';

/** 翠湖人家3栋, but not 联系电话 */
const REST = /^(?!\s*(?:电话|手机|联系|邮编|收[件货]))[\p{Script=Han}A-Z\d#-]{1,16}\s*$/iu;

/** 苕溪路12号101室；16号202室, 苕溪路12号、14号楼, 苕溪镇3-12地块: another house behind the one at which the engine stops */
const MORE_HOUSES = new RegExp(
  `^(?:-\\d{1,4}(?:[号弄幢栋楼室]|单元|地块)|` +
    `\\s*[；;、，,及和]\\s*\\d{1,5}(?:[号弄幢栋楼室层]|单元)(?:[^\\s：:；;（）()]{0,30}(?:[号弄幢栋楼室层元]|地块))?(?=\\s*(?:$|[（(；;]))|` +
    `(?:、\\d{1,4}(?:号楼|[幢栋]))+)`,
  'u',
);

export function withAddressEnds(
  { text, spans }: RecognitionChunk,
  findings: readonly PIIMatch[],
): PIIMatch[] {
  const starts = new Set(findings.map(({ position }) => position.start));
  return findings.map((match) => {
    if (match.type !== 'address') return match;
    const { start, end } = match.position;
    const span = spanAround(spans, match.position);
    const more = MORE_HOUSES.exec(text.slice(end, span?.end ?? end))?.[0].length ?? 0;
    if (more > 0)
      return { ...match, original: text.slice(start, end + more), position: { start, end: end + more } };
    if (span?.field !== '联系地址' || !span.isUnderHeader || !REST.test(text.slice(end, span.end)))
      return match;
    // 苕溪路12号王小明 names somebody.
    for (let at = end; at < span.end; at++) if (starts.has(at)) return match;
    return { ...match, original: text.slice(start, span.end), position: { start, end: span.end } };
  });
}
