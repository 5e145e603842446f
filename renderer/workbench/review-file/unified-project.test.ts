import { expect, test, vi } from 'vitest';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { ProjectModeSnapshot } from '#shared/workspace/pseudonyms.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { useMappingSync } from '../unified/mapping-sync.ts';
import { useNumbering } from '../unified/numbering.ts';
import { useOpening } from './opening.ts';
import { useSnapshot } from './snapshot.ts';

const TEXT = '张建国，李小明，王丽华';
const ZHANG = 'name_cn:张建国';
const WANG = 'name_cn:王丽华';

const found = (original: string): PIIMatch => {
  const start = TEXT.indexOf(original);
  const position = { start, end: start + original.length };
  return { type: 'name_cn', original, masked: '', confidence: 0.9, position, meta: {} };
};

/** Key and token of every entry, document by document. */
const tokens = () =>
  useDocuments().batchItems.map(({ reviewDraft }) =>
    reviewDraft?.pseudonymEntries.map(({ key, currentValue }) => [key, currentValue]),
  );

async function startSaved() {
  const page = startPage();
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  for (const name of ['a.docx', 'b.docx']) {
    const file = { name, path: name, size: 1, type: '.docx', sourceRef: { id: name, fileName: name } };
    const item = Object.assign(createBatchItem(file, 'docx'), { documentText: TEXT, detectStatus: 'ready' });
    useDocuments().add([item]);
    useActiveReview().takeFindings(item, ['张建国', '李小明', '王丽华'].map(found), { isFinal: true });
  }
  useDocuments().reviewing = true;
  const [first, second] = useDocuments().batchItems;
  await useNumbering().setPseudonymNumberingMode('unified');
  await useSnapshot().buildActiveWorkspaceSnapshot();
  const { contentRevision } = useWorkspaceStore().snapshot!;

  const project = useProjectModeStore();
  project.updateToken(ZHANG, '甲方');
  project.split(WANG, [second.id]);
  await useMappingSync().flushUnifiedMappingSync();
  await useSnapshot().buildActiveWorkspaceSnapshot();
  const saved = useWorkspaceStore().snapshot!;
  expect(saved.contentRevision).toBeGreaterThan(contentRevision);
  expect(saved.projectModeSnapshot?.fileOverrides).toMatchObject([{ documentId: second.id }]);
  return { page, first, second, saved: structuredClone(saved), before: tokens() };
}

async function open(snapshot: WorkspaceSnapshotV2) {
  const sourceRefs = Object.fromEntries(snapshot.documents.map(({ id, fileName }) => [id, { id, fileName }]));
  const workspace = useWorkspaceStore();
  workspace.applyReceivedWorkspace({ snapshot, sources: {}, sourceRefs, format: 'v3' });
  expect(await useOpening().openReceivedWorkspace()).toBe('');
}

test('a project opens in unified mode with the tokens that it was saved with, and looking changes nothing', async () => {
  const { page, second, saved, before } = await startSaved();
  page.reload();
  await open(saved);
  const project = useProjectModeStore();
  expect(project.isUnifiedMode).toBe(true);
  expect(tokens()).toEqual(before);
  expect(project.getTokenForFile(ZHANG, second.id)).toBe('甲方');

  const workspace = useWorkspaceStore();
  const { contentRevision } = workspace.snapshot!;
  await useMappingSync().rebuildUnifiedMapping();
  await useSnapshot().buildActiveWorkspaceSnapshot();
  expect(workspace.snapshot?.contentRevision).toBe(contentRevision);

  // One that numbers its documents by themselves ends the mode.
  await open({ ...saved, projectModeSnapshot: null });
  expect(project.isUnifiedMode).toBe(false);
  expect(tokens()).toEqual(before);
});

test('what an earlier release saved keeps its tokens, and they count as chosen', async () => {
  const { page, saved, before } = await startSaved();
  const { defaultMapping, customMapping, customConsumers, ...earlier } =
    saved.projectModeSnapshot as ProjectModeSnapshot;
  page.reload();
  await open({ ...saved, projectModeSnapshot: earlier });
  expect(tokens()).toEqual(before);
  expect(useProjectModeStore().customMapping.get(ZHANG)).toBe('甲方');
});
