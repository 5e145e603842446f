// Bytes that wait on disk between the planning of a save and the writing of its archive.

import { randomUUID } from 'node:crypto';
import { open, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { sha256 } from '#main/base/sha256.ts';
import { KEY_BYTES } from '#main/storage/container/sealing.ts';
import { sealFile, unsealedBlocks } from './sealed-file.ts';
import { demand, QavV3SegmentError } from './segment-error.ts';

export interface Spool {
  folder: string;
  key: Uint8Array;
}

/** An entry of the coming archive. */
export interface PlannedBytes {
  entry: string;
  uncompressedBytes: number;
  sha256: string;
  open(): Readable;
}

export function checkSpoolKey(key: Uint8Array): void {
  demand(
    key instanceof Uint8Array && key.length === KEY_BYTES,
    'QAV_V3_SPOOL_KEY_INVALID',
    '临时载荷加密密钥无效',
  );
}

export async function writeSpoolFile(
  path: string,
  entryName: string,
  plaintext: Uint8Array,
  key: Uint8Array,
): Promise<void> {
  checkSpoolKey(key);
  const sealed = sealFile(key, entryName, plaintext);
  await writeFile(path, sealed, { flag: 'wx', mode: 0o600 }).finally(() => sealed.fill(0));
}

/** Opens the file when it is first read. A changed file fails the stream only at its end. */
export function openSpoolStream(path: string, entryName: string, key: Uint8Array): Readable {
  const damaged = (cause?: unknown) =>
    new QavV3SegmentError('QAV_V3_SPOOL_INVALID', `临时载荷损坏：${entryName}`, { cause });
  async function* blocks() {
    const file = await open(path);
    try {
      yield* unsealedBlocks(file, key, entryName, { noHeader: damaged, forged: damaged });
    } finally {
      await file.close();
    }
  }
  return Readable.from(blocks(), { objectMode: false });
}

/** Wipes the plaintext. */
export async function spoolEntry(
  { folder, key }: Spool,
  filePrefix: string,
  entry: string,
  plaintext: Buffer,
): Promise<PlannedBytes> {
  const path = join(folder, `${filePrefix}-${randomUUID()}.bin`);
  const digest = sha256(plaintext);
  await writeSpoolFile(path, entry, plaintext, key).finally(() => plaintext.fill(0));
  return {
    entry,
    uncompressedBytes: plaintext.length,
    sha256: digest,
    open: () => openSpoolStream(path, entry, key),
  };
}
