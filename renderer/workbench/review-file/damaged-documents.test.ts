import { expect, test, vi } from 'vitest';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { sha256 } from '#renderer/shell/sha256.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { projectOf, scanDocument } from '#tests/helpers/review-files.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { useDocuments } from '../documents/documents.ts';
import { useOpening } from './opening.ts';

const bytesOf = (id: string) => new TextEncoder().encode(id);

test('a review opens without what was damaged, and takes the originals that it was made of', async () => {
  let picked: string[] = [];
  const page = startPage({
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
  });
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  const documents = ['a', 'b', 'c'].map((id) => scanDocument(id));
  const reviewSource = { version: 1, sourceSha256: await sha256(bytesOf('原件.pdf')) };
  Object.assign(documents[1].detection, {
    canonicalDocument: {
      schemaId: 'canonical-document',
      schemaVersion: 1,
      data: { text: '', units: [], reviewSource },
    },
  });
  const damaged = (id: string, isReviewLost: boolean) => ({
    id,
    fileName: `${id}.pdf`,
    size: 4,
    isReviewLost,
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
  const named = () => useConfirmStore().active?.details?.map(({ value }) => value);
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
