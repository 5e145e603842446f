// The masked text of a PDF for other formats than Markdown.

import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { splitUnitsAtColumns } from '../layout/column-units.ts';
import { layoutItemsFromUnits } from '../layout/layout-items.ts';
import { pageNumberNoiseUnitIds } from '../layout/page-number-noise.ts';
import { withReadingPlaces } from '../layout/reading-places.ts';
import { buildSensitiveBoundaryIndex } from '../layout/sensitive-boundary.ts';
import type { CanonicalSanitization } from '../records/sanitization.ts';
import { readBlock } from '../renderers/canonical/read-blocks.ts';
import { plainTextOf } from '../renderers/safe-flat/visual-page-texts.ts';
import { type MaskedDocument, maskDocument, readLayout } from './masked-document.ts';

/**
 * Keeps the sanitization beside the text, so that a caller can still see how the masking went.
 */
export interface MaskedText {
  sanitization: CanonicalSanitization;
  /** Paragraphs with an empty line between them. */
  text: string;
}

export function maskPdfText(
  text: string,
  document: CanonicalDocumentSidecar,
  matches: PIIMatch[],
): MaskedText {
  // No cell finder is passed, so the default finds no cells and lines are split only at wide gaps.
  const canonicalDocument = withReadingPlaces(splitUnitsAtColumns(document));
  // The layout is read from the same split document that is masked, so the ids of both agree. No
  // page labels are given, which leads readLayout to the layout for pages other than Word's.
  const masked = maskDocument({
    sourceKind: 'mixed-pdf',
    fileName: 'review.pdf',
    originalText: text,
    canonicalDocument,
    matches,
    structureLayout: readLayout(canonicalDocument),
  });
  // Two lines may look alike only once they are masked.
  const noise = pageNumberNoiseUnitIds(canonicalDocument);
  return { sanitization: masked.sanitization, text: paragraphsOf(masked, noise).join('\n\n') };
}

/**
 * Goes through the blocks in the order of the layout, reads each from the masked units and turns
 * what it gets into plain text.
 */
function paragraphsOf({ sanitization, layout }: MaskedDocument, noise: ReadonlySet<string>): string[] {
  const items = layoutItemsFromUnits(sanitization.document);
  // The originals of the operations feed the boundary index, although the items themselves come
  // from the masked document.
  const source = {
    itemsByUnitId: new Map(items.map((item) => [item.unitId, item])),
    index: buildSensitiveBoundaryIndex(sanitization.operations.map(({ original }) => original)),
    literalBlockIds: new Set<string>(),
    // The reader reports list markers through this callback; nothing here needs them.
    onListMarker: () => undefined,
  };
  // A block goes only if all its units are noise, so one with a page number and a real line stays.
  // A block without units goes too, as every() is true for it. Blocks that can't be read and blank
  // paragraphs are dropped, so they leave no extra empty lines.
  return layout
    .filter(({ unitIds }) => !unitIds.every((id) => noise.has(id)))
    .flatMap((block) => readBlock(block, source) ?? [])
    .map(plainTextOf)
    .filter((paragraph) => paragraph.trim() !== '');
}
