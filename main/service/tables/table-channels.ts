import type { SessionOperation, TableOperation } from '#bridge/contract/excel.ts';
import { handle } from '#main/base/channels.ts';
import type { AppPage } from '#platform/types.ts';
import type { RestoreServices } from '../restore/restore-requests.ts';
import type { ServiceState } from '../service-state.ts';
import { handleLongTask } from '../tasks/long-tasks.ts';
import { exportTable } from './export-table.ts';
import { importTables, recoverTable } from './import-tables.ts';
import { logUiTiming, recogniseTable } from './recognise-table.ts';
import { restoreTables } from './restore-tables.ts';
import { TableOperations, type TableTask } from './table-operations.ts';
import { openTableWorkspace, type ReviewFiles, saveTableWorkspace } from './table-review-files.ts';
import { type TableSession, TableSessions } from './table-sessions.ts';

/** Called once, at start-up. */
export function registerExcelIpc(
  state: ServiceState,
  passwords: RestoreServices,
  reviewFiles: ReviewFiles,
): void {
  const { registry, engines, ruleSets, capabilities, unmaskedByOutput } = state;
  const operations = new TableOperations();
  const sessions = new TableSessions(state);
  const services = {
    sessions,
    registry,
    engines,
    ruleSets,
    capabilities,
    unmaskedByOutput,
    reviewFiles,
    passwords,
    tables: passwords.tables,
  };
  const wrap =
    <Request extends TableOperation, Result extends object, Given>(
      work: (page: AppPage, request: Request, task: TableTask, given: Given) => Promise<Result>,
      given: Given,
    ) =>
    (page: AppPage, request: Request) =>
      operations.run(page, request, (task) => work(page, request ?? ({} as Request), task, given));

  handle('excel:cancel-operation', (page, request) => {
    operations.cancel(page, request);
    return { success: true };
  });
  handle('excel:operation-status', (page, request) => operations.statusOf(page, request));

  handle('excel:import', wrap(importTables, sessions));
  handle('excel:recover', wrap(recoverTable, sessions));
  handle('excel:save-workspace', wrap(saveTableWorkspace, services));
  handle('excel:open-workspace', wrap(openTableWorkspace, services));
  handleLongTask('excel:export', wrap(exportTable, services));
  handleLongTask('pseudonym:restore-excel', wrap(restoreTables, services));
  handleLongTask('excel:detect', (page, request) =>
    operations.run(page, request, () => recogniseTable(page, request, services)),
  );
  handle('excel:cancel-detection', (page, request) =>
    operations.run(page, request, () => {
      if (request?.sessionId) sessions.require(page, request.sessionId).recognition?.controller.abort();
      else sessions.abortRecognition(page);
      return {};
    }),
  );
  registerSessionChannels(operations, sessions);
}

function registerSessionChannels(operations: TableOperations, sessions: TableSessions): void {
  const onSession = <Result extends object>(
    page: AppPage,
    request: SessionOperation,
    work: (session: TableSession, task: TableTask) => Promise<Result>,
  ) => operations.run(page, request, (task) => work(sessions.require(page, request?.sessionId), task));

  handle('excel:release', (page, request) =>
    onSession(page, request, (session) => sessions.close(session).then(() => ({}))),
  );
  handle('excel:read-cells', (page, request) =>
    onSession(page, request, async ({ table }) => ({ book: await table.read(request.query ?? {}) })),
  );
  handle('excel:search', (page, request) =>
    onSession(page, request, async ({ table }, task) => ({
      matches: await table.search(
        request.entities,
        request.query,
        request.preview === true,
        task,
        request.scope,
      ),
    })),
  );
  handle('excel:audit', (page, request) =>
    onSession(page, request, async ({ table }, task) => ({
      state: await table.audit(request.entities, request.text, request.type, request.scope, task),
    })),
  );
  handle('excel:find-readable', (page, request) =>
    onSession(page, request, async ({ table }, task) => ({
      book: await table.findReadable(request.masked, request.texts, task),
    })),
  );
  handle('excel:formula-plan', (page, request) =>
    onSession(page, request, async ({ table }, task) => ({
      plan: await table.formulaPlan(request.entities, task),
    })),
  );
  handle('excel:recognition-ui-timing', (page, request) =>
    onSession(page, request, async (session) => {
      logUiTiming(session, request);
      return {};
    }),
  );
}
