// magic (8) | size of the header area (4) | length of the header (4) | header area | chunks: nonce, tag, ciphertext
import type { FileHandle } from 'node:fs/promises';
import { isOneOf, isRecord } from '#shared/unknown-values.ts';
import { canonicalBytes } from './canonical-json.ts';
import { containerError } from './container-error.ts';
import { KEY_BYTES, NONCE_BYTES, TAG_BYTES } from './sealing.ts';

/**
 * The data offset is the prefix plus the header area, 16 + 65,536 = 65,552. Because the area has a
 * fixed size, chunks can be written before the length of the header is known.
 */
export const SECURE_CONTAINER_CONSTANTS = {
  format: 'morvek-secure-container',
  magic: 'MVQSC001',
  prefixBytes: 16,
  headerAreaBytes: 65_536,
  dataOffset: 65_552,
  chunkSize: 4 * 1024 ** 2,
  chunkOverhead: NONCE_BYTES + TAG_BYTES,
  maxPlaintextBytes: 32 * 1024 ** 3,
  maxObjectIdBytes: 512,
  maxRangeBytes: 64 * 1024 ** 2,
} as const;

export const SECURE_CONTAINER_OBJECT_TYPES = [
  'qav-workspace',
  'qav-transfer',
  'recovery-snapshot',
  'recovery-source',
  'pseudonym-mapping',
  'pseudonym-index',
  'ai-collab-index',
  'recent-index',
] as const;

export type SecureContainerObjectType = (typeof SECURE_CONTAINER_OBJECT_TYPES)[number];

/**
 * The tag in headerAuth covers all the other members, key slots included, so changing one of them
 * means sealing the header again.
 */
export interface SecureContainerHeader {
  format: string;
  version: 1;
  objectType: SecureContainerObjectType;
  objectId: string;
  cipher: 'AES-256-GCM';
  chunkSize: number;
  plaintextLength: number;
  chunkCount: number;
  createdAt: string;
  /** Records that wrap the data key; whoever unwraps one checks it. */
  keySlots: readonly unknown[];
  headerAuth: { nonceBase64: string; tagBase64: string };
}

const {
  format,
  magic,
  prefixBytes,
  headerAreaBytes,
  dataOffset,
  chunkSize,
  chunkOverhead,
  maxPlaintextBytes,
  maxObjectIdBytes,
} = SECURE_CONTAINER_CONSTANTS;

/**
 * Works without an index because each chunk but the last is full. Chunk 1 starts at 65,552 +
 * 4,194,304 + 28 = 4,259,884.
 */
export function chunkOffset(index: number): number {
  return dataOffset + index * (chunkSize + chunkOverhead);
}

/** Binds a chunk to its place and to its object. */
export function chunkAad(
  { objectId, objectType }: Pick<SecureContainerHeader, 'objectId' | 'objectType'>,
  chunkIndex: number,
  plaintextLength: number,
): Buffer {
  // plaintextLength is the length of this chunk, not of the container, whose total isn't known
  // while chunks are being written. Any change to these members changes the bytes, and existing
  // containers could no longer be read.
  return canonicalBytes({ chunkIndex, format, objectId, objectType, plaintextLength, version: 1 });
}

/**
 * The limit counts UTF-8 bytes, not characters: '表' takes three of the 512.
 */
export function isObjectId(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && Buffer.byteLength(value) <= maxObjectIdBytes;
}

/**
 * Refuses -1, 0.5, NaN and numeric strings, and keeps to integers that a number holds exactly.
 */
export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

/**
 * The result is a copy that its holder zeroes when done, so the caller's own key stays untouched.
 */
export function copyDataKey(dek: Uint8Array): Buffer {
  if (!(dek instanceof Uint8Array) || dek.length !== KEY_BYTES) {
    throw containerError('INVALID_KEY', '数据加密密钥必须是 32 字节');
  }
  return Buffer.from(dek);
}

/**
 * One read may deliver fewer bytes than asked for, hence the loop; zero bytes mean that the file
 * ended too early. Positions are absolute, so several reads can share one handle.
 */
export async function readExactly(file: FileHandle, position: number, length: number): Promise<Buffer> {
  // Not cleared beforehand, which is fine only because the buffer is returned when it has been
  // filled completely.
  const bytes = Buffer.allocUnsafe(length);
  for (let done = 0; done < length; ) {
    const { bytesRead } = await file.read(bytes, done, length - done, position + done);
    if (bytesRead === 0) throw containerError('TRUNCATED', '安全容器数据不完整');
    done += bytesRead;
  }
  return bytes;
}

/** The prefix and the header, as they stand at the start of the file. */
export function encodeHeader(header: SecureContainerHeader): Buffer {
  // Member order doesn't matter here, since the reader parses this text and builds the canonical
  // bytes anew.
  const text = Buffer.from(JSON.stringify(header));
  if (text.length > headerAreaBytes) throw containerError('HEADER_TOO_LARGE', '容器头超过 64 KiB');
  const prefix = Buffer.alloc(prefixBytes);
  prefix.write(magic);
  prefix.writeUInt32LE(headerAreaBytes, 8);
  prefix.writeUInt32LE(text.length, 12);
  return Buffer.concat([prefix, text]);
}

/** Checks the structure only: the header is authenticated when the container is opened with its key. */
export async function readSecureContainerHeader(file: FileHandle): Promise<SecureContainerHeader> {
  const prefix = await readExactly(file, 0, prefixBytes);
  if (prefix.toString('latin1', 0, 8) !== magic)
    throw containerError('INVALID_MAGIC', '文件不是 Morvek 安全容器');
  // Checked before the header is read, so a false length can't ask for more than 64 KiB.
  const length = prefix.readUInt32LE(12);
  demand(
    prefix.readUInt32LE(8) === headerAreaBytes && length >= 1 && length <= headerAreaBytes,
    '容器头长度无效',
  );
  const header = checkHeader(parseHeader(await readExactly(file, prefixBytes, length)));
  const { size } = await file.stat();
  // The size must match exactly, so a file with extra bytes at the end is refused as well as a cut
  // one. Six bytes of plaintext need 65,552 + 6 + 28 = 65,586.
  if (size !== dataOffset + header.plaintextLength + chunkOverhead * header.chunkCount) {
    throw containerError('TRUNCATED', '容器文件长度与头部声明不一致');
  }
  return header;
}

function parseHeader(bytes: Buffer): unknown {
  try {
    // With fatal set, invalid UTF-8 throws instead of turning into replacement characters.
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch (cause) {
    throw containerError('INVALID_HEADER', '容器头 JSON 损坏', cause);
  }
}

function checkHeader(header: unknown): SecureContainerHeader {
  demand(isRecord(header), '容器头不是 JSON 对象');
  // Comes before the other fields, so that another version is reported as unsupported and not as a
  // damaged header.
  if (header.format !== format || header.version !== 1)
    throw containerError('UNSUPPORTED_VERSION', '不支持的安全容器版本');
  const { plaintextLength, chunkCount, createdAt } = header;
  demand(isOneOf(header.objectType, SECURE_CONTAINER_OBJECT_TYPES), '容器对象类型无效');
  demand(isObjectId(header.objectId), '容器对象 ID 无效');
  demand(header.cipher === 'AES-256-GCM', '容器加密算法无效');
  demand(header.chunkSize === chunkSize, '容器分块大小无效');
  demand(isCount(plaintextLength), '明文长度 不是安全的非负整数');
  demand(isCount(chunkCount), '分块数量 不是安全的非负整数');
  if (plaintextLength > maxPlaintextBytes) throw containerError('LIMIT_EXCEEDED', '容器明文长度超过安全上限');
  // An empty plaintext has no chunks at all, and 4,194,305 bytes have two.
  demand(chunkCount === Math.ceil(plaintextLength / chunkSize), '容器分块数量与明文长度不一致');
  demand(typeof createdAt === 'string' && !Number.isNaN(Date.parse(createdAt)), '容器创建时间无效');
  demand(Array.isArray(header.keySlots), '容器密钥槽无效');
  demand(isRecord(header.headerAuth), '容器头认证信息缺失');
  // Returns the parsed object itself, so members unknown here stay in it and count when the tag is
  // checked.
  return header as unknown as SecureContainerHeader;
}

function demand(holds: boolean, message: string): asserts holds {
  if (!holds) throw containerError('INVALID_HEADER', message);
}
