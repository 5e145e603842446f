// 30112233 beside 30112233@firma.example leads to the same client, whatever stands over it, and @firma.example to the firm.
import { isDate } from '#main/entities/fields/field-values.ts';
import { PUBLIC_HOST } from '#main/entities/fields/public-hosts.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

const ADDRESS = /^([^@]+)@([^@]+)$/;
/** 30112233, HX-30112233, zhao.min, @firma.example, firma.example */
const MAY_BE_PART = /^@?[A-Za-z\d][\w.-]{2,39}$/;
const NUMBER = /^\d+$/;
const SHORTEST_NUMBER = 5;
/** Whom they belong to changes. */
const OF_OFFICE =
  /^(?:info|sales|service|support|admin|office|contact|marketing|finance|purchase|hr|it|test|mail|email|post|web|www|no-?reply)$/i;

interface Address {
  name: string;
  host: string;
}

/** What `findings` leave readable of the mail addresses in the same row. */
export function partsOfMailsIn({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const addresses = groupBy(
    findings.flatMap(({ type, original, position }) => {
      const span = type === 'email' && spanAround(spans, position);
      const [, name, host] = ADDRESS.exec(original.trim().toLowerCase()) ?? [];
      return span && host ? [{ row: rowOf(span.cellRef), name, host }] : [];
    }),
    ({ row }) => row,
  );
  if (addresses.size === 0) return [];
  const found = new Set(findings.map(({ position }) => spanAround(spans, position)));
  return spans.flatMap((span) => {
    const text = span.value.trim();
    const ofRow = addresses.get(rowOf(span.cellRef));
    if (!ofRow || found.has(span) || span.target !== 'value' || !MAY_BE_PART.test(text)) return [];
    const type = partOf(ofRow, text.toLowerCase());
    const start = span.start + span.value.indexOf(text);
    return type ? [tableMatch(type, text, { start, end: start + text.length })] : [];
  });
}

/** As what a cell is masked that only repeats a part of an address */
function partOf(addresses: readonly Address[], text: string): string | undefined {
  const host = text.replace(/^@/, '');
  if (addresses.some((address) => address.host === host)) return PUBLIC_HOST.test(host) ? undefined : 'email';
  if (OF_OFFICE.test(text)) return undefined;
  const isNumber = NUMBER.test(text);
  if (isNumber && (text.length < SHORTEST_NUMBER || isDate(text))) return undefined;
  const isOwn = ({ name }: Address) => bare(name) === bare(text) || (isNumber && endsWithNumber(name, text));
  return addresses.some(isOwn) ? 'wechat_id' : undefined;
}

/** zhaomin is zhao.min as well. */
const bare = (text: string): string => text.replace(/[._-]/g, '');

/** hx30112233 */
const endsWithNumber = (name: string, number: string): boolean =>
  name.endsWith(number) && !/\d$/.test(name.slice(0, -number.length));
