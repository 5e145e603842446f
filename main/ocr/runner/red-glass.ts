// In greys, a seal is as dark as the name below it; seen through a red glass, it is as pale as the paper.
import type { Sharp } from 'sharp';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { CHUNK_HEAD_BYTES, CHUNK_TAIL_BYTES, PNG_SIGNATURE, pngChunk } from '#main/base/pictures/png.ts';
import type { Size } from '#shared/geometry/boxes.ts';

/** How much brighter through the glass. Yellowed paper and the fringes of a photo come to less. */
const LEAST_RED = 45;
/** By its small and capital letters: not needed to show the picture, private, and void once the picture is changed. */
const GLASS_CHUNK = 'reDV';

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
    const end = greys.length - CHUNK_HEAD_BYTES - CHUNK_TAIL_BYTES;
    const chunk = pngChunk(GLASS_CHUNK, await encode(image.extractChannel('red')));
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

function glassIn(bytes: Buffer): Buffer | undefined {
  if (!bytes.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE)) return undefined;
  for (let at = PNG_SIGNATURE.length; at + CHUNK_HEAD_BYTES <= bytes.length; ) {
    const end = at + CHUNK_HEAD_BYTES + bytes.readUInt32BE(at);
    if (bytes.toString('latin1', at + 4, at + CHUNK_HEAD_BYTES) === GLASS_CHUNK)
      return bytes.subarray(at + CHUNK_HEAD_BYTES, end);
    at = end + CHUNK_TAIL_BYTES;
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
