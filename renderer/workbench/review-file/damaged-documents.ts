// A review file that is damaged in places. The user still has the documents that were stored there.

import type { SourceRef } from '#bridge/contract/sources.ts';
import type { DamagedDocument } from '#bridge/contract/workspace.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import type { SourceRefs } from '#renderer/shell/workspace/open-project.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { pathExtensionOf } from '#shared/file-kinds.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import { showToast } from '../documents/notices.ts';
import {
  digestOf,
  type IncomingFile,
  registerBatchSource,
  releaseUnlisted,
  selectFiles,
} from '../documents/sources.ts';

const NOTICE_MS = 12_000;

const digestAtReview = ({ detection }: WorkspaceDocument): unknown =>
  detection.markdownSourceSidecar?.sourceSha256 ??
  (detection.canonicalDocument?.data.reviewSource as { sourceSha256?: string } | undefined)?.sourceSha256;

const askForOriginals = (missing: readonly DamagedDocument[], cancelText: string) =>
  useConfirmStore().open({
    title: '审查文件部分损坏',
    description:
      '以下文档的原件已无法从审查文件中读取，其余文档不受影响。请选择它们的原件，原有审查结果会继续保留。',
    details: missing.map(({ fileName }) => ({ label: '文档', value: fileName })),
    confirmText: '选择原件',
    cancelText,
    icon: 'warning',
    variant: 'warning',
  });

/** A review belongs to the very bytes that it was made of; its places would be wrong in others. */
async function sourceFor(
  { fileName, size }: DamagedDocument,
  document: WorkspaceDocument | undefined,
  files: readonly IncomingFile[],
): Promise<SourceRef | null> {
  const extension = pathExtensionOf(fileName);
  const expected = document && digestAtReview(document);
  for (const file of files.filter(({ type }) => type.toLowerCase() === extension)) {
    const entry = await registerBatchSource(file).catch(() => null);
    if (!entry?.sourceRef) continue;
    const { sourceRef } = entry;
    const isSame = expected
      ? (await digestOf(sourceRef)) === expected
      : file.size === size && file.name === fileName;
    if (isSame) return { ...sourceRef, fileName };
    await releaseUnlisted([{ file: entry }]);
  }
  return null;
}

async function chooseOriginals(
  damaged: readonly DamagedDocument[],
  documents: readonly WorkspaceDocument[],
  cancelText: string,
): Promise<SourceRefs> {
  const originals: SourceRefs = {};
  let missing = damaged;
  while (missing.length > 0 && (await askForOriginals(missing, cancelText)) === true) {
    const files = await selectFiles('选择审查时的原件');
    for (const entry of missing) {
      const document = documents.find(({ id }) => id === entry.id);
      const sourceRef = await sourceFor(entry, document, files);
      if (sourceRef) originals[entry.id] = sourceRef;
    }
    missing = missing.filter(({ id }) => !originals[id]);
    if (files.length > 0 && missing.length > 0)
      showToast('部分所选文件与审查时的原件不一致，请选择未修改过的原件', 'warning');
  }
  return originals;
}

/**
 * Of the review on screen, whose file was overwritten or has gone before there was a copy of its documents. True when
 * it can be saved again. None of them leaves the review: a drive may come back.
 */
export async function takeOriginalsOfLost(lost: readonly DamagedDocument[]): Promise<boolean> {
  const workspace = useWorkspaceStore();
  const { projectId, documents = [] } = workspace.snapshot ?? {};
  const originals = await chooseOriginals(lost, documents, '返回审查');
  if (!workspace.snapshot || workspace.snapshot.projectId !== projectId) return false;
  workspace.replaceContent(workspace.snapshot, {}, { ...workspace.sourceRefs, ...originals });
  return lost.every(({ id }) => originals[id]);
}

/** Of the opened project. Documents without an original leave it, and the file that still names them isn't replaced. */
export async function takeOriginalsOfDamaged(): Promise<void> {
  const workspace = useWorkspaceStore();
  const damaged = workspace.damagedDocuments;
  const project = workspace.snapshot;
  if (damaged.length === 0 || !project) return;

  const originals = await chooseOriginals(
    damaged.filter(({ isReviewLost }) => !isReviewLost),
    project.documents,
    '不打开这些文档',
  );
  const absent = damaged.filter(({ id }) => !originals[id]);
  const documents = project.documents.filter(({ id }) => !absent.some((entry) => entry.id === id));
  const activeDocumentId =
    documents.find(({ id }) => id === project.activeDocumentId)?.id ?? documents[0]?.id ?? null;
  workspace.replaceContent(
    { ...project, documents, activeDocumentId },
    {},
    { ...workspace.sourceRefs, ...originals },
  );
  workspace.lastSavedRevision = null;
  if (absent.length === 0) return;
  workspace.filePath = null;
  const names = absent.map(({ fileName }) => fileName).join('、');
  showToast(
    `审查文件部分损坏，未能打开：${names}。请重新加入这些文档并审查；保存时请另存为新文件，原审查文件保持不变。`,
    'warning',
    undefined,
    NOTICE_MS,
  );
}
