import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { groupBy } from '#shared/group-by.ts';
import type { OcrCachePage } from '#shared/ocr-cache-pages.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { recognizedUnits } from '#shared/pdf/packed-units.ts';

const pagesOfDocuments = new WeakMap<CanonicalDocumentSidecar, readonly OcrCachePage[]>();

function pagesOf(document: CanonicalDocumentSidecar): OcrCachePage[] {
  const { pages: sizes = [] } = document;
  const read = recognizedUnits(document).filter(
    ({ structure, anchors }) => structure?.ocr && anchors[0]?.rects?.length,
  );
  return [...groupBy(read, ({ pageNumber = 1 }) => pageNumber)].map(([pageNumber, lines]) => {
    const size = sizes.find((page) => page.pageNumber === pageNumber);
    const { pageWidth = size?.width ?? 0, pageHeight = size?.height ?? 0 } = lines[0].structure!.ocr!;
    return {
      ...{ pageNumber, pageWidth, pageHeight },
      lines: lines.map(({ text, quality, structure, anchors }) => ({
        ...{ text, confidence: quality?.confidence, bbox: anchors[0].rects![0] },
        charBoxes: structure!.ocr!.charBoxes,
      })),
    };
  });
}

/** What was recognised, for when the back end no longer has it: it keeps some documents only, and none that was saved. */
export function keptOcrPagesOf({ pages, canonicalDocument }: BatchItem): readonly OcrCachePage[] {
  if (pages.cachePages.length > 0 || !canonicalDocument) return pages.cachePages;
  const known = pagesOfDocuments.get(canonicalDocument) ?? pagesOf(canonicalDocument);
  pagesOfDocuments.set(canonicalDocument, known);
  return known;
}
