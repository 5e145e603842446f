// What both encrypted layouts of a workspace file are made of: a ZIP archive as the plaintext of a secure container.

import { type ByteSource, openRangedZip, type RangedZip } from '#main/base/zip/ranged-zip.ts';
import type { ZipLimits } from '#main/base/zip/zip-directory.ts';
import { type NewZipEntry, writeZip } from '#main/base/zip/zip-writer.ts';
import { type SecureContainerRequest, writeSecureContainer } from '../container/secure-container.ts';
import type { SecureContainerReader } from '../container/secure-container-reader.ts';

/** Readers take an entry that unpacks to more than this many times its size for a bomb. */
export const MAX_COMPRESSION_RATIO = 200;

/** A document's entries lie in one chunk or two, and two documents may be read side by side. */
const KEPT_CHUNKS = 3;
/** An idle reader shouldn't hold megabytes of decrypted documents. */
const KEPT_MS = 1000;

/** Bytes of a known length that are opened only when the writer reaches them. */
export interface WorkspaceSource {
  uncompressedBytes: number;
  open(): AsyncIterable<Uint8Array> | Promise<AsyncIterable<Uint8Array>>;
}

export interface ContainerZipRequest
  extends Pick<SecureContainerRequest, 'outputPath' | 'dek' | 'objectId' | 'keySlots'> {
  entries: Iterable<NewZipEntry>;
}

/**
 * Fails with a `ZipError` or with the container's own error. The archive holds nothing that needs closing: the
 * container stays the caller's, also after a failure.
 */
export function openContainerZip(secure: SecureContainerReader, limits: ZipLimits): Promise<RangedZip> {
  return openRangedZip(plaintextOf(secure), limits);
}

/**
 * Writes a "qav-workspace" container whose entries all keep to `MAX_COMPRESSION_RATIO`. What an entry's source throws
 * arrives unchanged, not as a failure of the container.
 */
export async function writeContainerZip({ entries, ...container }: ContainerZipRequest): Promise<void> {
  const archive = writeZip(entries, { forceZip64: true, maxRatio: MAX_COMPRESSION_RATIO });
  let archiveFailure: { error: unknown } | undefined;
  async function* input() {
    try {
      yield* archive;
    } catch (error) {
      archiveFailure = { error };
      throw error;
    }
  }
  try {
    await writeSecureContainer({ ...container, objectType: 'qav-workspace', input: input() });
  } catch (error) {
    throw archiveFailure ? archiveFailure.error : error;
  } finally {
    archive.destroy();
  }
}

/** Keeps the last chunks: else each of thousands of small entries would cost the decryption of 4 MiB, twice. */
function plaintextOf(secure: SecureContainerReader): ByteSource {
  const { chunkSize, plaintextLength } = secure.header;
  const kept = new Map<number, Promise<Uint8Array>>();
  const forgetting = setTimeout(() => kept.clear(), KEPT_MS).unref();

  function chunkAt(index: number): Promise<Uint8Array> {
    const chunk = kept.get(index) ?? secure.readChunk(index);
    // A network drive that failed once may answer the next time.
    chunk.catch(() => kept.delete(index));
    kept.delete(index);
    kept.set(index, chunk);
    const [oldest] = kept.keys();
    if (kept.size > KEPT_CHUNKS) kept.delete(oldest);
    forgetting.refresh();
    return chunk;
  }

  return {
    size: plaintextLength,
    async *read(start, length) {
      for (let position = start, end = start + length; position < end; ) {
        const chunk = await chunkAt(Math.floor(position / chunkSize));
        const from = position % chunkSize;
        const count = Math.min(chunkSize - from, end - position);
        position += count;
        // A copy, so that no consumer changes or pins the kept chunk.
        yield Buffer.from(chunk.subarray(from, from + count));
      }
    },
  };
}
