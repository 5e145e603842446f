// Which pictures of a page let nothing through. A seal is a picture too, and the text under it is read as ever.
import type { PdfLibrary, PdfPage } from './pdf-library.ts';

/** As the library keeps it: three bytes or a bit for a pixel, or four with how opaque it is. */
interface DecodedPicture {
  kind?: number;
  data?: Uint8Array | Uint8ClampedArray | null;
  /** In place of the data. */
  jpeg?: Uint8Array;
}

export function decodedPictureOf(page: PdfPage, id: string): Promise<DecodedPicture | null> {
  const objects = id.startsWith('g_') ? page.commonObjs : page.objs;
  return new Promise((resolve) => void objects.get(id, resolve));
}

const OPAQUE = 250;

/** Of those that are painted after a text. The others needn't be decoded for it. */
export async function opaquePicturesOf(
  page: PdfPage,
  { OPS, ImageKind }: PdfLibrary,
): Promise<ReadonlySet<string>> {
  const { fnArray, argsArray } = await page.getOperatorList();
  const ids = new Set<string>();
  let hasText = false;
  for (const [index, operator] of fnArray.entries()) {
    hasText ||= operator === OPS.showText || operator === OPS.showSpacedText;
    if (hasText && operator === OPS.paintImageXObject) ids.add(argsArray[index][0]);
  }
  const opaque = new Set<string>();
  for (const id of ids) {
    const { kind, data } = (await decodedPictureOf(page, id)) ?? {};
    if (kind && (kind !== ImageKind.RGBA_32BPP || (data && isOpaque(data)))) opaque.add(id);
  }
  return opaque;
}

function isOpaque(pixels: Uint8Array | Uint8ClampedArray): boolean {
  for (let at = 3; at < pixels.length; at += 4) if (pixels[at] < OPAQUE) return false;
  return true;
}
