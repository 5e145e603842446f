import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

const NONCE_BYTES = 12;
export const TAG_BYTES = 16;
export const FILE_CUT_TEXT = '表格临时文件不完整，请先保存审查进度，再重新打开';

function nonceOf(number: number): Buffer {
  const nonce = Buffer.alloc(NONCE_BYTES);
  nonce.writeUInt32LE(number);
  return nonce;
}

/**
 * Encrypts the pieces of one temporary file, each bound to its number. The key lives only here, so what a crash leaves
 * behind can be read by nobody. It is new for each file, and no two pieces have one number: that makes the number a
 * nonce.
 */
export class PieceCipher {
  readonly #key = randomBytes(32);
  #sealed = 0;

  /** The pieces are numbered in the order in which they come, from 0. Answers the parts that the file is to hold. */
  seal(plain: Uint8Array): Buffer[] {
    const cipher = createCipheriv('aes-256-gcm', this.#key, nonceOf(this.#sealed++));
    return [cipher.update(plain), cipher.final(), cipher.getAuthTag()];
  }

  unseal(number: number, sealed: Buffer): Buffer {
    try {
      const decipher = createDecipheriv('aes-256-gcm', this.#key, nonceOf(number));
      decipher.setAuthTag(sealed.subarray(-TAG_BYTES));
      const plain = decipher.update(sealed.subarray(0, -TAG_BYTES));
      decipher.final();
      return plain;
    } catch (cause) {
      throw new Error('表格磁盘分块已损坏，请先保存审查进度，再重新打开', { cause });
    }
  }

  wipe(): void {
    this.#key.fill(0);
  }
}
