// Spreadsheets: places are stretches of a cell's value or of the texts in its formula.

import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { runExcelOperation, successOf } from '#renderer/review/tables/run-operation.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { withoutMarks } from '#renderer/views/sheet-review/draft/entry-edits.ts';
import { addExcelMatchEntities } from '#renderer/views/sheet-review/draft/new-marks.ts';
import { syncExcelPseudonymEntries } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import type {
  ExcelReviewDocument,
  ExcelReviewDraft,
} from '#renderer/views/sheet-review/sheet-review-contract.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { resolveItemProfile } from '#renderer/workbench/job/profile-in-force.ts';
import { loadExcelDocument } from '#renderer/workbench/kinds/tables/table-session.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { KnownName } from '#shared/entities/known-names.ts';
import { groupBy } from '#shared/group-by.ts';
import { type ExcelAuditHit, searchExcelCells } from '#shared/tables/cell-audit.ts';
import { cellsInScope, type SearchedBook } from '#shared/tables/cell-search.ts';
import { type MaskedPlaces, maskedPlacesOf, readableIn } from '#shared/tables/readable-cells.ts';
import { selectedExcelEntities } from '#shared/tables/table-entities.ts';
import { TABLE_LIMITS } from '#shared/tables/table-limits.ts';
import { type CellHit, type TableText, tableTextOf } from '#shared/tables/table-text.ts';
import { type SheetCell, TEXT_SHEET } from '#shared/tables/workbook.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import type { DocumentAudit, OpenPlace, SheetAuditPlace } from './document-audit.ts';

/**
 * Told both when the session has changed during a request and when a search fails for another
 * reason.
 */
const UNAVAILABLE = '表格内容尚不可用，请重新打开后检查';
/** Says of a large table that the search has ended before its last cell. */
export const CUT_SHORT = '表格中可能遗漏的内容过多，仅核对了前一部分；请人工核查其余内容';
/** "1:A2:value:0:3 张三丰", as the places that the user leaves readable are kept */
const KEPT_VALUE = /^(.+):([^:]+):value:(\d+):(\d+) /;
/**
 * How many cells bookWith asks for in one answer; the rest follows by cursor.
 */
const PAGE_CELLS = 4000;

/**
 * Called after an answer has come: if the table was reopened meanwhile, the cells belong to the
 * former session and must not be used.
 */
function assertSameSession(item: BatchItem, { sessionId }: ExcelReviewDocument): void {
  if (item.excelDocument?.sessionId !== sessionId) throw new Error(UNAVAILABLE);
}

/**
 * A book in memory is searched here, a paged one by the back end, as its cells aren't at hand.
 * Both give the same kind of hits.
 */
async function hitsOf(
  item: BatchItem,
  { entities }: ExcelReviewDraft,
  text: string,
  type: string,
  signal?: AbortSignal,
): Promise<ExcelAuditHit[]> {
  const document = item.excelDocument ?? (await loadExcelDocument(item, undefined, signal));
  if (!document.book.paged) return searchExcelCells(document.book, entities, text, type);
  const request = { sessionId: document.sessionId, entities, text, type };
  const answer = successOf(await runExcelOperation(pelno().excel, 'audit', request, signal));
  assertSameSession(item, document);
  return answer.state.matches;
}

/**
 * Keyed by the book object, so the text is built once for each book and goes with it. A book
 * changed in place would keep its former text.
 */
const tableTexts = new WeakMap<SearchedBook, TableText>();

/** Of a book in memory. */
export function textOfTable(book: SearchedBook): TableText {
  const table = tableTexts.get(book) ?? tableTextOf(book);
  tableTexts.set(book, table);
  return table;
}

/** What is masked or stays readable by the user's own word. */
function settledPlacesOf({ entities }: ExcelReviewDraft, kept: ReadonlySet<string>): MaskedPlaces {
  // The kept places are pushed into this object, so maskedPlacesOf has to return a fresh one on
  // each call.
  const places = maskedPlacesOf(entities);
  for (const place of kept) {
    // "1:A2:value:0:3 张三丰" gives sheet 1, cell A2, start 0 and end 3, stored as A2, 0, 3 under
    // sheet 1. A place of another form doesn't match, leaves sheetId undefined and is passed over.
    const [, sheetId, cellRef, start, end] = KEPT_VALUE.exec(place) ?? [];
    if (sheetId) (places.values[sheetId] ??= []).push([cellRef, Number(start), Number(end)]);
  }
  return places;
}

/**
 * Adds up the cells of all sheets. Exactly the limit still counts as whole; one more means that
 * the answer was cut.
 */
const isCutShort = ({ sheets }: SearchedBook): boolean =>
  sheets.reduce((sum, { cells }) => sum + cells.length, 0) > TABLE_LIMITS.readCells;

/** A large one is searched in its own thread, which answers with the first cells alone where they are too many. */
async function cellsToSearch(
  document: ExcelReviewDocument,
  draft: ExcelReviewDraft,
  texts: readonly KnownName[],
  kept: ReadonlySet<string>,
): Promise<{ book: SearchedBook; isWhole: boolean }> {
  if (!document.book.paged) return { book: document.book, isWhole: true };
  const search = async (masked: MaskedPlaces): Promise<SearchedBook> => {
    const request = { sessionId: document.sessionId, masked, texts };
    return successOf(await runExcelOperation(pelno().excel, 'findReadable', request)).book;
  };
  // The first search leaves out masked places alone, so texts that the user keeps readable are
  // still among its cells.
  const book = await search(maskedPlacesOf(draft.entities));
  // A second search pays only if the first was cut and something is kept; otherwise it would bring
  // the same cells.
  if (!isCutShort(book) || kept.size === 0) return { book, isWhole: !isCutShort(book) };
  // What stays readable would fill each answer anew, and hide the cells behind it.
  const rest = await search(settledPlacesOf(draft, kept));
  // Sheets are joined by position, so both answers must list them in the same order. A cell may
  // now stand twice; openPlaces keeps one place for each hit id.
  const sheets = book.sheets.map((sheet, at) => ({
    ...sheet,
    cells: [...sheet.cells, ...rest.sheets[at].cells],
  }));
  // Whether cells are missing depends on the second search alone, since only there are the kept
  // texts out of the way.
  return { book: { sheets }, isWhole: !isCutShort(rest) };
}

const placeAt = (excelMatch: ExcelAuditHit): SheetAuditPlace => {
  const { id, target, covering } = excelMatch;
  const source = target === 'formula' ? 'excel_formula' : 'excel_value';
  return { id, source, excelMatch, ...(covering && { covering }) };
};

/**
 * Gives the cells that the hits need. A book in memory is returned whole; of a paged one only the
 * named cells are fetched.
 */
async function bookWith(item: BatchItem, hits: readonly ExcelAuditHit[]): Promise<SearchedBook> {
  const document = item.excelDocument;
  if (!document) throw new Error(UNAVAILABLE);
  if (!document.book.paged) return document.book;
  const refs = hits.map(({ sheetId, cellRef }) => ({ sheetId, cellRef }));
  const found: { sheetId: string; cell: SheetCell }[] = [];
  let cursor: unknown;
  do {
    const query = { refs, pageSize: PAGE_CELLS, cursor };
    const request = { sessionId: document.sessionId, query };
    const { book } = successOf(await runExcelOperation(pelno().excel, 'readCells', request));
    // Checked for every page of cells, as the table may be reopened between two requests.
    assertSameSession(item, document);
    for (const { sheet, cell } of cellsInScope(book)) found.push({ sheetId: sheet.id, cell });
    cursor = book.nextCursor;
  } while (cursor);
  const bySheet = groupBy(found, ({ sheetId }) => sheetId);
  // Sheets without a hit are listed too, with no cells, so the order and names of the real book
  // are kept.
  return {
    sheets: document.book.sheets.map(({ id, name }) => ({
      id,
      name,
      cells: bySheet.get(id)?.map(({ cell }) => cell) ?? [],
    })),
  };
}

export const EXCEL_AUDIT: DocumentAudit<ExcelReviewDraft, SheetAuditPlace> = {
  async find(item, draft, { text, type }, signal) {
    try {
      const hits = await hitsOf(item, draft, text, type, signal);
      return { places: hits.map(placeAt), gaps: [] };
    } catch {
      // An abort must reach the caller; only other errors become a gap.
      throwIfAborted(signal);
      return { places: [], gaps: [UNAVAILABLE] };
    }
  },

  // Unlike find, this works on one text of the whole table, whose offsets are turned back into
  // cells by hitAt and cellAt.
  async read(item, draft, texts) {
    const document = item.excelDocument ?? (await loadExcelDocument(item));
    const { book, isWhole } = await cellsToSearch(document, draft, texts, item.keptReadable);
    const table = textOfTable(book);
    return {
      text: table.text,
      masksByText: false,
      async openPlaces(found) {
        const readable = readableIn(maskedPlacesOf(draft.entities));
        let inCells: Set<string> | undefined;
        /** What is masked in a cell is masked beside the cells as well. */
        const leavesWithCells = ({ sheetId, text }: CellHit) => {
          // Only a text beside the cells can go with them; one in a cell is judged by its own
          // masks.
          if (sheetId !== TEXT_SHEET.id) return false;
          const marks = selectedExcelEntities(draft.entities).filter(
            (mark) => mark.sheetId !== TEXT_SHEET.id,
          );
          // Built at the first need and then reused, since many tables have no text beside their
          // cells.
          inCells ??= new Set(marks.map((mark) => normalizeRuleMatchText(mark.text)));
          return inCells.has(normalizeRuleMatchText(text));
        };
        const places = new Map<string, OpenPlace<SheetAuditPlace>>();
        for (const one of found) {
          const hit = table.hitAt(one);
          // A number stands in the text a second time, as its cell shows it.
          if (hit && !places.has(hit.id) && readable.shows(hit, table.cellAt(one)) && !leavesWithCells(hit))
            places.set(hit.id, { found: one, place: placeAt(hit) });
        }
        // The places found so far are given even if the table was cut; the gap tells the user that
        // the rest wasn't compared.
        return { places: [...places.values()], gaps: isWhole ? [] : [CUT_SHORT] };
      },
    };
  },

  async prepareAdditions(item, requests) {
    // All requests are put together, so the cells are read once. The type asked for replaces the
    // one in the hit.
    const hits = requests.flatMap(({ places, type }) =>
      places.map(({ excelMatch }) => ({ ...excelMatch, type })),
    );
    const book = await bookWith(item, hits);
    return {
      addTo(draft) {
        // If nothing was added, the draft goes back untouched and the pseudonyms aren't worked out
        // again.
        const { draft: marked, added } = addExcelMatchEntities(book, draft, hits);
        return added > 0
          ? syncExcelPseudonymEntries(marked, amountDisplayOf(resolveItemProfile(item)))
          : draft;
      },
    };
  },

  reject: (draft, ids, item) =>
    syncExcelPseudonymEntries(
      { ...withoutMarks(draft, [...ids], false, 'project'), formulaConsent: false },
      amountDisplayOf(resolveItemProfile(item)),
    ),

  // Cell texts come from the file and aren't recognised from a picture, so there is no misreading
  // to plan for.
  planCorrection: async () => null,
};
