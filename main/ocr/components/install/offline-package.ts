// A package that the user brought along. Whatever is wrong with it is raised as an `InstallFailure`.
import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import type { RangedZip } from '#main/base/zip/ranged-zip.ts';
import { messageOf } from '#shared/errors.ts';
import { numberOf } from '#shared/unknown-values.ts';
import { InstallFailure } from './install-failure.ts';
import { requiredBytesForPackage, sizeOnDisk } from './install-files.ts';
import {
  describeEntryFault,
  type ManifestFault,
  type PackageManifest,
  readPackageManifest,
  unpackVerified,
  withPackage,
} from './package-archive.ts';

const INVALID = 'OCR_INSTALL_MANIFEST_INVALID';
/**
 * Typed as a record over the faults, so a new fault doesn't compile until it has a message. Each
 * pair is spread into the constructor of `InstallFailure`.
 */
const MANIFEST_FAULTS: Record<ManifestFault, [code: string, message: string]> = {
  missing: ['OCR_INSTALL_MANIFEST_MISSING', '离线包缺少 manifest.json（不是有效的组件离线包）'],
  'not-json': [INVALID, '离线包 manifest.json 不是合法 JSON'],
  incomplete: [INVALID, '离线包清单不符：manifest.json 缺少必填字段（schemaVersion/id/version/files）'],
  'file-incomplete': [INVALID, '离线包清单不符：files 列表存在缺少 path/sha256 的条目'],
  'foreign-program': [INVALID, '离线包清单不符：包内清单要求运行包外的程序（未安装任何文件）'],
};

/**
 * The zip is open only while the callback of `withOfflinePackage` runs, so this must not be kept
 * beyond it.
 */
export interface OfflinePackage {
  path: string;
  zip: RangedZip;
  manifest: PackageManifest;
}

export async function withOfflinePackage<Result>(
  path: string,
  use: (offline: OfflinePackage) => Promise<Result>,
): Promise<Result> {
  if (!existsSync(path)) throw new InstallFailure('OCR_DOWNLOAD_FAILED', `离线包不存在：${basename(path)}`);
  // Tells a package that couldn't be opened from a failure in later work. Once it is open, errors
  // from `use` pass through unchanged; otherwise a failed install would be reported as an
  // unreadable package.
  let isOpen = false;
  try {
    return await withPackage(path, async (zip) => {
      isOpen = true;
      const manifest = await readPackageManifest(zip);
      if (typeof manifest === 'string') throw new InstallFailure(...MANIFEST_FAULTS[manifest]);
      return use({ path, zip, manifest });
    });
  } catch (error) {
    if (isOpen) throw error;
    if (describeEntryFault(error)) throw unreadable(error);
    throw new InstallFailure('OCR_DOWNLOAD_FAILED', `离线包无法读取（非 zip 或已损坏）：${messageOf(error)}`);
  }
}

/** `versions` are those that are registered for the package's id. */
export function requireRegistered(
  { id, version, platform }: PackageManifest,
  versions: readonly string[],
  ownPlatform: string,
): void {
  // The id is judged before the version, since an unknown id has no versions to compare with and
  // would be reported as a mismatch.
  if (versions.length === 0) {
    throw new InstallFailure(
      'OCR_COMPONENT_UNKNOWN',
      `离线包组件 ${id} 不在下载清单内（来路不明，拒绝安装）`,
    );
  }
  if (!versions.includes(version)) {
    const message = `离线包版本不匹配：包内 ${id}@${version}，登记面版本 ${versions.join(' / ')}，拒绝安装`;
    throw new InstallFailure('OCR_INSTALL_VERSION_MISMATCH', message);
  }
  // A manifest that names no platform fits every machine.
  if (platform && platform !== ownPlatform) {
    const message = `离线包平台不符：包内 ${platform}，本机 ${ownPlatform}，拒绝安装`;
    throw new InstallFailure('OCR_INSTALL_PLATFORM_MISMATCH', message);
  }
}

/**
 * Takes the larger of two estimates. With 100 registered, 120 listed and 80 on disk, the first is
 * twice 120, so 240; if the entries unpack to 300, the answer is 300.
 */
export function offlineRequiredBytes(
  { path, zip, manifest }: OfflinePackage,
  registeredBytes: number,
): number {
  const sum = (sizes: number[]) => sizes.reduce((total, size) => total + size, 0);
  const listed = manifest.files.map(({ sizeBytes }) => numberOf(sizeBytes));
  // One size that isn't positive discards the listed sum, since a partial sum would look like a
  // full one. The other figures then decide.
  const listedBytes = listed.every((size) => size > 0) ? sum(listed) : 0;
  // Entries that aren't listed are unpacked as well.
  const unpackedBytes = sum([...zip.entries.values()].map(({ size }) => size));
  return Math.max(
    requiredBytesForPackage(Math.max(registeredBytes, listedBytes, sizeOnDisk(path))),
    unpackedBytes,
  );
}

/**
 * An archive that can't be read makes `unpackVerified` throw, while a wrong or absent file comes
 * back as a mismatch. Without an `actual` digest the file wasn't in the package.
 */
export async function stageOfflinePackage({ zip, manifest }: OfflinePackage, folder: string): Promise<void> {
  const mismatch = await unpackVerified(zip, manifest, folder).catch((error) => {
    throw unreadable(error);
  });
  if (!mismatch) return;
  const { path, expected, actual } = mismatch;
  const message = actual
    ? `离线包校验失败：${path} sha256 不符（清单 ${expected} / 实际 ${actual}），未安装任何文件`
    : `离线包校验失败：清单声明的文件 ${path} 不在包内（未安装任何文件）`;
  throw new InstallFailure('OCR_INSTALL_SHA256_MISMATCH', message);
}

function unreadable(error: unknown): InstallFailure {
  const reason = describeEntryFault(error) ?? messageOf(error);
  return new InstallFailure('OCR_DOWNLOAD_FAILED', `离线包读取失败：${reason}（未安装任何文件）`);
}
