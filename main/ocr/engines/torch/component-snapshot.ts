// Whether a component is installed and whole. Nothing of it is started before its files match its manifest.
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import {
  COMPONENT_MANIFEST_FILE,
  type OcrComponentPackageManifest,
  startsOwnProgram,
} from '#main/ocr/components/component-layout.ts';
import { parseJsonRecord } from '#main/ocr/runner/script-protocol.ts';
import { codeOf } from '#shared/errors.ts';
import { fieldsOf } from '#shared/unknown-values.ts';

/** 1.10.0 */
const VERSION_NAME = /^\d+\.\d+\.\d+$/;
/**
 * Files are read a mebibyte at a time, so a large model never has to fit in memory.
 */
const CHUNK_BYTES = 1024 * 1024;

type ReadFailure = 'file-missing' | 'file-read-error';
type ComponentDamage = ReadFailure | 'manifest-invalid' | 'sha256-mismatch';

export interface InstalledComponent {
  dir: string;
  manifest: OcrComponentPackageManifest;
}

/** Empty when there is no such component. */
export interface ComponentSnapshot {
  /**
   * Set only when every listed file matched, and never together with an error.
   */
  installed?: InstalledComponent;
  version?: string;
  error?: ComponentDamage;
}

/** Highest version first. */
export async function listVersionFolders(folder: string): Promise<string[]> {
  // A folder that is missing or can't be read simply has no versions.
  const names = await readdir(folder).catch(() => []);
  // Numbers are compared as numbers: 1.10.0 comes before 1.9.0, which plain text order would
  // reverse.
  return names
    .filter((name) => VERSION_NAME.test(name))
    .sort((a, b) => b.localeCompare(a, 'en', { numeric: true }))
    .map((name) => join(folder, name));
}

async function readOcrComponentManifest(folder: string): Promise<{ dir: string; raw: string } | undefined> {
  // A manifest directly in the folder wins over those in version folders.
  for (const dir of [folder, ...(await listVersionFolders(folder))]) {
    // Only reading is tried here. The first readable manifest is final, so a damaged newest
    // version is reported and no older one takes its place.
    const raw = await readFile(join(dir, COMPONENT_MANIFEST_FILE), 'utf8').catch(() => undefined);
    if (raw !== undefined) return { dir: resolve(dir), raw };
  }
  return undefined;
}

async function hashOcrComponentFileStreaming(
  path: string,
): Promise<{ ok: true; sha256: string } | { ok: false; errorKind: ReadFailure }> {
  const hash = createHash('sha256');
  try {
    for await (const chunk of createReadStream(path, { highWaterMark: CHUNK_BYTES })) hash.update(chunk);
    return { ok: true, sha256: hash.digest('hex') };
  } catch (error) {
    // ENOTDIR means that a part of the path is a file, so the wanted file can't exist either.
    // Other failures, such as denied access, are kept apart as read errors.
    const isMissing = codeOf(error) === 'ENOENT' || codeOf(error) === 'ENOTDIR';
    return { ok: false, errorKind: isMissing ? 'file-missing' : 'file-read-error' };
  }
}

async function verifyOcrComponentFiles(
  folder: string,
  files: readonly unknown[],
): Promise<ComponentDamage | undefined> {
  // Files are hashed one after another, and the first damage ends the search.
  for (const file of files) {
    const { path, sha256 } = fieldsOf(file);
    // isManifestOf checks only that the list is an array; its entries are checked here.
    if (typeof path !== 'string' || typeof sha256 !== 'string') return 'manifest-invalid';
    const found = await hashOcrComponentFileStreaming(join(folder, path));
    if (!found.ok) return found.errorKind;
    // The computed digest is in lower case, so the manifest's is lowered too; capitals there are
    // no mismatch.
    if (found.sha256 !== sha256.toLowerCase()) return 'sha256-mismatch';
  }
  return undefined;
}

export async function detectComponentSnapshot(folder: string, id: string): Promise<ComponentSnapshot> {
  const found = await readOcrComponentManifest(folder);
  if (!found) return {};
  const manifest: unknown = parseJsonRecord(found.raw);
  // The shape is checked first, because the entry can be read only once the manifest is known to
  // have one.
  if (!isManifestOf(manifest, id) || !startsOwnProgram(manifest.entry, found.dir)) {
    return { error: 'manifest-invalid' };
  }
  const { version, files } = manifest;
  const error = await verifyOcrComponentFiles(found.dir, files);
  // The version is given even for damaged files, so a caller can say which version is broken.
  return error ? { version, error } : { version, installed: { dir: found.dir, manifest } };
}

function isManifestOf(value: unknown, componentId: string): value is OcrComponentPackageManifest {
  const { schemaVersion, id, version, files, entry } = fieldsOf(value);
  return (
    schemaVersion === 1 &&
    id === componentId &&
    typeof version === 'string' &&
    Array.isArray(files) &&
    typeof fieldsOf(entry).command === 'string'
  );
}

export function resolveGpuEntryCommand(folder: string, command: string): string {
  // A relative command is taken from the component's folder; an absolute one stays as it is.
  return resolve(folder, command);
}
