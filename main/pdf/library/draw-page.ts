import type { SKRSContext2D } from '@napi-rs/canvas';
import { watermarkOperatorFilter } from '#shared/geometry/mask-geometry.ts';
import { withOperatorsAsListed } from '#shared/pdf/listed-operators.ts';
import { catchUpOnPictures } from './large-pictures.ts';
import type { PdfPage } from './pdf-library.ts';

/**
 * Draws a page on a context of `SoftMaskCanvasFactory`.
 * @param omittedOperators Places in the page's operator list, as the page analysis names those of a watermark.
 */
export async function drawPdfPage(
  page: PdfPage,
  context: SKRSContext2D,
  viewport: ReturnType<PdfPage['getViewport']>,
  omittedOperators: readonly number[] = [],
): Promise<void> {
  const operationsFilter = watermarkOperatorFilter({ operators: omittedOperators });
  const start = () =>
    page.render({ canvas: null, canvasContext: context as never, viewport, operationsFilter });
  do await (operationsFilter ? withOperatorsAsListed(page, start) : start()).promise;
  while (await catchUpOnPictures(page));
}
