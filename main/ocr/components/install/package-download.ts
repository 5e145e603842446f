// A component that is published as one package: fetched, held against its registered digest, and unpacked.
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { OcrComponentProgress } from '#bridge/contract/ocr-components.ts';
import { moveOver } from '#main/base/atomic-file.ts';
import { hashFile } from '#main/base/sha256.ts';
import type { RangedZip } from '#main/base/zip/ranged-zip.ts';
import { ZipError } from '#main/base/zip/zip-error.ts';
import { messageOf } from '#shared/errors.ts';
import { componentVersionFolder, stagingPath } from '../component-layout.ts';
import type { OcrComponentManifestEntry } from '../download-manifest.ts';
import { type FailureAdvice, InstallFailure } from './install-failure.ts';
import { discardPath } from './install-files.ts';
import {
  describeEntryFault,
  materializeInstall,
  type PackageManifest,
  readPackageManifest,
  unpackVerified,
  withPackage,
} from './package-archive.ts';
import { fetchWithResume, inHundredths } from './resumable-fetch.ts';

/**
 * Fetches a component's zip into the staging folder and opens it only after the whole file has
 * matched the registered digest. The manifest inside must then fit the entry's id, platform and
 * registered versions, before the files are unpacked into a second staging folder and moved to the
 * version's own. Each layer clears what it staged in its own `finally`. Errors become an
 * `InstallFailure` where the cause is best known, and the outer layers pass that on unchanged,
 * unless the signal was aborted.
 */
export interface PackageDownload {
  entry: OcrComponentManifestEntry;
  /** All that are registered for its id. */
  versions: readonly string[];
  /**
   * Both the staging paths and the final version folder are built from it.
   */
  root: string;
  signal: AbortSignal;
  onProgress(progress: OcrComponentProgress): void;
}

export function offlineGuideFor({ url }: OcrComponentManifestEntry): FailureAdvice {
  return { offlineGuide: { canImportOffline: true, downloadUrl: url } };
}

/** Fails with an `InstallFailure`, and leaves nothing in the staging folder either way. */
export async function downloadPackage(
  download: PackageDownload,
): Promise<{ version: string; sha256: string }> {
  const { entry, root, signal, onProgress } = download;
  const { id, url, sizeBytes } = entry;
  const packagePath = stagingPath(root, id, entry.version, '.zip');
  // The transfer writes under this name; the file becomes `.zip` only once the transfer has
  // returned.
  const partialPath = stagingPath(root, id, entry.version, '.zip.part');
  try {
    await mkdir(dirname(packagePath), { recursive: true });
    const onChunk = inHundredths(onProgress);
    // The transfer's result is itself a progress and is reported directly, not through `onChunk`.
    onProgress(await fetchWithResume({ url, partialPath, sizeBytes, isSizeExact: false, signal, onChunk }));
    await moveOver(partialPath, packagePath);
    // Hashes the file on disk and not the chunks as they arrive, so bytes received over several
    // tries are checked as one whole.
    const sha256 = await hashFile(packagePath, signal);
    // Only the registered digest is lowered: "AB12" there matches a computed "ab12".
    if (sha256 !== entry.sha256.toLowerCase()) {
      const message = `下载制品 sha256 与清单不符（期望 ${entry.sha256.toLowerCase()} / 实际 ${sha256}），已删除并取消安装`;
      throw new InstallFailure('OCR_DOWNLOAD_SHA256_MISMATCH', message, offlineGuideFor(entry));
    }
    // The version is the one in the package's manifest, which may be another registered version
    // than `entry.version`.
    return { version: await installFromVerifiedZip(packagePath, download), sha256 };
  } catch (error) {
    // Comes before the test for `InstallFailure`, so that a cancel while unpacking is reported as
    // a cancel whatever was thrown.
    if (signal.aborted) {
      throw new InstallFailure('OCR_DOWNLOAD_CANCELED', `组件 ${id} 下载已取消，临时文件已清理`);
    }
    if (error instanceof InstallFailure) throw error;
    const message = `组件 ${id} 下载失败：${messageOf(error, '下载失败（未知原因）')}（已重试 2 次）；可在有网环境下载离线包后导入`;
    throw new InstallFailure('OCR_DOWNLOAD_FAILED', message, offlineGuideFor(entry));
  } finally {
    // At this point the download may lie under either name or under neither, so both are
    // discarded.
    await Promise.all([partialPath, packagePath].map(discardPath));
  }
}

/** Answers the version that it installed. */
async function installFromVerifiedZip(packagePath: string, download: PackageDownload): Promise<string> {
  try {
    // The `await` is needed: without it a rejection would bypass the `catch` below.
    return await withPackage(packagePath, (zip) => installOpenPackage(zip, download));
  } catch (error) {
    if (error instanceof InstallFailure) throw error;
    // From the most exact cause to the least: a fault of one entry, then an archive that can't be
    // read as a whole, then any other error, reported as a failure to write.
    const fault = describeEntryFault(error);
    if (fault) throw new InstallFailure('OCR_DOWNLOAD_FAILED', `下载制品读取失败：${fault}`);
    throw error instanceof ZipError
      ? new InstallFailure('OCR_INSTALL_MANIFEST_INVALID', `下载制品无法解压：${error.message}`)
      : new InstallFailure('OCR_DOWNLOAD_FAILED', `安装落盘失败：${messageOf(error)}`);
  }
}

async function installOpenPackage(zip: RangedZip, download: PackageDownload): Promise<string> {
  const { root, signal } = download;
  const manifest = await readExpectedManifest(zip, download);
  const { id, version } = manifest;
  // Id and version are read from the package, but `readExpectedManifest` has matched both against
  // registered values before they become part of a path.
  const unpacked = stagingPath(root, id, version, '-extract');
  try {
    const mismatch = await unpackVerified(zip, manifest, unpacked, signal);
    if (mismatch) {
      const { path, expected, actual } = mismatch;
      const message = actual
        ? `下载制品文件 ${path} sha256 不符（清单 ${expected} / 实际 ${actual}）`
        : `下载制品缺文件 ${path}`;
      throw new InstallFailure('OCR_INSTALL_SHA256_MISMATCH', message);
    }
    // Adds the manifest and replaces a folder that already exists for this version.
    await materializeInstall(manifest, unpacked, componentVersionFolder(root, id, version));
    return version;
  } finally {
    // After a success the folder has been moved away; after a mismatch this removes the files
    // unpacked so far.
    await discardPath(unpacked);
  }
}

async function readExpectedManifest(
  zip: RangedZip,
  { entry, versions }: PackageDownload,
): Promise<PackageManifest> {
  const manifest = await readPackageManifest(zip);
  if (manifest === 'missing') {
    throw new InstallFailure('OCR_INSTALL_MANIFEST_MISSING', '下载制品缺少 manifest.json（官方源制品异常）');
  }
  if (manifest === 'not-json') {
    throw new InstallFailure('OCR_INSTALL_MANIFEST_INVALID', '下载制品 manifest.json 不是合法 JSON');
  }
  // The remaining faults are strings as well and share this message with a wrong id. Past this
  // line the type is `PackageManifest`.
  if (typeof manifest === 'string' || manifest.id !== entry.id) {
    const message = `下载制品清单不符：manifest 与下载条目（${entry.id}）不匹配`;
    throw new InstallFailure('OCR_INSTALL_MANIFEST_INVALID', message);
  }
  // Any registered version will do, not just the entry's: with 1.0 and 1.1 registered, an entry
  // for 1.1 may deliver 1.0.
  if (!versions.includes(manifest.version)) {
    const message = `下载制品版本不匹配：包内 ${manifest.version}，清单登记 ${versions.join(' / ')}`;
    throw new InstallFailure('OCR_INSTALL_VERSION_MISMATCH', message);
  }
  // A package that names no platform is accepted; one that does must name the entry's.
  if (manifest.platform && manifest.platform !== entry.platform) {
    const message = `下载制品平台不符：包内 ${manifest.platform}，本机 ${entry.platform}`;
    throw new InstallFailure('OCR_INSTALL_PLATFORM_MISMATCH', message);
  }
  return manifest;
}
