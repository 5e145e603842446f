// One row may name a company in full and the next in short. Whoever works on a table inserts and sorts rows, so that
// each place is known again by what stands beside it, and not only by its cell.
import { originalsByContext, type WrittenForm } from '#main/office/pseudonyms/original-queues.ts';
import { contextOf, type PlaceContext } from '#main/office/pseudonyms/place-context.ts';
import type { RestoreMapping } from '#main/storage/pseudonym-tables/restore-mapping.ts';
import type { FormPlace } from '#main/storage/pseudonym-tables/table.ts';
import type { CellQueues } from '#main/tables/output/restore.ts';
import { textFinder } from '#main/tables/output/text-finder.ts';
import type { MaskedMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { sheetNameKey, tableCellKey } from '#shared/tables/cell-address.ts';
import {
  type SheetCell,
  type SheetNameMarks,
  type TableBook,
  type TableSheet,
  TEXT_SHEET,
} from '#shared/tables/workbook.ts';
import { textOf } from '#shared/unknown-values.ts';

/** Tells it from a cell of the same words. */
const TAB = '工作表';
/** At both ends: with nothing behind it, the tab 恒锐 would pass for the 恒锐机械 of another. */
const tabText = (name: string) => `${TAB}${name}${TAB}`;
/** By which tabs are told apart whose names have become the same. */
const NUMBER_OF_TAB = /\d+$/;
const STAR = /[*＊]/;
/** What a tab has for a name that several share. */
const STARS = '＊＊';

/** A copy, in any format. */
interface WrittenBook {
  sheets: readonly (Pick<TableSheet, 'id' | 'name'> & {
    cells: readonly Pick<SheetCell, 'row' | 'ref' | 'text' | 'formula'>[];
  })[];
}

interface CellPlace extends PlaceContext {
  cellKey: string;
  token: string;
}

/** `tabs` are looked for on tabs alone: a list of the sheets has their names in its cells. */
function placesIn(
  { sheets }: WrittenBook,
  tokens: readonly string[],
  tabs: readonly string[] = [],
): CellPlace[] {
  const find = textFinder(tokens);
  const findOnTab = textFinder([...tokens, ...tabs]);
  const places: CellPlace[] = [];
  for (const { id, name, cells } of sheets) {
    const tab = id === TEXT_SHEET.id ? '' : tabText(name);
    for (const { text: token, start, end } of findOnTab(tab)) {
      // On a longer tab the same stars may stand for somebody else.
      if (STAR.test(token) && tab !== tabText(token)) continue;
      places.push({ cellKey: sheetNameKey(id), token, ...contextOf(tab, start, end) });
    }
    for (const row of groupBy(cells, (cell) => cell.row).values()) {
      const rowText = row.map(({ text }) => text).join('\t');
      let cellStart = 0;
      for (const { ref, text, formula } of row) {
        const cellKey = tableCellKey(id, ref);
        for (const { text: token, start, end } of formula === undefined ? find(text) : [])
          places.push({ cellKey, token, ...contextOf(rowText, cellStart + start, cellStart + end) });
        cellStart += text.length + 1;
      }
    }
  }
  return places;
}

/** The names on the tabs that leave as one of the pseudonyms, for `noteCellForms`. */
export function sheetNameMatches(
  { sheets }: TableBook,
  marks: SheetNameMarks = {},
  matches: readonly MaskedMatch[],
): MaskedMatch[] {
  const byToken = new Map(matches.map((match) => [match.masked, match]));
  return sheets.flatMap(({ id, name }) =>
    (marks[name] ?? []).flatMap(({ start, end, replacement }) => {
      const match = byToken.get(replacement);
      const meta = { ...match?.meta, sourceFile: sheetNameKey(id) };
      return match ? { ...match, original: name.slice(start, end), position: { start, end }, meta } : [];
    }),
  );
}

/**
 * Tabs as wholes: they may have lost their end, or have got a number since another one has the same pseudonym. One that is
 * a pseudonym alone needs no more than that.
 */
export function formsOfTabs(
  sourceFile: string,
  renamedSheets: ReadonlyMap<string, string> = new Map(),
  tokens: readonly string[],
  marks: SheetNameMarks = {},
): FormPlace[] {
  const pseudonyms = new Set(tokens.filter((token) => !STAR.test(token)));
  const find = textFinder([...pseudonyms, STARS]);
  // Nothing else leads stars or vague sums back.
  const hasOnlyPseudonyms = ([name, written]: [string, string]) => {
    const starred = (marks[name] ?? []).filter(({ replacement }) => STAR.test(replacement));
    const isKnown = starred.every(({ isRestorable }) => isRestorable);
    if (!isKnown || written.split(STARS).length - 1 !== starred.length) return false;
    let [read, known] = [0, 0];
    const end = { start: written.length, end: written.length };
    return [...find(written), end].every((token) => {
      const piece = written.slice(read, token.start);
      const own = token === end ? piece.replace(NUMBER_OF_TAB, '') : piece;
      const place = name.indexOf(own, known);
      [read, known] = [token.end, place + own.length];
      return place >= 0;
    });
  };
  return [...renamedSheets]
    .filter((tab) => !pseudonyms.has(tab[1]) && hasOnlyPseudonyms(tab))
    .map(([name, written]) => {
      const token = written.trim();
      const context = contextOf(tabText(token), TAB.length, TAB.length + token.length);
      return { token, original: name.trim(), ...context, sourceFile };
    });
}

/** `readBook` gives the masked copy, and is asked only when a pseudonym stands for several texts. */
export async function noteCellForms(
  sourceFile: string,
  matches: readonly MaskedMatch[],
  readBook: () => Promise<WrittenBook | undefined>,
): Promise<FormPlace[]> {
  const byToken = [...groupBy(matches, ({ masked }) => masked)];
  const shared = byToken.filter(([, own]) => new Set(own.map(({ original }) => original)).size > 1);
  const book = shared.length > 0 ? await readBook() : undefined;
  if (!book) return [];
  const placeOf = (cellKey: string, token: string) => `${cellKey}\n${token}`;
  const originals = groupBy(
    shared.flatMap(([, own]) => own).toSorted((a, b) => a.position.start - b.position.start),
    ({ masked, meta }) => placeOf(textOf(meta.sourceFile).replace(/:value$/, ''), masked),
  );
  const places = placesIn(
    book,
    shared.map(([token]) => token),
  );
  return places.flatMap(({ cellKey, token, before, after }) => {
    const original = originals.get(placeOf(cellKey, token))?.shift()?.original;
    return original ? [{ token, original, before, after, sourceFile }] : [];
  });
}

/** The queues of the cells as they stand now. Where nothing beside a place is as it was, its cell still tells. */
export async function alignCellQueues(
  { writtenForms = {}, excelCellQueues = {} }: RestoreMapping,
  readBook: () => Promise<WrittenBook | undefined>,
): Promise<CellQueues> {
  const forms = new Map<string, WrittenForm[]>(Object.entries(writtenForms));
  const book = forms.size > 0 ? await readBook() : undefined;
  if (!book) return excelCellQueues;
  const queues: Record<string, Record<string, string[]>> = structuredClone(excelCellQueues);
  const isTab = (own: readonly WrittenForm[]) =>
    own.every(({ before, after }) => before === TAB && after === TAB);
  const [tabs, tokens] = [true, false].map((isWanted) =>
    [...forms].flatMap(([token, own]) => (isTab(own) === isWanted ? token : [])),
  );
  for (const [token, places] of groupBy(placesIn(book, tokens, tabs), (place) => place.token)) {
    const originals = originalsByContext(forms.get(token) ?? [], places);
    const known = places.map(({ cellKey }, index) => ({ cellKey, original: originals[index] }));
    for (const [cellKey, own] of groupBy(known, (place) => place.cellKey)) {
      const found = own.flatMap(({ original }) => original ?? []);
      if (found.length === own.length) (queues[cellKey] ??= {})[token] = found;
    }
  }
  return queues;
}
