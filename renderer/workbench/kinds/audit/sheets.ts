// Spreadsheets: places are stretches of a cell's value or of the texts in its formula.

import { parseAmountText } from '#renderer/review/model/amounts/parse-amount.ts';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { withoutBlanks } from '#renderer/review/model/entities/text/blank-text.ts';
import { runExcelOperation, successOf } from '#renderer/review/tables/run-operation.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { addExcelMatchEntities } from '#renderer/views/sheet-review/draft/new-marks.ts';
import { syncExcelPseudonymEntries } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import type {
  ExcelReviewDocument,
  ExcelReviewDraft,
} from '#renderer/views/sheet-review/sheet-review-contract.ts';
import { type BatchItem, sheetDraftOf } from '#renderer/workbench/documents/batch-item.ts';
import { resolveItemProfile } from '#renderer/workbench/job/profile-in-force.ts';
import { loadExcelDocument } from '#renderer/workbench/kinds/tables/table-session.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { foldFullWidth } from '#shared/entities/identity-text.ts';
import { groupBy } from '#shared/group-by.ts';
import { tableCellKey } from '#shared/tables/cell-address.ts';
import { type ExcelAuditHit, searchExcelCells } from '#shared/tables/cell-audit.ts';
import {
  cellsInScope,
  cellTextSegments,
  liveEntitiesByCell,
  type SearchedBook,
} from '#shared/tables/cell-search.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { writtenDateOf } from '#shared/tables/written-date.ts';
import type { DocumentAudit, SheetAuditPlace } from './document-audit.ts';

const UNAVAILABLE = '表格内容尚不可用，请重新打开后检查';

function assertSameSession(item: BatchItem, { sessionId }: ExcelReviewDocument): void {
  if (item.excelDocument?.sessionId !== sessionId) throw new Error(UNAVAILABLE);
}

/** 500 and 2000 stand in every ledger, 80000 and 2050 hardly ever for something else. */
const TELLING_SUM = /^(?:\d{5}|(?=\d{4})\d{2,}(?:\.\d*)?[1-9])/;

const WRITTEN_SUM = /^\d{1,3}(?:,\d{3})+(?:\.\d+)?$|^\d+\.\d\d$/;

function sumOf(text: string): number | undefined {
  const { number, scaleExp } = parseAmountText(WRITTEN_SUM.test(text) ? `${text}元` : text) ?? {};
  return number ? Number(`${number}e${scaleExp}`) : undefined;
}

/** 350000元, 35万, 叁拾伍万元整. 35万股 are no money. */
const SUM_IN_TEXT =
  /(?:\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?(?:[亿万千百]?元|[亿万](?!\p{Script=Han}))|[零〇一壹二贰两三叁四肆五伍六陆七柒八捌九玖十拾百佰千仟万亿]+[元圆][零一壹二贰三叁四肆五伍六陆七柒八捌九玖角分整正]*/gu;

const writtenSums = new WeakMap<SearchedBook, ReadonlyMap<number | undefined, readonly string[]>>();

/** In which ways a book in memory writes the same sum within its texts. */
function sameSumsIn(book: SearchedBook, text: string): string[] {
  const sum = sumOf(text);
  if (sum === undefined) return [];
  const known = writtenSums.get(book) ?? groupBy(new Set(readFormOf(book).match(SUM_IN_TEXT)), sumOf);
  writtenSums.set(book, known);
  return known.get(sum)?.filter((form) => form !== comparisonForm(text)) ?? [];
}

/** 8万元 and 80,000.00 stand in a table as 80000, too. */
function sumsInCells(text: string): string[] {
  const sum = sumOf(text) ?? 0;
  if (!TELLING_SUM.test(String(sum))) return [];
  const grouped = (decimals: number) => sum.toLocaleString('en-US', { minimumFractionDigits: decimals });
  return [...new Set([String(sum), sum.toFixed(2), grouped(0), grouped(2)])].filter((form) => form !== text);
}

async function hitsOf(
  item: BatchItem,
  { entities }: ExcelReviewDraft,
  text: string,
  type: string,
  signal?: AbortSignal,
): Promise<ExcelAuditHit[]> {
  const document = item.excelDocument ?? (await loadExcelDocument(item, undefined, signal));
  const { book } = document;
  if (!book.paged) {
    const hits = searchExcelCells(book, entities, text, type);
    if (normalizeEntityType(type) !== 'contract_amount') return hits;
    const textOf = ({ sheetId, cellRef }: ExcelAuditHit) =>
      cellTextsOf(book).get(tableCellKey(sheetId, cellRef)) ?? '';
    const fillsItsCell = (hit: ExcelAuditHit) => hit.start === 0 && hit.end === textOf(hit).length;
    const isWhole = (hit: ExcelAuditHit) => !/\d[.,]?$/.test(textOf(hit).slice(0, hit.start));
    const find = (sum: string) => searchExcelCells(book, entities, sum, type);
    const sums = sumsInCells(text).filter((sum) => readFormOf(book).includes(sum));
    const all = [
      ...hits,
      ...sums.flatMap((sum) => find(sum).filter(fillsItsCell)),
      ...sameSumsIn(book, text).flatMap((sum) => find(sum).filter(isWhole)),
    ];
    return [...new Map(all.map((hit) => [hit.id, hit])).values()];
  }
  const request = { sessionId: document.sessionId, entities, text, type };
  const answer = successOf(await runExcelOperation(pelno().excel, 'audit', request, signal));
  assertSameSession(item, document);
  return answer.state.matches;
}

const readForms = new WeakMap<SearchedBook, string>();
const comparisonForm = (text: string) => withoutBlanks(foldFullWidth(text));

const textsIn = ({ sheets }: SearchedBook): string[] =>
  sheets.flatMap(({ cells }) =>
    cells.flatMap((cell) => [writtenDateOf(cell) ?? cell.text, ...cell.literals.map(({ text }) => text)]),
  );

/** All that a book in memory says, as it is searched. */
export function readFormOf(book: SearchedBook): string {
  let form = readForms.get(book);
  if (form === undefined) {
    form = textsIn(book).map(comparisonForm).join('\n');
    readForms.set(book, form);
  }
  return form;
}

const cellTexts = new WeakMap<SearchedBook, ReadonlyMap<string, string>>();

/** By the key of the cell, for a book in memory. */
export function cellTextsOf(book: SearchedBook): ReadonlyMap<string, string> {
  const texts =
    cellTexts.get(book) ??
    new Map(
      Array.from(cellsInScope(book), ({ sheet, cell }) => [tableCellKey(sheet.id, cell.ref), cell.text]),
    );
  cellTexts.set(book, texts);
  return texts;
}

const NO_MARKS: readonly TableEntity[] = [];
const unmarkedForms = new WeakMap<readonly TableEntity[], { book: SearchedBook; form: string }>();

/** What a book in memory says beside its marks. Most texts of a table stand nowhere else. */
function unmarkedFormOf(book: SearchedBook, entities: readonly TableEntity[]): string {
  const known = unmarkedForms.get(entities);
  if (known?.book === book) return known.form;
  const byCell = liveEntitiesByCell(entities);
  const texts: string[] = [];
  for (const { sheet, cell } of cellsInScope(book)) {
    const marks = byCell.get(tableCellKey(sheet.id, cell.ref)) ?? [];
    for (const { text, marked } of cellTextSegments(cell, marks, false, true)) if (!marked) texts.push(text);
    for (const { text } of cell.literals) if (!marks.some((mark) => mark.text === text)) texts.push(text);
  }
  const form = texts.map(comparisonForm).join('\n');
  unmarkedForms.set(entities, { book, form });
  return form;
}

async function bookWith(item: BatchItem, hits: readonly ExcelAuditHit[]) {
  const document = item.excelDocument;
  if (!document) throw new Error(UNAVAILABLE);
  if (!document.book.paged) return document.book;
  const refs = hits.map(({ sheetId, cellRef }) => ({ sheetId, cellRef }));
  const request = { sessionId: document.sessionId, query: { refs } };
  const answer = successOf(await runExcelOperation(pelno().excel, 'readCells', request));
  assertSameSession(item, document);
  return answer.book;
}

export const EXCEL_AUDIT: DocumentAudit<ExcelReviewDraft, SheetAuditPlace> = {
  async find(item, draft, { text, type }, signal) {
    try {
      const hits = await hitsOf(item, draft, text, type, signal);
      const places = hits.map((excelMatch): SheetAuditPlace => {
        const { id, target, covering } = excelMatch;
        const source = target === 'formula' ? 'excel_formula' : 'excel_value';
        return { id, source, excelMatch, ...(covering && { covering }) };
      });
      return { places, gaps: [] };
    } catch {
      throwIfAborted(signal);
      return { places: [], gaps: [UNAVAILABLE] };
    }
  },

  /** A large book is read from the disk, which takes a second for each text. */
  mentions(item, text) {
    const book = item.excelDocument?.book;
    if (!book || book.paged) return !book;
    const form = unmarkedFormOf(book, sheetDraftOf(item)?.entities ?? NO_MARKS);
    return [text, ...sumsInCells(text), ...sameSumsIn(book, text)].some((one) =>
      form.includes(comparisonForm(one)),
    );
  },

  async readText(item) {
    const document = item.excelDocument ?? (await loadExcelDocument(item).catch(() => undefined));
    return document && !document.book.paged ? textsIn(document.book).join('\n') : '';
  },

  async prepareAddition(item, { places, type }) {
    const hits = places.map(({ excelMatch }) => excelMatch);
    const book = await bookWith(item, hits);
    return {
      addTo(draft) {
        const { draft: marked, added } = addExcelMatchEntities(book, draft, hits, type);
        return added > 0 ? syncExcelPseudonymEntries(marked, amountDisplayOf(resolveItemProfile())) : draft;
      },
    };
  },

  reject: (draft, ids) =>
    syncExcelPseudonymEntries(
      {
        ...draft,
        entities: draft.entities.map((mark) =>
          ids.has(mark.id) ? { ...mark, deleted: true, reviewDecisionScope: 'project' } : mark,
        ),
        formulaConsent: false,
      },
      amountDisplayOf(resolveItemProfile()),
    ),
};
