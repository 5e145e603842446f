import { promisify } from 'node:util';
import { crc32, deflate } from 'node:zlib';
import type { Size } from '#shared/geometry/boxes.ts';

export const PNG_SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');
/** Of a chunk's length and name, and of its checksum. */
export const [CHUNK_HEAD_BYTES, CHUNK_TAIL_BYTES] = [8, 4];
const press = promisify(deflate);
/** Eight bits each of red, green, blue and alpha */
const RGBA = [8, 6, 0, 0, 0];

export function pngChunk(name: string, content: Uint8Array): Buffer {
  const chunk = Buffer.allocUnsafe(CHUNK_HEAD_BYTES + content.length + CHUNK_TAIL_BYTES);
  chunk.writeUInt32BE(content.length);
  chunk.write(name, 4, 'latin1');
  chunk.set(content, CHUNK_HEAD_BYTES);
  chunk.writeUInt32BE(crc32(chunk.subarray(4, -CHUNK_TAIL_BYTES)), chunk.length - CHUNK_TAIL_BYTES);
  return chunk;
}

/**
 * For pictures that are opened at once. The canvas presses each as far as it can, which takes several times as long for a
 * page of text, as does opening it.
 * @param pixels Four bytes each, opaque.
 */
export async function quickPng(pixels: Uint8Array, { width, height }: Size): Promise<Buffer> {
  const stride = 4 * width;
  // Each row begins with its filter: none.
  const rows = Buffer.alloc((stride + 1) * height);
  for (let y = 0; y < height; y++)
    rows.set(pixels.subarray(y * stride, (y + 1) * stride), y * (stride + 1) + 1);
  const header = Buffer.alloc(2 * 4 + RGBA.length);
  header.writeUInt32BE(width);
  header.writeUInt32BE(height, 4);
  header.set(RGBA, 8);
  return Buffer.concat([
    PNG_SIGNATURE,
    pngChunk('IHDR', header),
    pngChunk('IDAT', await press(rows, { level: 1 })),
    pngChunk('IEND', Buffer.alloc(0)),
  ]);
}
