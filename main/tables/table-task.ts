import type { TableOperationProgress } from '#shared/tables/table-queries.ts';

const REPORT_EVERY_MS = 300;

export interface TableOperationTask {
  signal?: AbortSignal;
  onProgress?(progress: TableOperationProgress): void;
}

/** May be called as often as one likes: the first report goes out at once, then a few in a second. */
export function progressReporter(
  stage: string,
  onProgress: TableOperationTask['onProgress'],
): (processed: number, total?: number) => void {
  let next = 0;
  return (processed, total) => {
    if (performance.now() < next) return;
    next = performance.now() + REPORT_EVERY_MS;
    onProgress?.({ stage, processed, total });
  };
}
