// In greys, a seal is as dark as the name below it; seen through a red glass, it is as pale as the paper.
import { crc32 } from 'node:zlib';
import type { Sharp } from 'sharp';
import { imageLibrary } from '#main/base/image-library.ts';
import type { Size } from '#shared/geometry/boxes.ts';

/** How much brighter through the glass. Yellowed paper and the fringes of a photo come to less. */
const LEAST_RED = 45;
const PNG_SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');
/** By its small and capital letters: not needed to show the picture, private, and void once the picture is changed. */
const GLASS_CHUNK = 'reDV';
/** Of a chunk's length and name, and of its checksum. */
const [HEAD_BYTES, TAIL_BYTES] = [8, 4];

/** Three bytes a pixel: what the glass shows, and its grey twice. */
export interface TwoViews extends Size {
  data: Uint8Array;
  /** As most pages are: the three bytes of each pixel are alike. */
  isGrey?: boolean;
}

export function isRed({ data }: TwoViews, from: number): boolean {
  return data[from] - data[from + 1] > LEAST_RED;
}

export async function viewsOf(image: Sharp): Promise<TwoViews> {
  const pixels = await pixelsOf(image);
  return isGrey(pixels)
    ? { ...pixels, isGrey: true }
    : joined(await image.clone().greyscale().raw().toBuffer(), pixels);
}

function isGrey({ data }: TwoViews): boolean {
  for (let at = 0; at < data.length; at += 3)
    if (data[at] !== data[at + 1] || data[at] !== data[at + 2]) return false;
  return true;
}

/** A PNG of the greys. What the glass shows is in a chunk of its own, which other programs pass over. */
export async function encodeViews(views: TwoViews): Promise<Buffer> {
  const { data, width, height } = views;
  const image = imageLibrary(data, { raw: { width, height, channels: 3 } });
  const encode = (view: Sharp) => view.png({ compressionLevel: 6 }).toBuffer();
  const greys = await encode(image.clone().extractChannel('green'));
  for (let from = 0; from < data.length && !views.isGrey; from += 3) {
    if (!isRed(views, from)) continue;
    const end = greys.length - HEAD_BYTES - TAIL_BYTES;
    const chunk = glassChunk(await encode(image.extractChannel('red')));
    return Buffer.concat([greys.subarray(0, end), chunk, greys.subarray(end)]);
  }
  return greys;
}

/** Nothing for a picture that `encodeViews` didn't write, or that has no red in it. */
export async function decodeViews(bytes: Buffer): Promise<TwoViews | undefined> {
  const glass = glassIn(bytes);
  if (!glass) return undefined;
  const greys = await imageLibrary(bytes).greyscale().raw().toBuffer();
  const views = await pixelsOf(imageLibrary(glass));
  return greys.length === views.width * views.height ? joined(greys, views) : undefined;
}

function glassChunk(content: Buffer): Buffer {
  const chunk = Buffer.alloc(HEAD_BYTES + content.length + TAIL_BYTES);
  chunk.writeUInt32BE(content.length);
  chunk.write(GLASS_CHUNK, 4, 'latin1');
  content.copy(chunk, HEAD_BYTES);
  chunk.writeUInt32BE(crc32(chunk.subarray(4, -TAIL_BYTES)), chunk.length - TAIL_BYTES);
  return chunk;
}

function glassIn(bytes: Buffer): Buffer | undefined {
  if (!bytes.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE)) return undefined;
  for (let at = PNG_SIGNATURE.length; at + HEAD_BYTES <= bytes.length; ) {
    const end = at + HEAD_BYTES + bytes.readUInt32BE(at);
    if (bytes.toString('latin1', at + 4, at + HEAD_BYTES) === GLASS_CHUNK)
      return bytes.subarray(at + HEAD_BYTES, end);
    at = end + TAIL_BYTES;
  }
  return undefined;
}

function joined(greys: Uint8Array, views: TwoViews): TwoViews {
  for (let at = 0; at < greys.length; at++) views.data[3 * at + 1] = views.data[3 * at + 2] = greys[at];
  return views;
}

async function pixelsOf(image: Sharp): Promise<TwoViews> {
  const { data, info } = await image
    .toColourspace('srgb')
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  return { data, width: info.width, height: info.height };
}
