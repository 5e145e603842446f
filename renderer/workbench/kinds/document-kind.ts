import type { Component } from 'vue';
import type { UiIconName } from '#renderer/review/components/ui-icons.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import type { RecognitionProgress, WorkspaceDocument } from '#shared/workspace/documents.ts';
import type { DetectionReader } from '../detection/readers/detection-reader.ts';
import type { BatchItem, ReviewDraft } from '../documents/batch-item.ts';
import type { KindExport } from '../export/plan/text-kinds.ts';
import type { DraftDefaults } from './draft-defaults.ts';

/** Everything in which one kind of document differs from another. */
export interface DocumentKind {
  label: string;
  /** In lower case, with the dot; the usual one first. */
  extensions: readonly string[];
  icon: UiIconName;

  detection: DetectionReader;
  export: KindExport;

  /** A review without findings. */
  emptyDraft(item: BatchItem, defaults: DraftDefaults): ReviewDraft;
  /** A final result replaces what was provisional; what the user decided always stays. */
  withFindings(
    item: BatchItem,
    draft: ReviewDraft,
    findings: readonly IncomingEntity[],
    isFinal: boolean,
  ): ReviewDraft;

  view: Component;
  /** The view draws the source itself. */
  showsSourceBytes: boolean;
  /** Those of the view's properties that only this kind has. */
  viewProps(item: BatchItem): Record<string, unknown>;

  /** null: too little is known of the document to keep it. */
  toStored(item: BatchItem, draft: ReviewDraft, progress: RecognitionProgress): WorkspaceDocument | null;
  fromStored(document: WorkspaceDocument, readSource: () => Promise<Uint8Array>): Promise<Partial<BatchItem>>;
}
