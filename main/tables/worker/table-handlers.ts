// The worker's side: it holds one table on disk, and serves its requests by turns.
import type { RequestContext, RequestHandlers } from '#main/base/worker-protocol.ts';
import { createAbortError } from '#shared/abort-error.ts';
import { textSeeker } from '#shared/entities/sought-texts.ts';
import { codedError } from '#shared/errors.ts';
import { excelAuditor, excelAuditStateOf } from '#shared/tables/cell-audit.ts';
import { excelSearcher } from '#shared/tables/cell-search.ts';
import type { TableOperationProgress } from '#shared/tables/table-queries.ts';
import { type DiskTableSession, openDiskTable } from '../disk/disk-table.ts';
import { firstPage, readCells } from '../disk/read-cells.ts';
import { collectHits, detectOnDisk, findReadableCells } from '../disk/scan-blocks.ts';
import { formulaPlan } from '../formulas/formula-plan.ts';
import { countTableTokens } from '../output/count-tokens.ts';
import { validateTableOutput } from '../output/validate-output.ts';
import { writeRestoredTable, writeTableOutput } from '../output/write-output.ts';
import type { Recognize } from '../recognition/detect-table.ts';
import { RECOGNITION_CANCELLED_TEXT } from '../table-limits.ts';
import { askingPort } from './port-calls.ts';
import type { SourceRange, TableCalls } from './table-calls.ts';

/**
 * The disk functions expect the reporter under the name `onProgress`; the signal passes through as
 * it is.
 */
const taskOf = ({ signal, report }: RequestContext<TableOperationProgress>) => ({
  signal,
  onProgress: report,
});

/**
 * The handlers share the state of this one call: `open-stream` assigns `table`, and the other
 * requests read it.
 */
export function tableHandlers(): RequestHandlers<TableCalls> {
  /** The client sends nothing else until the opening has answered. */
  let table: DiskTableSession;
  // `detect` checks and sets this without an await in between, so two recognitions cannot both get
  // past the check.
  let isRecognising = false;
  return {
    async 'open-stream'({ port, ...opening }, request) {
      const ask = askingPort<SourceRange, Uint8Array>(
        port,
        () => new Error('表格源文件读取失败，请重新打开 QAV 或原件'),
      );
      // The request brings no file bytes. The opening fetches them range by range through the
      // port, from the source that the main thread keeps.
      table = await openDiskTable(opening, (start, length) => ask({ start, length }), taskOf(request));
      // This answer becomes the client's `book`; further cells are fetched with `read`.
      return firstPage(table);
    },
    read: (query) => readCells(table, query),
    search: ({ entities, query, preview, scope }, request) =>
      collectHits(table, excelSearcher(entities, query, preview, scope), scope, taskOf(request)),
    async audit({ entities, text, type, scope }, request) {
      // The same scan as for `search`, with an auditor in place of the searcher; its hits are then
      // condensed into one state.
      const hits = await collectHits(
        table,
        excelAuditor(entities, text, type, scope),
        scope,
        taskOf(request),
      );
      return excelAuditStateOf(hits, text, type);
    },
    async 'find-readable'({ masked, texts }, request) {
      // It brings the dictionary along, which nobody needs who only opens a table.
      const { shortFormsOf } = await import('#main/engine/names/known/short-forms.ts');
      // Short forms derived from the names are sought along with the names themselves.
      const seek = textSeeker([...texts, ...shortFormsOf(texts)]);
      return findReadableCells(table, masked, seek, taskOf(request));
    },
    'formula-plan': ({ entities }, { signal }) => formulaPlan(table, entities, signal),
    'validate-output': ({ entities, format, consent }, { signal }) =>
      validateTableOutput(table, entities, format, consent, signal),
    'write-output': ({ filePath, entities, format, consent, csvUtf8, sheetNameMarks }, { signal }) =>
      writeTableOutput(table, filePath, entities, format, consent, csvUtf8, signal, sheetNameMarks),
    'write-restore': ({ filePath, mappings, options }) =>
      writeRestoredTable(table, filePath, mappings, options),
    'token-counts': (tokens) => countTableTokens(table, tokens),
    stats: async () => (await import('./worker-stats.ts')).workerStats(table.store),
    async detect({ enabledTypes, context, port }, { report }) {
      // The refused caller's port needs no care here: the client closes it once its request has
      // failed.
      if (isRecognising) throw new Error('本表格正在识别，请停止后重试');
      const controller = new AbortController();
      // This listener must be added before the one inside `askingPort`. Listeners run in the order
      // they were added, so the signal is already aborted when the open questions are rejected,
      // and they fail as cancelled. The other way round they would fail with TABLE_MODEL_FAILED.
      port.on('close', () => controller.abort());
      // An error that crossed without a code, such as a bare `new Error()`, takes the default
      // code.
      const recognize: Recognize = askingPort(port, (code = 'TABLE_MODEL_FAILED') =>
        controller.signal.aborted
          ? createAbortError(RECOGNITION_CANCELLED_TEXT)
          : codedError(code, '表格识别未完成'),
      );
      isRecognising = true;
      try {
        return await detectOnDisk(table, enabledTypes, recognize, controller.signal, context, {
          onProgress: (update, entities) => report({ update, entities }),
          onTiming: (timing) => report({ timing }),
        });
      } finally {
        // Reset after a failure or a stop as well; otherwise this worker would refuse every later
        // recognition.
        isRecognising = false;
      }
    },
  };
}
