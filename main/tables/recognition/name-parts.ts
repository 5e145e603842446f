// 仇 | 骏 beside 仇骏: address books give a name whole and in its two parts. A part alone looks like any word, and tells the rest.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const withoutBlanks = (text: string) => text.replace(/\s/g, '');

const isPartOf = (part: string, name: string) =>
  part !== '' && part.length < name.length && (name.startsWith(part) || name.endsWith(part));

const isMadeOf = (name: string, texts: readonly string[]) =>
  texts.some((part) => isPartOf(part, name) && texts.some((rest) => rest + part === name));

/** The cells under 姓名, 姓氏 and 名字 that hold a name, or a part of one, as others in their row show. */
export function namePartsInRows({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const people = new Set(
    findings.flatMap(({ type, position }) => (type === 'name_cn' ? (spanAround(spans, position) ?? []) : [])),
  );
  // Of one-character names a column may not be known for what it holds.
  const inColumns = spans.filter(
    ({ target, field, isUnderHeader }) => target === 'value' && isUnderHeader && (!field || field === '姓名'),
  );
  return [...groupBy(inColumns, ({ cellRef }) => rowOf(cellRef)).values()].flatMap((row) => {
    const texts = row.map(({ value }) => withoutBlanks(value));
    const whole = texts.filter((text, index) => row[index].field === '姓名' && isMadeOf(text, texts));
    const names = [...whole, ...texts.filter((_, index) => people.has(row[index]))];
    const completes = (part: string, name: string) =>
      texts.some((rest) => rest + part === name || part + rest === name);
    const isPart = ({ field }: RecognitionSpan, text: string) =>
      names.some((name) => isPartOf(text, name) && (field === '姓名' || completes(text, name)));
    return row
      .filter((span, index) => whole.includes(texts[index]) || isPart(span, texts[index]))
      .map(({ value, start, end }) => tableMatch('name_cn', value, { start, end }));
  });
}
