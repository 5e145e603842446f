// What an export needs of the store of protected pseudonym tables.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codedError } from '#shared/errors.ts';

export interface PseudonymTableRequest {
  matches: PIIMatch[];
  sourceFile: string;
  sourceFiles?: string[];
  tableName?: string;
  scope: 'single' | 'project';
}

export interface SavedPseudonymTable {
  filePath: string;
  tableName: string;
  mappingCount: number;
}

/** Several pseudonyms that were written as one, and the text that they cover together. */
export interface PseudonymGroup {
  token: string;
  original: string;
}

export interface PseudonymTableServices {
  /** Tables are stored encrypted under it. */
  keyHierarchy: { status(): { configured: boolean } | Promise<{ configured: boolean }> };
  save(table: PseudonymTableRequest): Promise<SavedPseudonymTable>;
  /** Replaces the occurrences of a saved table by those that the export really wrote. */
  updateOccurrences(tablePath: string, occurrences: readonly PseudonymGroup[]): Promise<void>;
  findOverlappingPseudonymGroups(text: string, matches: readonly PIIMatch[]): PseudonymGroup[];
}

/** Pseudonym tables are stored encrypted, so there must be a password first. */
export async function requireKeyHierarchyConfigured(
  keyHierarchy: PseudonymTableServices['keyHierarchy'],
): Promise<void> {
  if ((await keyHierarchy.status()).configured) return;
  throw codedError('KEY_HIERARCHY_NOT_CONFIGURED', '请先设置加密密码，再导出假名文档');
}
