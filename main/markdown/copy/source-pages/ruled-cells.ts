// Which texts of a PDF stand in one table cell, by the lines that are drawn around it. The text layer alone doesn't tell:
// beside a cell of two lines, the single line of its neighbour stands between them.

import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import { askPdf } from '#main/pdf/library/pdf-document.ts';
import { loadPdfLibrary, type PdfDocument } from '#main/pdf/library/pdf-library.ts';
import {
  extractVectorTableHints,
  pickVectorTableCell,
  type VectorTableHint,
} from '#main/pdf/ruled-tables/table-hints.ts';
import { isAbortError, throwIfAborted } from '#shared/abort-error.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { CellFinder } from '../layout/column-units.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';

/** In points; a page that the user turned has another size. */
const SAME_SIZE = 1;

type RuledPages = Map<number, VectorTableHint[]>;

/** Finds nothing where the file can't be read: the copy is whole without it. */
export async function ruledCellsOf({
  sourceKind,
  sourceBuffer,
  canonicalDocument,
  signal,
}: MarkdownExportRequest): Promise<CellFinder> {
  const pages = sourceKind.endsWith('-pdf') && canonicalDocument ? textPagesOf(canonicalDocument) : [];
  const ruled: RuledPages = new Map();
  if (sourceBuffer && pages.length > 0) {
    try {
      await askPdf(sourceBuffer, (pdf) => readPages(pdf, pages, ruled, signal));
    } catch (error) {
      if (isAbortError(error)) throw error;
    }
  }
  return (pageNumber, place) => pickVectorTableCell(place, ruled.get(pageNumber) ?? []);
}

type TextPage = NonNullable<CanonicalDocumentSidecar['pages']>[number];

/** Those with a text layer: on a scan, the lines belong to the picture. */
function textPagesOf({ units, pages = [] }: CanonicalDocumentSidecar): TextPage[] {
  const native = units.filter(({ quality }) => quality?.source === 'native_text');
  const pageNumbers = new Set(native.map(canonicalUnitPageNumber));
  return pages.filter(({ pageNumber }) => pageNumbers.has(pageNumber));
}

async function readPages(
  pdf: PdfDocument,
  pages: readonly TextPage[],
  ruled: RuledPages,
  signal: AbortSignal | undefined,
): Promise<void> {
  const library = await loadPdfLibrary();
  for (const { pageNumber, width = 0, height = 0 } of pages) {
    throwIfAborted(signal);
    const page = await pdf.getPage(pageNumber);
    const size = page.getViewport({ scale: 1 });
    const isUpright =
      Math.abs(size.width - width) <= SAME_SIZE && Math.abs(size.height - height) <= SAME_SIZE;
    if (isUpright) ruled.set(pageNumber, await extractVectorTableHints(page, library));
    page.cleanup();
  }
}
