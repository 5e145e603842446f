/*
 * Opens the zip archive inside a container and holds the small checks that the readers share.
 * scanV3Entries passes the limits to the zip layer, turns its errors into archive codes and then
 * adds up the packed sizes. The other functions test a declared size, parse JSON or look at an
 * abort signal, and throw a coded error when that fails.
 */
import type { Readable } from 'node:stream';
import { type RangedZip, readZipEntry } from '#main/base/zip/ranged-zip.ts';
import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { ZipError, type ZipErrorCode } from '#main/base/zip/zip-error.ts';
import type { SecureContainerReader } from '#main/storage/container/secure-container-reader.ts';
import { openContainerZip } from '#main/storage/workspace/container-zip.ts';
import { codedError } from '#shared/errors.ts';
import { assertSafeV3Entry, demand, QavV3ArchiveError, withinLimit } from '../layout.ts';
import { V3_LIMITS } from '../primitives/limits.ts';
import { READ_ABORTED_TEXT } from '../primitives/read-abort.ts';
import type { QavV3Code } from '../primitives/segment-error.ts';

/**
 * Codes that aren't listed are no fault of the scan and pass on as they came. The <name> mark is
 * filled in with the entry name, where a text has one.
 */
const SCAN_FAULTS: Partial<Record<ZipErrorCode, [QavV3Code, string]>> = {
  ZIP_UNSAFE_NAME: ['QAV_V3_UNSAFE_ENTRY', '拒绝不安全归档条目：<name>'],
  ZIP_DUPLICATE_NAME: ['QAV_V3_DUPLICATE_ENTRY', '归档条目重复：<name>'],
  ZIP_ENCRYPTED: ['QAV_V3_ENTRY_INVALID', '条目格式不受支持：<name>'],
  ZIP_UNSUPPORTED_METHOD: ['QAV_V3_ENTRY_INVALID', '条目格式不受支持：<name>'],
  ZIP_RATIO_EXCEEDED: ['QAV_V3_COMPRESSION_RATIO_EXCEEDED', '条目压缩比异常：<name>'],
  ZIP_TOO_LARGE: ['QAV_V3_LIMIT_EXCEEDED', '归档解压总量超过安全上限'],
  ZIP_TOO_MANY_ENTRIES: ['QAV_V3_LIMIT_EXCEEDED', '归档条目数量超过安全上限'],
};

/** What the readers of lists and payloads need of an open file. */
export interface EntryAccess {
  /**
   * QavV3SecureReader passes itself for this, so reads made through it keep its closed check and
   * name check.
   */
  openEntryStream(name: string, signal?: AbortSignal): Promise<Readable>;
  readEntry(name: string, limit: number, signal?: AbortSignal): Promise<Buffer>;
  readJsonEntry(name: string, limit?: number, signal?: AbortSignal): Promise<unknown>;
}

/** Opens the inner archive, and refuses entries that would harm whoever unpacks them. */
export async function scanV3Entries(secure: SecureContainerReader): Promise<RangedZip> {
  const { maxEntries, maxTotalBytes, maxCompressionRatio: maxRatio } = V3_LIMITS;
  const zip = await openContainerZip(secure, {
    maxEntries,
    maxTotalBytes,
    maxRatio,
    checkName: assertSafeV3Entry,
  }).catch((cause: unknown) => {
    const fault = cause instanceof ZipError && SCAN_FAULTS[cause.code];
    if (!fault) throw cause;
    // The name is put in by a function because a plain replacement string would give signs such as
    // $& in it a special meaning.
    throw new QavV3ArchiveError(
      fault[0],
      fault[1].replace('<name>', () => cause.entryName ?? ''),
      { cause },
    );
  });
  // Entries that share their packed bytes would get round the limit on the ratio.
  let packedBytes = 0;
  for (const { name, packedSize } of zip.entries.values()) {
    packedBytes += packedSize;
    // Packed parts that don't overlap can't add up to more than the archive holds. In a container
    // of 1000 bytes, two entries of 600 packed bytes each make 1200, and the second is refused.
    demand(
      packedBytes <= secure.header.plaintextLength,
      'QAV_V3_COMPRESSION_RATIO_EXCEEDED',
      `条目压缩比异常：${name}`,
    );
  }
  return zip;
}

/** The declared size is enough to go by: no entry unpacks to more. */
export function checkReadLimit(entry: ZipEntry, limit: number): void {
  withinLimit(entry.size, limit, `条目超过读取上限：${entry.name}`);
}

/**
 * The size limit is tested before anything is unpacked. The result is only parsed, so its shape is
 * for the caller to check.
 */
export async function readManifestJson(zip: RangedZip, entry: ZipEntry, label: string): Promise<unknown> {
  checkReadLimit(entry, V3_LIMITS.maxManifestBytes);
  return parseJson(await readZipEntry(zip, entry), label);
}

export function parseJson(bytes: Buffer, label: string): unknown {
  try {
    return JSON.parse(bytes.toString());
  } catch (cause) {
    throw new QavV3ArchiveError('QAV_V3_JSON_INVALID', `${label} JSON 损坏`, { cause });
  }
}

/**
 * Does nothing without a signal. A caller may change the message, but the code stays the same, so
 * it is the code to test for.
 */
export function checkReadAbort(signal: AbortSignal | undefined, text = READ_ABORTED_TEXT): void {
  if (signal?.aborted) throw codedError('QAV_V3_READ_ABORTED', text);
}
