// The form of spools and of an index's files: nonce, tag, ciphertext. A name is authenticated with the bytes, so that no
// file can stand in for another.

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import { NONCE_BYTES, seal, TAG_BYTES } from '#main/storage/container/sealing.ts';

export const SEALED_HEADER_BYTES = NONCE_BYTES + TAG_BYTES;
const READ_BYTES = 65_536;

export function startSealing(key: Uint8Array, name: string) {
  const nonce = randomBytes(NONCE_BYTES);
  return { nonce, cipher: createCipheriv('aes-256-gcm', key, nonce).setAAD(Buffer.from(name)) };
}

export function sealFile(key: Uint8Array, name: string, plaintext: Uint8Array): Buffer {
  const { nonce, tag, ciphertext } = seal(key, plaintext, Buffer.from(name));
  return Buffer.concat([nonce, tag, ciphertext]);
}

export function startUnsealing(key: Uint8Array, name: string, header: Uint8Array) {
  return createDecipheriv('aes-256-gcm', key, header.subarray(0, NONCE_BYTES))
    .setAAD(Buffer.from(name))
    .setAuthTag(header.subarray(NONCE_BYTES, SEALED_HEADER_BYTES));
}

/** Shorter than asked for where the file ends. */
export async function readAt(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const bytes = Buffer.alloc(length);
  let done = 0;
  while (done < length) {
    const { bytesRead } = await file.read(bytes, done, length - done, position + done);
    if (bytesRead === 0) break;
    done += bytesRead;
  }
  return bytes.subarray(0, done);
}

/** The tag is tested after the last block: nothing made of the blocks counts until then. */
export async function* unsealedBlocks(
  file: FileHandle,
  key: Uint8Array,
  name: string,
  faults: { noHeader(): Error; forged(cause: unknown): Error },
): AsyncGenerator<Buffer> {
  const header = await readAt(file, 0, SEALED_HEADER_BYTES);
  if (header.length < SEALED_HEADER_BYTES) throw faults.noHeader();
  const decipher = startUnsealing(key, name, header);
  for (let position = SEALED_HEADER_BYTES; ; position += READ_BYTES) {
    const block = await readAt(file, position, READ_BYTES);
    if (block.length > 0) yield decipher.update(block);
    if (block.length < READ_BYTES) break;
  }
  try {
    decipher.final();
  } catch (cause) {
    throw faults.forged(cause);
  }
}
