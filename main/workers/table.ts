// Holds one large spreadsheet beside the application.
import { serveRequests } from '#main/base/worker-protocol.ts';
import type { TableCalls } from '#main/tables/worker/table-calls.ts';
import { tableHandlers } from '#main/tables/worker/table-handlers.ts';

serveRequests<TableCalls>(tableHandlers());
