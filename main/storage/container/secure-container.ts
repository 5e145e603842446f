// The one encrypted file format: a stream of bytes in authenticated chunks, behind a header that names the object.
import { type FileHandle, mkdir, open, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { moveOver, removeAbandonedFiles, syncFolder, temporaryBeside } from '#main/base/atomic-file.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { canonicalBytes } from './canonical-json.ts';
import { asContainerError, containerError } from './container-error.ts';
import {
  chunkAad,
  chunkOffset,
  copyDataKey,
  encodeHeader,
  isObjectId,
  readSecureContainerHeader,
  SECURE_CONTAINER_CONSTANTS,
  SECURE_CONTAINER_OBJECT_TYPES,
  type SecureContainerHeader,
  type SecureContainerObjectType,
} from './container-format.ts';
import { seal } from './sealing.ts';
import { SecureContainerReader } from './secure-container-reader.ts';

const { format, chunkSize, maxPlaintextBytes } = SECURE_CONTAINER_CONSTANTS;

/**
 * The blocks may have any size, empty ones included; chunksOf() cuts them to chunks.
 */
export type ByteBlocks = AsyncIterable<Uint8Array> | Iterable<Uint8Array>;

export interface SecureContainerRequest {
  outputPath: string;
  input: ByteBlocks;
  dek: Uint8Array;
  objectType: SecureContainerObjectType;
  objectId: string;
  keySlots?: readonly unknown[];
  chunkSize?: number;
  createdAt?: string;
}

/** The target changes in one step, and only when the new file has been read back. */
export async function writeSecureContainer(request: SecureContainerRequest): Promise<SecureContainerHeader> {
  // Runs before anything on disk is touched, and before there is a key copy to wipe.
  checkRequest(request);
  const key = copyDataKey(request.dek);
  const folder = dirname(request.outputPath);
  const temporary = temporaryBeside(request.outputPath);
  try {
    await mkdir(folder, { recursive: true });
    await removeAbandonedFiles(folder);
    // The order matters: the new file is written, synced and verified under its temporary name,
    // and only then does it take the place of the target. A failure before the move leaves the old
    // file as it was.
    const header = await writeFile(temporary, request, key);
    await verify(temporary, key);
    await moveOver(temporary, request.outputPath).catch((cause) => {
      throw containerError('REPLACE_FAILED', '无法用新容器原子替换目标文件', cause);
    });
    await syncFolder(folder);
    return header;
  } catch (error) {
    // The file may not exist, which force allows, and a failed removal must not hide the first
    // error.
    await rm(temporary, { force: true }).catch(() => undefined);
    throw asContainerError(error, 'WRITE_FAILED', '写入安全容器失败');
  } finally {
    key.fill(0);
  }
}

/** What a file says of itself, before there is a key to check it with. */
export async function peekSecureContainerHeader(path: string): Promise<SecureContainerHeader> {
  // Nothing returned from here is authenticated. It lets a caller find the key slots, but the
  // other fields count as proven only after SecureContainerReader.open() has accepted the key.
  let file: FileHandle | undefined;
  try {
    file = await open(path, 'r');
    return await readSecureContainerHeader(file);
  } catch (error) {
    throw asContainerError(error, 'OPEN_FAILED', '读取安全容器头失败');
  } finally {
    await file?.close();
  }
}

function checkRequest(request: SecureContainerRequest): void {
  // The size can be left out or given, but only the one fixed size is accepted, since
  // chunkOffset() relies on it.
  if ((request.chunkSize ?? chunkSize) !== chunkSize)
    throw containerError('INVALID_CHUNK_SIZE', 'QAV V2 当前仅支持 4 MiB 分块');
  if (!isOneOf(request.objectType, SECURE_CONTAINER_OBJECT_TYPES))
    throw containerError('INVALID_OBJECT_TYPE', '容器对象类型无效');
  if (!isObjectId(request.objectId)) throw containerError('INVALID_OBJECT_ID', '容器对象 ID 无效');
}

async function writeFile(
  path: string,
  request: SecureContainerRequest,
  key: Buffer,
): Promise<SecureContainerHeader> {
  // 'wx' fails if the file already exists, and the mode lets only its owner read and write it.
  const file = await open(path, 'wx', 0o600);
  try {
    // Fills the prefix and the header area with zeros. The padding is thus defined, and a
    // container without chunks still reaches the 65,552 bytes that the reader demands.
    await writeAll(file, Buffer.alloc(chunkOffset(0)), 0);
    let plaintextLength = 0;
    let chunkCount = 0;
    for await (const chunk of chunksOf(request.input)) {
      plaintextLength += chunk.length;
      // Checked before the chunk is sealed, so the loop stops at the first chunk that passes the
      // limit.
      if (plaintextLength > maxPlaintextBytes)
        throw containerError('LIMIT_EXCEEDED', '容器明文长度超过 32 GiB 安全上限');
      // The reader works out the length of a chunk from the total, so each chunk but the last must
      // be full or its tag won't fit.
      const { nonce, tag, ciphertext } = seal(key, chunk, chunkAad(request, chunkCount, chunk.length));
      // 12 bytes of nonce and 16 of tag, the order in which the reader cuts them off.
      const lead = Buffer.concat([nonce, tag]);
      await writeAll(file, lead, chunkOffset(chunkCount));
      await writeAll(file, ciphertext, chunkOffset(chunkCount) + lead.length);
      chunkCount += 1;
    }
    // Comes last because the totals are known only when the input has ended. Until then the file
    // starts with zeros and isn't recognized as a container.
    const header = sealHeader(request, plaintextLength, chunkCount, key);
    await writeAll(file, encodeHeader(header), 0);
    // The content must reach the disk before the file is moved over the target.
    await file.sync();
    return header;
  } finally {
    await file.close();
  }
}

/** A chunk is valid until the next is asked for: they share one buffer. */
async function* chunksOf(input: ByteBlocks): AsyncGenerator<Uint8Array> {
  const chunk = Buffer.allocUnsafe(chunkSize);
  let filled = 0;
  for await (const block of input) {
    if (!(block instanceof Uint8Array)) throw containerError('INPUT_INVALID', '安全容器的输入不是字节数据');
    for (let from = 0; from < block.length; ) {
      // Takes no more than the space left in the chunk. After a block of 5 bytes, a block of
      // 4,194,304 gives 4,194,299 to fill the chunk, and its last 5 start the next one.
      const part = block.subarray(from, from + chunkSize - filled);
      from += part.length;
      // Possible only when the buffer is empty: a full chunk is passed on straight from the block,
      // without copying.
      if (part.length === chunkSize) {
        yield part;
        continue;
      }
      chunk.set(part, filled);
      // The remainder turns a full buffer into 0, which is the sign to yield it.
      filled = (filled + part.length) % chunkSize;
      if (filled === 0) yield chunk;
    }
  }
  // The short last chunk. Empty input yields nothing, so the container has no chunks.
  if (filled > 0) yield chunk.subarray(0, filled);
}

function sealHeader(
  request: SecureContainerRequest,
  plaintextLength: number,
  chunkCount: number,
  key: Buffer,
): SecureContainerHeader {
  const { objectType, objectId, createdAt = new Date().toISOString(), keySlots = [] } = request;
  const header = {
    format,
    version: 1,
    objectType,
    objectId,
    cipher: 'AES-256-GCM',
    chunkSize,
    plaintextLength,
    chunkCount,
    createdAt,
    keySlots,
  } as const;
  // Seals an empty plaintext: the tag alone is wanted, over all members but headerAuth, which
  // can't cover itself.
  const { nonce, tag } = seal(key, Buffer.alloc(0), canonicalBytes(header));
  return {
    ...header,
    headerAuth: { nonceBase64: nonce.toString('base64'), tagBase64: tag.toString('base64') },
  };
}

async function writeAll(file: FileHandle, bytes: Uint8Array, position: number): Promise<void> {
  // A single write may take only part of the bytes, so it goes on from where the last one stopped.
  for (let done = 0; done < bytes.length; ) {
    const { bytesWritten } = await file.write(bytes, done, bytes.length - done, position + done);
    if (bytesWritten === 0) throw containerError('WRITE_FAILED', '无法继续写入安全容器');
    done += bytesWritten;
  }
}

async function verify(path: string, key: Buffer): Promise<void> {
  // Opening already checks the file size against the header, and the header against its tag.
  const reader = await SecureContainerReader.open(path, key);
  try {
    const { chunkCount } = reader.header;
    if (chunkCount > 0) await reader.readChunk(0);
    // With a single chunk the first is also the last and isn't read twice.
    if (chunkCount > 1) await reader.readChunk(chunkCount - 1);
  } finally {
    await reader.close();
  }
}
