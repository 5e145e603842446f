import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

const NONCE_BYTES = 12;
const TAG_BYTES = 16;
export const SEAL_BYTES = NONCE_BYTES + TAG_BYTES;
export const FILE_CUT_TEXT = '表格临时文件不完整，请重新导入';

/**
 * Encrypts the pieces of one temporary file, each bound to its number. The key lives only here, so what a crash leaves
 * behind can be read by nobody.
 */
export class PieceCipher {
  readonly #key = randomBytes(32);

  seal(number: number, plain: Uint8Array): Buffer {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv('aes-256-gcm', this.#key, nonce).setAAD(Buffer.from(String(number)));
    return Buffer.concat([nonce, cipher.update(plain), cipher.final(), cipher.getAuthTag()]);
  }

  unseal(number: number, sealed: Buffer): Buffer {
    try {
      const decipher = createDecipheriv('aes-256-gcm', this.#key, sealed.subarray(0, NONCE_BYTES));
      decipher.setAAD(Buffer.from(String(number))).setAuthTag(sealed.subarray(-TAG_BYTES));
      const plain = decipher.update(sealed.subarray(NONCE_BYTES, -TAG_BYTES));
      decipher.final();
      return plain;
    } catch (cause) {
      throw new Error('表格磁盘分块已损坏，请重新导入', { cause });
    }
  }

  wipe(): void {
    this.#key.fill(0);
  }
}
