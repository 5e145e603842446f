// A PDF file and a picture in a review file.
import type { SealProgress } from '#bridge/contract/detection.ts';
import type { VisualType } from '#bridge/contract/visual-check.ts';
import { normalizeRepeatedImageGroups } from '#renderer/review/model/entities/pages/repeated-images.ts';
import { entityPageNumber } from '#renderer/review/model/entities/pages/unlocated.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { boxesOnPages } from '#renderer/review/pages/findings/page-entity.ts';
import type { PageReviewDraft } from '#renderer/review/pages/page-review-contract.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { exportModeFromDraft } from '#renderer/workbench/documents/export-modes.ts';
import {
  NOTHING_READ,
  type PageReading,
  UNCLEAR_PICTURE,
  UNREAD_PICTURE,
  unreadPagesOf,
} from '#renderer/workbench/documents/page-reading.ts';
import { everyFieldOf, notesNamedIn } from '#renderer/workbench/kinds/export/export-meta.ts';
import { leavesWithMarkdown, restoreMarkdownCopy } from '#renderer/workbench/kinds/export/markdown-copy.ts';
import { PLACE_META } from '#renderer/workbench/kinds/export/page-kinds.ts';
import type { StoredPageMeta } from '#shared/entities/pii-match.ts';
import { isValidRect } from '#shared/geometry/box-math.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import { maskShapeOf, normalizePageNumberList } from '#shared/geometry/mask-geometry.ts';
import { restoreOcrCachePages } from '#shared/ocr-cache-pages.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { fnv1aTextHash } from '#shared/workspace/anchors.ts';
import type { PdfOcrProgress, RecognitionProgress, WorkspaceDocument } from '#shared/workspace/documents.ts';
import type { ImageReviewBox, PdfReviewEntity } from '#shared/workspace/drafts.ts';
import {
  detectionEntity,
  envelope,
  madeOnce,
  restoredEntity,
  restoredSettings,
  storedEntity,
  storedHead,
  storedSettings,
} from './common.ts';

/** By which a later detection knows the finding again, and the review what it is. */
const PAGE_META = [
  ...PLACE_META,
  ...everyFieldOf<StoredPageMeta>({
    pdfSourceVersion: true,
    pdfSourceOccurrenceId: true,
    pdfSourceRole: true,
    pdfUserReviewed: true,
    manual: true,
    forceDetectUnanchored: true,
    forceDetectPatternKey: true,
    textAnchorStatus: true,
    bboxSource: true,
    ocrTightenedV4: true,
    regionAmountBatchId: true,
    regionAmountStatus: true,
    regionAmountSourceBbox: true,
    movedFrom: true,
  }),
];
/**
 * Both store functions write this text as a warning and both restore functions look for it, so a
 * changed value would no longer match the warning in files that were already saved.
 */
const SEALS_UNCHECKED = 'seal_manual_review_required';

/**
 * Starts from the form that storedEntity makes and puts page geometry and text offsets over it.
 * Boxes move out of the notes into fields of their own, and offsets move into the notes;
 * restoredPageEntity undoes both moves, so the two have to be changed together.
 */
function storedPageEntity(entity: ReviewEntity): PdfReviewEntity {
  const stored = storedEntity(entity);
  // The boxes are written below as fields of the finding. Left in the notes as well, they would be
  // a second copy that could disagree with the first.
  const { bbox: _box, bboxes: _boxes, ...kept } = stored.meta ?? {};
  // The named notes are spread last, so a value taken from the live finding wins over the one that
  // storedEntity kept.
  const meta = { ...kept, ...notesNamedIn(PAGE_META, entity.meta) };
  const bboxes = boxesOnPages(entity).map((box) => {
    const { x, y, width, height, pageNumber } = box;
    // Only the four measures, the page and the shape of a box are saved; whatever else a box
    // carries is dropped here.
    return { x, y, width, height, pageNumber, shape: maskShapeOf(box, entity.meta) };
  });
  const { startOffset, endOffset, original } = entity;
  // A finding without boxes gets an undefined bbox and an empty list, and storeImageDocument sorts
  // findings by that. The original is written only when it differs from the text, because
  // restoredPageEntity falls back to the text.
  return {
    ...stored,
    pageNumber: entityPageNumber(entity),
    bbox: bboxes[0],
    bboxes,
    meta: { ...meta, startOffset, endOffset, ...(original && original !== entity.text && { original }) },
  };
}

/**
 * Makes the form for the review and the form for the detection from one storedPageEntity call, so
 * both show the same boxes, page and text.
 */
const pdfFormsOf = madeOnce((entity) => {
  const stored = storedPageEntity(entity);
  // A finding without a score counts as fully certain.
  const { score = 1, startOffset, endOffset } = entity;
  // The text range is kept at zero or above and never ends before it starts: offsets of -1 and -1
  // become 0 and 0, and a start of 5 with an end of 3 becomes 5 and 5.
  const detected = detectionEntity(stored, score, {
    kind: 'pdf',
    pageNumber: stored.pageNumber,
    bboxes: stored.bboxes ?? [],
    textStart: Math.max(0, startOffset),
    textEnd: Math.max(0, startOffset, endOffset),
    textHash: fnv1aTextHash(stored.text),
  });
  return { stored, detected };
});

/** The user has to look at a finding of which only some parts have a place. */
const PARTLY_PLACED = { ocrSpanCoverage: { complete: false }, userAdjusted: false, rangeAdjusted: false };

/**
 * The way back from storedPageEntity, used for PDF findings and, through entityOfImageBox, for
 * those of a picture. Offsets and original leave the notes again, and the boxes return to them.
 */
function restoredPageEntity(stored: PdfReviewEntity): ReviewEntity {
  // In older files: all boxes of a finding, when one of them has no size.
  const { startOffset, endOffset, original, pendingMaskBboxes, ...notes } = stored.meta ?? {};
  // Anything but a list counts as no pending boxes, and boxes that are not valid rectangles are
  // left out. With one box of height 10 and one of height 0, the first alone remains.
  const pending: PageBox[] = Array.isArray(pendingMaskBboxes) ? pendingMaskBboxes.filter(isValidRect) : [];
  // PARTLY_PLACED comes after the stored notes so that it overrides them: a file that says
  // userAdjusted is true still opens with false when a pending box is left. Without pending boxes
  // the notes stay as stored.
  const entity = restoredEntity({ ...stored, meta: { ...notes, ...(pending.length > 0 && PARTLY_PLACED) } });
  // The list of boxes goes first, then the single box, then the pending ones. An empty list counts
  // as none, so a finding with an empty list and one pending box still gets its place.
  const bboxes = stored.bboxes?.length ? stored.bboxes : stored.bbox ? [stored.bbox] : pending;
  // A finding without stored offsets gets -1 for both and then has no position. A start of 0 is a
  // real place, which is why the test below is for zero or more and not for a truthy value.
  const span = { start: Number(startOffset ?? -1), end: Number(endOffset ?? -1) };
  return {
    ...entity,
    original: typeof original === 'string' ? original : stored.text,
    startOffset: span.start,
    endOffset: span.end,
    ...(span.start >= 0 && { position: span }),
    pageNumber: stored.pageNumber,
    meta: { ...entity.meta, ...(bboxes.length > 0 && { bbox: bboxes[0], bboxes }) },
  };
}

/**
 * The part of the export state that PDF files and pictures share; the caller adds the kind. The
 * mode is worked out from the whole draft, while redactPseudo repeats one of its switches.
 */
function exportStateOf(item: BatchItem, draft: PageReviewDraft) {
  return {
    mode: exportModeFromDraft(draft),
    redact: true,
    redactPseudo: draft.enablePseudonymization,
    exportMarkdown: leavesWithMarkdown(item),
    pseudonymTableName: item.pseudonymTableName,
    maskStyle: draft.maskStyle,
  };
}

/**
 * The cast checks nothing, so callers get the data as it was stored. A document without it gives
 * null, which the restore functions hand on as it is.
 */
const canonicalOf = ({ detection }: WorkspaceDocument) =>
  (detection.canonicalDocument?.data as CanonicalDocumentSidecar | undefined) ?? null;

/**
 * Tells how far reading got, in the shape that restoredReading takes apart. With 3 target pages of
 * which 1 is unread, the status is incomplete; the control state is then paused if detection is
 * ready and running otherwise.
 */
function ocrProgressOf({ pages, detectStatus }: BatchItem, updatedAt: string): PdfOcrProgress | undefined {
  const { totalPages, mode, repeatedImageGroups } = pages;
  // With no pages counted there is nothing to report, and restoredReading then starts from zero
  // pages and empty lists.
  if (totalPages === 0) return undefined;
  // Unread pages decide this, not detectStatus: a document can be ready and still be stored as
  // incomplete.
  const isDone = unreadPagesOf(pages).length === 0;
  return {
    schemaVersion: 1,
    status: isDone ? 'complete' : 'incomplete',
    controlState: isDone ? 'complete' : detectStatus === 'ready' ? 'paused' : 'running',
    mode,
    totalPages,
    targetPageNumbers: normalizePageNumberList(pages.targetPages, totalPages),
    completedPageNumbers: normalizePageNumberList(pages.completedPages, totalPages),
    recognizedPageNumbers: normalizePageNumberList(pages.recognizedPages, totalPages),
    ...(repeatedImageGroups.length > 0 && { repeatedImageGroups }),
    updatedAt,
  };
}

/**
 * Gathers the item, the draft and the recognition progress into one stored document. Lists that
 * belong to the reading are copied, so a later change of those arrays does not reach into the
 * stored form.
 */
export function storePdfDocument(
  item: BatchItem,
  draft: PageReviewDraft,
  progress: RecognitionProgress,
): WorkspaceDocument {
  const { pages } = item;
  const { selectedEntityId, pageRotations, manualOnlyRotationPages, deletedPageNumbers } = draft;
  // Mapped once, before the document is put together, so that the findings of the detection and
  // those of the review have the same order and length.
  const forms = draft.entities.map(pdfFormsOf);
  // Unread pages lower the count of processed ones: 10 targets with 3 unread give 7 of 10 and
  // force the status to incomplete. Without unread pages the status of the given progress stands.
  const unread = unreadPagesOf(pages).length;
  const targets = pages.targetPages.length;
  // When seals are deferred, uncheckedVisualTypes is written even if it is empty. That empty list
  // tells restorePdfDocument that the file speaks for itself and that the warning needs no
  // interpreting. A draft without a viewport is stored with a scale of 0, which is read back as no
  // viewport.
  return {
    ...storedHead(item),
    fileKind: 'pdf',
    sourceEntry: `documents/${item.id}/source.pdf`,
    detection: {
      documentText: item.documentText,
      entities: forms.map(({ detected }) => detected),
      bboxes: [],
      pdfType: pages.pdfType,
      pdfOcrProgress: ocrProgressOf(item, progress.updatedAt),
      ocrCachePages: [...pages.cachePages],
      canonicalDocument: envelope('canonical-document', item.canonicalDocument),
      recognitionProgress: {
        ...progress,
        ...(unread > 0 && { status: 'incomplete' }),
        processedPages: targets - unread,
        totalPages: targets || null,
        ...((pages.sealProgress?.status === 'deferred' || pages.uncheckedVisualTypes.length > 0) && {
          warnings: [SEALS_UNCHECKED],
          uncheckedVisualTypes: [...pages.uncheckedVisualTypes],
        }),
      },
    },
    review: {
      schemaVersion: 1,
      kind: 'pdf',
      selectedEntityId,
      ...storedSettings(draft),
      entities: forms.map(({ stored }) => stored),
      pageRotations,
      manualOnlyRotationPages,
      deletedPageNumbers,
      sealProgress: pages.sealProgress,
      viewport: draft.viewport ?? {
        pageNumber: 1,
        scale: NO_SCALE,
        scrollTop: 0,
        scrollLeft: 0,
        searchText: '',
      },
    },
    exportState: {
      kind: 'pdf',
      ...exportStateOf(item, draft),
      exportDocx: false,
      retainSourceWatermarks: item.retainSourceWatermarks,
    },
  };
}

/** No view has shown the document yet, and the first will choose the zoom. */
const NO_SCALE = 0;

/**
 * Turns the stored progress back into a reading. NOTHING_READ comes first and fills the fields
 * that are not set here.
 */
function restoredReading(document: WorkspaceDocument): PageReading {
  const { pdfType, pdfOcrProgress: progress, ocrCachePages } = document.detection;
  const totalPages = progress?.totalPages ?? 0;
  // Stands in when the progress names no target pages. An incomplete one with 4 pages gives 1, 2,
  // 3, 4, so the whole document counts as wanted; any other status gives an empty list.
  const everyPage = Array.from(
    { length: progress?.status === 'incomplete' ? totalPages : 0 },
    (_, at) => at + 1,
  );
  // Recognized pages fall back to the completed ones, and those to an empty list, so a file with
  // less detail still opens.
  return {
    ...NOTHING_READ,
    pdfType,
    totalPages,
    targetPages: progress?.targetPageNumbers ?? everyPage,
    completedPages: progress?.completedPageNumbers ?? [],
    recognizedPages: progress?.recognizedPageNumbers ?? progress?.completedPageNumbers ?? [],
    mode: progress?.mode,
    cachePages: restoreOcrCachePages(ocrCachePages),
    repeatedImageGroups: normalizeRepeatedImageGroups(progress?.repeatedImageGroups, totalPages),
    watermarks: canonicalOf(document)?.watermarks,
  };
}

/**
 * For an earlier file, which only warns. The search for seals tells by itself how far it got, and no mark is looked for
 * before all pages have been read.
 */
function uncheckedTypesOf(reading: PageReading, seals: SealProgress | undefined): VisualType[] {
  // Seals are not in this list because their own progress is kept beside it. Once all pages are
  // read, a finished search for seals leaves the signature as what the warning can mean, and a
  // deferred one adds nothing.
  if (unreadPagesOf(reading).length > 0) return ['signature', 'face', 'qr'];
  return seals?.status === 'complete' ? ['signature'] : [];
}

/**
 * Gives back the fields for the caller to put on the item. The choice of a Markdown copy is the
 * exception: it goes through restoreMarkdownCopy, which needs the item itself.
 */
export function restorePdfDocument(document: WorkspaceDocument, item: BatchItem): Partial<BatchItem> {
  const { detection, review, exportState } = document;
  // Both parts have to be of this kind, which also narrows their types for the lines below. The
  // check comes first so that a wrong document is refused before anything is done with the item.
  if (review.kind !== 'pdf' || exportState.kind !== 'pdf') throw new Error('不支持的脱敏审查文件类型');
  restoreMarkdownCopy(item, exportState.exportMarkdown);
  const reviewDraft: PageReviewDraft = {
    ...restoredSettings(review),
    entities: review.entities.map(restoredPageEntity),
    selectedEntityId: review.selectedEntityId,
    pageRotations: review.pageRotations,
    manualOnlyRotationPages: review.manualOnlyRotationPages,
    deletedPageNumbers: normalizePageNumberList(review.deletedPageNumbers),
    ...(review.viewport.scale > NO_SCALE && { viewport: review.viewport }),
  };
  const { warnings, uncheckedVisualTypes } = detection.recognitionProgress ?? {};
  // Only a file without the list of unchecked types is judged by its warning. An empty list is
  // still a list, so it turns this off.
  const isFlagged = !uncheckedVisualTypes && warnings?.includes(SEALS_UNCHECKED);
  // Stored seal progress wins. A flagged file without any is treated as deferred with no page
  // done, and the rest stay undefined.
  const sealProgress =
    review.sealProgress ?? (isFlagged ? { status: 'deferred', completedPageNumbers: [] } : undefined);
  const reading = restoredReading(document);
  // A stored list of unchecked types is taken as it is, even when empty; uncheckedTypesOf is asked
  // only for a flagged file. A watermark setting that is absent counts as off.
  return {
    documentText: detection.documentText ?? '',
    canonicalDocument: canonicalOf(document),
    pages: {
      ...reading,
      sealProgress,
      uncheckedVisualTypes:
        uncheckedVisualTypes ?? (isFlagged ? uncheckedTypesOf(reading, sealProgress) : []),
    },
    retainSourceWatermarks: exportState.retainSourceWatermarks === true,
    reviewDraft,
  };
}

/** Of a picture that nothing could read, or not well. */
const UNREAD_PROGRESS = { processedPages: 0, totalPages: 1 };

/**
 * Lays the first box flat into the fields of the finding and drops the page number, which
 * entityOfImageBox sets to 1 again. The list of boxes is kept only if there is more than one,
 * since a single box can be rebuilt from the flat fields.
 */
function imageBoxOf({
  type,
  pageNumber: _page,
  bbox,
  bboxes = [],
  ...stored
}: PdfReviewEntity): ImageReviewBox {
  // A deleted finding may have no box at all. It is stored with a size of 0 by 0, and
  // entityOfImageBox filters that out again.
  const { x = 0, y = 0, width = 0, height = 0, shape } = (bbox ?? {}) as Partial<PageBox>;
  return { ...stored, entityType: type, x, y, width, height, shape, ...(bboxes.length > 1 && { bboxes }) };
}

/**
 * Builds a page finding from a stored box so that restoredPageEntity can do the rest. The order of
 * the names matters: the defaults of bboxes and meta read x, y, shape and amountFuzzMeta, which
 * have to be bound before them. A box with notes of its own does not use the default for meta.
 */
function entityOfImageBox(box: ImageReviewBox, deleted: boolean): ReviewEntity {
  // An older file says no more of a deleted box than is known.
  const {
    text = '',
    entityType = 'other',
    x,
    y,
    width,
    height,
    shape,
    bboxes = [{ x, y, width, height, shape }],
    amountFuzzMeta,
    meta = { ...amountFuzzMeta, ...(box.userAdded && { manual: true }) },
    ...stored
  } = box;
  return restoredPageEntity({
    ...stored,
    text,
    meta,
    type: entityType,
    deleted,
    pageNumber: 1,
    bboxes: bboxes
      .filter((part) => part.width > 0 && part.height > 0)
      .map((part) => ({ ...part, pageNumber: 1 })),
  });
}

/**
 * Used for the source and for the size record, so that both name the same entry.
 */
const imageEntryOf = ({ id }: BatchItem) => `documents/${id}/source.image`;

/** The picture's size in pixels, which is known once it has been read. */
function imageInfosOf(item: BatchItem) {
  const [page] = item.canonicalDocument?.pages ?? [];
  // A width or height that is absent or 0 gives no record at all instead of a picture without
  // size.
  if (!page?.width || !page.height) return undefined;
  return [{ sourceEntry: imageEntryOf(item), width: page.width, height: page.height, lines: [] }];
}

/**
 * Sorts the findings into the lists that a picture review has, and derives the detection's boxes
 * from the active ones. The detection's own list of entities stays empty, as restoreImageDocument
 * rebuilds findings from the review lists.
 */
export function storeImageDocument(
  item: BatchItem,
  draft: PageReviewDraft,
  progress: RecognitionProgress,
): WorkspaceDocument {
  const entities = draft.entities.map(storedPageEntity);
  const live = entities.filter(({ deleted }) => !deleted);
  // Each finding ends up in one list: live with a box here, live without one under
  // unlocatedEntities, and deleted under deletedBBoxes whether it has a box or not.
  const activeBBoxes = live.filter(({ bbox }) => bbox).map(imageBoxOf);
  const { scale = NO_SCALE, scrollTop = 0, scrollLeft = 0 } = draft.viewport ?? {};
  return {
    ...storedHead(item),
    fileKind: 'image',
    sourceEntry: imageEntryOf(item),
    detection: {
      documentText: item.documentText,
      entities: [],
      bboxes: activeBBoxes.map(({ id, text, normalizedText = text, entityType, x, y, width, height }) => ({
        kind: 'image',
        ...{ id, text, normalizedText, entityType, confidence: 1, x, y, width, height },
      })),
      canonicalDocument: envelope('canonical-document', item.canonicalDocument),
      ocrImageInfos: imageInfosOf(item),
      recognitionProgress: {
        ...progress,
        ...(unreadPagesOf(item.pages).length > 0 && UNREAD_PROGRESS),
        ...(item.pages.uncheckedVisualTypes.length > 0 && {
          warnings: [SEALS_UNCHECKED],
          uncheckedVisualTypes: [...item.pages.uncheckedVisualTypes],
        }),
      },
    },
    review: {
      schemaVersion: 1,
      kind: 'image',
      ...storedSettings(draft),
      activeBBoxes,
      deletedBBoxes: entities.filter(({ deleted }) => deleted).map(imageBoxOf),
      selectedBBoxId: draft.selectedEntityId,
      unlocatedEntities: live.filter(({ bbox }) => !bbox).map((entity) => ({ ...entity })),
      viewport: { scale, scrollTop, scrollLeft },
    },
    exportState: { kind: 'image', ...exportStateOf(item, draft) },
  };
}

/**
 * Joins the three lists into one again: active, deleted, then unlocated. The order in the draft
 * before saving is therefore not kept across the lists.
 */
export function restoreImageDocument(document: WorkspaceDocument, item: BatchItem): Partial<BatchItem> {
  const { detection, review, exportState } = document;
  if (review.kind !== 'image' || exportState.kind !== 'image') throw new Error('不支持的脱敏审查文件类型');
  restoreMarkdownCopy(item, exportState.exportMarkdown);
  const unlocated = (review.unlocatedEntities ?? []) as unknown as PdfReviewEntity[];
  // The missing anchor is put before the stored notes, so a status that the file gives itself wins
  // over it.
  const reviewDraft: PageReviewDraft = {
    ...restoredSettings(review),
    entities: [
      ...review.activeBBoxes.map((box) => entityOfImageBox(box, false)),
      ...review.deletedBBoxes.map((box) => entityOfImageBox(box, true)),
      ...unlocated.map((stored) =>
        restoredPageEntity({ ...stored, meta: { anchorStatus: 'missing', ...stored.meta } }),
      ),
    ],
    selectedEntityId: review.selectedBBoxId,
    pageRotations: {},
    manualOnlyRotationPages: [],
    deletedPageNumbers: [],
    ...(review.viewport.scale > NO_SCALE && {
      viewport: { ...review.viewport, pageNumber: 1, searchText: '' },
    }),
  };
  // The default for the unchecked types reads the warnings bound just before it, so that order has
  // to stay. A file with the warning but no list opens with seal and signature unchecked.
  const {
    processedPages = 0,
    totalPages,
    warnings,
    uncheckedVisualTypes = warnings?.includes(SEALS_UNCHECKED) ? ['seal', 'signature'] : [],
  } = detection.recognitionProgress ?? {};
  const canonicalDocument = canonicalOf(document);
  // A picture that was not fully processed but has a canonical document counts as unclear; without
  // one it counts as unread.
  const unread = canonicalDocument ? UNCLEAR_PICTURE : UNREAD_PICTURE;
  // UNREAD_PROGRESS comes back here as 0 of 1 and selects the unread state. Without any progress
  // the comparison is 0 with 0, which selects NOTHING_READ.
  return {
    documentText: detection.documentText ?? '',
    canonicalDocument,
    pages: { ...(processedPages < (totalPages ?? 0) ? unread : NOTHING_READ), uncheckedVisualTypes },
    reviewDraft,
  };
}
