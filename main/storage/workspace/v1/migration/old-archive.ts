// A file of the oldest generation as streams, each of which is held to the checksum in its manifest.

import { createHash } from 'node:crypto';
import { type RangedZip, readZipEntry, withZipFile } from '#main/base/zip/ranged-zip.ts';
import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { ZipError, type ZipErrorCode } from '#main/base/zip/zip-error.ts';
import { isCount } from '#main/storage/container/container-format.ts';
import { entryNameFault } from '#main/storage/workspace/entry-names.ts';
import { QAV_V2_LIMITS as LIMITS } from '#main/storage/workspace/v2/layout.ts';
import { codeOf } from '#shared/errors.ts';
import { type Fields, isRecord, textOf } from '#shared/unknown-values.ts';
import { MANIFEST_ENTRY, SNAPSHOT_ENTRY } from '../layout.ts';
import { demand, QavV1MigrationError } from './migration-error.ts';

const SHA256_HEX = /^[0-9a-f]{64}$/i;

/** A text that ends in a colon is followed by the entry's name. */
const ZIP_FAULTS: Partial<Record<ZipErrorCode, [QavV1MigrationError['code'], string]>> = {
  ZIP_TOO_MANY_ENTRIES: ['QAV_V1_LIMIT_EXCEEDED', '旧版归档条目超过 100000 个安全上限'],
  ZIP_TOO_LARGE: ['QAV_V1_LIMIT_EXCEEDED', '旧版归档解压总量超过 32 GiB 安全上限'],
  ZIP_DUPLICATE_NAME: ['QAV_V1_DUPLICATE_ENTRY', '归档条目重复：'],
  ZIP_UNSAFE_NAME: ['QAV_V1_UNSAFE_ENTRY', '拒绝不安全归档条目：'],
  ZIP_ENCRYPTED: ['QAV_V1_INNER_ENCRYPTION_REJECTED', '旧版 ZIP 不允许加密条目'],
  ZIP_UNSUPPORTED_METHOD: ['QAV_V1_COMPRESSION_UNSUPPORTED', '条目压缩算法不受支持：'],
  ZIP_RATIO_EXCEEDED: ['QAV_V1_COMPRESSION_RATIO_EXCEEDED', '条目压缩比超过安全上限：'],
};

export interface CheckedEntry {
  /**
   * Bytes after unpacking, as the ZIP directory states them.
   */
  size: number;
  /** Fails at its end when the bytes weren't the declared ones. */
  open(): AsyncGenerator<Uint8Array>;
}

export interface OldArchive {
  /**
   * Format, version, checksums and document count have been checked; the other fields are still
   * raw.
   */
  manifest: Fields;
  /**
   * The same object as the one in `entries`, so it can be recognised there by identity.
   */
  snapshot: CheckedEntry;
  /** All that have a checksum, by name. */
  entries: ReadonlyMap<string, CheckedEntry>;
}

/**
 * Archive errors are translated for the whole run of `use`, not just for opening, because entries
 * are unpacked while `use` reads them.
 */
export async function withOldArchive<Result>(
  filePath: string,
  use: (archive: OldArchive) => Promise<Result>,
): Promise<Result> {
  const limits = {
    maxEntries: LIMITS.maxEntries,
    maxTotalBytes: LIMITS.maxTotalBytes,
    maxRatio: LIMITS.maxCompressionRatio,
    checkName: assertSafeV1ArchiveEntry,
  };
  try {
    return await withZipFile(filePath, limits, async (zip) => use(await indexArchive(zip)));
  } catch (cause) {
    // A code without an entry in the table gives undefined, and the error goes on unchanged.
    const fault = cause instanceof ZipError && ZIP_FAULTS[cause.code];
    if (!fault) throw cause;
    const [code, text] = fault;
    // For an entry `bomb` with too high a ratio this gives `条目压缩比超过安全上限：bomb`.
    throw new QavV1MigrationError(code, text.endsWith('：') ? text + cause.entryName : text, { cause });
  }
}

/**
 * Hands the name back so that the check can stand inside an expression. The kind of fault changes
 * the message but not the code.
 */
export function assertSafeV1ArchiveEntry(name: string): string {
  const fault = entryNameFault(name);
  demand(
    !fault,
    'QAV_V1_UNSAFE_ENTRY',
    `${fault === 'traversal' ? '拒绝路径穿越归档条目' : '拒绝不安全归档条目'}：${name}`,
  );
  return name;
}

async function indexArchive(zip: RangedZip): Promise<OldArchive> {
  const manifestEntry = zip.entries.get(MANIFEST_ENTRY);
  demand(
    manifestEntry && zip.entries.has(SNAPSHOT_ENTRY),
    'QAV_V1_REQUIRED_ENTRY_MISSING',
    '旧版 QAV 缺少 manifest.json 或 workspace.json',
  );
  const manifest = await readManifest(zip, manifestEntry);
  // The version must be the number 1; a manifest with 2, or with the text "1", is refused here.
  demand(
    isRecord(manifest) &&
      manifest.format === 'morvek-qav' &&
      manifest.schemaVersion === 1 &&
      isRecord(manifest.checksums),
    'QAV_V1_SCHEMA_UNSUPPORTED',
    '不是受支持的 QAV V1 文件',
  );
  const { documentCount, checksums } = manifest;
  demand(
    isCount(documentCount) && documentCount <= LIMITS.maxDocuments,
    'QAV_V1_LIMIT_EXCEEDED',
    '旧版清单文档数量超过安全上限',
  );

  const entries = new Map<string, CheckedEntry>();
  // Each declared name must exist in the archive, and the loop further down asks the reverse, so
  // the two sets agree except for the manifest itself.
  for (const [name, declared] of Object.entries(checksums)) {
    const entry = zip.entries.get(assertSafeV1ArchiveEntry(name));
    // `digest('hex')` answers in lower case, so a checksum declared in capitals has to be lowered
    // before they are compared.
    const checksum = textOf(declared).toLowerCase();
    demand(entry && SHA256_HEX.test(checksum), 'QAV_V1_CHECKSUM_INVALID', `条目校验声明无效：${name}`);
    // Nothing is read yet. Each call of `open` starts a new stream with its own hash, which is why
    // the snapshot can be read twice.
    entries.set(name, { size: entry.size, open: () => verifyEntryStream(zip, entry, checksum) });
  }
  const snapshot = entries.get(SNAPSHOT_ENTRY);
  demand(snapshot, 'QAV_V1_CHECKSUM_MISSING', 'workspace.json 缺少校验值');
  // Without this an entry that nobody vouches for would go unnoticed. The manifest is exempt, as
  // it can't contain its own checksum.
  for (const name of zip.entries.keys()) {
    demand(
      name === MANIFEST_ENTRY || entries.has(name),
      'QAV_V1_UNDECLARED_ENTRY',
      `旧版归档存在未声明条目：${name}`,
    );
  }
  return { manifest, snapshot, entries };
}

async function readManifest(zip: RangedZip, entry: ZipEntry): Promise<unknown> {
  // Checked before reading, because the manifest, unlike the other entries, is taken into memory
  // whole.
  demand(entry.size <= LIMITS.maxJsonBytes, 'QAV_V1_LIMIT_EXCEEDED', `条目超过读取上限：${entry.name}`);
  const bytes = await readZipEntry(zip, entry);
  try {
    return JSON.parse(bytes.toString());
  } catch {
    throw new QavV1MigrationError('QAV_V1_MANIFEST_INVALID', '旧版 manifest.json 损坏');
  }
}

/**
 * Chunks are handed out before the verdict is known. A consumer has to read to the end, and treat
 * what it got as provisional until then; one that stops early has checked nothing.
 */
async function* verifyEntryStream(
  zip: RangedZip,
  entry: ZipEntry,
  checksum: string,
): AsyncGenerator<Uint8Array> {
  const mismatch = (cause?: unknown) =>
    new QavV1MigrationError('QAV_V1_CHECKSUM_MISMATCH', `条目校验失败：${entry.name}`, { cause });
  const hash = createHash('sha256');
  try {
    // The archive itself sees to it that the bytes are as many as declared.
    for await (const chunk of zip.stream(entry)) {
      // Hashed before the chunk is handed over, so a consumer that changes the buffer can't affect
      // the digest.
      hash.update(chunk);
      yield chunk;
    }
  } catch (cause) {
    // Bytes that the ZIP reader finds damaged count as a mismatch too; other failures, such as a
    // ratio that is too high, keep their own code.
    throw codeOf(cause) === 'ZIP_DAMAGED' ? mismatch(cause) : cause;
  }
  if (hash.digest('hex') !== checksum) throw mismatch();
}
