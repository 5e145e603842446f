// A picture is drawn in full before it is scaled down to its page. One of a billion pixels fits in a few kilobytes of
// PDF, and would take all memory; larger than the canvas allows, it would come out white.
import { codedError } from '#shared/errors.ts';
import type { Size } from '#shared/geometry/boxes.ts';

/** Bytes for a pixel: on the canvas, and decoded before that. Drawing takes up to three times as much. */
const DRAWN = 4;
const DECODED = 4;
const DECODED_BLACK_AND_WHITE = 1 / 8;
/** A plan of A0 size fits: in colour at 300 dpi, in black and white at 400. */
const MAX_BYTES = 1_150_000_000;
/** A colour scan of an A4 page at 600 dpi is lighter. */
const HEAVY_BYTES = 400_000_000;

/** For the library, which leaves out what is larger: a file may hide the size of a picture from the search below. */
export const MAX_PICTURE_PIXELS = Math.floor(MAX_BYTES / (DRAWN + DECODED_BLACK_AND_WHITE));

/** Around the width; a picture's dictionary is short. */
const DICTIONARY_REACH = 2000;
// /Width 2480, /Height 3508
const WIDTH = /^\/Width\s+(\d+)\b(?!\s+\d+\s+R)/;
const HEIGHT = /\/Height\s+(\d+)\b(?!\s+\d+\s+R)/;
const BLACK_AND_WHITE = /\/BitsPerComponent\s+1\b|\/ImageMask\s+true|\/CCITTFaxDecode|\/JBIG2Decode/;
const DICTIONARY_END = /stream|endobj/;

/** Goes by the plain bytes: the dictionary of a picture is neither compressed nor encrypted. */
function* picturesAbove(leastBytes: number, bytes: Uint8Array): Generator<Size> {
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  for (let at = file.indexOf('/Width'); at >= 0; at = file.indexOf('/Width', at + 1)) {
    const before = file.toString('latin1', Math.max(0, at - DICTIONARY_REACH), at);
    const after = file.toString('latin1', at, at + DICTIONARY_REACH);
    const width = Number(WIDTH.exec(after)?.[1]);
    const dictionary = before.slice(before.lastIndexOf(' obj') + 1) + after.split(DICTIONARY_END, 1)[0];
    const height = Number(HEIGHT.exec(dictionary)?.[1]);
    const decoded = BLACK_AND_WHITE.test(dictionary) ? DECODED_BLACK_AND_WHITE : DECODED;
    if (width * height * (DRAWN + decoded) > leastBytes) yield { width, height };
  }
}

export function refuseHugePictures(bytes: Uint8Array): void {
  for (const { width, height } of picturesAbove(MAX_BYTES, bytes)) {
    const text = `PDF 中有过大的图片（${width} × ${height} 像素），请降低该图片的分辨率后重试`;
    throw codedError('PDF_PICTURE_TOO_LARGE', text);
  }
}

/** Whether drawing it could take more memory than this process should give. */
export function holdsHeavyPicture(bytes: Uint8Array): boolean {
  return !picturesAbove(HEAVY_BYTES, bytes).next().done;
}
