import { computed, ref, shallowRef } from 'vue';
import type { ChannelError } from '#bridge/contract/envelope.ts';
import type { SourceRef } from '#bridge/contract/sources.ts';
import type { DamagedDocument, OpenedProject } from '#bridge/contract/workspace.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import type { WorkspaceFormat, WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';

/** Both by document id. */
export type Sources = Record<string, Uint8Array>;
export type SourceRefs = Record<string, SourceRef>;

export type Project = ReturnType<typeof createProject>;

function toWorkspaceIpcError(error: unknown): ChannelError {
  const { details } = Object(error) as Partial<ChannelError>;
  return { code: codeOf(error) ?? 'WORKSPACE_IPC_FAILED', message: messageOf(error), details };
}

export function pickDocuments<Value>(byId: Record<string, Value>, keeps: (id: string) => boolean) {
  return Object.fromEntries(Object.entries(byId).filter(([id]) => keeps(id)));
}

/** The cells of the one open review, and the changes that need no back end. */
export function createProject() {
  const snapshot = shallowRef<WorkspaceSnapshotV2 | null>(null);
  const sources = shallowRef<Sources>({});
  const sourceRefs = shallowRef<SourceRefs>({});
  const format = ref<WorkspaceFormat>('v1');
  const filePath = ref<string | null>(null);
  const lastSavedRevision = ref<number | null>(null);
  const activeRecoveryProjectId = ref<string | null>(null);
  /** The user has worked on it. What detection finds by itself is found again. */
  const isTouched = ref(false);
  /** Detection has taken long or still runs: nobody should have to wait for it twice without having been asked. */
  const isCostly = ref(false);
  /** Of the file as it was opened. */
  const damagedDocuments = shallowRef<readonly DamagedDocument[]>([]);
  const busy = ref(false);
  const lastError = shallowRef<ChannelError | null>(null);
  const lastSaveCanceled = ref(false);
  /** A save whose answer was lost, with the references that it sent. */
  const pendingSave = shallowRef<{ requestId: string; sentRefs: SourceRefs } | null>(null);

  const isOpen = computed(() => snapshot.value !== null);
  const isDirty = computed(
    () => !!snapshot.value && snapshot.value.contentRevision !== lastSavedRevision.value,
  );

  const hasChanges = computed(() => isDirty.value && (isTouched.value || filePath.value !== null));
  const needsSaving = computed(() => hasChanges.value || (isDirty.value && isCostly.value));
  const unsavedText = computed(() =>
    hasChanges.value
      ? '当前审查有未保存修改。不保存并退出将丢失这些修订记录。'
      : '识别结果尚未保存。不保存并退出后，下次需要重新识别。',
  );

  /** Only a project that comes with its file is clean. */
  function adopt(opened: (OpenedProject & { filePath?: string }) | null): void {
    snapshot.value = opened?.snapshot ?? null;
    sources.value = opened?.sources ?? {};
    sourceRefs.value = { ...opened?.sourceRefs };
    format.value = opened?.format ?? 'v1';
    filePath.value = opened?.filePath ?? null;
    lastSavedRevision.value = opened?.filePath ? opened.snapshot.contentRevision : null;
    activeRecoveryProjectId.value = null;
    isTouched.value = opened !== null && !opened.filePath;
    damagedDocuments.value = opened?.damagedDocuments ?? [];
    lastError.value = null;
    lastSaveCanceled.value = false;
    pendingSave.value = null;
  }

  function inDocuments(): (id: string) => boolean {
    const ids = new Set(snapshot.value?.documents.map(({ id }) => id));
    return (id) => ids.has(id);
  }

  function replaceContent(next: WorkspaceSnapshotV2, bytes: Sources, refs = sourceRefs.value): void {
    snapshot.value = next;
    const isListed = inDocuments();
    sourceRefs.value = pickDocuments(refs, isListed);
    sources.value = pickDocuments(
      { ...sources.value, ...bytes },
      (id) => isListed(id) && (format.value === 'v1' || !refs[id]),
    );
  }

  /** Whatever the work throws becomes `lastError` and the answer false. */
  async function attempt(work: () => Promise<boolean>): Promise<boolean> {
    try {
      return await work();
    } catch (error) {
      lastError.value = toWorkspaceIpcError(error);
      return false;
    }
  }

  async function whileBusy(work: () => Promise<boolean>): Promise<boolean> {
    busy.value = true;
    const result = await attempt(work);
    busy.value = false;
    return result;
  }

  return {
    snapshot,
    sources,
    sourceRefs,
    format,
    filePath,
    lastSavedRevision,
    activeRecoveryProjectId,
    damagedDocuments,
    busy,
    lastError,
    lastSaveCanceled,
    pendingSave,
    isOpen,
    isDirty,
    isTouched,
    isCostly,
    needsSaving,
    unsavedText,
    adopt,
    inDocuments,
    replaceContent,
    attempt,
    whileBusy,
  };
}
