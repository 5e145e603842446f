// A page of text has few colours. Packed with a list of them it takes a third of a JPEG, and has none of its smears.
import { promisify } from 'node:util';
import { deflate } from 'node:zlib';
import type { Canvas } from '@napi-rs/canvas';
import type { Size } from '#shared/geometry/boxes.ts';

const pack = promisify(deflate);

const JPEG_QUALITY = 92;
const MOST_COLOURS = 256;
/** For each pixel. A page of text takes no more, and a JPEG of it always does. */
const TEXT_BYTES = 0.15;
/** The usual level takes twice the time for a twentieth of the size. */
const PACKING = { level: 4, chunkSize: 1_000_000 };
/** For each part of a colour, the finest first. Nobody sees the difference, not even of the second. */
const LEVELS = [52, 32];

export interface PagePicture extends Size {
  /** A JPEG, or deflated places in the list of colours. */
  bytes: Uint8Array;
  /** Three bytes for each. */
  colours?: Uint8Array;
}

export async function encodePage(canvas: Canvas): Promise<PagePicture> {
  const { width, height } = canvas;
  const listed = listColours(canvas);
  const packed = listed && (await pack(listed.places, PACKING));
  if (packed && packed.length < TEXT_BYTES * width * height) {
    return { width, height, bytes: packed, colours: listed.colours };
  }
  const jpeg = await canvas.encode('jpeg', JPEG_QUALITY);
  const isSmaller = packed && packed.length < jpeg.length;
  return { width, height, ...(isSmaller ? { bytes: packed, colours: listed?.colours } : { bytes: jpeg }) };
}

/** Nothing when there are too many colours. */
function listColours(canvas: Canvas): { places: Uint8Array; colours: Uint8Array } | undefined {
  const { buffer, byteOffset, length } = canvas.data();
  const pixels = new Uint32Array(buffer, byteOffset, length / 4);
  const places = new Uint8Array(pixels.length);
  for (const levels of LEVELS) {
    const colours = placeColours(pixels, levels, places);
    if (colours) return { places, colours };
  }
  return undefined;
}

function placeColours(pixels: Uint32Array, levels: number, places: Uint8Array): Uint8Array | undefined {
  const levelOf = Uint8Array.from({ length: 256 }, (_, part) => Math.round((part / 255) * (levels - 1)));
  const partOf = (level: number) => Math.round((level * 255) / (levels - 1));
  /** One more than the place of each colour in the list. */
  const listed = new Uint16Array(levels ** 3);
  const colours: number[] = [];
  let last = -1;
  let place = 0;
  for (let at = 0; at < pixels.length; at++) {
    const pixel = pixels[at];
    if (pixel !== last) {
      last = pixel;
      // The red part is the lowest byte.
      const [red, green, blue] = [
        levelOf[pixel & 255],
        levelOf[(pixel >> 8) & 255],
        levelOf[(pixel >> 16) & 255],
      ];
      const colour = (red * levels + green) * levels + blue;
      if (listed[colour] === 0) {
        if (colours.length === 3 * MOST_COLOURS) return undefined;
        colours.push(partOf(red), partOf(green), partOf(blue));
        listed[colour] = colours.length / 3;
      }
      place = listed[colour] - 1;
    }
    places[at] = place;
  }
  return Uint8Array.from(colours);
}
