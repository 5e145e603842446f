// What the page and the assistant see of a job. Fields marked "page" never leave for the assistant.
import type { AiAdapterId } from './adapters.ts';
import type { AiCollabFailureCode } from './failure-messages.ts';
import type { AiCollabJobState } from './job-states.ts';
import type { AiAskedMask, AiCollabRedactionOptions, AiEntityType, AiPurpose } from './redaction-options.ts';

export type AiWorkflow = 'secure_review' | 'standalone_restore';
export type AiScope = 'single' | 'batch';
export type AiResultFormat = 'docx' | 'md' | 'xlsx' | 'csv';
export type AiArtifactFormat = AiResultFormat | 'pdf' | 'png' | 'jpg' | 'jpeg';
export type AiResultKind = 'reviewed_document' | 'derived_report';

/** What the user grants; all but the last two must be given each time. */
export interface AiAuthorizationFlags {
  allowRedactionPath: boolean;
  allowRestorePath: boolean;
  allowSanitizedDelivery: boolean;
  autoEnterReview: boolean;
  createExchangeFolder: boolean;
  autoRestoreAfterValidation: boolean;
  allowSanitizedOutputOverride?: boolean;
  allowRestoredOutputOverride?: boolean;
}

export interface AiDocumentStatistics {
  safeDisplayName: string;
  entityCount: number;
  lowConfidenceCount: number;
  unknownConfidenceCount: number;
}

export interface AiJobStatistics {
  entityCount: number;
  irreversibleAmountCount: number;
  irreversibleCount: number;
  lowConfidenceCount: number;
  unknownConfidenceCount: number;
  documentCount: number;
  humanReviewed: boolean;
  measuredAt: string;
  /** What nobody has examined in the copy that was handed over. */
  openPoints?: string[];
  /** Places that the user wanted to leave readable in it. */
  leftReadable?: number;
  perDocument?: AiDocumentStatistics[];
}

/** As the page reports them; what is missing counts as zero. */
export interface AiStatisticsReport extends Partial<Omit<AiJobStatistics, 'measuredAt'>> {
  /** The export mode that was really used. */
  appliedExportMode?: string;
}

export interface AiRecognitionHold {
  reason: 'ocr_backend_not_ready' | 'user_is_asked';
  ocrBackendState: 'initializing' | 'unavailable' | 'ready';
  waitedMs: number;
  imageLike: boolean;
  pageCount?: number;
  retryCount: number;
  heldAt: string;
}

export interface AiReviewIntent {
  taskType: 'contract_review' | 'relation_extraction' | 'timeline' | 'document_comparison' | 'custom';
  depth: 'quick' | 'standard' | 'deep';
  outputModes: ('redline' | 'comments' | 'risk_report' | 'negotiation_notes' | 'structured_data')[];
  focusAreas: string[];
  customInstruction?: string;
}

export interface AiQuickEntity {
  id: string;
  type: string;
  original: string;
  token: string;
}

export interface AiOutputDirectories {
  sanitizedOutputDir?: string;
  restoredOutputDir?: string;
}

/** The copies in the user's folder that belong to a release. */
export interface AiSanitizedExports {
  originalOutputPath?: string;
  docxOutputPath?: string;
  markdownOutputPath?: string;
}

/** Of an earlier release: "kept" when somebody has changed it or has it open, or when no other takes its place. */
export interface AiFormerCopy {
  path: string;
  fate: 'removed' | 'kept' | 'missing';
}

export interface AiResultValidation {
  valid: boolean;
  knownTokenCount: number;
  missingTokenCount: number;
  unknownTokenCount: number;
  malformedTokenCount: number;
  declaredChangeCount?: number;
  message: string;
}

export interface AiArtifactView {
  artifactId: string;
  safeDisplayName: string;
  format: AiArtifactFormat;
  mimeType: string;
  sha256: string;
  sizeBytes: number;
  restorable: boolean;
  fallbackReason?: 'markdown_unavailable';
  /** Only in the answers that hand the file over. */
  exchangePath?: string;
  attachments?: AiArtifactView[];
}

interface AiPendingRestore {
  roundId: string;
  suggestedName: string;
  validation: AiResultValidation;
  /** Page: the file exists, only its completion isn't saved yet. */
  confirmationOnly?: boolean;
  /** Page, as those below. */
  inputPath?: string;
  inputPaths?: string[];
  mappingPath?: string;
  restoredOutputDir?: string;
  /** It may tell of all documents of the batch. */
  isReport?: boolean;
  /** Of which this is a new version. */
  documentName?: string;
}

export interface AiCollabJobView {
  schemaVersion: 1;
  jobId: string;
  resumedJobId?: string;
  /** Page. */
  resumeRequested?: boolean;
  /** Page. */
  documentNames?: string[];
  parentJobId?: string;
  artifactVersion?: number;
  purpose: AiPurpose;
  workflow: AiWorkflow;
  scope: AiScope;
  status: AiCollabJobState;
  callerDisplayName: string;
  origin: AiAdapterId;
  createdAt: string;
  updatedAt: string;
  message: string;
  /** Page. */
  restoreConfirmationPending?: boolean;
  failureCode?: AiCollabFailureCode;
  authorizationRequired?: true;
  authorization?: Required<AiAuthorizationFlags>;
  /** Page. */
  sourceRequest?: { kind: 'file'; count: number; paths: string[]; autoEnterReview: boolean };
  /** Page. The assistant asked for a search that leaves the other types readable. */
  searchedTypes?: AiEntityType[];
  /** Page. Each way in which the assistant wants any of the documents masked. */
  askedMasks?: AiAskedMask[];
  /** Page. By the names that the assistant gave. */
  namedSettings?: { profiles: string[]; ruleSets: string[] };
  redactionOptions?: AiCollabRedactionOptions;
  /** Page. */
  requestedOutputDirectories?: AiOutputDirectories;
  sanitizedExports?: AiSanitizedExports;
  /** Page: of what the review masked when these copies were handed over. */
  reviewPrint?: string;
  /** Page, in the answer to a release, a failure, or whoever opens the task. */
  formerCopies?: AiFormerCopy[];
  /** Page, for whoever opens the task: what stands for somebody else in the conversation's other tasks. */
  takenPseudonyms?: string[];
  sanitizedResult?: { fileName: string; outputPath: string };
  statistics?: AiJobStatistics;
  recognitionHold?: AiRecognitionHold;
  /** Page. */
  restoredOutputDir?: string;
  reviewIntent?: AiReviewIntent;
  /** Page. */
  review?: { entityCount: number; entities: AiQuickEntity[] };
  sanitizedArtifact?: AiArtifactView;
  validation?: AiResultValidation & { roundId: string };
  pendingRestore?: AiPendingRestore;
  completion?: {
    roundId: string;
    replacementCount: number;
    residualTokenCount: number;
    isUnchecked?: true;
    outputFormat: AiResultFormat;
  };
  /** The documents of a batch. */
  documents?: AiCollabJobView[];
}

/** Where the page must write the export that it hands over. */
export interface AiCollabPreparedExport {
  outputDir: string;
  outputPath: string;
  markdownOutputPath?: string;
  safeName: string;
  /** For the review file of the job. */
  reviewOutputPath: string;
  originalOutputPath?: string;
  /** For a pseudonymised PDF or picture when no Markdown copy can be made. */
  visualFallbackOutputPath?: string;
}
