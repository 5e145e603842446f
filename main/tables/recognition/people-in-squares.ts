// qz | 橘子 | 林晓舟 over what each owes, and the same names before the rows: friends who settle their expenses write everybody on two
// sides of a square. One of them tells what the others are, whatever they call themselves.
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { groupBy } from '#shared/group-by.ts';
import { columnOf, type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const NAME = /^(?=.*\p{L})[^\d：:，。]{1,12}$/u;
const FEWEST = 3;

/** lqh stands for LQH and for LQH+M, who pay together. */
const isSame = (label: string, heading: string) => heading.toLowerCase().startsWith(label.toLowerCase());

const textOf = ({ value }: RecognitionSpan) => value.trim();
const isName = (span: RecognitionSpan) =>
  NAME.test(textOf(span)) && !REGIONS.has(textOf(span)) && !isListedLabel(textOf(span));

/** The headings and the beginnings of the rows below, if they are the same in the same order */
function squareAt(rows: ReadonlyMap<string, RecognitionSpan[]>, row: string): RecognitionSpan[] {
  const [first] = rows.get(`${Number(row) + 1}`) ?? [];
  // 姓名 in the corner heads the names below it.
  const isCorner = ({ cellRef }: RecognitionSpan) => columnOf(cellRef) === columnOf(first.cellRef);
  const headings = first ? (rows.get(row) ?? []).filter((span) => !isCorner(span)) : [];
  if (headings.length < FEWEST || !headings.every(isName)) return [];
  const labels = headings.flatMap((_, index) => rows.get(`${Number(row) + 1 + index}`)?.[0] ?? []);
  const differs = labels.findIndex(
    (label, index) => !isName(label) || !isSame(textOf(label), textOf(headings[index])),
  );
  const alike = differs < 0 ? labels : labels.slice(0, differs);
  return alike.length >= Math.max(FEWEST, headings.length - 1) ? [...headings, ...alike] : [];
}

/** What `findings` leave readable. */
export function peopleInSquares({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const rows = groupBy(
    spans.filter(({ target }) => target === 'value'),
    ({ cellRef }) => rowOf(cellRef),
  );
  const squares = [...rows.keys()].map((row) => squareAt(rows, row)).filter((square) => square.length > 0);
  if (squares.length === 0) return [];
  const found = new Map(findings.map((match) => [spanAround(spans, match.position), match.type]));
  const people = new Set<string>();
  return squares.flatMap((square) => {
    if (!square.some((span) => found.get(span) === 'name_cn' || people.has(textOf(span)))) return [];
    for (const span of square) people.add(textOf(span));
    return square.flatMap((span) => {
      const { value, start, end } = span;
      return found.has(span) ? [] : [tableMatch('name_cn', value, { start, end })];
    });
  });
}
