// A file is registered once; from then on the page knows it only by its reference.

import type { SourceRef } from '#bridge/contract/sources.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { sha256 } from '#renderer/shell/sha256.ts';
import { pathExtensionOf } from '#shared/file-kinds.ts';
import type { BatchItem, WorkbenchFileEntry } from './batch-item.ts';
import { useDocuments } from './documents.ts';
import { userTextOf } from './failure-texts.ts';
import { showToast } from './notices.ts';
import { withinTime } from './within-time.ts';

const UNLOCK_LIMIT_MS = 120_000;
const CHANGE_LIMIT_MS = 10_000;
const LARGEST_WITHOUT_PATH = 200 * 1024 * 1024;
const WARNING_MS = 10_000;

/** A file that was picked, dropped or scanned. */
export interface IncomingFile extends WorkbenchFileEntry {
  /** Of a dropped file whose place is not known. It is read when its turn comes, so that only one is in memory. */
  content?: Blob;
  /** Only the path was given: whether there is anything to read shows when the back end takes the file. */
  isUnseen?: true;
  /** What an earlier review of it was made of. */
  reviewed?: SourceRef;
}

/** Empty when the picker was cancelled or failed. */
export async function selectFiles(title?: string): Promise<IncomingFile[]> {
  try {
    const answer = await pelno().desensitization.selectFiles({ title });
    return answer.canceled ? [] : answer.fileInfos.map(({ ext, ...file }) => ({ ...file, type: ext }));
  } catch {
    showToast('暂时无法打开文件选择窗口，请稍后重试；现有审查文档不受影响。', 'error');
    return [];
  }
}

export async function incomingFileOf(file: File): Promise<IncomingFile> {
  const path = await localPathOf(file);
  const { name, size } = file;
  return { name, size, type: pathExtensionOf(name), ...(path ? { path } : { content: file }) };
}

export async function localPathOf(file: File): Promise<string | undefined> {
  const path = await window.hostBridge?.pathForFile(file).catch(() => null);
  return path?.trim() ? path : undefined;
}

/** Before the user works on the file. */
function warnOf(fileName: string, warning: string | undefined): void {
  if (warning) showToast(`${fileName}：${warning}`, 'warning', undefined, WARNING_MS);
}

/** Answers the entry with its reference. A file of a scanned folder must still be what the scan saw. */
export async function registerBatchSource(
  { content, isUnseen, reviewed, ...file }: IncomingFile,
  scanSessionId?: string,
): Promise<WorkbenchFileEntry> {
  const { name, path, relativePath, size } = file;
  const { validateFolderSource, registerSource } = pelno().desensitization;
  if (size === 0 && !isUnseen) throw new Error('文件内容为空，或已不在原位置');
  if (content && size > LARGEST_WITHOUT_PATH) {
    throw new Error('未拿到本地路径且体积过大，请改用「+」按钮从系统选择器导入');
  }
  if (scanSessionId && relativePath) {
    const check = await validateFolderSource({ scanSessionId, relativePath });
    if (!check.success) throw new Error(check.error || `${relativePath} 在扫描后发生变化`);
  }
  const fileBuffer = content && new Uint8Array(await content.arrayBuffer());
  const answer = await registerSource({ fileName: name, filePath: path, fileBuffer, reviewed });
  if (!answer.success) throw new Error(answer.error);
  const { sourceRef, sha256, stamp, needsPassword = false, warning } = answer;
  warnOf(name, warning);
  return { ...file, sourceRef, sha256, stamp, needsPassword };
}

async function bytesOf(sourceRef: SourceRef | undefined): Promise<Uint8Array | null> {
  const answer = sourceRef && (await pelno().desensitization.readSource({ sourceRef }));
  return answer?.success ? answer.data : null;
}

export async function digestOf(sourceRef: SourceRef): Promise<string | null> {
  const bytes = await bytesOf(sourceRef);
  return bytes && sha256(bytes);
}

/** By their digests: byte by byte, a scan of 50 MB would freeze the page. */
export async function holdSameBytes(one?: SourceRef, other?: SourceRef): Promise<boolean> {
  const [first, second] = [await bytesOf(one), await bytesOf(other)];
  if (!first || first.length !== second?.length) return false;
  return (await sha256(first)) === (await sha256(second));
}

/** Those whose files have been changed since they were imported. A drive that doesn't answer holds nobody up. */
export async function changedSinceImport(items: readonly BatchItem[]): Promise<BatchItem[]> {
  const files = items.flatMap(({ file: { path, sha256, stamp } }) =>
    path && sha256 ? { path, sha256, stamp } : [],
  );
  if (files.length === 0) return [];
  const answer = await withinTime(pelno().desensitization.changedFiles({ files }), CHANGE_LIMIT_MS).catch(
    () => undefined,
  );
  return items.filter(({ file }) => file.path && answer?.changed.includes(file.path));
}

/** For documents that never reached the list. One path has one source, so a listed document may share it. */
export async function releaseUnlisted(items: readonly Pick<BatchItem, 'file'>[]): Promise<void> {
  const inUse = new Set(useDocuments().batchItems.map(({ file }) => file.sourceRef?.id));
  const sourceIds = items.flatMap(({ file }) => file.sourceRef?.id ?? []).filter((id) => !inUse.has(id));
  if (sourceIds.length === 0) return;
  // What is not released now is released when the application quits.
  await pelno()
    .desensitization.releaseSources({ sourceIds })
    .catch(() => {});
}

/** Answers null once the document is open, else the text to show. The back end releases the locked source. */
export async function unlockDocument(item: BatchItem, password: string): Promise<string | null> {
  const failure = '文档解锁失败，请重试';
  const { sourceRef } = item.file;
  if (!sourceRef) return failure;
  const unlocking = pelno().desensitization.unlockSource({ sourceRef, password });
  const answer = await withinTime(unlocking, UNLOCK_LIMIT_MS).catch(() => undefined);
  if (!answer) return failure;
  if (!answer.success) return userTextOf(answer.error, '密码验证失败，请重试');
  warnOf(item.file.name, answer.warning);
  item.file = { ...item.file, sourceRef: answer.sourceRef, needsPassword: false };
  return null;
}
