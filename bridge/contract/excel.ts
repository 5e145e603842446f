import type { KnownName } from '#shared/entities/known-names.ts';
import type { ReviewedPseudonymPlan } from '#shared/entities/reviewed-plan.ts';
import type { RestoreFallback } from '#shared/pseudonym-table.ts';
import type { ExcelAuditState } from '#shared/tables/cell-audit.ts';
import type { ExcelSearchHit, SearchedBook } from '#shared/tables/cell-search.ts';
import type { MaskedPlaces } from '#shared/tables/readable-cells.ts';
import type { ExcelRecognitionProgress, RecognitionUpdate } from '#shared/tables/recognition-progress.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type {
  TableBookPage,
  TableOperationProgress,
  TableReadQuery,
  TableScope,
} from '#shared/tables/table-queries.ts';
import type {
  CellAddress,
  CellRestoreFallback,
  CsvDelimiter,
  FormulaPlan,
  SheetNameMarks,
  TableOutputFormat,
  TableOutputResult,
} from '#shared/tables/workbook.ts';
import type { ExcelReviewDraft } from '#shared/workspace/drafts.ts';
import type { DetectOnlyRequest, DetectOnlyResult } from './detection.ts';
import type { Failure } from './envelope.ts';
import type { SourceRef } from './sources.ts';
import type { OpenedWorkspace, WorkspaceSaveResult } from './workspace.ts';

export interface TableFailure extends Failure {
  errorCode?: string;
  /** The cell that the failure is about, or the size of a sheet that is too large. */
  issue?: Partial<CellAddress> & { cellCount?: number };
  /** The folder that could not take the file. */
  targetFolder?: string;
}

/** These channels never reject. */
export type TableAnswer<Result = object> = ({ success: true } & Result) | TableFailure;
/** `canceled`: the user left the dialog. */
export type OrCanceled<Result> = (Result & { canceled?: undefined }) | { canceled: true };

export interface TableOperation {
  /** With it the operation reports progress and can be cancelled; sent again, it gets the first answer. */
  requestId?: string;
}

export interface SessionOperation extends TableOperation {
  sessionId: string;
}

interface MarkedOperation extends SessionOperation {
  entities: TableEntity[];
}

export interface TableSessionInfo {
  sessionId: string;
  fileName: string;
  /** The session's own; it ends with the session. */
  sourceRef: SourceRef;
  book: TableBookPage;
}

export interface TableOpenFailure {
  fileName: string;
  error: string;
  code?: string;
}

export interface TableImportRequest extends TableOperation {
  /** Without them the user is asked for files. */
  sourceRefs?: SourceRef[];
  csvDelimiter?: CsvDelimiter;
}

export interface TableImportResult {
  documents: TableSessionInfo[];
  failures: TableOpenFailure[];
}

export interface TableDetectRequest
  extends SessionOperation,
    Pick<DetectOnlyRequest, 'ruleSetSnapshot' | 'workspaceCorrections' | 'acceptsRulesAlone'> {
  enabledTypes?: string[];
  resumeProgress?: ExcelRecognitionProgress;
  keepsUpdates?: boolean;
}

export interface TableDetectResult extends Pick<DetectOnlyResult, 'missingRulePacks' | 'hasOnlyRules'> {
  /** The whole list: a finding that an update brought may have given way to a longer one. */
  entities: TableEntity[];
  progress?: ExcelRecognitionProgress;
  /** In place of both for a page that keeps the updates: of all findings in them, those that stand, in their order. */
  places?: number[];
  automaticDetectionIncomplete: boolean;
}

export interface TableRecognitionEvent {
  sessionId: string;
  requestId: string;
  /** For `mergeRecognitionProgress`. */
  progress: RecognitionUpdate;
  /** New in this update. */
  entities: TableEntity[];
}

export interface RecognitionUiTiming {
  revision: number;
  processedCells: number;
  totalCells: number;
  incomingEntities: number;
  addedEntities: number;
  entityCount: number;
  mergeMs: number;
  aliasMs: number;
  snapshotMs: number;
  totalMs: number;
}

export interface TableExportRequest extends MarkedOperation {
  /** Anything but "values" and "md" means the format of the source. */
  format?: TableOutputFormat;
  formulaConsent?: boolean;
  csvUtf8?: boolean;
  /** `buildReviewedPseudonymPlan(tablePseudonymMatches(entities))`. */
  reviewedPseudonymPlan?: ReviewedPseudonymPlan;
  /** Without both the user is asked. Only there a file is ever replaced. */
  outputPath?: string;
  outputDir?: string;
  /** As in the request for a document. */
  existingFolder?: string;
  /** What the file is named after in place of the source, whose name may tell the parties. */
  outputName?: string;
  /** The tabs lose what the name of the file loses. */
  sheetNameMarks?: SheetNameMarks;
  recordReceipt?: boolean;
  skipMapping?: boolean;
  tableName?: string;
  /** What the table of a project calls this document, where several have its name. */
  pseudonymSourceName?: string;
}

/** With `leftovers` the user has to be told where masked texts still stand. */
export interface TableExportResult
  extends Omit<
    TableOutputResult,
    'renamedSheets' | 'joinedPseudonyms' | 'numberCells' | 'marksOnResults' | 'cellLinks'
  > {
  outputPath: string;
  mappingPath?: string;
  mappingCount: number;
  replaced: number;
}

export interface TableWorkspaceSaveRequest extends TableOperation {
  documents: { sessionId: string; draft: ExcelReviewDraft }[];
  /** What the dialog proposes. */
  filePath?: string;
  projectId?: string;
  createdAt?: string;
  activeSessionId?: string;
}

export interface TableWorkspaceOpenRequest extends TableOperation {
  /** Without it the user is asked for a file. */
  opened?: Omit<OpenedWorkspace, 'format' | 'filePath'> & { filePath?: string };
}

export interface OpenedTableWorkspace {
  documents: (TableSessionInfo & { draft: ExcelReviewDraft; sourceDocId: string })[];
  failures: TableOpenFailure[];
  /** To save over. Missing for a file that holds more than "excel:save-workspace" writes. */
  filePath?: string;
  projectId: string;
  activeDocumentId: string | null;
}

export interface TableRestoreRequest extends TableOperation {
  /** The proof of the password; the request spends it. */
  authToken: string;
  mappingPath: string;
  inputPath?: string;
  /** A batch, which never replaces a file. */
  inputPaths?: string[];
  outputDir?: string;
  outputPath?: string;
  preserveExistingOutput?: boolean;
  /** Both as for other documents. */
  isReport?: boolean;
  documentName?: string;
}

interface TableRestoreStats {
  total_replacements: number;
  /** As they still stand there, one for each place. */
  residual_tokens: string[];
  /** The restored table could not be read again. */
  is_unchecked?: true;
  restore_fallbacks: (RestoreFallback | CellRestoreFallback)[];
  excel_cell_queued_replacements: number;
  excel_cell_fallbacks: number;
  /** For the user: what could have sent the originals out, and so was taken out. */
  content_removed?: string[];
}

export type RestoredTable = { inputPath: string } & (
  | { success: true; outputPath: string; stats: TableRestoreStats }
  | { success: false; canceled?: true; error?: string; error_type?: string }
);

export interface TableRestoreOutcome {
  /** Every file was restored. */
  success: boolean;
  partial: boolean;
  canceled: boolean;
  error?: string;
  /** Of the first restored file. */
  outputPath?: string;
  outputDir?: string;
  results: RestoredTable[];
  stats: TableRestoreStats &
    Record<'total_files' | 'successful_files' | 'failed_files' | 'canceled_files', number>;
}

export type TableRestoreAnswer = TableRestoreOutcome | (TableFailure & { error_type?: 'AUTH_REQUIRED' });

export type TableOperationStatus =
  | { success: false; errorCode: 'TABLE_RECEIPT_UNKNOWN' }
  | { success: true; state: 'running' }
  /** The receipt is the answer of the channel that the id was sent with. */
  | { success: true; state: 'completed'; receipt: TableAnswer };

export interface ExcelRequests {
  /** A recognition is stopped by "excel:cancel-detection". */
  'excel:cancel-operation'(request: Required<TableOperation>): { success: true };
  'excel:operation-status'(request: Required<TableOperation>): TableOperationStatus;
  /** `rebind`: the user points to the original once more, and the session gets a new `sourceRef`. */
  'excel:recover'(
    request: SessionOperation & { rebind?: boolean },
  ): TableAnswer<OrCanceled<TableSessionInfo>>;
  /** A book that is not `paged` comes whole, whatever the query. */
  'excel:read-cells'(
    request: SessionOperation & { query?: TableReadQuery },
  ): TableAnswer<{ book: TableBookPage }>;
  'excel:search'(
    request: MarkedOperation & { query: string; preview?: boolean; scope?: TableScope },
  ): TableAnswer<{ matches: ExcelSearchHit[] }>;
  'excel:audit'(
    request: MarkedOperation & { text: string; type: string; scope?: TableScope },
  ): TableAnswer<{ state: ExcelAuditState }>;
  /** For a book that is `paged`: the cells in which the marks leave one of the texts readable, or a short form of it. */
  'excel:find-readable'(
    request: SessionOperation & { masked: MaskedPlaces; texts: readonly KnownName[] },
  ): TableAnswer<{ book: SearchedBook }>;
  'excel:import'(request: TableImportRequest): TableAnswer<OrCanceled<TableImportResult>>;
  'excel:release'(request: SessionOperation): TableAnswer;
  'excel:detect'(request: TableDetectRequest): TableAnswer<TableDetectResult>;
  'excel:recognition-ui-timing'(request: SessionOperation & RecognitionUiTiming): TableAnswer;
  'excel:cancel-detection'(request: Partial<SessionOperation>): TableAnswer;
  'excel:formula-plan'(request: MarkedOperation): TableAnswer<{ plan: FormulaPlan }>;
  'excel:export'(request: TableExportRequest): TableAnswer<OrCanceled<TableExportResult>>;
  'excel:save-workspace'(request: TableWorkspaceSaveRequest): TableAnswer<OrCanceled<WorkspaceSaveResult>>;
  'excel:open-workspace'(request: TableWorkspaceOpenRequest): TableAnswer<OrCanceled<OpenedTableWorkspace>>;
}

export interface ExcelEvents {
  'excel:operation-progress': TableOperationProgress & { requestId: string };
  'excel:recognition-progress': TableRecognitionEvent;
}
