// The review measures its boxes in points of the page or in pixels of the picture that was read. Here they come into
// the space in which the document's own lines are measured.
import { isDeepStrictEqual } from 'node:util';
import { canonicalUnitPageNumber, positivePage } from '#main/canonical/sidecar/canonical-pages.ts';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { scaleRect } from '#shared/geometry/box-math.ts';
import type { PageBox, Size } from '#shared/geometry/boxes.ts';
import { convertedBox } from '#shared/geometry/pdf-mask-geometry.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { isManualRegionMatch } from './reviewed-operations.ts';

/** Lines of pages that were read from a picture are measured in its pixels. */
export const PICTURE_SPACE = 'pdf_rendered_page';

/** 0 for a finding that stands on no page. */
export function pageOfMatch({ pageNumber, meta }: PIIMatch): number {
  return positivePage(pageNumber ?? meta.pageNumber ?? meta.bbox?.pageNumber) ?? 0;
}

export function pageBoxConverter(
  matches: readonly PIIMatch[],
  document: CanonicalDocumentSidecar,
): (match: PIIMatch) => PIIMatch {
  const sizes = pageSizes(document);
  const pixelsPerPoint = resolutionFinder(matches, document, sizes);
  return (match) => {
    const pageNumber = pageOfMatch(match);
    const page = sizes.get(pageNumber);
    if (!page || isMeasuredOn(page, match)) return match;
    return inPageSpace(match, page, pixelsPerPoint(pageNumber));
  };
}

function pageSizes({ pages = [] }: CanonicalDocumentSidecar): Map<number, Size> {
  return new Map(
    pages.flatMap(({ pageNumber, width = 0, height = 0 }) =>
      width > 0 && height > 0 ? [[pageNumber, { width, height }]] : [],
    ),
  );
}

function isMeasuredOn({ width, height }: Size, { meta }: PIIMatch): boolean {
  const isOwnPicture = !meta.bboxCoordinateSpace && !meta.verticalOffset;
  return isOwnPicture && meta.ocrImageWidth === width && meta.ocrImageHeight === height;
}

/** Answers nothing for a page that was read from a picture of which nobody knows how fine it was. */
function resolutionFinder(
  matches: readonly PIIMatch[],
  { fileType, units, pdfRegionEvidence = [] }: CanonicalDocumentSidecar,
  sizes: ReadonlyMap<number, Size>,
): (pageNumber: number) => number | undefined {
  const isRead = ({ anchors }: CanonicalSidecarUnit) =>
    anchors?.some(({ coordinateSpace }) => coordinateSpace === PICTURE_SPACE);
  const pictures = new Set(fileType === 'image' ? [] : units.filter(isRead).map(canonicalUnitPageNumber));
  const inPoints = [
    ...pdfRegionEvidence.map(({ pageNumber, pageWidth, pageHeight }) => ({
      pageNumber,
      area: pageWidth * pageHeight,
    })),
    ...matches.map((match) => {
      const { ocrCropWidthPts = 0, ocrCropHeightPts = 0 } = match.meta;
      return { pageNumber: pageOfMatch(match), area: ocrCropWidthPts * ocrCropHeightPts };
    }),
  ];
  const known = new Map<number, number>();
  for (const { pageNumber, area } of inPoints) {
    const size = sizes.get(pageNumber);
    if (size && area > 0) known.set(pageNumber, Math.sqrt((size.width * size.height) / area));
  }
  // All pages of a document are read alike.
  const [usual] = known.values();
  return (pageNumber) => (pictures.has(pageNumber) ? (known.get(pageNumber) ?? usual) : 1);
}

interface Boxes {
  bbox?: PageBox;
  bboxes?: PageBox[];
}

function inPageSpace(match: PIIMatch, page: Size, pixelsPerPoint: number | undefined): PIIMatch {
  const { meta } = match;
  const { ocrImageWidth, ocrImageHeight } = meta;
  const isInPoints = !!meta.bboxCoordinateSpace || !ocrImageWidth;
  if (isInPoints && !pixelsPerPoint) return isManualRegionMatch(match) ? withoutCertainPlace(match) : match;

  const scale = pixelsPerPoint ?? 1;
  const points = { width: page.width / scale, height: page.height / scale };
  const convert = (box: PageBox, space: PIIMatchMeta): PageBox | undefined => {
    const converted = convertedBox(box, space, points);
    return converted && { ...converted, ...scaleRect(converted, scale, scale) };
  };
  const converted = ({ bbox, bboxes }: Boxes): Boxes => ({
    ...(bbox && { bbox: convert(bbox, meta) }),
    ...(bboxes && { bboxes: bboxes.flatMap((box) => convert(box, meta) ?? []) }),
  });
  // It stays as it was read when the review brings the others into points.
  const amountBox = meta.regionAmountSourceBbox;
  const own = converted(match);
  const movedMeta: PIIMatchMeta = {
    ...meta,
    ...converted(meta),
    ...(amountBox && { regionAmountSourceBbox: convert(amountBox, { ocrImageWidth, ocrImageHeight }) }),
  };
  const moved = { ...match, ...own, meta: movedMeta };
  if (isDeepStrictEqual(moved, match)) return match;
  const { bboxCoordinateSpace: _space, verticalOffset: _offset, ...rest } = movedMeta;
  return { ...moved, meta: { ...rest, ocrImageWidth: page.width, ocrImageHeight: page.height } };
}

export function withoutCertainPlace(match: PIIMatch): PIIMatch {
  return { ...match, meta: { ...match.meta, pdfRegionCoordinatesUnresolved: true } };
}
