// The disk under an install: how much room it has, and files that a virus scanner still holds.
import { existsSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { OcrComponentFailure } from '#bridge/contract/ocr-components.ts';
import { inGigabytes, measureFreeDisk } from '#main/ocr/engines/resource-tiers.ts';
import { failure } from './install-failure.ts';

/** Nothing when it can't be told. */
export type FreeSpaceQuery = (folder: string) => number | undefined;

/** At the peak the package and its unpacked copy lie side by side. */
export function requiredBytesForPackage(packageBytes: number): number {
  return 2 * packageBytes;
}

export function checkInstallSpace(
  id: string,
  root: string,
  requiredBytes: number,
  freeSpace: FreeSpaceQuery = measureFreeDisk,
): OcrComponentFailure | null {
  let folder = root;
  while (!existsSync(folder) && dirname(folder) !== folder) folder = dirname(folder);
  const freeBytes = freeSpace(folder);
  if (freeBytes === undefined || freeBytes >= requiredBytes) return null;
  return failure(
    'OCR_COMPONENT_SPACE_INSUFFICIENT',
    `组件 ${id} 安装约需 ${inGigabytes(requiredBytes)}（含解压峰值），当前安装位置所在盘仅剩 ${inGigabytes(freeBytes)}；请清理空间或更改安装位置`,
    { suggestedAction: 'change-component-root' },
  );
}

export function sizeOnDisk(path: string): number {
  return statSync(path, { throwIfNoEntry: false })?.size ?? 0;
}

export function removePath(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true, maxRetries: 8, retryDelay: 25 });
}

/** For clearing up, which must not hide how the install itself went. */
export function discardPath(path: string): Promise<void> {
  return removePath(path).catch(() => undefined);
}
