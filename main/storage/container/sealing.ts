// AES-256-GCM with a random nonce, as containers and key slots use it.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

export const KEY_BYTES = 32;
export const NONCE_BYTES = 12;
export const TAG_BYTES = 16;

export interface Sealed {
  nonce: Buffer;
  tag: Buffer;
  ciphertext: Buffer;
}

export function seal(key: Uint8Array, plaintext: Uint8Array, aad: Uint8Array): Sealed {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv('aes-256-gcm', key, nonce).setAAD(aad);
  const ciphertext = cipher.update(plaintext);
  cipher.final();
  return { nonce, tag: cipher.getAuthTag(), ciphertext };
}

/** null when the tag doesn't fit: no byte that wasn't verified leaves this function. */
export function unseal(key: Uint8Array, { nonce, tag, ciphertext }: Sealed, aad: Uint8Array): Buffer | null {
  const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_BYTES });
  const plaintext = decipher.setAAD(aad).setAuthTag(tag).update(ciphertext);
  try {
    decipher.final();
    return plaintext;
  } catch {
    plaintext.fill(0);
    return null;
  }
}

/** Node.js skips what isn't base64, so only a text that it would write the same way counts. */
export function decodeStrictBase64(text: unknown, length?: number): Buffer | null {
  if (typeof text !== 'string') return null;
  const bytes = Buffer.from(text, 'base64');
  return bytes.toString('base64') === text && (length === undefined || bytes.length === length)
    ? bytes
    : null;
}
