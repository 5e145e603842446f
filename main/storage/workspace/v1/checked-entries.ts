// From a plain workspace file to its entries, each within the limits and true to the manifest's checksum.

import { sha256 } from '#main/base/sha256.ts';
import { readZipEntry, withZipFile } from '#main/base/zip/ranged-zip.ts';
import { ZipError } from '#main/base/zip/zip-error.ts';
import { codeOf } from '#shared/errors.ts';
import { type Fields, isRecord } from '#shared/unknown-values.ts';
import {
  assertSafeWorkspaceEntry,
  demand,
  QAV_V1_ARCHIVE_LIMITS as LIMITS,
  MANIFEST_ENTRY,
  SNAPSHOT_ENTRY,
  WorkspaceArchiveError,
} from './layout.ts';

/**
 * Serves both ends of the range: an archive without entries and one with too many.
 */
const ENTRY_COUNT_TEXT = '脱敏审查文件条目数量异常';

/**
 * The entries include the manifest and the snapshot too. Of the manifest just the format, the
 * version and the presence of checksums are checked; the values of other fields are still unknown.
 */
export interface CheckedEntries {
  manifest: Fields;
  manifestVersion: 1 | 2;
  snapshotBytes: Buffer;
  entries: ReadonlyMap<string, Buffer>;
}

export async function readCheckedEntries(filePath: string): Promise<CheckedEntries> {
  const entries = await extract(filePath);
  const manifestBytes = entries.get(MANIFEST_ENTRY);
  const snapshotBytes = entries.get(SNAPSHOT_ENTRY);
  demand(
    manifestBytes && snapshotBytes,
    'WORKSPACE_REQUIRED_ENTRY_MISSING',
    '缺少 manifest.json 或 workspace.json',
  );
  const manifest = parseArchiveJsonEntry(manifestBytes, 'WORKSPACE_MANIFEST_INVALID');
  demand(
    isRecord(manifest) && manifest.format === 'morvek-qav' && isRecord(manifest.checksums),
    'WORKSPACE_MANIFEST_INVALID',
    '脱敏审查文件 manifest 格式无效',
  );
  // Number would turn null into 0 and [2] into 2, so objects become NaN and are refused below. The
  // string "2" still passes as 2.
  const version = typeof manifest.schemaVersion === 'object' ? Number.NaN : Number(manifest.schemaVersion);
  // Comes before the general test, so that version 3 asks for an upgrade, while 0, 2.5 or NaN is
  // called unsupported.
  demand(
    !(Number.isInteger(version) && version > 2),
    'WORKSPACE_REQUIRES_UPGRADE',
    '该审查文件由更新版本创建，请升级软件',
  );
  demand(version === 1 || version === 2, 'WORKSPACE_SCHEMA_UNSUPPORTED', '不支持的脱敏审查文件版本');

  const checksums = Object.entries(manifest.checksums).map(
    ([name, sum]) => [assertSafeWorkspaceEntry(name), sum] as const,
  );
  // The oldest files don't list every entry.
  if (version === 2) {
    // The manifest can't hold its own checksum, so it counts as declared.
    const declared = new Set([MANIFEST_ENTRY, ...checksums.map(([name]) => name)]);
    for (const name of entries.keys())
      demand(declared.has(name), 'WORKSPACE_CHECKSUM_MISSING', `条目未纳入 checksum：${name}`);
  }
  // One entry may be declared under many spellings of its slashes.
  const digests = new Map([...entries].map(([name, bytes]) => [name, sha256(bytes)]));
  // A declared name without an entry has no digest and fails here as a mismatch.
  for (const [name, sum] of checksums) {
    demand(digests.get(name) === sum, 'WORKSPACE_CHECKSUM_MISMATCH', `条目校验失败：${name}`);
  }
  return { manifest, manifestVersion: version, snapshotBytes, entries };
}

export function parseArchiveJsonEntry(bytes: Buffer, code: WorkspaceArchiveError['code']): unknown {
  try {
    return JSON.parse(bytes.toString());
  } catch {
    // Without the cause, whose message quotes the text of a document.
    throw new WorkspaceArchiveError(code, 'JSON 条目格式损坏');
  }
}

/**
 * Checks the sizes in the archive's listing before the first entry is read, so an oversized file
 * is refused without unpacking it.
 */
async function extract(filePath: string): Promise<Map<string, Buffer>> {
  const limits = {
    maxEntries: LIMITS.maxEntries,
    // Sizes are tested below, where the two limits have different words.
    maxTotalBytes: Number.POSITIVE_INFINITY,
    checkName: assertSafeWorkspaceEntry,
  };
  try {
    return await withZipFile(filePath, limits, async (zip) => {
      demand(zip.entries.size > 0, 'WORKSPACE_ENTRY_LIMIT', ENTRY_COUNT_TEXT);
      let total = 0;
      for (const { name, size } of zip.entries.values()) {
        demand(size <= LIMITS.maxEntryBytes, 'WORKSPACE_ENTRY_TOO_LARGE', `条目超过大小限制：${name}`);
        // Four entries of the full 256 MiB make exactly 1 GiB and pass; one byte more is refused.
        total += size;
        demand(total <= LIMITS.maxTotalBytes, 'WORKSPACE_TOTAL_SIZE_LIMIT', '脱敏审查文件解压体积超过限制');
      }
      const entries = new Map<string, Buffer>();
      // One after another, not in parallel.
      for (const [name, entry] of zip.entries) entries.set(name, await readZipEntry(zip, entry));
      return entries;
    });
  } catch (cause) {
    // Must come first: errors of the checks above already have their code and would otherwise end
    // up as an invalid archive.
    if (cause instanceof WorkspaceArchiveError) throw cause;
    // Throws when the code is that of too many entries; other errors go on to the next test.
    demand(codeOf(cause) !== 'ZIP_TOO_MANY_ENTRIES', 'WORKSPACE_ENTRY_LIMIT', ENTRY_COUNT_TEXT);
    if (cause instanceof ZipError && cause.code === 'ZIP_DUPLICATE_NAME') {
      throw new WorkspaceArchiveError('WORKSPACE_DUPLICATE_ENTRY', `存在重复条目：${cause.entryName}`);
    }
    throw new WorkspaceArchiveError('WORKSPACE_INVALID_ZIP', '脱敏审查文件无法读取或已经损坏', { cause });
  }
}
