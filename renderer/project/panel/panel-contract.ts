// What the project panel is given and what it reports. It knows no documents: its owner makes every change.

import type { ProjectEntityRow } from '../pseudonyms/entity-rows.ts';

/** How an amount leaves a document; "mixed" when its places differ. */
export type AmountState = 'pseudonym' | 'amount_range' | 'amount_fuzz' | 'mask' | 'mixed';

export interface AmountText {
  text: string;
  state: AmountState;
}

interface AmountReview extends AmountText {
  /** By document. */
  files: Readonly<Record<string, AmountText>>;
}

interface OrgExemptionReview {
  category: string;
  categoryLabel: string;
  /** It stays readable wherever it stands. */
  exempted: boolean;
}

export interface ProjectPanelRow extends ProjectEntityRow {
  amountReview?: AmountReview;
  orgExemption?: OrgExemptionReview;
}

/** One check of a text in all documents. */
export interface ProjectPanelAudit {
  /** The row that is checked. */
  key: string;
  /** Grows with every check. */
  nonce: number;
  loading: boolean;
  submitting: boolean;
  rows: readonly { fileId: string; fileName: string; missed: number }[];
  /** Documents that could not be searched, or not in full. */
  skippedFiles: readonly { fileId: string; fileName: string; reason: string }[];
}

export interface AuditRequest {
  key: string;
  text: string;
  type: string;
}

export interface DeleteRequest {
  /** Of the texts, those of merged ones too. */
  keys: string[];
  label: string;
  /** The rows that the user chose. */
  items: number;
  stageFeedback?: true;
}

export interface CategoryExemption {
  category: string;
  exempted: boolean;
}

export interface ProjectPanelEvents {
  close: [];
  'add-entity': [request: { text: string; type: string; source: 'panel' }];
  'audit-entity': [request: AuditRequest];
  'audit-jump': [request: AuditRequest & { fileId: string }];
  'audit-fix': [request: AuditRequest & { fileId: string }];
  'audit-fix-all': [request: AuditRequest];
  'update-token': [key: string, token: string, members: number];
  'reset-token': [key: string, members: number];
  'update-split-token': [key: string, oldToken: string, token: string];
  merge: [keys: string[], token: string];
  split: [key: string, fileIds: string[]];
  'split-merged': [request: { canonicalKey: string; keys: string[] }];
  unsplit: [request: { originalKey: string; splitToken: string; label: string; fileNames: string[] }];
  'delete-entity': [request: DeleteRequest];
  'validation-toast': [toast: { message: string; kind: 'error' }];
  'toggle-org-category': [change: CategoryExemption];
  'restore-org': [name: { normalized: string }];
  'persist-org-category': [change: CategoryExemption];
}
