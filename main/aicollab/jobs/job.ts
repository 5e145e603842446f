// The record of one conversation with an outside assistant, as the job index keeps it.
import type { AiAdapterId, AiCollabCaller } from '#shared/aicollab/adapters.ts';
import type { AiCollabFailureCode } from '#shared/aicollab/failure-messages.ts';
import type { AiCollabJobState } from '#shared/aicollab/job-states.ts';
import type {
  AiArtifactFormat,
  AiAuthorizationFlags,
  AiJobStatistics,
  AiOutputDirectories,
  AiQuickEntity,
  AiRecognitionHold,
  AiResultFormat,
  AiResultKind,
  AiResultValidation,
  AiReviewIntent,
  AiSanitizedExports,
  AiScope,
  AiWorkflow,
} from '#shared/aicollab/job-view.ts';
import type { AiCollabRedactionOptions, AiPurpose } from '#shared/aicollab/redaction-options.ts';

/** A source document, an export that is released, an exchange file. */
export const AI_COLLAB_SOURCE_MAX_BYTES = 50 * 1024 ** 2;
/** What the assistant returns, and whatever is read to be joined with others. */
export const AI_COLLAB_EXCHANGE_MAX_BYTES = 20 * 1024 ** 2;
export const MAX_DOCUMENTS = 100;
/** Approved pseudonym tokens of one protected table. */
export const MAX_TOKENS = 5000;

/** What one file of a batch is to have in place of the job's own options. */
export interface AiFileSetting
  extends Partial<
    Pick<AiCollabRedactionOptions, 'documentType' | 'ruleSet' | 'maskingMode' | 'outputFormats' | 'advanced'>
  > {
  /** Absolute. */
  sourcePath: string;
}

export interface AiCollabAuthorization extends AiAuthorizationFlags {
  authorizedAt: string;
}

/** One released file of the exchange area. */
export interface AiCollabArtifact {
  artifactId: string;
  safeDisplayName: string;
  format: AiArtifactFormat;
  mimeType: string;
  sha256: string;
  sizeBytes: number;
  exchangePath: string;
  restorable: boolean;
  fallbackReason?: 'markdown_unavailable';
  attachments?: AiCollabArtifact[];
}

/** One result of the assistant, from its slot to the restored file. */
export interface AiCollabRound {
  roundId: string;
  slotId: string;
  /** Empty for a standalone restore. */
  slotPath: string;
  outputFormat?: AiResultFormat;
  resultKind?: AiResultKind;
  sourceArtifactId: string;
  suggestedName: string;
  submittedSha256?: string;
  validation?: AiResultValidation;
  /** The pseudonymised result in the user's folder. */
  sanitizedOutputPath?: string;
  /** It differs from what was submitted by what a program would have loaded from outside. */
  sanitizedOutputSha256?: string;
  /** The frozen copy that a restore reads. */
  restoreInputPath?: string;
  replacementCount?: number;
  residualTokenCount?: number;
  /** Nobody knows how many there are. */
  isUnchecked?: true;
  /** A restored file exists whose completion isn't saved yet. */
  restoreCompletionPending?: boolean;
}

export interface AiCollabJob {
  schemaVersion: 1;
  jobId: string;
  purpose: AiPurpose;
  /** Missing in old records: see jobWorkflow. */
  workflow?: AiWorkflow;
  scope: AiScope;
  state: AiCollabJobState;
  caller: AiCollabCaller;
  origin: AiAdapterId;
  requestedSourcePath?: string;
  requestedSourcePaths?: string[];
  redactionOptions?: AiCollabRedactionOptions;
  /** The caller chose between common and separate pseudonyms itself. */
  unifiedPseudonymsExplicit?: boolean;
  fileSettings?: AiFileSetting[];
  requestedOutputDirectories?: AiOutputDirectories;
  authorizedOutputDirectories?: AiOutputDirectories;
  restoredOutputDir?: string;
  authorization?: AiCollabAuthorization;
  rounds: AiCollabRound[];
  /** On a request to go on with a delivered job of another session. */
  resumeSourceJobId?: string;
  /** The job that carries this one on. */
  resumedJobId?: string;
  parentJobId?: string;
  childJobIds?: string[];
  /** For the user, who is asked about the job again when it has forgotten its sources. Never for an assistant. */
  documentNames?: string[];
  originalPath?: string;
  originalName?: string;
  sourceFormat?: string;
  /** Names the attached document without telling its path; the receipts of exports are kept under it. */
  sourceIdentity?: string;
  entities?: AiQuickEntity[];
  statistics?: AiJobStatistics;
  recognitionHold?: AiRecognitionHold;
  reviewIntent?: AiReviewIntent;
  failureCode?: AiCollabFailureCode;
  artifact?: AiCollabArtifact;
  /** Releases so far. */
  artifactVersion?: number;
  approvedTokens?: string[];
  approvedTokenCounts?: Record<string, number>;
  /** The protected pseudonym table of the artifact. */
  mappingPath?: string;
  sanitizedExports?: AiSanitizedExports;
  /** SHA-256 of these copies as they were written, by path. */
  copyHashes?: Record<string, string>;
  /** By which the page knows whether the user has corrected the document since. */
  reviewPrint?: string;
  /** The artifacts from which a report over several documents was built. */
  reportSources?: { jobId: string; artifactId: string }[];
  createdAt: string;
  updatedAt: string;
}
