// Holds one large spreadsheet beside the application.
import { setFlagsFromString } from 'node:v8';
import { serveRequests } from '#main/base/worker-protocol.ts';
import type { TableCalls } from '#main/tables/worker/table-calls.ts';
import { tableHandlers } from '#main/tables/worker/table-handlers.ts';

// Cells live for one block. From the first ones the engine guesses in every third run that they live long, and makes the rest
// in its old memory, whose clearing then takes a third more memory and time.
setFlagsFromString('--no-allocation-site-pretenuring');
// A nursery this small is cleared sooner by one thread than several agree on it.
setFlagsFromString('--no-parallel-scavenge');
serveRequests<TableCalls>(tableHandlers());
