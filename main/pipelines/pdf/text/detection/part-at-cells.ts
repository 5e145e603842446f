// An account at the end of one cell and the sum in the next read like one number, a name and the word beside it like one name.
// What is found over a border gives way to what each cell holds.
import {
  type LayoutToken,
  unpackAssemblyMemberTokens,
} from '#main/canonical/document-tables/layout/layout-tokens.ts';
import type { VisualTableCell } from '#main/canonical/document-tables/visual/visual-table-records.ts';
import { startOfFirm } from '#main/engine/names/stated/latin-definitions.ts';
import { overlapFinder } from '#main/engine/text/overlap-finder.ts';
import { SpanIndex, spanContains } from '#main/engine/text/span-index.ts';
import { isForcedFinding, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { isLoneSurname, isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';
import { shiftMatch } from '../pdf-text.ts';

/** A stretch of a page's text that stands in one cell of a table. */
export interface CellText extends TextSpan {
  cell: string;
  column: number;
}

/** @param offset Of the text in that of the document, by which the tokens are placed. */
export function textsInCells(
  tokens: readonly LayoutToken[],
  offset: number,
  cells: readonly VisualTableCell[],
): CellText[] {
  const cellOf = new Map(cells.flatMap((cell) => cell.tokenIds.map((id) => [id, cell])));
  return unpackAssemblyMemberTokens(tokens).flatMap((token): CellText[] => {
    const { id, globalTextStart: start, globalTextEnd: end, vectorTableCell } = token;
    const place = vectorTableCell ?? cellOf.get(id);
    if (!place || start === undefined || end === undefined) return [];
    // Without lines, what stands below a text may be the rest of it.
    const row = vectorTableCell ? `drawn ${vectorTableCell.rowIndex}` : 'any';
    const cell = `${place.tableId}:${row}:${place.colIndex}`;
    return [{ cell, column: place.colIndex, start: start - offset, end: end - offset }];
  });
}

/** Searches a text, in which cells begin at `starts`. */
type CellReader = (text: string, starts: readonly number[]) => Promise<PIIMatch[]>;

const SEPARATOR = '\n\n';
const ONLY_HERE = 0.75;

export async function partAtCells(
  text: string,
  texts: readonly CellText[],
  matches: PIIMatch[],
  read: CellReader,
): Promise<PIIMatch[]> {
  const cellsAt = overlapFinder(joinTexts(texts), (cell) => cell);
  const hasExtensions = HAS_EXTENSIONS.test(text);
  const isOneValue = (match: PIIMatch, cells: readonly CellText[]) =>
    (hasExtensions && normalizeEntityType(match.type) === 'phone') || isWrittenOverCells(text, match, cells);
  const runsOver = (match: PIIMatch) => {
    const cells = cellsAt(match.position);
    // What the user wants masked stays as he has written it.
    return cells.length > 1 && !isForcedFinding(match) && !isOneValue(match, cells);
  };
  const crossing = new Set(matches.filter(runsOver));
  if (crossing.size === 0) return matches;
  const cells = new Set([...crossing].flatMap(({ position }) => cellsAt(position)));
  const readAt = overlapFinder(await readCells(text, [...cells], read), ({ position }) => position);
  const parted: PIIMatch[] = [];
  const known = new SpanIndex<PIIMatch>();
  const add = (match: PIIMatch) => {
    parted.push(match);
    known.add(match.position, match);
  };
  for (const match of matches) if (!crossing.has(match)) add(match);
  for (const match of crossing) {
    const { type, position } = match;
    const parts = cellsAt(position).map((cell): PIIMatch => {
      const part = { start: Math.max(cell.start, position.start), end: Math.min(cell.end, position.end) };
      return { ...match, original: text.slice(part.start, part.end), position: part };
    });
    const isNew = (own: PIIMatch) => known.firstContaining(own.position) === undefined;
    const found = readAt(position).filter((own) => isNew(own) && !isWordBesideName(own, parts));
    const isExplained =
      found.some((own) => own.type === type) ||
      known.firstOverlapping(position, (own) => own.type === type) !== undefined;
    const rest = parts.filter(
      (part) => isNew(part) && !found.some((own) => spanContains(own.position, part.position)),
    );
    // Whoever was sure of the whole is sure of its part.
    for (const own of found)
      add(own.type === type ? { ...match, original: own.original, position: own.position } : own);
    // Nothing shows what they are by themselves, so nobody looks for them elsewhere.
    for (const part of stillMasked(rest, isExplained))
      add({ ...part, confidence: Math.min(part.confidence, ONLY_HERE) });
  }
  return parted;
}

/** C-1311 */
const CODE = /^[A-Z]{1,3}-?\d{4,}$/;
const LONG_NUMBER = /^\d(?:\s?\d){7,}$/;

/** 四川大学, Jade Ridge Asia Pte. Ltd. and 张三 are names, whatever the model says of them among other cells. */
const isName = ({ original }: PIIMatch): boolean =>
  hasOrgSuffix(original) ||
  startOfFirm(original, original.length) !== undefined ||
  isPlausibleShortName(original);

/** Of the parts in which nothing is found. Where no other one shows what the whole was taken for, the longest one has to be it. */
function stillMasked(parts: readonly PIIMatch[], isExplained: boolean): PIIMatch[] {
  const names = parts.filter(isName);
  const [longest] = parts.toSorted((a, b) => b.original.length - a.original.length);
  const isOpen = !isExplained && names.length === 0;
  return parts.filter(
    (part) =>
      names.includes(part) ||
      CODE.test(part.original) ||
      (isOpen && (part === longest || LONG_NUMBER.test(part.original))),
  );
}

/** With a column for them, what stands beside a telephone is one. */
const HAS_EXTENSIONS = /分机/;
const CARD_IN_GROUPS = /^62\d\d(?:\|\d{4}){2,3}(?:\|\d{1,4})?$/;
const WORD = /^[A-Za-z]+$/;

/** 王 | 小明, Tom | Becker, 6217 | 0092 | 1051 | 5111: none of these parts says anything by itself. */
function isWrittenOverCells(text: string, { type, position }: PIIMatch, cells: readonly CellText[]): boolean {
  if (!cells.every((cell) => spanContains(position, cell))) return false;
  const parts = cells.map(({ start, end }) => text.slice(start, end));
  if (type !== 'name_cn') return CARD_IN_GROUPS.test(parts.join('|'));
  const areWords = parts.length <= 3 && parts.every((part) => WORD.test(part));
  return areWords || (parts.length === 2 && isLoneSurname(parts[0]));
}

const WORDS = /[A-Za-z] [A-Za-z]/;

/** Alone, the Remote of Remote | Tom Becker may pass for a name, too. */
const isWordBesideName = (own: PIIMatch, parts: readonly PIIMatch[]): boolean =>
  WORD.test(own.original) &&
  !isSureFinding(own) &&
  parts.some(({ meta, original }) => meta.ner && WORDS.test(original));

/** Column by column: a name and the place below it would pass for one text again. */
async function readCells(text: string, cells: readonly CellText[], read: CellReader): Promise<PIIMatch[]> {
  const ordered = cells.toSorted((a, b) => a.column - b.column || a.start - b.start);
  const starts: number[] = [];
  let joined = '';
  for (const { start, end } of ordered) {
    starts.push(joined.length);
    joined += text.slice(start, end) + SEPARATOR;
  }
  return (await read(joined, starts)).flatMap((match) => {
    const index = firstPassing(starts.length, (at) => starts[at] > match.position.start) - 1;
    const own = shiftMatch(match, ordered[index].start - starts[index]);
    return spanContains(ordered[index], own.position) ? [own] : [];
  });
}

/** What wraps within its cell stays whole, and so does what no blank parts: a number with a box for each digit. */
function joinTexts(texts: readonly CellText[]): CellText[] {
  const joined: CellText[] = [];
  for (const own of texts.toSorted((a, b) => a.start - b.start)) {
    const last = joined.at(-1);
    if (last && (last.cell === own.cell || last.end === own.start)) last.end = own.end;
    else joined.push({ ...own });
  }
  return joined;
}
