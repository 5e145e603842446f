import { expect, test, vi } from 'vitest';
import type { RecentWorkspaceItem, RecoveryItem } from '#bridge/contract/workspace.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { useReuse } from '../detection/reuse/reuse.ts';
import { createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { usePasswordGate } from '../documents/password-gate.ts';
import { useSession } from '../documents/session.ts';
import { useReviewFileDialogs } from './dialogs.ts';
import { useSnapshot } from './snapshot.ts';

type Way = 'file' | 'transfer copy';

/** The user has closed the offer of a recovery point, and opens the file or a received copy of that review. */
async function opensCrashedReview(way: Way, answer: 'confirm' | 'extra' | 'cancel') {
  const refsTo = (id: string) => ({ [documentId]: { id, fileName: 'a.docx' } });
  const opened = (id: string, filePath?: string) => {
    const data = { snapshot, sources: {}, sourceRefs: refsTo(id), format: 'v3', filePath };
    return { success: true, data } as never;
  };
  const item = () => ({ projectId: snapshot.projectId, updatedAt: '2026-01-02T00:00:00Z' }) as RecoveryItem;
  const page = startPage({
    'workspace:open': () => opened('file', '/a.qav'),
    'workspace:open-recovery': () => opened('recovered'),
    'workspace:list-recovery-prompts': () => ({ success: true, data: [item()] }),
    'workspace:discard-recovery': () => ({ success: true, data: null }),
  });
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  const file = { name: 'a.docx', size: 1, type: '', sourceRef: { id: 'a', fileName: 'a.docx' } };
  const document = Object.assign(createBatchItem(file, 'docx'), { detectStatus: 'ready' });
  useDocuments().add([document]);
  useDocuments().reviewing = true;
  await useSnapshot().buildActiveWorkspaceSnapshot();
  const snapshot = structuredClone(useWorkspaceStore().snapshot!);
  const documentId = document.id;
  page.reload();

  const received = { snapshot, sources: {}, sourceRefs: refsTo('file'), format: 'v3' as const };
  if (way === 'transfer copy') useWorkspaceStore().applyReceivedWorkspace(received);
  const { openRecentReviewFile, showReceived } = useReviewFileDialogs();
  const done = way === 'file' ? openRecentReviewFile('/a.qav') : showReceived();
  await expect.poll(() => useConfirmStore().active?.title).toBe('恢复上次未保存的修改？');
  expect(page.calls('workspace:discard-recovery')).toEqual([]);
  useConfirmStore()[answer]();
  await done;
  return {
    shown: useDocuments().batchItems.map(({ file }) => file.sourceRef?.id),
    discarded: page.calls('workspace:discard-recovery').length,
    isOpen: useWorkspaceStore().isOpen,
  };
}

test('a file that is opened from the system says so until its review, or the reason of a failure, shows', async () => {
  const page = startPage({
    'app:consume-open-path': () => '/a.qav',
    'workspace:list-recovery-prompts': () => ({ success: true, data: [] }),
    'workspace:list-recent': () => ({ success: true, data: [] }),
  });
  vi.stubGlobal('cancelIdleCallback', () => {});
  const dialogs = useReviewFileDialogs();
  const done = dialogs.openPathFromSystem();
  const { answer } = await page.next('workspace:open');
  expect(dialogs.isOpeningUnseen).toBe(true);
  usePasswordGate().open = true;
  expect(dialogs.isOpeningUnseen).toBe(false);
  usePasswordGate().open = false;
  answer({ success: false, error: { code: 'QAV_FORMAT_INVALID', message: '文件已经损坏' } });
  await done;
  expect([dialogs.isOpeningUnseen, dialogs.shown, dialogs.error]).toEqual([false, 'recent', '文件已经损坏']);
});

test('a file that is opened from the system during an export waits for the user to open it again', async () => {
  const page = startPage({
    'app:consume-open-path': () => '/a.qav',
    'workspace:list-recovery-prompts': () => ({ success: true, data: [] }),
  });
  vi.stubGlobal('cancelIdleCallback', () => {});
  useDocuments().reviewing = true;
  const onReset = vi.fn();
  useSession().onReset(onReset);
  useSession().isExporting = true;
  await useReviewFileDialogs().openPathFromSystem();
  expect(page.toasts()).toEqual(['正在导出，请在导出完成后再打开其他审查或任务']);
  expect([onReset.mock.calls, page.calls('workspace:open')]).toEqual([[], []]);
});

test('a file that was opened from the system is not dropped without a word when another review is recovered', async () => {
  const item = { projectId: 'p', updatedAt: '2026-01-02T00:00:00Z' } as RecoveryItem;
  startPage({
    'app:consume-open-path': () => 'C:\\cases\\b.qav',
    'workspace:list-recovery-prompts': () => ({ success: true, data: [item] }),
  });
  vi.stubGlobal('cancelIdleCallback', () => {});
  const dialogs = useReviewFileDialogs();
  const done = dialogs.openPathFromSystem();
  await expect.poll(() => dialogs.isRecoveryOffered).toBe(true);
  useDocuments().reviewing = true;
  dialogs.shown = null;
  await done;
  expect(useToastStore().items.map(({ title }) => title)).toEqual([
    expect.stringContaining('“b.qav”没有另外打开'),
  ]);
});

test.each([
  ['file', 'confirm', { shown: ['recovered'], discarded: 0, isOpen: true }],
  ['file', 'extra', { shown: ['file'], discarded: 1, isOpen: true }],
  ['file', 'cancel', { shown: [], discarded: 0, isOpen: false }],
  ['transfer copy', 'confirm', { shown: ['recovered'], discarded: 0, isOpen: true }],
  ['transfer copy', 'cancel', { shown: [], discarded: 0, isOpen: false }],
] as const)(
  'what a crash left of a review is never replaced unasked by its %s: %s',
  async (way, answer, expected) => {
    expect(await opensCrashedReview(way, answer)).toEqual(expected);
  },
);

test('a recovery point is deleted only when the user says so again', async () => {
  const item = {
    projectId: 'p',
    projectName: '',
    documentCount: 1,
    documentNames: ['合同'],
    updatedAt: '',
  } as unknown as RecoveryItem;
  const page = startPage({
    'workspace:list-recovery-prompts': () => ({ success: true, data: [item] }),
    'workspace:discard-recovery': () => ({ success: true, data: null }),
  });
  vi.stubGlobal('cancelIdleCallback', () => {});
  const dialogs = useReviewFileDialogs();
  await dialogs.offerRecovery();
  for (const [answer, count] of [
    ['cancel', 0],
    ['confirm', 1],
  ] as const) {
    const done = dialogs.discardRecovery('p');
    await expect.poll(() => useConfirmStore().active?.details?.[0].value).toBe('合同');
    useConfirmStore()[answer]();
    await done;
    expect(page.calls('workspace:discard-recovery')).toHaveLength(count);
  }
});

test('a list of earlier reviews that can not be read does not pass for an empty one', async () => {
  const error = { code: 'EBUSY', message: '' };
  startPage({
    'auth:has-password': () => ({ hasPassword: true }) as never,
    'workspace:list-recent': () => ({ success: false, error }),
  });
  vi.stubGlobal('cancelIdleCallback', () => {});
  await useReviewFileDialogs().openReviewFileDialog();
  await useReuse().refreshRecentWorkspaces();
  for (const { error } of [useReviewFileDialogs(), useReuse()])
    expect(error).toContain('暂时无法读取最近的审查记录');
});

test('a review file whose drive answers late can be opened without another look by the user', async () => {
  const entry = { filePath: '/nas/a.qav', displayName: 'a' } as RecentWorkspaceItem;
  const data = (fileExists: boolean) => ({ success: true as const, data: [{ ...entry, fileExists }] });
  const page = startPage({ 'auth:has-password': () => ({ hasPassword: true }) as never });
  vi.stubGlobal('cancelIdleCallback', () => {});
  void useReviewFileDialogs().openReviewFileDialog();
  const isThere = () => useWorkspaceStore().recent.map(({ fileExists }) => fileExists);
  for (const found of [false, false, true]) {
    const { answer } = await page.next('workspace:list-recent');
    answer(data(found));
    await expect.poll(isThere).toEqual([found]);
  }
});
