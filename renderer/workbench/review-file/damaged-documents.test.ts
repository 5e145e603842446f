import { expect, test, vi } from 'vitest';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { sha256 } from '#renderer/shell/sha256.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { projectOf, scanDocument } from '#tests/helpers/review-files.ts';
import { type BackEnd, startPage } from '#tests/helpers/workbench-page.ts';
import { useDocuments } from '../documents/documents.ts';
import { useOpening } from './opening.ts';
import { useSaving } from './saving.ts';

const bytesOf = (id: string) => new TextEncoder().encode(id);
const damaged = (id: string, isReviewLost: boolean) => ({ id, fileName: `${id}.pdf`, size: 4, isReviewLost });
const named = () => useConfirmStore().active?.details?.map(({ value }) => value);
let picked: string[] = [];

function start(backEnd: BackEnd = {}) {
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  return startPage({
    'desensitization:select-files': () => ({
      canceled: false,
      filePaths: [],
      fileInfos: picked.map((name) => ({ name, path: `/案/${name}`, size: 4, ext: '.pdf' })),
    }),
    'desensitization:register-source': ({ fileName = '' }) => ({
      success: true,
      sourceRef: { id: fileName, fileName },
    }),
    'desensitization:read-source': ({ sourceRef: { id, fileName } }) => ({
      success: true,
      fileName,
      data: bytesOf(id),
    }),
    ...backEnd,
  });
}

test('a review opens without what was damaged, and takes the originals that it was made of', async () => {
  const page = start();
  const documents = ['a', 'b', 'c'].map((id) => scanDocument(id));
  const reviewSource = { version: 1, sourceSha256: await sha256(bytesOf('原件.pdf')) };
  Object.assign(documents[1].detection, {
    canonicalDocument: {
      schemaId: 'canonical-document',
      schemaVersion: 1,
      data: { text: '', units: [], reviewSource },
    },
  });
  const workspace = useWorkspaceStore();
  workspace.applyReceivedWorkspace({
    snapshot: projectOf(documents) as WorkspaceSnapshotV2,
    sources: {},
    sourceRefs: { a: { id: 'a', fileName: 'a.pdf' } },
    format: 'v2',
    damagedDocuments: [damaged('b', false), damaged('c', false), damaged('d', true)],
  });
  workspace.filePath = '/案/审查.qav';

  const opened = useOpening().openReceivedWorkspace();
  await expect.poll(named).toEqual(['b.pdf', 'c.pdf']);
  picked = ['改过.pdf', '原件.pdf'];
  useConfirmStore().confirm();
  await expect.poll(named).toEqual(['c.pdf']);
  useConfirmStore().cancel();
  expect(await opened).toBe('');
  expect(useDocuments().batchItems.map(({ id, file }) => [id, file.sourceRef?.id])).toEqual([
    ['a', 'a'],
    ['b', '原件.pdf'],
  ]);
  // The next save must not replace the file that still names the others.
  expect([workspace.filePath, workspace.isDirty]).toEqual([null, true]);
  expect(page.toasts().at(-1)).toContain('c.pdf、d.pdf');
});

test('a save that finds no bytes of a document asks for its original, and keeps its review', async () => {
  const failed = (code: string, details?: unknown) => ({
    success: false as const,
    error: { code, message: '', details },
  });
  const page = start({
    'auth:has-password': () => ({ hasPassword: true }) as never,
    'workspace:save-recovery': () => failed('WORKSPACE_SOURCE_MISSING'),
    'workspace:list-recent': () => ({ success: true, data: [] }),
    'workspace:save': ({ projectId, filePath, revision, sourceRefs }) =>
      sourceRefs?.b.id === 'b'
        ? failed('WORKSPACE_SOURCE_UNREADABLE', [damaged('b', false)])
        : {
            success: true,
            data: { projectId, filePath, savedRevision: revision, savedAt: '', format: 'v2', sourceRefs },
          },
  });
  const sourceRefs = Object.fromEntries(['a', 'b'].map((id) => [id, { id, fileName: `${id}.pdf` }]));
  const snapshot = projectOf(['a', 'b'].map((id) => scanDocument(id))) as WorkspaceSnapshotV2;
  const workspace = useWorkspaceStore();
  workspace.applyReceivedWorkspace({ snapshot, sources: {}, sourceRefs, format: 'v2' });
  workspace.filePath = '/案/审查.qav';
  expect(await useOpening().openReceivedWorkspace()).toBe('');

  const saved = useSaving().saveReviewFile();
  await expect.poll(named).toEqual(['b.pdf']);
  picked = ['b.pdf'];
  useConfirmStore().confirm();
  expect([await saved, page.calls('workspace:save').length]).toEqual([true, 2]);
  expect(useDocuments().batchItems.map(({ file }) => file.sourceRef?.id)).toEqual(['a', 'b.pdf']);
});
