// Spreadsheets: places are stretches of a cell's value or of the texts in its formula.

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
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { resolveItemProfile } from '#renderer/workbench/job/profile-in-force.ts';
import { loadExcelDocument } from '#renderer/workbench/kinds/tables/table-session.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { foldFullWidth } from '#shared/entities/identity-text.ts';
import { type ExcelAuditHit, searchExcelCells } from '#shared/tables/cell-audit.ts';
import type { SearchedBook } from '#shared/tables/cell-search.ts';
import { writtenDateOf } from '#shared/tables/written-date.ts';
import type { DocumentAudit, SheetAuditPlace } from './document-audit.ts';

const UNAVAILABLE = '表格内容尚不可用，请重新打开后检查';

function assertSameSession(item: BatchItem, { sessionId }: ExcelReviewDocument): void {
  if (item.excelDocument?.sessionId !== sessionId) throw new Error(UNAVAILABLE);
}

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
  mentions({ excelDocument }, text) {
    const book = excelDocument?.book;
    return !book || (!book.paged && readFormOf(book).includes(comparisonForm(text)));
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
