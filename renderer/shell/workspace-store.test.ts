import { createPinia, setActivePinia } from 'pinia';
import { afterEach, expect, test, vi } from 'vitest';
import type { WorkspaceSaveRequest } from '#bridge/contract/workspace.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { useWorkspaceStore } from './workspace-store.ts';

const ok = (data: unknown) => ({ success: true, data });
const failed = (code: string) => ({ success: false, error: { code, message: '失败' } });
const ref = (id: string) => ({ id, fileName: '合同.docx' });
const snapshotOf = (projectId: string, ids = ['a'], contentRevision = 1) =>
  ({
    projectId,
    contentRevision,
    documents: ids.map((id) => ({ id, fileName: '合同.docx' })),
  }) as WorkspaceSnapshotV2;
const receiptOf = ({ projectId, filePath, revision }: WorkspaceSaveRequest) =>
  ok({ projectId, filePath, savedRevision: revision, format: 'v2', sourceRefs: { a: ref('from-file') } });

function edit(store: ReturnType<typeof useWorkspaceStore>): void {
  const snapshot = store.snapshot!;
  store.replaceSnapshot({ ...snapshot, contentRevision: snapshot.contentRevision + 1 });
}

function setUp() {
  const workspace = {
    selectSavePath: vi.fn(async () => ok({ filePath: '/案.qav' })),
    save: vi.fn(async (request: WorkspaceSaveRequest): Promise<unknown> => receiptOf(request)),
    getSaveResult: vi.fn(async (): Promise<unknown> => ({ state: 'running' })),
    saveRecovery: vi.fn(async (_request: WorkspaceSaveRequest): Promise<unknown> => ok({})),
    open: vi.fn(),
  };
  const auth = { hasPassword: vi.fn(async () => ({ hasPassword: true })) };
  const desensitization = {
    registerSource: async () => ({ success: true, sourceRef: ref('renewed') }),
    readSource: vi.fn(async (): Promise<unknown> => ({ success: true, data: new Uint8Array([7]) })),
  };
  vi.stubGlobal('window', { pelno: { workspace, auth, desensitization } });
  setActivePinia(createPinia());
  const store = useWorkspaceStore();
  store.initialize(snapshotOf('p'), {}, { a: ref('first') });
  return { store, workspace, auth, desensitization };
}

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test('two saves at once are one request; the next goes to the same file unasked', async () => {
  const { store, workspace } = setUp();
  expect(await Promise.all([store.save(), store.save()])).toEqual([true, true]);
  expect(store.isDirty).toBe(false);
  edit(store);
  await store.save();
  expect(workspace.selectSavePath).toHaveBeenCalledOnce();
  expect(workspace.save.mock.calls.flat()).toMatchObject([
    { format: 'v2', revision: 1, sourceFilePath: null },
    { revision: 2, sourceFilePath: '/案.qav', sourceRefs: { a: ref('from-file') } },
  ]);
});

test('a save that joins an older one answers only when its own state is written', async () => {
  const { store, workspace } = setUp();
  const later = new Promise((resolve) => {
    workspace.save.mockImplementationOnce(async (request) => {
      edit(store);
      resolve(store.save());
      return receiptOf(request);
    });
  });
  expect(await Promise.all([store.save(), later])).toEqual([true, true]);
  expect(store.isDirty).toBe(false);
});

test('a plain file is never written in place, and is saved encrypted', async () => {
  const { store, workspace } = setUp();
  workspace.open
    .mockResolvedValueOnce(failed('KEY_HIERARCHY_LOCKED'))
    .mockResolvedValue(
      ok({ snapshot: snapshotOf('old'), sources: {}, sourceRefs: {}, format: 'v1', filePath: '/旧.qav' }),
    );
  store.setProtectionPromptHandler(async () => true);
  expect(await store.openRecent('/旧.qav')).toBe(true);
  expect(store.isDirty).toBe(false);
  await store.save();
  expect(workspace.save.mock.calls.flat()).toMatchObject([{ format: 'v2', filePath: '/案.qav' }]);
});

test('a change during a save stays unsaved, with live references for old and new documents', async () => {
  const { store, workspace } = setUp();
  workspace.save.mockImplementationOnce(async (request) => {
    store.replaceContent(snapshotOf('p', ['a', 'b'], 2), {}, { a: ref('first'), b: ref('added') });
    return receiptOf(request);
  });
  expect(await store.save()).toBe(true);
  expect(store.isDirty).toBe(true);
  expect(store.sourceRefs).toEqual({ a: ref('from-file'), b: ref('added') });
});

test('a review opened meanwhile is neither written to the chosen file nor given the receipt', async () => {
  const { store, workspace } = setUp();
  workspace.selectSavePath.mockImplementationOnce(async () => {
    store.initialize(snapshotOf('q'), {});
    return ok({ filePath: '/案.qav' });
  });
  expect(await store.save()).toBe(false);
  expect(workspace.save).not.toHaveBeenCalled();

  workspace.save.mockImplementationOnce(async (request) => {
    store.initialize(snapshotOf('r'), {});
    return receiptOf(request);
  });
  expect(await store.save()).toBe(false);
  expect([store.lastError?.code, store.filePath]).toEqual(['WORKSPACE_SAVE_PROJECT_CHANGED', null]);
});

test('a save whose answer was lost is asked after and never sent again', async () => {
  vi.useFakeTimers();
  const { store, workspace } = setUp();
  workspace.save.mockRejectedValue(new Error('line closed'));
  const [isSaved] = await Promise.all([store.save(), vi.advanceTimersByTimeAsync(5000)]);
  expect([isSaved, store.lastError?.code, store.busy]).toEqual([false, 'WORKSPACE_SAVE_UNCONFIRMED', false]);

  workspace.getSaveResult.mockResolvedValue({
    state: 'completed',
    receipt: receiptOf(workspace.save.mock.calls[0][0]),
  });
  expect(await store.saveAs()).toBe(true);
  expect(workspace.save).toHaveBeenCalledOnce();
  expect(store.isDirty).toBe(false);
});

test('a save that never reached the back end is sent again, and blocks no later one', async () => {
  vi.useFakeTimers();
  const { store, workspace } = setUp();
  const saving = async () => (await Promise.all([store.save(), vi.advanceTimersByTimeAsync(9000)]))[0];
  workspace.getSaveResult.mockResolvedValue({ state: 'missing' });
  workspace.save.mockRejectedValueOnce(new Error('line closed'));
  expect(await saving()).toBe(true);
  const [first, second] = workspace.save.mock.calls.flat() as { requestId?: string }[];
  expect(second.requestId).toBe(first.requestId);

  edit(store);
  workspace.save.mockRejectedValueOnce(new Error('too long')).mockRejectedValueOnce(new Error('too long'));
  expect([await saving(), store.lastError?.code]).toEqual([false, 'WORKSPACE_SAVE_NOT_SENT']);
  expect([await saving(), store.isDirty]).toEqual([true, false]);
});

test('a declined password is a cancelled save, not a failure', async () => {
  const { store, auth, workspace } = setUp();
  auth.hasPassword.mockResolvedValue({ hasPassword: false });
  store.setProtectionPromptHandler(async () => false);
  expect([await store.save(), store.lastSaveCanceled, store.lastError]).toEqual([false, true, null]);
  expect(workspace.save).not.toHaveBeenCalled();
});

test('one recovery write waits, takes the newest state and hands in a lost source again', async () => {
  const { store, workspace } = setUp();
  store.setRecoverySourceProvider(() => new Uint8Array([1]));
  const later: Promise<boolean>[] = [];
  workspace.saveRecovery.mockImplementationOnce(async () => {
    later.push(store.saveRecovery(), store.saveRecovery());
    edit(store);
    return failed('WORKSPACE_SOURCE_MISSING');
  });
  expect([await store.saveRecovery(), ...(await Promise.all(later))]).toEqual([true, true, true]);
  expect(
    workspace.saveRecovery.mock.calls.map(([{ revision, sourceRefs }]) => [revision, sourceRefs?.a.id]),
  ).toEqual([
    [1, 'first'],
    [1, 'renewed'],
    [2, 'renewed'],
  ]);
  expect(store.isDirty).toBe(true);
});

test.each([
  [64, undefined],
  [65, 'WORKSPACE_SNAPSHOT_TOO_DEEP'],
])('a snapshot %i levels deep', async (depth, message) => {
  const { store } = setUp();
  let deep = {};
  for (let level = 1; level < depth; level++) deep = { deep };
  store.replaceSnapshot(Object.assign(snapshotOf('p'), { deep, again: deep }));
  await store.saveRecovery();
  expect(store.lastError?.message).toBe(message);
});

test('a change from beside the views is work of the user, which a close must not lose', () => {
  const { store } = setUp();
  store.isTouched = false;
  store.bumpContentRevision('2024-03-15T08:00:00.000Z');
  expect(store).toMatchObject({ isTouched: true, needsSaving: true });
  expect(store.snapshot).toMatchObject({ contentRevision: 2, updatedAt: '2024-03-15T08:00:00.000Z' });
});

test('a source is read once; one that is not there is named', async () => {
  const { store, desensitization } = setUp();
  expect(await store.loadSource('a')).toEqual(new Uint8Array([7]));
  await store.loadSource('a');
  expect(desensitization.readSource.mock.calls).toEqual([[{ sourceRef: ref('first') }]]);
  expect([await store.loadSource('b'), store.lastError]).toEqual([null, null]);

  store.initialize(snapshotOf('q'), {}, { a: ref('first') });
  desensitization.readSource.mockResolvedValueOnce({ success: false, error: '源文件已不可用' });
  expect(await store.loadSource('a')).toBeNull();
  expect(store.lastError).toEqual({ code: 'WORKSPACE_SOURCE_READ_FAILED', message: '源文件已不可用' });
});
