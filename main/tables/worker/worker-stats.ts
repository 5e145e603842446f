// How much memory a table needs. For callers outside the application: nobody else pays for the watching.
import { getHeapStatistics } from 'node:v8';
import type { CellStore } from '../disk/cell-store.ts';

export interface TableWorkerStats {
  /** Since the first call. */
  heapPeak: number;
  heapUsed: number;
  blocks: number;
  storedCells: number;
}

const WATCH_EVERY_MS = 100;

let heapPeak = 0;

function readHeap(): number {
  const heapUsed = getHeapStatistics().used_heap_size;
  heapPeak = Math.max(heapPeak, heapUsed);
  return heapUsed;
}

setInterval(readHeap, WATCH_EVERY_MS).unref();

export function workerStats({ blocks, cellCount }: CellStore): TableWorkerStats {
  const heapUsed = readHeap();
  return { heapPeak, heapUsed, blocks: blocks.length, storedCells: cellCount };
}
