// From a password to a key, and one key under another.
import { randomBytes, scrypt } from 'node:crypto';
import { decodeStrictBase64, KEY_BYTES, NONCE_BYTES, seal, TAG_BYTES, unseal } from '../container/sealing.ts';
import { keyError, PasswordKeyDerivationError } from './key-errors.ts';

const MIB = 1024 ** 2;
/** Twice what any version has asked for: N 2^17, r 8, p 1. A hostile file could ask for 4 GiB. */
const MOST_WORK = 2 ** 21;

export interface ScryptParams {
  algorithm: 'SCRYPT';
  N: number;
  r: number;
  p: number;
  keyLength: number;
  saltBase64: string;
}

export interface WrappedKey {
  ciphertextBase64: string;
  nonceBase64: string;
  tagBase64: string;
}

/**
 * The fresh 16-byte salt stands after the overrides, so a caller may change the cost but cannot
 * bring back an old salt.
 */
export function createScryptParams(overrides: Partial<ScryptParams> = {}): ScryptParams {
  const saltBase64 = randomBytes(16).toString('base64');
  return { algorithm: 'SCRYPT', N: 2 ** 17, r: 8, p: 1, keyLength: KEY_BYTES, ...overrides, saltBase64 };
}

export function checkPassword(password: unknown): asserts password is string {
  if (typeof password !== 'string') throw new PasswordKeyDerivationError('PASSWORD_INVALID', '密码格式无效');
  // The lower limit counts UTF-16 units, the upper one UTF-8 bytes: 342 Chinese characters of
  // three bytes each make 1026 and are refused.
  if (password.length < 4 || Buffer.byteLength(password) > 1024)
    throw new PasswordKeyDerivationError('PASSWORD_WEAK', '密码至少需要 4 位');
  // Four spaces pass the length check, so blank passwords need a check of their own.
  if (password.trim() === '') throw new PasswordKeyDerivationError('PASSWORD_WEAK', '密码不能只包含空白字符');
}

export async function derivePasswordKey(password: string, kdf: ScryptParams): Promise<Buffer> {
  checkPassword(password);
  const salt = checkedSalt(kdf);
  const { N, r, p } = kdf;
  // scrypt needs about 128 * N * r bytes, and Node refuses to run it when maxmem is lower. N 2^17
  // with r 8 needs 128 MiB, so the floor of 256 MiB applies; N 2^18 needs 256 MiB and gets 288,
  // the most that MOST_WORK lets through.
  const maxmem = Math.max(256 * MIB, 128 * N * r + 32 * MIB);
  try {
    // Awaiting inside the try lets the catch see both an error given to the callback and one that
    // scrypt throws at once over its arguments.
    return await new Promise((resolve, reject) => {
      scrypt(password, salt, KEY_BYTES, { N, r, p, maxmem }, (error, key) =>
        error ? reject(error) : resolve(key),
      );
    });
  } catch (cause) {
    throw new PasswordKeyDerivationError('PASSWORD_KDF_FAILED', '无法派生密码密钥', { cause });
  }
}

/** The record comes from a file: it may ask neither for a trivial cost nor for a boundless one. */
function checkedSalt({ algorithm, keyLength, saltBase64, N, r, p }: ScryptParams): Buffer {
  const invalid = (message: string) => new PasswordKeyDerivationError('PASSWORD_KDF_INVALID', message);
  const isWithin = (value: number, least: number, most: number) =>
    Number.isInteger(value) && value >= least && value <= most;
  if (algorithm !== 'SCRYPT' || keyLength !== KEY_BYTES) throw invalid('密码派生参数版本无效');
  const salt = decodeStrictBase64(saltBase64);
  if (!salt) throw invalid('scrypt salt 格式无效');
  if (!isWithin(salt.length, 16, 64)) throw invalid('scrypt salt 长度无效');
  // A power of two shares no bit with the number below it: 131072 & 131071 is 0, while 131073 &
  // 131072 is 131072.
  if (!isWithin(N, 2 ** 14, 2 ** 20) || (N & (N - 1)) !== 0) throw invalid('scrypt N 参数无效');
  if (!isWithin(r, 8, 32)) throw invalid('scrypt r 参数无效');
  if (!isWithin(p, 1, 8)) throw invalid('scrypt p 参数无效');
  if (N * r * p > MOST_WORK) throw invalid('scrypt 参数超出安全上限');
  return salt;
}

export function wrapKey(wrappingKey: Uint8Array, key: Uint8Array, aad: Uint8Array): WrappedKey {
  if (wrappingKey.length !== KEY_BYTES || key.length !== KEY_BYTES)
    throw keyError('INVALID_KEY', '密钥长度无效');
  const { ciphertext, nonce, tag } = seal(wrappingKey, key, aad);
  return {
    ciphertextBase64: ciphertext.toString('base64'),
    nonceBase64: nonce.toString('base64'),
    tagBase64: tag.toString('base64'),
  };
}

/**
 * Malformed fields throw INVALID before the key is tried. A wrapping key of the wrong length and a
 * failed unseal share AUTH_FAILED. The aad must equal the one given to wrapKey.
 */
export function unwrapKey(wrappingKey: Uint8Array, wrapped: WrappedKey, aad: Uint8Array): Buffer {
  const sealed = {
    ciphertext: decodeKeyField(wrapped.ciphertextBase64, KEY_BYTES, '包装密钥'),
    nonce: decodeKeyField(wrapped.nonceBase64, NONCE_BYTES, '包装 nonce'),
    tag: decodeKeyField(wrapped.tagBase64, TAG_BYTES, '包装 tag'),
  };
  const key = wrappingKey.length === KEY_BYTES ? unseal(wrappingKey, sealed, aad) : null;
  if (!key) throw keyError('AUTH_FAILED', '密码错误或密钥数据已损坏');
  return key;
}

export function decodeKeyField(text: unknown, length: number, label: string): Buffer {
  const bytes = decodeStrictBase64(text, length);
  if (!bytes) throw keyError('INVALID', `${label} 格式无效`);
  return bytes;
}

/** Lends a key to one operation and zeroes it afterwards. */
export async function usingKey<Result>(
  key: Buffer | Promise<Buffer>,
  use: (key: Buffer) => Result | Promise<Result>,
): Promise<Result> {
  const bytes = await key;
  try {
    // Without this await the finally block would zero the key while an asynchronous use still
    // runs.
    return await use(bytes);
  } finally {
    // The caller's own buffer is cleared, also after a failure, so use must not return or keep it:
    // it would read as zeros.
    bytes.fill(0);
  }
}
