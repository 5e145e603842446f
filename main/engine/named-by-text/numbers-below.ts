// QQ：12345678 小田\n23456789 小程: the label stands before the first of several numbers, and each has a line of its own.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { placesOf } from '../text/span-index.ts';
import { textAround } from '../text/text-windows.ts';

const TYPES: ReadonlySet<string> = new Set(['wechat_id', 'cert_no', 'phone', 'landline', 'bank_card']);
/** QQ：12345678 小田: the remark behind it is a short one. */
const LABELLED = /^[^\n：:]{1,20}[：:][ \t\u3000]*$/;
const REMARK = /^[ \t\u3000]*(?:[（(]?\p{Script=Han}{1,6}[）)]?)?[ \t\u3000]*(?=\n|$)/u;
const NUMBER_LINE =
  /[ \t\u3000]*\n{1,2}[ \t\u3000]*(?<number>(?!(?:19|20)\d\d(?:0[1-9]|1[0-2])(?:[0-2]\d|3[01])(?!\d))\d{6,19})(?<remark>[ \t\u3000]*(?:[（(]?\p{Script=Han}{1,6}[）)]?)?)[ \t\u3000]*(?=\n|$)/uy;
const MOST_DIFFERENCE = 2;
const LONGEST_LABEL = 40;

export function findNumbersBelow(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = placesOf(matches);
  return matches.flatMap((match) => {
    const { type, original, position } = match;
    if (!TYPES.has(type) || !/^\d{6,19}$/.test(original)) return [];
    const before = text.slice(Math.max(0, position.start - LONGEST_LABEL), position.start);
    if (!LABELLED.test(before.slice(before.lastIndexOf('\n') + 1))) return [];
    const remark = REMARK.exec(text.slice(position.end, position.end + 24))?.[0];
    if (remark === undefined) return [];
    const found: PIIMatch[] = [];
    NUMBER_LINE.lastIndex = position.end + remark.trimEnd().length;
    for (let line = NUMBER_LINE.exec(text); line; line = NUMBER_LINE.exec(text)) {
      const { number = '', remark: other = '' } = line.groups!;
      const isAlike = Math.abs(number.length - original.length) <= MOST_DIFFERENCE;
      if (!isAlike || !other.trim() !== !remark.trim()) break;
      const start = line.index + line[0].indexOf(number);
      const span = { start, end: start + number.length };
      if (taken.overlaps(span)) continue;
      taken.add(span, span);
      found.push({
        type,
        original: number,
        masked: '****',
        position: span,
        confidence: 0.88,
        context: textAround(text, span.start, span.end, 20),
        meta: { source: 'must_redact:number_below' },
      });
    }
    return found;
  });
}
