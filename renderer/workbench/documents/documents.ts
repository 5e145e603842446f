import { defineStore } from 'pinia';
import { computed, ref, shallowRef, watch } from 'vue';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import type { FolderBatchSnapshot } from '#shared/workspace/snapshot.ts';
import { type BatchItem, isBeingDetected } from './batch-item.ts';

const LONG_RECOGNITION_MS = 60_000;

export interface FolderBatch extends Omit<FolderBatchSnapshot, 'schemaVersion'> {
  /** Empty for a folder that came back from a review file. */
  scanSessionId: string;
}

/** The documents of the session, and which screen shows them. */
export const useDocuments = defineStore('workbench-documents', () => {
  const workspace = useWorkspaceStore();
  const batchItems = shallowRef<readonly BatchItem[]>([]);
  const folderBatch = shallowRef<FolderBatch | null>(null);
  /** The user has chosen the task of masking, so that an empty list shows the upload view and not the home grid. */
  const taskEntered = ref(false);
  /** The review covers the intake screens. */
  const reviewing = ref(false);
  const activeBatchDocId = ref<string | null>(null);
  /** The outside assistant's job for which these documents are reviewed. They are a batch, even a single one. */
  const aiJobId = ref<string | null>(null);
  /** It stands ready for a new start after its review was left. */
  const leftItem = shallowRef<BatchItem | null>(null);
  /** Grows with every change that a review file has to keep. */
  const revision = ref(0);
  /** Grows only with what the user has done. */
  const ownRevision = ref(0);
  let isUnasked = false;

  const itemsById = computed(() => new Map(batchItems.value.map((item) => [item.id, item])));
  const findItemById = (id: string | null) => (id === null ? null : (itemsById.value.get(id) ?? null));
  const activeBatchItem = computed(() => findItemById(activeBatchDocId.value));
  const isBatch = computed(
    () => batchItems.value.length > 1 || folderBatch.value !== null || aiJobId.value !== null,
  );

  /** Of a single document only the pages of a PDF file are read on where they were left. */
  const isReadOn = ({ fileKind }: BatchItem) => isBatch.value || fileKind === 'pdf';
  const isBeingRead = (item: BatchItem) =>
    item.docxImageScan.status === 'running' ||
    (isReadOn(item) && (item.detectStatus === 'queued' || isBeingDetected(item)));
  const isCostly = computed(
    () =>
      batchItems.value.some(isBeingRead) ||
      batchItems.value.reduce((sum, { recognitionMs }) => sum + recognitionMs, 0) >= LONG_RECOGNITION_MS,
  );
  watch(isCostly, (value) => {
    workspace.isCostly = value;
  });

  /** The user has worked on them, or looked through them, since an assistant got its copies. */
  const hasNewWork = ref(false);

  /** What the user drops now belongs to his next work, and not to the document that he has left. */
  const isLeftOver = computed(() => batchItems.value.length === 1 && batchItems.value[0] === leftItem.value);

  /** The user has listed just these for his next review, and may have chosen what is looked for in them. */
  const isNextReview = (paths: readonly (string | undefined)[]) =>
    !reviewing.value &&
    !isLeftOver.value &&
    paths.every((path) => batchItems.value.some(({ file }) => file.path === path));

  /** What the user has listed for his own next review, and would lose to the documents of an assistant. */
  const listedBeside = (paths: readonly string[]) =>
    reviewing.value || isLeftOver.value || aiJobId.value !== null
      ? []
      : batchItems.value.filter(({ file }) => !file.path || !paths.includes(file.path));

  /** Without a document: something that belongs to the whole session has changed. */
  function markChanged(item?: BatchItem): void {
    if (item) item.revision++;
    revision.value++;
    if (isUnasked) return;
    ownRevision.value++;
    workspace.isTouched = true;
    hasNewWork.value = true;
  }

  /** For changes that nobody would miss: what detection finds, and how a document is looked at. */
  function unasked<Result>(change: () => Result): Result {
    const outer = isUnasked;
    isUnasked = true;
    try {
      return change();
    } finally {
      isUnasked = outer;
    }
  }

  /** Answers those that were not listed yet. */
  function add(items: readonly BatchItem[]): BatchItem[] {
    const fresh = [...new Map(items.map((item) => [item.id, item])).values()].filter(
      ({ id }) => !itemsById.value.has(id),
    );
    batchItems.value = [...batchItems.value, ...fresh];
    unasked(markChanged);
    return fresh;
  }

  /** Only unlists. `removeDocuments` of the session also lets go of what the documents hold. */
  function unlist(items: readonly BatchItem[]): void {
    const leaving = new Set(items);
    batchItems.value = batchItems.value.filter((item) => !leaving.has(item));
    if (!activeBatchItem.value) activeBatchDocId.value = null;
    unasked(markChanged);
  }

  return {
    batchItems,
    folderBatch,
    taskEntered,
    reviewing,
    activeBatchDocId,
    activeBatchItem,
    aiJobId,
    isBatch,
    isReadOn,
    leftItem,
    isLeftOver,
    isNextReview,
    listedBeside,
    hasNewWork,
    revision,
    ownRevision,
    findItemById,
    markChanged,
    unasked,
    add,
    unlist,
  };
});
