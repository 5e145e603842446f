// *晓 and *启明 among the donors: who has given the list out has hidden the surnames. Where some of them are found, the others are people
// too, however common a character is left.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { columnOf, type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const STARRED = /^\s*[*＊]{1,2}\s?\p{Script=Han}{1,3}\s*$/u;
/** 满** among 林** and 郑**, whose surname nobody lists */
const SURNAME = /^\s*\p{Script=Han}{1,2}[*＊]{1,3}\s*$/u;
const FEWEST_FOUND = 2;

/** All of them, since the engine takes some for firms. */
export const starredNames = (chunk: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] =>
  [STARRED, SURNAME].flatMap((form) => namesOfForm(form, chunk, findings));

function namesOfForm(form: RegExp, { spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const isStarred = ({ target, value, isHeading }: RecognitionSpan): boolean =>
    target === 'value' && !isHeading && form.test(value);
  const starred = spans.filter(isStarred);
  if (starred.length <= FEWEST_FOUND) return [];
  const found = new Map<string, Set<string>>();
  for (const { type, position } of findings) {
    const span = type === 'name_cn' || type === 'org_name' ? spanAround(spans, position) : undefined;
    if (!span || !isStarred(span)) continue;
    const column = columnOf(span.cellRef);
    found.set(column, (found.get(column) ?? new Set()).add(span.value.trim()));
  }
  return starred
    .filter(({ cellRef }) => (found.get(columnOf(cellRef))?.size ?? 0) >= FEWEST_FOUND)
    .map(({ value, start, end }) => tableMatch('name_cn', value, { start, end }));
}
