// What runs in the back end for this view, and the part of the workbook to which the user has narrowed it.
import { onScopeDispose, shallowRef, watch } from 'vue';
import { throwIfTableOperationCancelled } from '#renderer/review/model/units/table-operation.ts';
import { createReviewOperationController } from '#renderer/review/tables/operation-controller.ts';
import { runExcelOperation, successOf } from '#renderer/review/tables/run-operation.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { codedError } from '#shared/errors.ts';
import { groupBy } from '#shared/group-by.ts';
import { tableCellKey } from '#shared/tables/cell-address.ts';
import { cellTest } from '#shared/tables/cell-audit.ts';
import { cellsInScope, type SearchedBook } from '#shared/tables/cell-search.ts';
import { inTenThousands, TABLE_LIMITS } from '#shared/tables/table-limits.ts';
import type { TableReadQuery, TableScope } from '#shared/tables/table-queries.ts';
import type { CellAddress, SheetCell, TableBook } from '#shared/tables/workbook.ts';
import { isRecord } from '#shared/unknown-values.ts';
import type { SheetDraft } from './sheet-draft.ts';

const PAGE_CELLS = 4000;

export function scopeText({ sheets }: TableBook, { sheetId, ranges }: TableScope): string {
  const rows = ranges?.length ? ` · 第 ${ranges[0].r1 + 1}—${ranges[0].r2 + 1} 行` : '';
  return `${sheets.find(({ id }) => id === sheetId)?.name}${rows}`;
}

function* cellsInMemory(book: TableBook, { refs, texts, ...scope }: TableReadQuery) {
  const keys = refs && new Set(refs.map(({ sheetId, cellRef }) => tableCellKey(sheetId, cellRef)));
  const holdsText = texts ? cellTest(texts) : () => true;
  for (const { sheet, cell } of cellsInScope(book, scope)) {
    const isAsked = keys?.has(tableCellKey(sheet.id, cell.ref)) ?? true;
    if (isAsked && holdsText(cell)) yield { sheet, cell };
  }
}

export function useOperations({ session, book }: SheetDraft) {
  const controllers = {
    main: createReviewOperationController(),
    search: createReviewOperationController(),
    page: createReviewOperationController(),
    formula: createReviewOperationController(),
  };
  /** Set after a failure, for adding and checking. */
  const processingScope = shallowRef<TableScope | null>(null);
  const searchScope = shallowRef<TableScope | null>(null);
  /** The controller whose status line asks for rows. */
  const rangeInput = shallowRef<keyof typeof controllers | null>(null);
  const help = shallowRef('');
  const issue = shallowRef<CellAddress | null>(null);

  /** Like `successOf`, and remembers the cell that a failure names. */
  const accepted: typeof successOf = (answer) => {
    const named: unknown = answer.success ? undefined : answer.issue;
    if (isRecord(named) && named.cellRef)
      issue.value = { sheetId: `${named.sheetId}`, cellRef: `${named.cellRef}` };
    return successOf(answer);
  };

  function startAfresh(): void {
    processingScope.value = null;
    rangeInput.value = null;
    help.value = '';
    controllers.main.clear();
  }

  async function readPages(query: TableReadQuery, signal: AbortSignal, onCount?: (cells: number) => void) {
    const found: { sheet: { id: string }; cell: SheetCell }[] = [];
    const cursors = new Set<unknown>();
    let cursor: unknown;
    do {
      const request = {
        sessionId: session.value.sessionId,
        query: { ...query, pageSize: PAGE_CELLS, cursor },
      };
      const page = accepted(await runExcelOperation(pelno().excel, 'readCells', request, signal)).book;
      throwIfTableOperationCancelled(signal);
      found.push(...cellsInScope(page));
      if (found.length > TABLE_LIMITS.readCells)
        throw codedError('TABLE_READ_LIMIT', `本次读取超过 ${inTenThousands(TABLE_LIMITS.readCells)}格`);
      cursor = page.nextCursor;
      if (cursors.has(cursor)) throw codedError('TABLE_READ_FAILED', '读取进度没有前进');
      cursors.add(cursor);
      onCount?.(found.length);
    } while (cursor);
    return found;
  }

  async function readTableCells(
    query: TableReadQuery,
    signal: AbortSignal,
    onCount?: (cells: number) => void,
  ): Promise<SearchedBook> {
    const found = book.value.paged
      ? await readPages(query, signal, onCount)
      : [...cellsInMemory(book.value, query)];
    const bySheet = groupBy(found, ({ sheet }) => sheet.id);
    const cellsOf = (id: string) => bySheet.get(id)?.map(({ cell }) => cell) ?? [];
    return { sheets: book.value.sheets.map(({ id, name }) => ({ id, name, cells: cellsOf(id) })) };
  }

  // The help explains one failure, and goes with it.
  watch(
    Object.values(controllers).map(
      ({ state }) =>
        () =>
          state.failure,
    ),
    () => (help.value = ''),
  );
  onScopeDispose(() => {
    for (const controller of Object.values(controllers)) controller.cancel();
  });

  return {
    ...controllers,
    ...{ processingScope, searchScope, rangeInput, help, issue },
    ...{ accepted, startAfresh, readTableCells },
  };
}

export type Operations = ReturnType<typeof useOperations>;
export type ControllerName = NonNullable<Operations['rangeInput']['value']>;
