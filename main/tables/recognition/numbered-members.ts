// 李嘉禾(301910206)、方向(301910926): whoever stands in such a list is somebody, whatever word he is called by, and the number leads
// to him as well.
import { spansOverlap } from '#main/engine/text/span-index.ts';
import { isDate } from '#main/entities/fields/field-values.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { columnOf, type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

const MAY_HOLD = /[\p{L}]\s?[（(\s]\s?\d{8}/u;
const MEMBER =
  /(?<![^、，,；;/\s])(\p{L}[\p{L}·]{1,15})(?:\s?[（(]\s?(\d{8,12})\s?[）)]|\s{1,2}(\d{8,12}))(?=\s*(?:[、，,；;/\n]|$))/gu;
const FEWEST = 3;
/** 合计 30000000, 押金 20000000; but 王金 is somebody. */
const SUM = /^(?:[合总小共累]计|[押定订租]金|保证金|余额|[货尾欠]款|运费|工资)$/;

/** Those of a column of which most are found. */
export function numberedMembers(
  { text, spans }: RecognitionChunk,
  findings: readonly PIIMatch[],
): PIIMatch[] {
  if (!MAY_HOLD.test(text)) return [];
  const members = spans.flatMap(({ target, value, start, cellRef }) =>
    target !== 'value' || !MAY_HOLD.test(value)
      ? []
      : [...value.matchAll(MEMBER)].flatMap(({ 0: all, 1: name, 2: inBrackets, 3: apart, index }) => {
          const number = inBrackets ?? apart;
          if (isDate(number) || SUM.test(name)) return [];
          const from = start + index;
          const at = from + all.lastIndexOf(number);
          return {
            column: columnOf(cellRef),
            name: { start: from, end: from + name.length },
            number: { start: at, end: at + number.length },
          };
        }),
  );
  if (members.length < FEWEST) return [];
  const bySpan = groupBy(findings, ({ position }) => spanAround(spans, position));
  return [...groupBy(members, ({ column }) => column).values()].flatMap((list) => {
    const met = list.map(({ name, number }) => {
      const inCell = bySpan.get(spanAround(spans, name)) ?? [];
      return {
        isPerson: inCell.some(({ type, position }) => type === 'name_cn' && spansOverlap(position, name)),
        isWhole: inCell.some(({ position }) => position.start <= name.start && number.end <= position.end),
        isNumbered: inCell.some(({ position }) => spansOverlap(position, number)),
      };
    });
    const people = met.filter(({ isPerson }) => isPerson).length;
    if (list.length < FEWEST || 2 * people <= list.length) return [];
    return list.flatMap(({ name, number }, index) =>
      met[index].isWhole
        ? []
        : [
            tableMatch('name_cn', text.slice(name.start, name.end), name),
            ...(met[index].isNumbered
              ? []
              : [tableMatch('cert_no', text.slice(number.start, number.end), number)]),
          ],
    );
  });
}
