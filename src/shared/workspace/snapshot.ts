import type { DesensitizationProfileV1 } from '../profiles/desensitization-profile.ts';
import type { RuleSetV1, WorkspaceCorrection } from '../user-rules/rule-set.ts';
import type { ReviewOccurrenceAnchorV1, ReviewOccurrenceAnchorV2 } from './anchors.ts';
import type { WorkspaceDocument, WorkspaceDocumentV1 } from './documents.ts';
import type { InheritedPseudonymProfile, ProjectModeSnapshot } from './pseudonyms.ts';

export const DECISION_ACTIONS = [
  'excludeOccurrence',
  'addMissedEntity',
  'restoreEntity',
  'removeAddedEntity',
] as const;
export const CORRECTION_ORIGINS = ['automatic', 'imported', 'legacy'] as const;

/** The layouts of a review file: a plain archive, and two encrypted ones. */
export type WorkspaceFormat = 'v1' | 'v2' | 'v3';

export interface ReviewDecisionEvent<Anchor = ReviewOccurrenceAnchorV2> {
  id: string;
  workspaceId: string;
  documentId: string;
  action: (typeof DECISION_ACTIONS)[number];
  text: string;
  normalizedText: string;
  entityType: string;
  occurrenceAnchor: Anchor;
  createdAt: string;
}

/** A correction with all that a project keeps of it; detection needs only a part. */
export interface StoredCorrection extends WorkspaceCorrection {
  id: string;
  normalizedPattern: string;
  matchMode: 'exact';
  risk: 'normal' | 'high';
  origin?: (typeof CORRECTION_ORIGINS)[number];
  /** The user said so; else a finding was merely left standing. */
  isExplicit?: boolean;
  sourceWorkspaceId?: string;
  enabled: boolean;
  sourceDecisionIds: string[];
  createdAt: string;
  updatedAt: string;
}

export interface FolderBatchSnapshot {
  schemaVersion: 1;
  sourceRootName: string;
  scannedAt: string;
  skippedItems: { relativePath: string; extension: string; reasonCode: string; reasonText: string }[];
}

/** Where the user has decided otherwise than the profile about organisations that may stay readable. */
export interface StoredOrgExemptions {
  categoryOverrides: Partial<Record<string, boolean>>;
  restoredNames: string[];
}

interface Project {
  projectId: string;
  projectName: string;
  createdAt: string;
  updatedAt: string;
  /** The document shown last. */
  activeDocumentId: string | null;
  /** Starts at 1 and grows with every change. */
  contentRevision: number;
  rulesetSnapshot: RuleSetV1 | null;
  profileSnapshot: DesensitizationProfileV1 | null;
  projectModeSnapshot: ProjectModeSnapshot | null;
  workspaceCorrections: StoredCorrection[];
  inheritedPseudonymProfile?: InheritedPseudonymProfile;
  entitySelection?: string[];
  orgExemptions?: StoredOrgExemptions;
  folderBatch?: FolderBatchSnapshot;
  /** The assistant's job for which it is reviewed. Early files name none. */
  aiJobId?: string;
}

export interface WorkspaceSnapshotV1 extends Project {
  schemaVersion: 1;
  documents: WorkspaceDocumentV1[];
  reviewDecisionEvents: ReviewDecisionEvent<ReviewOccurrenceAnchorV1>[];
}

export interface WorkspaceSnapshotV2 extends Project {
  schemaVersion: 2;
  documents: WorkspaceDocument[];
  reviewDecisionEvents: ReviewDecisionEvent[];
}

export type WorkspaceSnapshot = WorkspaceSnapshotV1 | WorkspaceSnapshotV2;
