import type { PseudonymMappingIndexRecord } from '#shared/pseudonym-table.ts';
import { isFiniteNumber, textOf } from '#shared/unknown-values.ts';
import { metaOf, PseudonymMappingStoreError, type PseudonymMappingTable } from './table.ts';

export const TABLE_EXTENSION = '.zir';
const MAX_APPROVED_TOKENS = 5000;
const MAX_TOKEN_LENGTH = 256;

export function indexRecordOf(id: string, table: PseudonymMappingTable): PseudonymMappingIndexRecord {
  const meta = metaOf(table);
  const parsed = Date.parse(textOf(meta.createdAt));
  const created = Number.isNaN(parsed) ? Date.now() : parsed;
  const sourceFiles = Array.isArray(meta.sourceFiles) ? meta.sourceFiles : [meta.sourceFile];
  return {
    id,
    fileName: id + TABLE_EXTENSION,
    displayName: textOf(meta.tableName) || '假名表',
    // Swedish is the locale that writes "2024-01-05 14:03:09".
    timestamp: new Date(created).toLocaleString('sv-SE', { timeZone: 'Asia/Shanghai' }),
    tsForSort: created,
    scope: meta.scope === 'project' ? 'project' : 'single',
    sourceFiles: sourceFiles.map(textOf).filter(Boolean),
    mappingCount: isFiniteNumber(meta.totalMappings)
      ? meta.totalMappings
      : Object.keys(table.mappings).length,
    meta,
  };
}

/** The pseudonyms of a table, for those who must not see what they stand for. */
export function approvedTokensOf({ mappings }: PseudonymMappingTable): string[] {
  const tokens = Object.keys(mappings)
    .map((token) => token.trim())
    .filter(Boolean);
  const isValid =
    tokens.length > 0 &&
    tokens.length <= MAX_APPROVED_TOKENS &&
    tokens.every((token) => token.length <= MAX_TOKEN_LENGTH);
  if (!isValid) {
    throw new PseudonymMappingStoreError(
      'PSEUDONYM_MAPPING_TOKEN_INDEX_INVALID',
      '假名表缺少可校验的假名 Token 索引',
    );
  }
  return [...new Set(tokens)];
}
