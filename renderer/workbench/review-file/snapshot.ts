// Keeps the workspace store's snapshot in step with the documents. The snapshot changes only when the review's
// content does: scrolling, selecting and previewing leave a saved review clean.

import { defineStore } from 'pinia';
import { computed, nextTick, watch } from 'vue';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { appendReviewDecisionEvents } from '#renderer/review/model/decisions/decision-events.ts';
import { inheritedPseudonymRegistry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import { profileSnapshotForExport } from '#renderer/review/policy/export-policy.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { doInSlices } from '#renderer/shell/yield-to-page.ts';
import type { LongWork } from '#shared/long-work.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import { deriveWorkspaceCorrections } from '#shared/workspace/review-corrections.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { useEntityScope } from '../detection/entity-scope.ts';
import { useReuse } from '../detection/reuse/reuse.ts';
import type { BatchItem } from '../documents/batch-item.ts';
import { baseNameOf } from '../documents/document-names.ts';
import { useDocuments } from '../documents/documents.ts';
import { useReviewRules } from '../documents/review-rules.ts';
import { useSession } from '../documents/session.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { defaultReviewDraft } from '../hosting/default-draft.ts';
import { useOrgExemptions } from '../job/org-exemptions.ts';
import { resolveItemProfile } from '../job/profile-in-force.ts';
import { kindOf } from '../kinds/document-kinds.ts';
import { storeFacts } from './stored-facts.ts';
import { buildRecognitionProgressRecord } from './stored-progress.ts';

/** An item's entry, with what it was built from. */
interface BuiltEntry {
  revision: number;
  draft: BatchItem['reviewDraft'];
  status: BatchItem['detectStatus'];
  document: WorkspaceDocument | null;
  content: Content;
}

const VIEW_STATE = new Set([
  'viewport',
  'isPreviewMode',
  'hasVisitedPreview',
  'selectedEntityId',
  'selectedBBoxId',
  'activeSheetId',
]);

/** Compared by themselves. */
const LISTED = new Set(['entities', 'pseudonymEntries', 'recognitionProgress']);

/** A record among these is never changed in place, so that one that stands needn't be read again. */
type Content = (string | object)[];

const recordTexts = new WeakMap<object, string>();

function textOf(piece: string | object): string {
  if (typeof piece === 'string') return piece;
  const text = recordTexts.get(piece) ?? JSON.stringify(piece);
  recordTexts.set(piece, text);
  return text;
}

function* isSameContent(a: Content, b: Content): LongWork<boolean> {
  if (a.length !== b.length) return false;
  for (const [at, piece] of a.entries()) {
    if (piece === b[at]) continue;
    if (textOf(piece) !== textOf(b[at])) return false;
    yield;
  }
  return true;
}

/** What a table's recognition has found so far is long, and follows from how far it has come. */
function progressOf(review: WorkspaceDocument['review']) {
  if (review.kind !== 'excel' || !review.recognitionProgress) return undefined;
  const { checkpoint, ...progress } = review.recognitionProgress;
  return [progress, checkpoint?.fingerprint, checkpoint?.chunks.length];
}

function contentOf(document: WorkspaceDocument | null): Content {
  if (!document) return [''];
  const { id, route, review, exportState, detection } = document;
  const findings: readonly object[] = 'entities' in review ? review.entities : [];
  const pseudonyms: readonly object[] = review.pseudonymEntries ?? [];
  const settings = Object.entries(review).filter(([field]) => !LISTED.has(field) && !VIEW_STATE.has(field));
  const { status, stopReason } = detection.recognitionProgress ?? {};
  const rest = [
    id,
    route,
    settings,
    progressOf(review),
    findings.length,
    exportState,
    status,
    stopReason,
    detection.documentText?.length,
    detection.pdfOcrProgress?.completedPageNumbers,
    detection.missingRulePacks,
    detection.hasOnlyRules,
  ];
  const content: Content = [JSON.stringify(rest)];
  // To spread hundreds of thousands takes ten times as long.
  return content.concat(findings, pseudonyms);
}

export const useSnapshot = defineStore('workbench-snapshot', () => {
  const workspace = useWorkspaceStore();
  const documents = useDocuments();
  const session = useSession();
  const activeReview = useActiveReview();
  const entityScope = useEntityScope();
  const orgExemptions = useOrgExemptions();
  const reuse = useReuse();
  const rules = useReviewRules();
  const project = useProjectModeStore();

  const entries = new WeakMap<BatchItem, BuiltEntry>();
  let lastContent: Content = [];
  /** Of the documents when that was read. */
  let lastRevision = -1;
  /** The project that holds the listed documents. A file that is only being opened may hold the same ones. */
  let listedProjectId: string | undefined;

  const holdsListed = () =>
    listedProjectId !== undefined && workspace.snapshot?.projectId === listedProjectId;

  /** Null while every document numbers its own pseudonyms. */
  const readProjectMode = () => (project.isUnifiedMode ? project.toSnapshot() : null);
  const projectContent = computed(() => {
    // Its maps are changed in place, and only reading one tells of a change.
    void project.sharedMapping;
    return JSON.stringify(readProjectMode());
  });

  function entryOf(item: BatchItem, now: string): BuiltEntry {
    const { revision, reviewDraft: draft, detectStatus: status } = item;
    const known = entries.get(item);
    if (known && known.revision === revision && known.draft === draft && known.status === status)
      return known;
    const progress = buildRecognitionProgressRecord(item, now);
    const document = kindOf(item).toStored(item, draft ?? defaultReviewDraft(item), progress);
    if (document) storeFacts(item, document);
    const entry = { revision, draft, status, document, content: contentOf(document) };
    entries.set(item, entry);
    return entry;
  }

  // The documents of an assistant's job may have been detected under other settings than the user's own work.
  function typesInForce() {
    const first = documents.batchItems.at(0);
    return first ? entityScope.typeIdsFor(first) : entityScope.selectedTypeIds;
  }

  const profileInForce = () => resolveItemProfile(documents.batchItems.at(0));
  const pickedRules = () => rules.picked !== undefined && [rules.picked?.id, rules.picked?.updatedAt];

  function readState(now: string) {
    activeReview.syncActiveReviewIntoItem();
    const built = documents.batchItems.map((item) => entryOf(item, now));
    const shared: Content = [
      JSON.stringify([typesInForce(), profileInForce(), orgExemptions.stored, pickedRules()]),
      projectContent.value,
    ];
    return {
      stored: built.flatMap(({ document }) => document ?? []),
      content: shared.concat(...built.map(({ content }) => content)),
    };
  }

  function activeIdAmong(stored: WorkspaceDocument[]): string {
    return (stored.find(({ id }) => id === documents.activeBatchDocId) ?? stored[0]).id;
  }

  function* projectOf(stored: WorkspaceDocument[], now: string): LongWork<WorkspaceSnapshotV2> {
    const existing = workspace.snapshot;
    const projectId = existing?.projectId ?? `workspace-${crypto.randomUUID()}`;
    const ids = new Set(stored.map(({ id }) => id));
    const earlierEvents =
      existing?.reviewDecisionEvents.filter(({ documentId }) => ids.has(documentId)) ?? [];
    const { folderBatch } = documents;
    const next: WorkspaceSnapshotV2 = {
      schemaVersion: 2,
      projectId,
      projectName: documents.isBatch
        ? `批量审查（${stored.length}份）`
        : baseNameOf(stored[0].fileName) || '未命名审查',
      createdAt: existing?.createdAt ?? now,
      updatedAt: now,
      activeDocumentId: activeIdAmong(stored),
      contentRevision: (existing?.contentRevision ?? 0) + 1,
      documents: stored,
      rulesetSnapshot: rules.inForce,
      profileSnapshot: profileSnapshotForExport(profileInForce()),
      projectModeSnapshot: readProjectMode(),
      reviewDecisionEvents: earlierEvents,
      workspaceCorrections: reuse.corrections,
      inheritedPseudonymProfile: inheritedPseudonymRegistry.snapshot(),
      entitySelection: [...typesInForce()],
      orgExemptions: orgExemptions.stored,
      aiJobId: documents.aiJobId ?? existing?.aiJobId,
      ...(folderBatch && {
        folderBatch: {
          schemaVersion: 1,
          sourceRootName: folderBatch.sourceRootName,
          scannedAt: folderBatch.scannedAt,
          skippedItems: folderBatch.skippedItems,
        },
      }),
    };
    for (const document of stored)
      next.reviewDecisionEvents = yield* appendReviewDecisionEvents(
        projectId,
        document,
        next.reviewDecisionEvents,
        now,
      );
    next.workspaceCorrections = yield* deriveWorkspaceCorrections(next, now);
    return next;
  }

  let latest = Promise.resolve(false);
  let waiting: Promise<boolean> | null = null;

  /**
   * True when the store holds the review as it is now; false when there is nothing to keep. The page goes on meanwhile.
   * One build that waits for its turn will see the newest state.
   */
  async function buildActiveWorkspaceSnapshot(): Promise<boolean> {
    waiting ??= latest
      .catch(() => false)
      .then(() => {
        waiting = null;
        return build();
      });
    latest = waiting;
    return latest;
  }

  async function build(): Promise<boolean> {
    await activeReview.settled();
    if (!documents.reviewing) return false;
    const now = new Date().toISOString();
    const [sessionId, existing, { revision }] = [session.id, workspace.snapshot, documents];
    const { stored, content } = readState(now);
    if (stored.length === 0) return false;
    const activeDocumentId = activeIdAmong(stored);

    const isSame = existing?.schemaVersion === 2 && (await doInSlices(isSameContent(content, lastContent)));
    const next = isSame
      ? // The place in the document is saved with the next save, but does not ask for one.
        { ...existing, documents: stored, activeDocumentId }
      : await doInSlices(projectOf(stored, now));
    // Meanwhile another review may have been opened, or a document removed, and its source with it.
    const isCurrent = sessionId === session.id && existing === workspace.snapshot;
    if (!isCurrent || !stored.every(({ id }) => documents.findItemById(id))) return build();
    if (isSame) workspace.replaceSnapshot(next);
    else {
      const sourceRefs = Object.fromEntries(
        documents.batchItems.flatMap(({ id, file }) => (file.sourceRef ? [[id, file.sourceRef]] : [])),
      );
      if (existing) workspace.replaceContent(next, {}, sourceRefs);
      else workspace.initialize(next, {}, sourceRefs);
      lastContent = content;
      listedProjectId = workspace.snapshot?.projectId;
    }
    lastRevision = revision;
    return true;
  }

  /** What was just opened is what the store holds. */
  function markAsCurrent(): void {
    lastRevision = documents.revision;
    lastContent = readState(new Date().toISOString()).content;
    listedProjectId = workspace.snapshot?.projectId;
  }

  /** For a change that the next opening of the file makes by itself: a saved review stays a saved one. */
  async function keepSaved(change: () => void): Promise<void> {
    let revision: number;
    do {
      revision = documents.revision;
      await buildActiveWorkspaceSnapshot();
    } while (revision !== documents.revision);
    const wasSaved = !workspace.isDirty;
    documents.unasked(change);
    // The view takes it in.
    await nextTick();
    if (wasSaved && documents.reviewing) markAsCurrent();
  }

  // A view puts what it takes in into its own order and words. Who has only looked at a document has changed nothing.
  watch(
    () => activeReview.view,
    async (view) => {
      await latest.catch(() => false);
      await activeReview.settled();
      await nextTick();
      const isOnlyShown = view && view === activeReview.view && documents.revision === lastRevision;
      if (isOnlyShown && holdsListed()) markAsCurrent();
    },
  );

  session.onReset(() => {
    listedProjectId = undefined;
  });

  // After a save the sources are read from the new file, and the references from before it are gone.
  watch(
    () => workspace.sourceRefs,
    (sourceRefs) => {
      if (!holdsListed()) return;
      for (const item of documents.batchItems) {
        const saved = sourceRefs[item.id];
        if (saved && saved.id !== item.file.sourceRef?.id)
          item.file = { ...item.file, sourceRef: { ...item.file.sourceRef, ...saved } };
      }
    },
    { flush: 'sync' },
  );

  return { buildActiveWorkspaceSnapshot, markAsCurrent, keepSaved };
});
