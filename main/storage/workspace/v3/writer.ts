/*
 * Plans an archive, checks that the disk has room for it, writes it to a path from withSavePlace,
 * reads it back there, and only then moves it over the target. A failure up to that move leaves
 * the old file as it was. When the write or the reading back fails in a way that a smaller file
 * may avoid, it is tried once more without the lookups. Errors leave through one place, which
 * gives full disks and refused writes codes of their own.
 */
import { statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import { moveOver } from '#main/base/atomic-file.ts';
import { isFullDisk, isRefusedWrite } from '#main/base/data-folder.ts';
import { SecureContainerError } from '#main/storage/container/container-error.ts';
import { codeOf } from '#shared/errors.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { writeContainerZip } from '../container-zip.ts';
import { hasQavExtension } from '../qav-format.ts';
import {
  allBuckets,
  allPayloads,
  allSegments,
  demand,
  QavV3ArchiveError,
  type QavV3Manifest,
} from './layout.ts';
import { type PlannedArchive, planQavV3Archive, withoutLookups } from './planning/archive.ts';
import type { QavV3WriteRequest } from './planning/plan.ts';
import { QavV3SegmentError } from './primitives/segment-error.ts';
import { QavV3SecureReader } from './reader.ts';
import { withSavePlace } from './save-place.ts';

const GIB = 1024 ** 3;
const SPARE_BYTES = 64 * 1024 ** 2;
/** "EFBIG": a drive may take no file beyond 4 GiB. */
const LONG_FILE_OR_BAD_ENTRY = ['EFBIG', 'SECURE_CONTAINER_LIMIT_EXCEEDED', 'QAV_V3_VERIFY_FAILED'];

/** The target changes in one step, and only after every entry of the new file has been read back. */
export async function writeQavV3(request: QavV3WriteRequest): Promise<QavV3Manifest> {
  const { filePath, dek, keySlots } = request;
  demand(hasQavExtension(filePath), 'QAV_V3_EXTENSION_REQUIRED', 'QAV V3 文件必须使用 .qav 扩展名');
  // Set once the plan and the space check are through. An unknown error before that leaves
  // unchanged, a later one becomes QAV_V3_WRITE_FAILED.
  let isWriting = false;
  try {
    return await withSavePlace(filePath, async (outputPath, spool) => {
      const planned = await planQavV3Archive(request, spool);
      await checkV3DiskSpace(dirname(outputPath), planned.manifest);
      isWriting = true;
      const write = async ({ manifest, entries }: PlannedArchive) => {
        await writeContainerZip({ outputPath, entries, dek, keySlots, objectId: manifest.projectId });
        // Read from the disk with the same key. It is closed even when an entry fails, since a
        // second attempt writes to the same path.
        const written = await QavV3SecureReader.open(outputPath, dek);
        await written.verifyAllEntries().finally(() => written.close());
        return manifest;
      };
      const manifest = await write(planned).catch((cause) => {
        if (!mayBeOfLookups(cause, planned)) throw cause;
        // If the shorter file fails too, the first cause is reported, because it tells what was
        // wrong with the full one.
        return write(withoutLookups(planned)).catch(() => Promise.reject(cause));
      });
      // The new file is complete here and the old one still in place, so an error thrown by this
      // hook cancels the replacement.
      await request.beforeReplace?.();
      await moveOver(outputPath, filePath).catch((cause) => {
        throw new QavV3ArchiveError('QAV_V3_REPLACE_FAILED', '无法原子替换 QAV V3 文件', { cause });
      });
      return manifest;
    });
  } catch (cause) {
    throw explained(cause, isWriting);
  }
}

/** Reckons without compression. Passes where the file system doesn't tell its free space. */
export async function checkV3DiskSpace(folder: string, manifest: QavV3Manifest): Promise<void> {
  const volume = await statfs(folder).catch(() => undefined);
  // Some network and cloud drives answer with zeros.
  if (!volume?.blocks) return;
  // The first two items are there even for a project without documents, so the sum needs no start
  // value.
  const expected = [
    manifest.sourceBytes,
    manifest.global.projectModeBaseBytes,
    ...manifest.documents.map((document) => document.baseStateBytes + document.shellStateBytes),
    ...[...allPayloads(manifest), ...allSegments(manifest)].map(({ uncompressedBytes }) => uncompressedBytes),
  ].reduce((sum, bytes) => sum + bytes);
  // Five percent and 64 MiB on top: 20 GiB of content ask for 21 GiB and 64 MiB, which the message
  // rounds down to 21.
  const required = expected + Math.floor(expected / 20) + SPARE_BYTES;
  const available = volume.bavail * volume.bsize;
  demand(
    available >= required,
    'QAV_V3_DISK_SPACE_INSUFFICIENT',
    `磁盘可用空间不足：本次安全保存预计至少需要约 ${Math.floor(required / GIB)} GiB，当前约 ${Math.floor(available / GIB)} GiB；未覆盖上一次可用的审查文件`,
  );
}

/** The container's writer, which is the likeliest to meet a full disk, wraps what the system says. */
function reasonOf(cause: unknown): unknown {
  const isWrapped = cause instanceof SecureContainerError && cause.code === 'SECURE_CONTAINER_WRITE_FAILED';
  return isWrapped ? cause.cause : cause;
}

/** A file without them is shorter, and has fewer entries to read back. */
function mayBeOfLookups(cause: unknown, { manifest }: PlannedArchive): boolean {
  // Without buckets there is nothing to leave out, and a second attempt would end like the first.
  const reason = reasonOf(cause);
  return (
    allBuckets(manifest).length > 0 && (isFullDisk(reason) || isOneOf(codeOf(reason), LONG_FILE_OR_BAD_ENTRY))
  );
}

function explained(cause: unknown, isWriting: boolean): unknown {
  const reason = reasonOf(cause);
  // Asked before the check for our own errors: a full disk often arrives inside a
  // SecureContainerError, which would otherwise be passed on as it is.
  if (isFullDisk(reason)) {
    return new QavV3ArchiveError(
      'QAV_V3_DISK_SPACE_INSUFFICIENT',
      '磁盘空间不足，未覆盖上一次可用的审查文件',
      { cause },
    );
  }
  if (isRefusedWrite(reason)) {
    return new QavV3ArchiveError(
      'QAV_V3_WRITE_PERMISSION_DENIED',
      '目标目录无写入权限或文件正被其他程序占用，未覆盖原审查文件',
      { cause },
    );
  }
  const isOurs = [QavV3ArchiveError, QavV3SegmentError, SecureContainerError].some(
    (kind) => cause instanceof kind,
  );
  return isOurs || !isWriting
    ? cause
    : new QavV3ArchiveError('QAV_V3_WRITE_FAILED', '写入 QAV V3 失败', { cause });
}
