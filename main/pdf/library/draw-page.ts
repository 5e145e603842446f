import type { SKRSContext2D } from '@napi-rs/canvas';
import { watermarkOperatorFilter } from '#shared/geometry/mask-geometry.ts';
import type { PdfPage } from './pdf-library.ts';

interface Transport {
  getRenderingIntent(
    intent: unknown,
    annotationMode?: unknown,
    storage?: unknown,
    isEditing?: unknown,
    isOperatorList?: boolean,
  ): unknown;
}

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
  await (operationsFilter ? withOperatorsAsListed(page, start) : start()).promise;
}

/**
 * For drawing, the library folds runs of similar operators into fewer, so a place in the list that it handed out
 * would name another operator: text of the document would vanish and the watermark stay. It has no public switch
 * for that, but doesn't fold for the intent under which it makes that list.
 */
function withOperatorsAsListed<T>(page: PdfPage, start: () => T): T {
  const transport = page._transport as Transport;
  const original = transport.getRenderingIntent;
  transport.getRenderingIntent = (intent, annotationMode, storage, isEditing) =>
    original.call(transport, intent, annotationMode, storage, isEditing, true);
  try {
    return start();
  } finally {
    transport.getRenderingIntent = original;
  }
}
