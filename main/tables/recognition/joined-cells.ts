// 湖南长沙初级java beside 湖南 | 长沙 | 初级 | Java: by such a column people look up the others. It only joins their words.
import { groupBy } from '#shared/group-by.ts';
import { NAME_FIELDS } from './header-fields.ts';
import { rowOf } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';

const FEWEST_PARTS = 2;
const BETWEEN = /[\s_/|·.-]+/g;

const bare = (text: string): string => text.replace(BETWEEN, '').toLowerCase();

/** Whether nothing is left of the text once these are taken from its start, one after the other. */
function isJoined(text: string, words: readonly string[]): boolean {
  let [rest, parts] = [text, 0];
  while (rest) {
    const next = words.find((word) => word !== text && rest.startsWith(word));
    if (!next) return false;
    rest = rest.slice(next.length);
    parts += 1;
  }
  return parts >= FEWEST_PARTS;
}

/** Tells whether a cell says no more than others of its row, none of which holds names. */
export function joinedCellTest(spans: readonly RecognitionSpan[]): (span: RecognitionSpan) => boolean {
  let rows: Map<string, RecognitionSpan[]> | undefined;
  return (span) => {
    if (!span.isUnderHeader || NAME_FIELDS.includes(span.field)) return false;
    rows ??= groupBy(
      spans.filter(({ target, isUnderHeader }) => target === 'value' && isUnderHeader),
      ({ cellRef }) => rowOf(cellRef),
    );
    const others = (rows.get(rowOf(span.cellRef)) ?? []).filter(
      (other) => other !== span && !NAME_FIELDS.includes(other.field),
    );
    const words = others.map(({ value }) => bare(value)).filter(Boolean);
    return isJoined(
      bare(span.value),
      words.sort((a, b) => b.length - a.length),
    );
  };
}
