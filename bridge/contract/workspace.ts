import type { WorkspaceFileKind } from '#shared/workspace/documents.ts';
import type { InheritedPseudonymProfile } from '#shared/workspace/pseudonyms.ts';
import type {
  StoredCorrection,
  WorkspaceFormat,
  WorkspaceSnapshot,
  WorkspaceSnapshotV2,
} from '#shared/workspace/snapshot.ts';
import type { Gap, PartLength } from '#shared/workspace/snapshot-parts.ts';
import type { Envelope } from './envelope.ts';
import type { SourceRef } from './sources.ts';

export interface RecentWorkspace {
  filePath: string;
  displayName: string;
  lastOpenedAt: string;
  /** null: never saved on this machine. */
  lastSavedAt?: string | null;
  documentCount: number | null;
  /** The assistant's job for which it was saved. Entries of earlier versions know none. */
  aiJobId?: string;
  fileExists: boolean;
}

export interface ReusableCounts {
  reusableCorrectionCount: number;
  reusablePseudonymCount: number;
}

/** The counts are known for files that were opened or saved since the start. */
export interface RecentWorkspaceItem extends RecentWorkspace, Partial<ReusableCounts> {
  reusableContentKnown: boolean;
}

export interface OpenedProject {
  snapshot: WorkspaceSnapshotV2;
  /** By document id; only a plain file brings its bytes along. */
  sources: Record<string, Uint8Array>;
  sourceRefs: Record<string, SourceRef>;
  format: WorkspaceFormat;
  /** The file is damaged where these are stored. All others are whole. */
  damagedDocuments?: DamagedDocument[];
}

export interface DamagedDocument {
  id: string;
  fileName: string;
  /** Of its source, which has no reference. */
  size: number;
  /** The snapshot doesn't hold it either. */
  isReviewLost: boolean;
}

export interface OpenedWorkspace extends OpenedProject {
  filePath: string;
}

/** A project with the bytes or the reference of each document, by document id. */
export interface ProjectContent {
  projectId: string;
  /** The snapshot's `contentRevision`. */
  revision: number;
  snapshot: WorkspaceSnapshot;
  sources?: Record<string, Uint8Array>;
  sourceRefs?: Record<string, SourceRef>;
  format?: WorkspaceFormat;
}

export interface WorkspaceSaveRequest extends ProjectContent {
  filePath: string;
  /** The file that the project was opened from. Absent: `filePath`; null or empty: none. */
  sourceFilePath?: string | null;
}

export interface WorkspaceSaveResult {
  projectId: string;
  filePath: string;
  savedRevision: number;
  savedAt: string;
  format: WorkspaceFormat;
  /** After an encrypted save: they read from the new file, and those of the request are released. */
  sourceRefs?: Record<string, SourceRef>;
}

export type WorkspaceSaveState =
  { state: 'completed'; receipt: Envelope<WorkspaceSaveResult> } | { state: 'running' | 'missing' };

/** One after another. */
export interface PartGroup {
  parts: PartLength[];
  partBytes: Uint8Array;
}

export interface RecoverySaveRequest extends ProjectContent, Partial<PartGroup> {
  /** The review file that the project was saved to. */
  formalFilePath?: string | null;
  /**
   * What was cut out of the snapshot, which the page has checked while it was whole. The last point has its parts, or
   * they were sent for this one.
   */
  gaps?: Gap[];
}

export interface RecoverySaveResult {
  projectId: string;
  savedRevision: number;
  savedAt: string;
  /** A newer point is stored already, and the answer describes that one. */
  stale: boolean;
}

export interface RecoveryItem {
  projectId: string;
  projectName: string;
  updatedAt: string;
  documentCount: number;
  documentNames: string[];
  fileKinds: WorkspaceFileKind[];
  lastAutosavedRevision: number;
  hasFormalFile: boolean;
}

/** What a stored review lends a new one. */
export interface ReviewProfile {
  filePath: string;
  sourceName: string;
  sourceWorkspaceId: string;
  format: WorkspaceFormat;
  corrections: StoredCorrection[];
  pseudonyms: Required<InheritedPseudonymProfile>;
  /** Identities that have more than one token. */
  conflicts: { key: string; choices: string[]; reason: 'multiple-values' }[];
}

export interface QavMigrationResult {
  sourceFilePath: string;
  filePath: string;
  documentCount: number;
  sourceBytes: number;
  ocrPages: number;
}

/** null: the user cancelled the dialog. */
type AfterDialog<Data> = Envelope<Data | null>;

export interface WorkspaceRequests {
  'workspace:list-recent'(): Envelope<RecentWorkspaceItem[]>;
  'workspace:list-recoveries'(): Envelope<RecoveryItem[]>;
  'workspace:list-recovery-prompts'(): Envelope<RecoveryItem[]>;
  'workspace:read-review-profile'(request: { filePath: string }): Envelope<ReviewProfile>;
  'workspace:select-review-profile'(): AfterDialog<{ filePath: string }>;
  'workspace:open-dialog'(): AfterDialog<OpenedWorkspace>;
  'workspace:open'(request: { filePath: string }): Envelope<OpenedWorkspace>;
  'workspace:open-recovery'(request: { projectId: string }): Envelope<OpenedProject>;
  'workspace:select-save-path'(request: { suggestedName?: string }): AfterDialog<{ filePath: string }>;
  /** A request id that is sent again gets the first answer, and nothing is saved twice. */
  'workspace:save'(request: WorkspaceSaveRequest & { requestId?: string }): Envelope<WorkspaceSaveResult>;
  'workspace:save-result'(request: { requestId: string }): WorkspaceSaveState;
  /** What is more than one request should carry goes ahead of the point that needs it. */
  'workspace:send-recovery-parts'(request: PartGroup & { projectId: string }): Envelope<null>;
  'workspace:save-recovery'(request: RecoverySaveRequest): Envelope<RecoverySaveResult>;
  'workspace:save-as'(
    request: Omit<WorkspaceSaveRequest, 'filePath'> & { suggestedName?: string },
  ): AfterDialog<WorkspaceSaveResult>;
  'workspace:discard-recovery'(request: { projectId: string }): Envelope<null>;
  'workspace:forget-recent'(request: { filePath: string }): Envelope<null>;
  'workspace:reveal'(request: { filePath: string }): Envelope<null>;
  'workspace:migrate-v1-to-v2'(request: { sourceFilePath: string }): AfterDialog<QavMigrationResult>;
  'workspace:create-transfer'(request: {
    filePath: string;
  }): AfterDialog<{ filePath: string; transferPassword: string }>;
  'workspace:receive-transfer'(request: { transferPassword: string }): AfterDialog<OpenedProject>;
}
