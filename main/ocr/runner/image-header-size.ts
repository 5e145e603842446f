import type { Size } from '#shared/geometry/boxes.ts';

const PNG_START = 0x89504e47;
const JPEG_START = 0xffd8;
const BMP_START = 0x424d;
/** They stand among the frame markers, but hold tables. */
const NO_FRAME_MARKERS = [0xc4, 0xc8, 0xcc];

/** The stored size of a PNG, JPEG or BMP, without decoding a pixel. */
export function readImageHeaderSize(bytes: Uint8Array): Size | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  if (bytes.length > 24 && view.getUint32(0) === PNG_START) {
    return { width: view.getUint32(16), height: view.getUint32(20) };
  }
  if (bytes.length > 10 && view.getUint16(0) === JPEG_START) return jpegSize(view);
  if (bytes.length > 26 && view.getUint16(0) === BMP_START) {
    return { width: view.getInt32(18, true), height: Math.abs(view.getInt32(22, true)) };
  }
  return null;
}

function jpegSize(view: DataView): Size | null {
  let at = 2;
  while (at < view.byteLength - 9) {
    const marker = view.getUint8(at + 1);
    // A marker may be padded with any number of 0xff.
    if (view.getUint8(at) !== 0xff || marker === 0xff) at++;
    else if (marker >= 0xc0 && marker <= 0xcf && !NO_FRAME_MARKERS.includes(marker)) {
      return { width: view.getUint16(at + 7), height: view.getUint16(at + 5) };
    } else at += 2 + view.getUint16(at + 2);
  }
  return null;
}
