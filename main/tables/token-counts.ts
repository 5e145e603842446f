/*
 * Counts tokens in memory first. Only when opening or counting reaches the memory limit does a
 * worker client get the same bytes, and it is disposed of whether its count succeeds or fails.
 */
import type { TableFormat } from '#shared/tables/table-format.ts';
import { countTableTokens } from './output/count-tokens.ts';
import { isMemoryLimit } from './table-limits.ts';
import { openTablePackage } from './table-package.ts';
import { TableWorkerClient } from './worker/table-worker-client.ts';

/** How often each pseudonym token stands in the values of a table of any size. */
export async function tableTokenCounts(
  format: TableFormat,
  bytes: Uint8Array,
  tokens: readonly string[],
  workerPath?: string,
): Promise<Record<string, number>> {
  const fileName = `artifact.${format}`;
  try {
    // Without this `await` a failed count would reject outside the `try` and miss the worker.
    return await countTableTokens(await openTablePackage(fileName, bytes), tokens);
  } catch (error) {
    if (!isMemoryLimit(error)) throw error;
  }
  const client = await TableWorkerClient.open(fileName, bytes, undefined, workerPath);
  try {
    return await client.tokenCounts(tokens);
  } finally {
    await client.dispose();
  }
}
