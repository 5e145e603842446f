// 王小明1234, on every page: a watermark that ends in four digits of his identity or telephone number. They give him away beside the
// mask over his name.

import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { placesOf } from '../text/span-index.ts';
import { textAround } from '../text/text-windows.ts';

/** Neither 王小明2024年 nor 王小明5000元 */
const LAST_DIGITS = /\d{4}(?![\d年月元万千股号%]|[,，.:：/-]\d)/y;
const FEWEST_PLACES = 3;

/** A whole document is asked, since a page may hold its watermark once. */
export function findWatermarkDigits(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const people = matches.filter(({ type }) => type === 'name_cn');
  const places = new Map<string, Set<number>>();
  for (const { original, position } of people) {
    LAST_DIGITS.lastIndex = position.end;
    const digits = LAST_DIGITS.exec(text)?.[0];
    if (digits) places.set(original + digits, (places.get(original + digits) ?? new Set()).add(position.end));
  }
  const marks = [...places].flatMap(([mark, { size }]) => (size >= FEWEST_PLACES ? mark : []));
  if (marks.length === 0) return [];
  const taken = placesOf(matches);
  return people.flatMap(({ original: name, position: { end } }) => {
    // 小明1234 at the edge of a page, and 王小明12342024年 where a line of the text goes on behind it
    const digits = marks.find(
      (mark) => mark.slice(0, -4).endsWith(name) && text.startsWith(mark.slice(-4), end),
    );
    const position = { start: end, end: end + 4 };
    if (!digits || taken.overlaps(position)) return [];
    taken.add(position, position);
    return {
      type: 'cert_no',
      original: digits.slice(-4),
      masked: '****',
      position,
      confidence: 0.88,
      context: textAround(text, position.start, position.end, 20),
      meta: { source: 'must_redact:cert_no_behind_name' },
    };
  });
}
