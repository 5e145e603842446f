/*
 * Makes a function that turns index keys into hex HMAC-SHA256 digests. The two padded key blocks
 * are prepared once and then reused for each short key; longer keys take the ordinary route.
 * Sharing the blocks works because a call runs to its end without waiting.
 */
import { createHmac, hash } from 'node:crypto';
import { isKey } from '#main/storage/disk-index/records.ts';
import { demand } from '../primitives/segment-error.ts';

const BLOCK_BYTES = 64;
const DIGEST_BYTES = 32;
const SHORT_KEY = 1000;
/**
 * In UTF-8. A surrogate pair takes 4 bytes but counts as two characters, so 1000 characters fit in
 * 3000 bytes.
 */
const MOST_BYTES_PER_CHARACTER = 3;

/** The HMAC-SHA256 of many short keys, in half the time that an object for each would take. */
export function keyHasher(hashKey: Uint8Array): (key: string) => string {
  const padded = (pad: number, room: number) => {
    const block = Buffer.alloc(BLOCK_BYTES + room);
    // `hashKey` may have at most 64 bytes: HMAC would hash a longer one first.
    block.set(hashKey);
    for (let place = 0; place < BLOCK_BYTES; place++) block[place] ^= pad;
    return block;
  };
  const inner = padded(0x36, SHORT_KEY * MOST_BYTES_PER_CHARACTER);
  const outer = padded(0x5c, DIGEST_BYTES);
  return (key) => {
    if (key.length > SHORT_KEY) {
      demand(isKey(key), 'QAV_V3_INDEX_RECORD', '磁盘索引键无效');
      return createHmac('sha256', hashKey).update(key).digest('hex');
    }
    // Bytes of an earlier, longer key may remain after `end`, so only the part before it is
    // hashed.
    const end = BLOCK_BYTES + inner.write(key, BLOCK_BYTES);
    outer.write(hash('sha256', inner.subarray(0, end), 'binary'), BLOCK_BYTES, 'binary');
    return hash('sha256', outer, 'hex');
  };
}
