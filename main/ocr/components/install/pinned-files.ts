// The model files of a component that is put together here. What was fetched stays, so that no attempt starts anew.
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { OcrBootstrapPhase, OcrComponentProgress } from '#bridge/contract/ocr-components.ts';
import { moveOver } from '#main/base/atomic-file.ts';
import { hashFile } from '#main/base/sha256.ts';
import { messageOf } from '#shared/errors.ts';
import type { OcrPinnedFile } from '../download-manifest.ts';
import { BootstrapFailure } from './install-failure.ts';
import { removePath, sizeOnDisk } from './install-files.ts';
import { fetchWithResume, inHundredths, type StreamOpener } from './resumable-fetch.ts';

/**
 * Fetches the model files of one group into the component's folder, one after another. Each goes
 * to a `.part` file beside its place and gets its real name only when its digest fits. A file that
 * is already there with the right size and digest is skipped. The byte counts of the group sit in
 * one array, from which each progress report is summed, and the group's label and step go into its
 * failures.
 */
export const FILE_GROUPS = [
  { prefix: 'models/GLM-OCR/', phase: 'bootstrap-weights', label: '模型权重', failedStep: 'weights' },
  { prefix: 'models/PP-DocLayoutV3/', phase: 'bootstrap-layout', label: '版面模型', failedStep: 'layout' },
] as const;

/** a\b, C:a, /a, a//b, a/../b */
const UNSAFE_PATH = /\\|^[A-Za-z]:|(?:^|\/)\.{0,2}(?:\/|$)/;

type FileGroup = (typeof FILE_GROUPS)[number];

export interface BootstrapContext {
  componentDir: string;
  tempDir: string;
  signal: AbortSignal;
  onProgress(progress: OcrComponentProgress): void;
}

export async function fetchGroup(
  files: readonly OcrPinnedFile[],
  group: FileGroup,
  { componentDir, signal, onProgress }: BootstrapContext,
  openStream?: StreamOpener,
): Promise<void> {
  // Works out all places first, so one bad path fails the group before anything is removed or
  // fetched.
  const places = files.map((file) => ({ file, ...placeOf(file, componentDir) }));
  const totalBytes = files.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
  // By file, so that one that begins again isn't counted twice.
  const onDisk = places.map(({ file, path, partialPath }) =>
    Math.min(file.sizeBytes, sizeOnDisk(path) || sizeOnDisk(partialPath)),
  );
  const counted = () => onDisk.reduce((sum, bytes) => sum + bytes, 0);
  // Taken once, before the loop. With files of 100 and 50 bytes, the first complete and 20 bytes
  // of the second in its `.part`, this stays 120 of 150 while `receivedBytes` grows.
  const resumedFromBytes = counted();
  const progress = (phase: OcrBootstrapPhase) => ({
    phase,
    receivedBytes: counted(),
    totalBytes,
    resumedFromBytes,
  });
  const reportNowAndThen = inHundredths(onProgress);
  // Announces the check before hashing, which reports no bytes of its own while it reads a large
  // file.
  const digestOf = (path: string) => {
    onProgress(progress('bootstrap-verify'));
    return hashFile(path, signal);
  };

  onProgress(progress(group.phase));
  for (const [index, { file, path, partialPath }] of places.entries()) {
    const { url, sizeBytes, sha256 } = file;
    // The size comes first because it spares hashing a file that can't match. Digests are compared
    // as they stand, so a pinned one must be written the way `hashFile` answers it.
    if (sizeOnDisk(path) !== sizeBytes || (await digestOf(path)) !== sha256) {
      await removePath(path);
      await mkdir(dirname(path), { recursive: true });
      const onChunk = ({ receivedBytes }: OcrComponentProgress) => {
        // Set, not added: the transfer reports the total for this file.
        onDisk[index] = receivedBytes;
        reportNowAndThen(progress(group.phase));
      };
      const transfer = { url, partialPath, sizeBytes, isSizeExact: true, signal, onChunk, openStream };
      // A cancel is wrapped here too; `run` recognises it by the signal.
      await fetchWithResume(transfer).catch((error) => {
        throw fetchFailure(file, group, error);
      });
      const actual = await digestOf(partialPath);
      if (actual !== sha256) {
        // Without this the next attempt would find a full-sized `.part` with wrong content and
        // build on it.
        await removePath(partialPath);
        throw digestFailure(file, group, actual);
      }
      await moveOver(partialPath, path);
    }
    onDisk[index] = sizeBytes;
    onProgress(progress(group.phase));
  }
}

function placeOf({ path }: OcrPinnedFile, componentDir: string) {
  // An empty path and one with a slash at the end are refused as well, while "a/..b" passes.
  if (UNSAFE_PATH.test(path)) {
    throw new BootstrapFailure('OCR_BOOTSTRAP_WRITE_FAILED', `组件清单含非法相对路径：${path}`, {
      failedStep: 'manifest',
    });
  }
  return { path: join(componentDir, path), partialPath: join(componentDir, `${path}.part`) };
}

function fetchFailure({ path }: OcrPinnedFile, { label, failedStep }: FileGroup, error: unknown) {
  return new BootstrapFailure(
    'OCR_DOWNLOAD_FAILED',
    `${label}下载失败（${path}）：${messageOf(error, '下载失败（未知原因）')}（已重试 2 次）；已下载部分保留，可重试，或导入离线包`,
    { failedStep, suggestedAction: 'import-offline' },
  );
}

/**
 * Advises a retry, since the bad file is gone and will be fetched from its beginning.
 */
function digestFailure({ path, sha256 }: OcrPinnedFile, { label, failedStep }: FileGroup, actual: string) {
  return new BootstrapFailure(
    'OCR_DOWNLOAD_SHA256_MISMATCH',
    `${label}校验失败：${path} 的 sha256 与官方登记不符（期望 ${sha256} / 实际 ${actual}），该文件已删除待重新下载；其余已校验文件保留，可重试，或导入离线包`,
    { failedStep, suggestedAction: 'retry' },
  );
}
