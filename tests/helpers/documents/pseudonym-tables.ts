import { join } from 'node:path';
import { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import type { MaskedMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { createTestKeys, type TestKeyOptions } from '../keys.ts';
import { matchAt } from '../placed-match.ts';

/** A real store in a folder that goes with the test. */
export async function createTestTables(options?: TestKeyOptions) {
  const made = await createTestKeys(options);
  const tableFolder = join(made.folder, 'pseudonym-mappings');
  return { ...made, tableFolder, tables: new PseudonymMappingStore(tableFolder, made.keys) };
}

export function pseudonymAt(
  original: string,
  token: string,
  start: number,
  meta: PIIMatchMeta = {},
  type = 'name_cn',
): MaskedMatch {
  return { ...matchAt(type, original, start, { pseudonym: true, ...meta }), masked: token };
}
