import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type {
  ListedPseudonymTable,
  PseudonymTableScope,
  RestoreCandidate,
  RestoreStats,
  SavedPseudonymTable,
} from '#shared/pseudonym-table.ts';
import type { Failure } from './envelope.ts';
import type { TableRestoreAnswer, TableRestoreRequest } from './excel.ts';
import type { LegacyOfficeOrigin } from './sources.ts';

export interface SaveMappingRequest {
  matches: PIIMatch[];
  sourceFile?: string;
  sourceFiles?: string[];
  /** After what the copies of these sources were named, by the names of the sources. */
  outputNames?: Record<string, string>;
  /** The reviewed texts of these sources, by which their copies are known again. */
  texts?: Record<string, string>;
  tableName?: string;
  scope?: PseudonymTableScope;
}

export interface TableRequest {
  /** The proof of the password; a request spends it, whatever becomes of the request. */
  authToken: string;
  mappingPath: string;
}

export interface RestoreRequest extends TableRequest {
  inputPath: string;
  /** Without it the user is asked. */
  outputPath?: string;
  /** A file at `outputPath` stays, and the restored one gets a number. */
  preserveExistingOutput?: boolean;
  /** It is about several documents of the table, whichever it quotes. */
  isReport?: boolean;
  /** Of the document that it was made of, where that is known. Else the input file's own name may tell. */
  documentName?: string;
}

export interface BatchRestoreRequest extends TableRequest {
  inputPaths: string[];
  outputDir: string;
  /** As for one document. */
  isReport?: boolean;
}

export interface FindTablesRequest {
  authToken: string;
  inputPaths: string[];
}

export type FindTablesAnswer =
  | {
      success: true;
      /** All there are: first those that are most like the documents. */
      tables: RestoreCandidate[];
      /** Of the documents. Undefined when one of them can't be read for its pseudonyms. */
      tokenCount?: number;
      /** Of the table to which all the documents belong beyond doubt. */
      matchedPath?: string;
      /** "divided": no table is that of all the documents. "mixed": a part of one of them comes from another copy. */
      doubt?: 'divided' | 'mixed';
    }
  | RestoreFailure;

export interface RestoreFailure extends Failure {
  /** "AUTH_REQUIRED" asks for the password again. */
  error_type?: string;
  outputPath?: string;
}

export interface RestoreSuccess {
  success: true;
  outputPath: string;
  stats: RestoreStats;
  legacyOffice?: Pick<LegacyOfficeOrigin, 'extension' | 'engine'> & {
    importDurationMs: number;
    exportDurationMs: number;
    verificationDurationMs: number;
  };
}

export type RestoreResult = RestoreSuccess | RestoreFailure;
export type RestoreAnswer = RestoreResult | { success: false; canceled: true };

export interface BatchRestoreOutcome {
  outputDir: string;
  results: (RestoreResult & { inputPath: string })[];
  stats: {
    total_files: number;
    successful_files: number;
    failed_files: number;
    total_replacements: number;
    residual_tokens: string[];
    zero_replacement_files: number;
  };
}

export type BatchRestoreAnswer =
  | ({ success: true } & BatchRestoreOutcome)
  | (Failure & { partial: boolean } & BatchRestoreOutcome)
  | RestoreFailure;

export type InspectMappingAnswer =
  | { success: true; ambiguities: never[]; irreversibleAmountCount: number; authToken: string }
  | RestoreFailure;

export type ListMappingsAnswer =
  | {
      success: true;
      records: ListedPseudonymTable[];
      /** Files in the folder of the tables that are damaged, or belong to another computer or version. */
      unreadableFiles?: readonly string[];
    }
  | (Failure & { code?: string; records: never[] });

export type PickedFile = { success: true; filePath: string } | Failure;
export type PickedFiles = { success: true; filePaths: string[] } | (Failure & { filePaths: never[] });

export interface RestoreProgress {
  percent: number;
  message: string;
}

export interface PseudonymRequests {
  'pseudonym:restore-excel'(request: TableRestoreRequest): TableRestoreAnswer;
  'pseudonym:list-mappings'(): ListMappingsAnswer;
  'pseudonym:find-restore-tables'(request: FindTablesRequest): FindTablesAnswer;
  'pseudonym:select-restore-dir'(request: {
    inputPaths: string[];
  }): { canceled: true } | { canceled: false; outputDir: string };
  'pseudonym:select-input-files'(): PickedFiles;
  'pseudonym:select-input-docx'(): PickedFile;
  'pseudonym:select-input-docx-batch'(): PickedFiles;
  'pseudonym:select-input-markdown'(): PickedFile;
  'pseudonym:select-input-markdown-batch'(): PickedFiles;
  'pseudonym:save-mapping'(request: SaveMappingRequest): ({ success: true } & SavedPseudonymTable) | Failure;
  /** Of a project of which no document has left. Any other table stays. */
  'pseudonym:withdraw-mapping'(request: { filePath: string }): { success: true } | Failure;
  'pseudonym:inspect-restore-mapping'(request: TableRequest): InspectMappingAnswer;
  'pseudonym:restore-docx'(request: RestoreRequest): RestoreAnswer;
  'pseudonym:restore-docx-batch'(request: BatchRestoreRequest): BatchRestoreAnswer;
  'pseudonym:restore-markdown'(request: RestoreRequest): RestoreAnswer;
  'pseudonym:restore-markdown-batch'(request: BatchRestoreRequest): BatchRestoreAnswer;
  'pseudonym:open-output-folder'(filePath: string): { success: true } | Failure;
}

export interface PseudonymEvents {
  'pseudonym:restore-progress': RestoreProgress;
}
