import type { PlacedBox, Size } from '#shared/geometry/boxes.ts';
import { sleep } from '#shared/sleep.ts';
import { askOfPages } from '../search/ask-of-pages.ts';
import type { OcrSource } from '../surface-contract.ts';

const PATIENCE_MS = 5000;

/** What the recognised page holds inside a box. Nothing when that fails or takes long: the user can type it. */
export async function readRegion(
  source: OcrSource,
  { pageNumber, x, y, width, height }: PlacedBox,
  page: Size,
): Promise<string | undefined> {
  const region = {
    pageNumber,
    canvasX: Math.max(0, x),
    canvasY: Math.max(0, y),
    canvasW: width,
    canvasH: height,
    canvasWidth: page.width,
    canvasHeight: page.height,
  };
  const request = askOfPages(source, (pages) =>
    window.ipc?.invoke('image-review:ocr-region', { ...pages, ...region }),
  );
  const answer = await Promise.race([request, sleep(PATIENCE_MS)]).catch(() => undefined);
  return answer?.success ? answer.text : undefined;
}
