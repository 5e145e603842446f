// A scanned page was measured in the pixels of its picture, what the user draws on it in points. Findings of the text
// recognition tell how fine the picture was. Where there are none, the file itself knows the size of its pages.

import { PICTURE_SPACE } from '#main/markdown/copy/review/match-boxes.ts';
import { askPdf } from '#main/pdf/library/pdf-document.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { matchPageNumbers } from '#shared/geometry/mask-geometry.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';

export async function withPageSizes(
  matches: PIIMatch[],
  document: CanonicalDocumentSidecar | undefined,
  pdf: Uint8Array,
): Promise<PIIMatch[]> {
  const scanned = new Set(
    document?.units.flatMap(({ anchors }) =>
      anchors.flatMap(({ coordinateSpace, pageNumber }) =>
        coordinateSpace === PICTURE_SPACE ? pageNumber : [],
      ),
    ),
  );
  const pageOf = (match: PIIMatch) => (match.meta?.ocrCropWidthPts ? undefined : matchPageNumbers(match)[0]);
  const wanted = new Set(matches.map(pageOf).filter((page) => page !== undefined && scanned.has(page)));
  if (wanted.size === 0) return matches;
  const sizes = await askPdf(pdf, async (file) => {
    const pages = [...wanted].filter((page) => page! <= file.numPages);
    return new Map(
      await Promise.all(
        pages.map(async (page) => [page, (await file.getPage(page!)).getViewport({ scale: 1 })] as const),
      ),
    );
  });
  return matches.map((match) => {
    const size = sizes.get(pageOf(match));
    if (!size) return match;
    return { ...match, meta: { ...match.meta, ocrCropWidthPts: size.width, ocrCropHeightPts: size.height } };
  });
}
