// 王小明2030011999 and 王小明(2030011999): a school's or an employer's list names its people with their numbers, which give them away as well.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { SpanIndex } from '../text/span-index.ts';
import { textAround } from '../text/text-windows.ts';

/** Neither a date nor a sum, nor 付云舟QH10203040 with its order; telephones and identity cards have rules of their own. */
const NUMBER =
  /(?:\s?[（(]\s?(?=\d+\s?[）)]))?((?!(?:19|20)\d{2}(?:0[1-9]|1[0-2])(?:[0-2]\d|3[01])(?!\d))\d{8,14})(?![\dA-Za-z年元万]|[.,，]\d)/y;

export function findNumbersBehindNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = new SpanIndex();
  for (const { position } of matches) taken.add(position, position);
  return matches.flatMap(({ type, position: { end } }) => {
    if (type !== 'name_cn') return [];
    NUMBER.lastIndex = end;
    const original = NUMBER.exec(text)?.[1];
    if (!original) return [];
    const position = { start: NUMBER.lastIndex - original.length, end: NUMBER.lastIndex };
    if (taken.overlaps(position)) return [];
    taken.add(position, position);
    return {
      type: 'cert_no',
      original,
      masked: '****',
      position,
      confidence: 0.88,
      context: textAround(text, position.start, position.end, 20),
      meta: { source: 'must_redact:cert_no_behind_name' },
    };
  });
}
