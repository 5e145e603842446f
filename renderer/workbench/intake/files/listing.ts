// What the list takes in: no document twice, and a new version in the place of the old one.

import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { followDeletions } from '#renderer/workbench/detection/project-deletions.ts';
import { type BatchItem, batchItemIdOf, createBatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { type FolderBatch, useDocuments } from '#renderer/workbench/documents/documents.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import { useSession } from '#renderer/workbench/documents/session.ts';
import {
  changedSinceImport,
  holdSameBytes,
  type IncomingFile,
} from '#renderer/workbench/documents/sources.ts';

/** The former list goes only when there is something to put in its place. */
export function replaceList(items: readonly BatchItem[], folderBatch: FolderBatch | null = null): void {
  if (items.length === 0) return;
  const documents = useDocuments();
  void useSession().resetRunState();
  documents.add(items);
  documents.folderBatch = folderBatch;
}

const sayThatAllAreListed = () => showToast('所选材料已经在当前审查中', 'info');

const listedAs = (file: IncomingFile): BatchItem | null =>
  useDocuments().batchItems.find(({ file: { path } }) => path && path === file.path) ??
  useDocuments().findItemById(batchItemIdOf(file));

/** Those that the list lacks, and new versions that are to take the place of what is listed. */
export async function unlistedOf(files: readonly IncomingFile[]): Promise<IncomingFile[]> {
  const changed = await changedSinceImport(files.flatMap((file) => listedAs(file) ?? []));
  const answer =
    changed.length > 0 &&
    (await useConfirmStore().open({
      title: '文档已有新版本',
      description:
        '以下文档在加入后已被修改。要用新版本替换当前的旧版本吗？替换后将重新识别，旧版本的审查结果不再保留。',
      details: changed.map(({ file }) => ({ label: '文档', value: file.name })),
      confirmText: '用新版本替换',
      cancelText: '保留旧版本',
      icon: 'warning',
      variant: 'warning',
    }));
  const unlisted = files.filter((file) => {
    const listed = listedAs(file);
    return !listed || (answer === true && changed.includes(listed));
  });
  if (files.length > 0 && unlisted.length === 0 && changed.length === 0) sayThatAllAreListed();
  return unlisted;
}

/** What is listed under the path of a new document is its old version, and gives it its place in the list. */
export function addReplacing(items: readonly BatchItem[]): BatchItem[] {
  const documents = useDocuments();
  const listed = documents.batchItems;
  const successors = new Map<BatchItem, BatchItem>();
  const fresh = items.map((item) => {
    const old = listedAs(item.file);
    if (!old) return item;
    const { relativePath } = old.file;
    const renewed = createBatchItem({ ...item.file, relativePath }, item.fileKind, crypto.randomUUID());
    const { selectedRouteKey, systemRouteKey, systemRouteConfidence } = item;
    successors.set(old, renewed);
    return Object.assign(renewed, { selectedRouteKey, systemRouteKey, systemRouteConfidence });
  });
  const added = documents.add(fresh);
  followDeletions(added);
  if (successors.size === 0) return added;
  void useSession().removeDocuments([...successors.keys()]);
  const inPlace = listed.map((item) => successors.get(item) ?? item);
  documents.batchItems = [...new Set([...inPlace, ...documents.batchItems])];
  return added;
}

/** Those that a document from a review file has the name of: its path and size are known no more. */
function namesakesOf({ file }: BatchItem): BatchItem[] {
  const name = file.name.toLowerCase();
  return useDocuments().batchItems.filter(
    ({ file: listed }) => !listed.path && listed.name.toLowerCase() === name,
  );
}

async function isInReview(item: BatchItem): Promise<boolean> {
  for (const listed of namesakesOf(item))
    if (await holdSameBytes(item.file.sourceRef, listed.file.sourceRef)) return true;
  return false;
}

/** A document that was added twice would be reviewed and exported twice, and the two could not be told apart. */
export async function withoutListed(items: readonly BatchItem[]): Promise<BatchItem[]> {
  const fresh: BatchItem[] = [];
  for (const item of items) if (!(await isInReview(item))) fresh.push(item);
  if (items.length > 0 && fresh.length === 0) sayThatAllAreListed();
  const doubtful = fresh.filter((item) => namesakesOf(item).length > 0);
  if (doubtful.length === 0) return fresh;
  const answer = await useConfirmStore().open({
    title: '当前审查中已有同名文档',
    description:
      '所选材料与审查中的同名文档内容不一致，可能是修改后的版本，也可能是经过格式转换或解锁的同一份文档。要作为另一份文档加入吗？',
    confirmText: '仍要加入',
    cancelText: '不加入',
    icon: 'warning',
    details: doubtful.map(({ file }) => ({ label: '文档', value: file.name })),
  });
  return answer === true ? fresh : fresh.filter((item) => !doubtful.includes(item));
}
