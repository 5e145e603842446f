import type { WrittenForm } from '#main/office/pseudonyms/original-queues.ts';
import { CodedError } from '#shared/errors.ts';
import type { PseudonymTableMeta } from '#shared/pseudonym-table.ts';
import { isRecord } from '#shared/unknown-values.ts';

type FormRole = 'original' | 'definedAlias';

/** One way in which an entity stood in the document. */
export interface EntityForm {
  original: string;
  role: FormRole;
  count: number;
  aliasOf?: string;
}

export interface TokenDetail {
  entityType: string;
  normalized: string;
  pseudonym: string;
  subjectIds: string[];
  createdAt: number;
  occurrences: number;
  forms: EntityForm[];
}

export interface TokenEntity {
  canonical: string;
  subjectIds?: string[];
  entityType?: string;
  forms?: EntityForm[];
  restoreChoice?: string;
}

/** Those that the masking of a Word file reported have only token and original. */
export interface TokenOccurrence {
  token: string;
  original: string;
  entityType?: string;
  role?: FormRole;
  aliasOf?: string;
  sourceFile?: string;
  pageNumber?: number;
  position?: { start: number; end: number };
  /** The result of a formula showed only a part of the original there. */
  isPart?: boolean;
}

/** Where a token that stands for several texts stood for this one. */
export interface FormPlace extends WrittenForm {
  token: string;
  sourceFile: string;
}

/** By what a copy is known again: see `copy-notes.ts`. */
export interface CopyNote {
  sourceFile: string;
  /** In Base64. */
  prints: string;
  /** The same. Missing in notes of earlier versions. */
  ownFigures?: string;
  /** The web addresses that hold pseudonyms, as they left. */
  addresses?: string[];
}

/** Of a table that an earlier version wrote only `mappings` is certain. */
export interface PseudonymMappingTable {
  _meta?: PseudonymTableMeta;
  mappings: Record<string, string>;
  details?: TokenDetail[];
  entityMap?: Record<string, TokenEntity>;
  /** In document order. */
  occurrences?: TokenOccurrence[];
  formPlaces?: FormPlace[];
  copies?: CopyNote[];
  /** SHA-256 of the CSV files that left as copies, by name. */
  sourceHashes?: Record<string, string>;
  /** By the name of a workbook, the keys of the cells that held a number. Missing in tables of earlier versions. */
  numberCells?: Record<string, string[]>;
  /** In the same way, where the links under pseudonyms led: https://a.example/, #名单!A1 */
  cellLinks?: Record<string, Record<string, string>>;
  /** Only while a document of a project is restored: what left with others, and stays in it. */
  foreignTokens?: string[];
}

export class PseudonymMappingStoreError extends CodedError<
  | 'PSEUDONYM_MAPPING_INVALID'
  | 'PSEUDONYM_MAPPING_TOO_LARGE'
  | 'PSEUDONYM_INDEX_INVALID'
  | 'PSEUDONYM_MAPPING_PATH_INVALID'
  | 'PSEUDONYM_MAPPING_TOKEN_INDEX_INVALID'
> {
  override readonly name = 'PseudonymMappingStoreError';
}

export function checkTable(table: unknown): PseudonymMappingTable {
  if (!isRecord(table)) throw new PseudonymMappingStoreError('PSEUDONYM_MAPPING_INVALID', '假名表格式无效');
  if (!isRecord(table.mappings)) {
    throw new PseudonymMappingStoreError('PSEUDONYM_MAPPING_INVALID', '假名表缺少映射数据');
  }
  return table as unknown as PseudonymMappingTable;
}

export function parseTable(bytes: Uint8Array): PseudonymMappingTable {
  let table: unknown;
  try {
    table = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch (cause) {
    throw new PseudonymMappingStoreError('PSEUDONYM_MAPPING_INVALID', '假名表无法解析', { cause });
  }
  return checkTable(table);
}

export function metaOf({ _meta }: PseudonymMappingTable): PseudonymTableMeta {
  return isRecord(_meta) ? _meta : {};
}
