// Phones and scanners save a photo as a page with a point for each of its pixels: two metres wide, and far too large to be
// drawn at the usual resolution. Nothing more than the photo's own pixels can be seen on it, however large it is drawn.
import { placedOperators } from '#shared/pdf/operator-list.ts';
import { loadPdfLibrary, type PdfPage } from '../library/pdf-library.ts';

/** Pixels for a point. Scans of large sheets are finer, and a background is coarser. */
const PHOTO_DETAIL = { least: 0.5, most: 2 };
/** Of the page. A scan may come in strips. */
const PHOTO_SHARE = 0.7;
/** A photo of more pixels shows no mark that can't be told in this many. */
const PHOTO_PIXELS = 32_000_000;

/** The pixels for a point that a page needs as a photo, or nothing when its size is that of a real sheet. */
export async function photoDetailOf(page: PdfPage): Promise<number | undefined> {
  const { OPS } = await loadPdfLibrary();
  const { width, height } = page.getViewport({ scale: 1 });
  const area = width * height;
  let covered = 0;
  let finest = 0;
  for (const { args, matrix } of placedOperators(await page.getOperatorList(), OPS, ['paintImageXObject'])) {
    const [a, b, c, d] = matrix;
    const ownArea = Math.abs(a * d - b * c);
    const detail = Math.sqrt((Number(args[1]) * Number(args[2])) / ownArea);
    if (!(detail >= PHOTO_DETAIL.least && detail <= PHOTO_DETAIL.most)) continue;
    covered += ownArea;
    finest = Math.max(finest, detail);
  }
  return covered >= PHOTO_SHARE * area ? Math.min(finest, Math.sqrt(PHOTO_PIXELS / area)) : undefined;
}
