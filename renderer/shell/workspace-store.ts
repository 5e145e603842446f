// The one review that is open on the page, and its traffic with review files and recovery records.
// No action throws: it answers false and leaves the reason in `lastError`.
import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import type { Envelope } from '#bridge/contract/envelope.ts';
import type { OpenedProject, RecentWorkspaceItem, RecoveryItem } from '#bridge/contract/workspace.ts';
import { needsPassword } from '#shared/password-codes.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { dataOf, pelno } from './back-end.ts';
import { createFormalSave } from './workspace/formal-save.ts';
import { createProject, pickDocuments, type SourceRefs, type Sources } from './workspace/open-project.ts';
import { createPasswordGate, readAuthStatus } from './workspace/password-gate.ts';
import { createRecoveryWrites } from './workspace/recovery-writes.ts';

export const useWorkspaceStore = defineStore('workspace', () => {
  const project = createProject();
  const { adopt, attempt, whileBusy, inDocuments, pendingSave, ...cells } = project;
  const { snapshot, sources, sourceRefs, lastError, activeRecoveryProjectId } = cells;
  const gate = createPasswordGate(project);
  const { settled, ...recoveryWrites } = createRecoveryWrites(project);
  const recent = shallowRef<RecentWorkspaceItem[]>([]);
  const recoveries = shallowRef<RecoveryItem[]>([]);

  /** For documents that were on the page before there was a project. */
  function initialize(first: WorkspaceSnapshotV2, bytes: Sources, refs: SourceRefs = {}): void {
    const isTouched = cells.isTouched.value;
    adopt({
      snapshot: first,
      sources: pickDocuments(bytes, (id) => !refs[id]),
      sourceRefs: refs,
      format: 'v2',
    });
    cells.isTouched.value = isTouched;
  }

  function replaceSnapshot(next: WorkspaceSnapshotV2): void {
    snapshot.value = next;
  }

  /** For a change that was made beside the documents' own views. */
  function bumpContentRevision(updatedAt = new Date().toISOString()): void {
    if (!snapshot.value) return;
    snapshot.value = { ...snapshot.value, contentRevision: snapshot.value.contentRevision + 1, updatedAt };
    cells.isTouched.value = true;
  }

  const fill = <Item>(list: { value: Item[] }, request: () => Promise<Envelope<Item[]>>) =>
    attempt(async () => {
      list.value = await dataOf(request());
      return true;
    });

  const adoptOpenedWorkspace = (request: () => Promise<Envelope<OpenedProject | null>>) =>
    whileBusy(async () => {
      lastError.value = null;
      const opened = await dataOf(request());
      if (opened) adopt(opened);
      return opened !== null;
    });

  async function openUnlocking(request: () => Promise<Envelope<OpenedProject>>): Promise<boolean> {
    if (await adoptOpenedWorkspace(request)) return true;
    if (!needsPassword(lastError.value?.code)) return false;
    return (await gate.ensureProtectedDataUnlocked()) && adoptOpenedWorkspace(request);
  }

  // The password comes first here: a retry would have the user pick the file twice.
  const openDialog = () =>
    attempt(async () => {
      const { initialized, hasPassword, needsLegacyMigration, unlocked } = await readAuthStatus();
      const isLocked = (initialized || hasPassword || needsLegacyMigration) && !unlocked;
      if (isLocked && !(await gate.ensureProtectedDataUnlocked())) return false;
      return adoptOpenedWorkspace(() => pelno().workspace.openDialog());
    });

  const openRecent = (filePath: string) => openUnlocking(() => pelno().workspace.open({ filePath }));

  async function openRecovery(projectId: string): Promise<boolean> {
    const isOpened = await openUnlocking(() => pelno().workspace.openRecovery({ projectId }));
    if (isOpened) activeRecoveryProjectId.value = projectId;
    return isOpened;
  }

  const discardRecovery = (projectId: string) =>
    attempt(async () => {
      await settled();
      await dataOf(pelno().workspace.discardRecovery({ projectId }));
      recoveries.value = recoveries.value.filter((item) => item.projectId !== projectId);
      if (activeRecoveryProjectId.value === projectId) activeRecoveryProjectId.value = null;
      lastError.value = null;
      return true;
    });

  async function discardCurrentRecovery(): Promise<boolean> {
    const projectId = snapshot.value?.projectId ?? activeRecoveryProjectId.value;
    return projectId ? discardRecovery(projectId) : true;
  }

  async function loadSource(documentId: string): Promise<Uint8Array | null> {
    const held = sources.value[documentId];
    if (held?.length) return held;
    const sourceRef = sourceRefs.value[documentId];
    if (!sourceRef) return null;
    const projectId = snapshot.value?.projectId;
    const answer = await pelno()
      .desensitization.readSource({ sourceRef: { id: sourceRef.id, fileName: sourceRef.fileName } })
      .catch(() => null);
    if (!answer?.success) {
      lastError.value = {
        code: 'WORKSPACE_SOURCE_READ_FAILED',
        message: answer?.error || '读取工作区源文件失败',
      };
      return null;
    }
    if (snapshot.value?.projectId === projectId)
      sources.value = { ...sources.value, [documentId]: answer.data };
    return answer.data;
  }

  return {
    ...cells,
    ...gate,
    ...recoveryWrites,
    ...createFormalSave(project, gate, settled),
    recent,
    recoveries,
    initialize,
    applyReceivedWorkspace: (received: OpenedProject) => adopt(received),
    replaceSnapshot,
    bumpContentRevision,
    listRecent: () => fill(recent, () => pelno().workspace.listRecent()),
    listRecoveries: () => fill(recoveries, () => pelno().workspace.listRecoveries()),
    listRecoveryPrompts: () => fill(recoveries, () => pelno().workspace.listRecoveryPrompts()),
    openDialog,
    openRecent,
    openRecovery,
    loadSource,
    discardRecovery,
    discardCurrentRecovery,
    clear: () => adopt(null),
  };
});
