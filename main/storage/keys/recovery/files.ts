import { mkdir, readFile, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { codeOf } from '#shared/errors.ts';
import { isRecord, textOf } from '#shared/unknown-values.ts';

const MAX_FILE_BYTES = 65_536;

export interface PendingRecovery {
  request: unknown;
  /** When the request was last saved as a file. */
  exportedAt: string | null;
}

/** Null for what is too large or no regular file: a pipe would never end. */
export async function readSmallFile(path: string): Promise<string | null> {
  const status = await stat(path);
  return status.isFile() && status.size <= MAX_FILE_BYTES ? readFile(path, 'utf8') : null;
}

/** Undefined for what is no JSON. Mail programs and editors on Windows may put a byte order mark in front. */
export function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ''));
  } catch {
    return undefined;
  }
}

export function emptyWhenMissing(error: unknown): '' {
  if (codeOf(error) !== 'ENOENT') throw error;
  return '';
}

export async function writePrivateText(path: string, text: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  await replaceFileAtomically(path, `${text}\n`, { mode: 0o600 });
}

export function writePrivateJson(path: string, value: object): Promise<void> {
  return writePrivateText(path, JSON.stringify(value, null, 2));
}

/** Null when there is no such file, or none that can be used. */
export async function readPending(path: string): Promise<PendingRecovery | null> {
  const stored = jsonOf((await readSmallFile(path).catch(emptyWhenMissing)) ?? '');
  if (!isRecord(stored) || stored.schemaVersion !== 1 || !stored.request) return null;
  if (stored.exportedAt === null) return { request: stored.request, exportedAt: null };
  const exportedAt = textOf(stored.exportedAt);
  return Number.isNaN(Date.parse(exportedAt)) ? null : { request: stored.request, exportedAt };
}

export function writePending(path: string, pending: PendingRecovery): Promise<void> {
  return writePrivateJson(path, { schemaVersion: 1, ...pending });
}

export function removePending(path: string): Promise<void> {
  return rm(path, { force: true, recursive: true });
}
