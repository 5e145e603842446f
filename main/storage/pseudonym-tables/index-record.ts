import type { PseudonymMappingIndexRecord } from '#shared/pseudonym-table.ts';
import { isFiniteNumber, textOf, trimmedTextOf } from '#shared/unknown-values.ts';
import { metaOf, PseudonymMappingStoreError, type PseudonymMappingTable } from './table.ts';

export const TABLE_EXTENSION = '.zir';
const MAX_APPROVED_TOKENS = 5000;
const MAX_TOKEN_LENGTH = 256;

export function indexRecordOf(id: string, table: PseudonymMappingTable): PseudonymMappingIndexRecord {
  const meta = metaOf(table);
  const tokens = Object.keys(table.mappings);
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
    mappingCount: isFiniteNumber(meta.totalMappings) ? meta.totalMappings : tokens.length,
    meta: { ...meta, approvedTokens: tokens.map((token) => token.trim()).filter(Boolean) },
  };
}

export function approvedTokensOf(record: PseudonymMappingIndexRecord | undefined): string[] {
  const tokens = record?.meta?.approvedTokens;
  const isValid =
    Array.isArray(tokens) &&
    tokens.length > 0 &&
    tokens.length <= MAX_APPROVED_TOKENS &&
    tokens.every((token) => trimmedTextOf(token) && token.length <= MAX_TOKEN_LENGTH);
  if (!isValid) {
    throw new PseudonymMappingStoreError(
      'PSEUDONYM_MAPPING_TOKEN_INDEX_INVALID',
      '假名表缺少可校验的假名 Token 索引',
    );
  }
  return [...new Set(tokens.map((token) => token.trim()))];
}
