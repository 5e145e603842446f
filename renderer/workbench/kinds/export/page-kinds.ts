// PDF files and pictures leave with their masks painted in: a finding is masked by its boxes, not by its text. In the
// text copies of their pages it is masked by both.
import { approvedConflictOf } from '#renderer/review/model/entities/conflicts/page-conflicts.ts';
import {
  entityPageNumber,
  listPdfUnlocatedEntities,
  type UnlocatedEntity,
} from '#renderer/review/model/entities/pages/unlocated.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { maskedPageEntities } from '#renderer/review/pages/findings/masked-entities.ts';
import { boxesOnPages } from '#renderer/review/pages/findings/page-entity.ts';
import {
  isApproximateFallbackBox,
  leftBoxesOf,
  withPageBoxes,
} from '#renderer/review/pages/geometry/entity-boxes.ts';
import type { PageReviewDraft } from '#renderer/review/pages/page-review-contract.ts';
import { hasSourceWatermarks } from '#renderer/workbench/documents/page-reading.ts';
import type { PIIMatch, PIIMatchMeta, PlaceMeta } from '#shared/entities/pii-match.ts';
import { maskShapeOf } from '#shared/geometry/mask-geometry.ts';
import { everyFieldOf, notesNamedIn } from './export-meta.ts';
import { type KindExport, keptMatchOf } from './text-kinds.ts';

/** Besides `EXPORTED_META`: what says in which space the boxes are, and how sure. */
export const PLACE_META = everyFieldOf<PlaceMeta>({
  bboxViewportScale: true,
  __bboxUnits: true,
  ocrCropWidthPts: true,
  ocrCropHeightPts: true,
  ocrTextStart: true,
  ocrTextEnd: true,
  anchorStatus: true,
  anchorReason: true,
  ocrSpanCoverage: true,
  regionAmountEvidence: true,
});

/** Tells the text of an amount that was read from a region apart from the same figure elsewhere. */
const REGION_META: (keyof PIIMatchMeta)[] = ['regionAmountBatchId', 'regionAmountSourceBbox'];

const canBePainted = (entity: ReviewEntity) =>
  boxesOnPages(entity).length > 0 && !isApproximateFallbackBox(entity);

/** Whatever the reason that a finding cannot be painted, the user has to hear of it. */
function unlocatedOf(masked: readonly ReviewEntity[]): UnlocatedEntity[] {
  const withoutPlace = (entity: ReviewEntity) => {
    const { anchorReason, forceDetectUnanchored, forceDetectPatternKey } = entity.meta;
    const meta = { anchorStatus: 'missing', anchorReason, forceDetectUnanchored, forceDetectPatternKey };
    return {
      type: entity.type,
      text: entity.text,
      original: entity.original,
      pageNumber: entity.pageNumber,
      meta,
    };
  };
  return listPdfUnlocatedEntities(
    masked.map((entity) => (canBePainted(entity) ? entity : withoutPlace(entity))),
  );
}

function withPlace(match: PIIMatch, entity: ReviewEntity): PIIMatch {
  const bboxes = boxesOnPages(entity).map((box) => ({ ...box, shape: maskShapeOf(box, entity.meta) }));
  return {
    ...match,
    position: { start: Math.max(0, entity.startOffset), end: Math.max(0, entity.endOffset) },
    pageNumber: bboxes[0].pageNumber,
    meta: { ...match.meta, ...notesNamedIn(PLACE_META, entity.meta), bbox: bboxes[0], bboxes },
  };
}

/** The places that the user took the mask from, without a text. Each on its own: between two of them it may still lie. */
function leftPlaces(entity: ReviewEntity): PIIMatch[] {
  return leftBoxesOf(entity).map((box) => {
    const left = withPageBoxes({ ...entity, text: '', meta: {} }, [box]);
    return withPlace(keptMatchOf(left), left);
  });
}

const keptInText = (unmasked: readonly ReviewEntity[]) =>
  unmasked.map((entity) => withPlaceInText(keptMatchOf(entity), entity));

export const IMAGE_EXPORT: KindExport<PageReviewDraft> = {
  paintsMasks: true,
  replacesByText: false,
  reviewedText: (item) => ({ text: item.documentText, markdown: null, pictures: [] }),
  findings: (draft) => draft.entities,
  select(live, _reviewed, { deletedPageNumbers }) {
    const { entities } = maskedPageEntities(live, { deletedPageNumbers });
    return { masked: entities.filter(canBePainted), unlocated: unlocatedOf(entities) };
  },
  withPlace,
  keptMatches: (unmasked, all) => [...keptInText(unmasked), ...all.flatMap(leftPlaces)],
  // Masks are held against the characters on the page, of which the back end forgets those read long ago.
  requestFields: ({ canonicalDocument }) =>
    canonicalDocument ? { reviewCanonicalDocument: canonicalDocument } : {},
};

export const PDF_EXPORT: KindExport<PageReviewDraft> = {
  ...IMAGE_EXPORT,
  requestFields: (item, draft) => ({
    ...IMAGE_EXPORT.requestFields(item, draft),
    pdfType: item.pages.pdfType,
    pageRotations: draft.pageRotations,
    deletedPageNumbers: draft.deletedPageNumbers,
    removeSourceWatermarks: hasSourceWatermarks(item.pages) && !item.retainSourceWatermarks,
  }),
};

function withPlaceInText(match: PIIMatch, entity: ReviewEntity): PIIMatch {
  const { startOffset, endOffset } = entity;
  const placed = canBePainted(entity)
    ? withPlace(match, entity)
    : {
        ...match,
        position: { start: Math.max(0, startOffset), end: Math.max(0, endOffset) },
        pageNumber: entityPageNumber(entity),
        meta: { ...match.meta, ...notesNamedIn(PLACE_META, entity.meta) },
      };
  return { ...placed, meta: { ...placed.meta, ...notesNamedIn(REGION_META, entity.meta) } };
}

function asText(kind: KindExport<PageReviewDraft>): KindExport<PageReviewDraft> {
  return {
    ...kind,
    select(live, _reviewed, { deletedPageNumbers }) {
      const { entities, conflicts } = maskedPageEntities(live, { deletedPageNumbers });
      return {
        masked: entities,
        unlocated: [],
        approvedConflicts: conflicts.map(approvedConflictOf),
      };
    },
    withPlace: withPlaceInText,
    // Where a scan was placed wrongly, the text there is still the one to hide.
    keptMatches: keptInText,
  };
}

export const IMAGE_TEXT_EXPORT = asText(IMAGE_EXPORT);
export const PDF_TEXT_EXPORT = asText(PDF_EXPORT);
