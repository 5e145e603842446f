// The records of pseudonym tables and of restores that more than one process knows.

export type PseudonymTableScope = 'single' | 'project';

/** Tables of earlier versions may lack any of these, and carry others. */
export interface PseudonymTableMeta {
  version?: string;
  createdAt?: string;
  sourceFile?: string;
  sourceFiles?: string[];
  /** After what a document's copies were named where its own name would have told the parties. */
  outputNames?: Record<string, string>;
  totalMappings?: number;
  byType?: Record<string, number>;
  restoreStrategy?: string;
  restoreTextPolicy?: string;
  /** Amounts that were made vague: their originals are not kept. */
  irreversibleAmountCount?: number;
  scope?: PseudonymTableScope;
  tableName?: string;
  legacyMigrationSourceName?: string;
}

export interface PseudonymMappingIndexRecord {
  id: string;
  fileName: string;
  displayName: string;
  /** "2024-01-05 14:03:09", in China's time. */
  timestamp: string;
  tsForSort: number;
  scope: PseudonymTableScope;
  sourceFiles: string[];
  mappingCount: number;
  meta: PseudonymTableMeta;
}

export interface ListedPseudonymTable extends PseudonymMappingIndexRecord {
  filePath: string;
  legacyDisplayName: string;
}

/** A table beside the documents that came back. */
export interface RestoreCandidate extends ListedPseudonymTable {
  /** Some of the people and companies that it would put into them. */
  names: string[];
  /** How many of their pseudonyms it knows. */
  knownTokens: number;
}

export interface SavedPseudonymTable {
  filePath: string;
  tableName: string;
  mappingCount: number;
}

/** A token that gets its one original everywhere, since its occurrences could not be told apart. */
export interface RestoreFallback {
  token: string;
  reason: 'excel-cell-anchor-missing' | 'occurrence-original-missing' | 'occurrence-count-mismatch';
  documentCount?: number;
  mappingCount: number;
}

export interface RestoreStats {
  total_replacements: number;
  mapping_entries: number;
  tokens_in_doc: number;
  occurrence_queues_used: number;
  restore_fallbacks: RestoreFallback[];
  /** For the user: what could have sent the originals out, and so was taken out or got none. */
  content_removed?: string[];
  tokens_not_in_mapping: string[];
  /** Pseudonyms that the restored document still shows, as they stand there, one for each place. */
  residual_tokens: string[];
  /** Some of them only other documents of the batch left with. As a report the document gets these back too. */
  has_others_tokens?: true;
  /** The restored document could not be read again: whether it shows any is not known. */
  is_unchecked?: true;
}

export interface DocxRestoreStats extends RestoreStats {
  cross_run_replacements: number;
  normalized_matches: number;
  paragraphs_processed: number;
  tables_processed: number;
  headers_footers_processed: number;
  textboxes_processed: number;
  occurrence_entries: number;
  occurrence_aware_replacements: number;
  hyperlinks_restored: number;
  note_replacements: number;
  footnote_replacements: number;
  endnote_replacements: number;
  comment_replacements: number;
  dangling_refs_removed: number;
}
