// A component's package: unpacked beside its place, checked on the way, and moved there only when it is whole.
import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join, posix } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { moveOver } from '#main/base/atomic-file.ts';
import { sha256 } from '#main/base/sha256.ts';
import { type RangedZip, readZipEntry, withZipFile } from '#main/base/zip/ranged-zip.ts';
import { ZipError } from '#main/base/zip/zip-error.ts';
import { parseJsonRecord } from '#main/ocr/runner/script-protocol.ts';
import { type Fields, fieldsOf, textOf } from '#shared/unknown-values.ts';
import { COMPONENT_MANIFEST_FILE, startsOwnProgram } from '../component-layout.ts';
import { removePath } from './install-files.ts';

/** A Python environment has tens of thousands of files, and the largest component 8 GB. */
const PACKAGE_LIMITS = { maxEntries: 500_000, maxTotalBytes: 64 * 1024 ** 3 };
const MAX_MANIFEST_BYTES = 128 * 1024 ** 2;

interface ListedFile {
  path: string;
  sha256: string;
  sizeBytes?: unknown;
}

export interface PackageManifest {
  bytes: Buffer;
  id: string;
  version: string;
  platform: unknown;
  files: ListedFile[];
}

export type ManifestFault = 'missing' | 'not-json' | 'incomplete' | 'file-incomplete' | 'foreign-program';

/** A listed file that has another digest; without `actual`, one that the package lacks. */
export interface FileMismatch {
  path: string;
  expected: string;
  actual?: string;
}

export function withPackage<Result>(path: string, use: (zip: RangedZip) => Promise<Result>): Promise<Result> {
  return withZipFile(path, PACKAGE_LIMITS, use);
}

/** What is wrong with one entry; nothing for every other error. */
export function describeEntryFault(error: unknown): string | undefined {
  if (!(error instanceof ZipError) || error.entryName === undefined) return undefined;
  const { code, entryName, cause } = error;
  if (code === 'ZIP_ENCRYPTED') return `组件包含加密条目（不支持）：${entryName}`;
  if (code === 'ZIP_UNSAFE_NAME') return `组件包含非法路径条目：${entryName}`;
  if (code !== 'ZIP_UNSUPPORTED_METHOD') return `${error.message}：${entryName}`;
  return `组件包含不支持的压缩法（method=${fieldsOf(cause).method}）：${entryName}`;
}

export async function readPackageManifest(zip: RangedZip): Promise<PackageManifest | ManifestFault> {
  const entry = zip.entries.get(COMPONENT_MANIFEST_FILE);
  if (!entry) return 'missing';
  const bytes = entry.size <= MAX_MANIFEST_BYTES && (await readZipEntry(zip, entry).catch(() => undefined));
  const found = bytes && parseJsonRecord(bytes.toString());
  if (!bytes || !found) return 'not-json';
  const [id, version] = [textOf(found.id), textOf(found.version)];
  const files = Array.isArray(found.files) ? found.files.map(fieldsOf) : [];
  if (found.schemaVersion !== 1 || !id || !version || files.length === 0) return 'incomplete';
  if (found.entry !== undefined && !startsOwnProgram(found.entry)) return 'foreign-program';
  return files.every(isListedFile)
    ? { bytes, id, version, platform: found.platform, files }
    : 'file-incomplete';
}

function isListedFile(file: Fields): file is Fields & ListedFile {
  return typeof file.path === 'string' && textOf(file.sha256) !== '';
}

/** Stops at the first mismatch and answers it. The archive's reader has refused names that leave the folder. */
export async function unpackVerified(
  zip: RangedZip,
  manifest: PackageManifest,
  folder: string,
  signal?: AbortSignal,
): Promise<FileMismatch | undefined> {
  const listed = new Map<string, FileMismatch>();
  for (const { path, sha256: digest } of manifest.files) {
    const name = posix.normalize(path);
    const file = { path, expected: digest.toLowerCase() };
    if (name.endsWith('/') || !zip.entries.has(name)) return file;
    if (!listed.has(name)) listed.set(name, file);
  }
  await removePath(folder);
  await mkdir(folder, { recursive: true });
  for (const [name, entry] of zip.entries) {
    if (name.endsWith('/')) continue;
    const actual =
      name === COMPONENT_MANIFEST_FILE
        ? sha256(manifest.bytes)
        : await writeHashing(zip.stream(entry), join(folder, name), signal);
    const file = listed.get(name);
    if (file && file.expected !== actual) return { ...file, actual };
  }
  return undefined;
}

async function writeHashing(
  data: AsyncIterable<Uint8Array>,
  path: string,
  signal?: AbortSignal,
): Promise<string> {
  const hash = createHash('sha256');
  async function* hashed() {
    for await (const chunk of data) {
      hash.update(chunk);
      yield chunk;
    }
  }
  await mkdir(dirname(path), { recursive: true });
  // Another spelling of a listed name ("./a", or "A" on Windows) must not replace a file that was checked.
  await pipeline(hashed, createWriteStream(path, { flags: 'wx' }), { signal });
  return hash.digest('hex');
}

export async function materializeInstall(
  manifest: PackageManifest,
  unpacked: string,
  target: string,
): Promise<void> {
  await writeFile(join(unpacked, COMPONENT_MANIFEST_FILE), manifest.bytes);
  await removePath(target);
  await mkdir(dirname(target), { recursive: true });
  await moveOver(unpacked, target);
}
