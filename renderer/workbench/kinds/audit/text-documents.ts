// Word and Markdown documents: places are stretches of the text, or lines that were read in a picture.
import { docxImageOcrNotice } from '#renderer/review/components/audit/audit-text.ts';
import { isSameAuditText } from '#renderer/review/model/entities/audit-text.ts';
import { containsEntity, isSameType } from '#renderer/review/model/entities/conflicts/nesting.ts';
import { isPictureEntity } from '#renderer/review/model/entities/entity-identity.ts';
import {
  applyOcrTextCorrection,
  distinctCorrectionTexts,
  getEffectiveEntityText,
} from '#renderer/review/model/entities/ocr-correction.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { asRejected } from '#renderer/review/screen/review-state.ts';
import type { OcrTextCorrectionRequest } from '#renderer/review/screen/view-contract.ts';
import { boxOfTextInLine } from '#renderer/views/document-review/docx-preview/pictures/ocr-boxes.ts';
import { planDocumentOcrTextCorrection } from '#renderer/views/document-review/findings/correction-plan.ts';
import { isLeftOut } from '#renderer/views/document-review/findings/markdown-coordinates.ts';
import {
  absorbSelectionOverlaps,
  idStamp,
  missedFinding,
  type PictureMatch,
  pictureSpotOf,
  spotAt,
} from '#renderer/views/document-review/findings/missed-findings.ts';
import {
  getRenderableEntities,
  pruneRedundantEntities,
} from '#renderer/views/document-review/findings/renderable.ts';
import type { ReviewedText } from '#renderer/views/document-review/findings/reviewed-text.ts';
import {
  buildEntityTextAuditCoverageIndex,
  collectEntityTextAuditMatches,
  collectPictureMatches,
  type EntityTextAuditMatch,
  findEntityTextAuditCoveringEntity,
  readableTextOf,
} from '#renderer/views/document-review/findings/text-audit.ts';
import { withoutOverlaps } from '#renderer/views/document-review/findings/text-matches.ts';
import { canStayAlone, unmarkedPlacesOf } from '#renderer/views/document-review/findings/unmarked-places.ts';
import type { TextReviewDraft } from '#renderer/views/document-review/review-contract.ts';
import type { DrawnPictureRegion } from '#renderer/views/document-review/surface-contract.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import type { KindExport } from '#renderer/workbench/kinds/export/text-kinds.ts';
import type { FoundText } from '#shared/entities/sought-texts.ts';
import { boxOverlapRatio, intersectionArea, isSameRect } from '#shared/geometry/box-math.ts';
import { groupBy } from '#shared/group-by.ts';
import {
  type DocumentAudit,
  type OpenPlace,
  oneByOne,
  type PlacesToAdd,
  type TextAuditPlace,
} from './document-audit.ts';
import { splitExempted } from './masked-or-exempted.ts';

/**
 * A box drawn on a picture counts as lying over a read text only above this overlap ratio; exactly
 * 0.4 still leaves the place open.
 */
const SAME_PLACE_FROM = 0.4;
const DELETED_NOTE = '项目内全部删除';
/**
 * Picked by the request's `origin` first, then by whether the new finding lies in the text or in a
 * picture.
 */
const NOTES = {
  add: { text: '项目面板补录', picture: '项目面板图片OCR补录' },
  audit: { text: '项目全文审计补录', picture: '项目全文审计图片OCR补录' },
};

/**
 * What `textDocumentAudit` needs to know of a kind. Searching and planning read
 * `kind.findings(draft)`, while additions go through `entitiesOf` and `withEntities`, so these two
 * must read and write the same list.
 */
interface TextKind {
  kind: KindExport<TextReviewDraft>;
  /**
   * Becomes the `source` of places in the text; places in pictures get 'docx_image_ocr' whatever
   * the kind.
   */
  source: 'docx_text' | 'markdown_text';
  /** Why the document can't be searched at all, or the empty text. */
  unreadable(item: BatchItem): string;
  /** The list under review, and the draft that holds it. */
  entitiesOf(item: BatchItem, draft: TextReviewDraft): readonly ReviewEntity[];
  withEntities(draft: TextReviewDraft, entities: readonly ReviewEntity[]): TextReviewDraft;
}

/**
 * 'same' means that the place is already settled for this text and type, so nothing is added
 * there. 'other' means that a different finding holds it: this counts as a conflict in
 * `planCorrection`, but doesn't by itself stop `findingsFor`. undefined leaves the place open.
 */
type Covering = { kind: 'same' | 'other'; entity: ReviewEntity } | undefined;

/**
 * `occurrence` tells equal texts in one line apart. The line may give no box, which both callers
 * treat as not being hit.
 */
function boxOf({ pictures }: ReviewedText, { imageIndex, lineIndex, text, occurrence }: PictureMatch) {
  return boxOfTextInLine(pictures[imageIndex].lines[lineIndex], text, occurrence);
}

/** What the user drew on a picture covers by its box, not by the line that it lies on. */
function drawnOver(
  match: EntityTextAuditMatch,
  document: ReviewedText,
  entities: readonly ReviewEntity[],
): ReviewEntity | undefined {
  const box = match.source === 'image_ocr' && boxOf(document, match);
  if (!box) return undefined;
  return entities.find(
    ({ meta }) =>
      meta.imageBbox &&
      meta.imagePath === match.imagePath &&
      boxOverlapRatio(box, meta.imageBbox) > SAME_PLACE_FROM,
  );
}

/** `reachesByText`: a finding masks its text at all other places, too, which carry no mark. */
function coverFinder(entities: readonly ReviewEntity[], document: ReviewedText, reachesByText = false) {
  // Exempted findings get an index of their own, because they cover less than masked ones: they
  // count only where text and type are the same.
  const { maskable, exempted } = splitExempted(entities, document.text);
  const masked = getRenderableEntities(maskable, document).entities;
  const beside = reachesByText ? unmarkedPlacesOf(masked, entities, document.text).echoes : [];
  const index = buildEntityTextAuditCoverageIndex([...masked, ...beside]);
  const exemptedIndex = buildEntityTextAuditCoverageIndex(exempted);
  return {
    index,
    // Asks in a fixed order: the marks and, if wanted, their echoes, then the boxes drawn on
    // pictures, then the exempted findings. The first answer wins, so an exempted finding never
    // hides a mark at the same place.
    coveringOf(match: EntityTextAuditMatch, type: string, text: string): Covering {
      const covering = findEntityTextAuditCoveringEntity(match, type, text, index);
      if (covering) return covering;
      const drawn = drawnOver(match, document, masked);
      if (drawn) return { kind: isSameAuditText(drawn, text, type) ? 'same' : 'other', entity: drawn };
      const spared = findEntityTextAuditCoveringEntity(match, type, text, exemptedIndex);
      // An exempted finding that differs in text or type is dropped here, so the place stays open
      // and can still be masked as what is sought.
      return spared?.kind === 'same' ? spared : undefined;
    },
  };
}

/** The request doesn't name the picture. Once the region is in the list it does; before, the text under it tells. */
function drawnRegionOf(
  { source, sourceAnchor: anchor, recognizedText }: OcrTextCorrectionRequest,
  entities: readonly ReviewEntity[],
  document: ReviewedText,
): Pick<DrawnPictureRegion, 'imagePath' | 'bbox'> | undefined {
  if (source !== 'manual-draw' || !anchor) return undefined;
  // The box has to be the same rectangle as the anchor. With several such findings the last in the
  // list wins, and additions are appended at the end.
  const isAnchor = ({ meta: { imageBbox: box } }: ReviewEntity) => !!box && isSameRect(box, anchor);
  const isUnder = (match: PictureMatch) => {
    const box = boxOf(document, match);
    return !!box && intersectionArea(box, anchor) > 0;
  };
  const imagePath =
    entities.findLast(isAnchor)?.meta.imagePath ??
    collectPictureMatches(document, recognizedText).find(isUnder)?.imagePath;
  return imagePath ? { imagePath, bbox: anchor } : undefined;
}

export function textDocumentAudit({
  kind,
  source,
  unreadable,
  entitiesOf,
  withEntities,
}: TextKind): DocumentAudit<TextReviewDraft, TextAuditPlace> {
  const placeOf = (match: EntityTextAuditMatch): TextAuditPlace =>
    match.source === 'text'
      ? { id: `text:${match.start}:${match.end}`, source, match }
      : {
          id: `image:${match.imageIndex}:${match.lineIndex}:${match.offset}`,
          source: 'docx_image_ocr',
          match,
        };

  const find: DocumentAudit<TextReviewDraft, TextAuditPlace>['find'] = async (
    item,
    draft,
    { text, type },
  ) => {
    const reason = unreadable(item);
    if (reason) return { places: [], gaps: [reason] };
    const document = kind.reviewedText(item);
    const matches = collectEntityTextAuditMatches(document, text);
    // Most texts of a project stand in few of its documents.
    const covers = matches.length > 0 ? coverFinder(kind.findings(draft), document) : null;
    const places = matches.map((match): TextAuditPlace => {
      const covering = covers?.coveringOf(match, type, text);
      // The `covering` key is absent at an open place; `planCorrection` tests for that to sort
      // places into missed and conflicting.
      return {
        ...placeOf(match),
        ...(covering && {
          covering: {
            kind: covering.kind,
            entityId: covering.entity.id,
            entityText: getEffectiveEntityText(covering.entity),
            entityType: covering.entity.type,
          },
        }),
      };
    });
    const { docxImageScan: scan, ocrImageInfos } = item;
    // Pictures are reported as a gap only while nothing at all has been read from them: a single
    // entry in `ocrImageInfos` is enough to silence it. The places found in the text are returned
    // along with the gap.
    const hasUnread =
      scan.count > 0 && !scan.recognized && scan.status !== 'done' && ocrImageInfos.length === 0;
    return { places, gaps: hasUnread ? [docxImageOcrNotice(scan)] : [] };
  };

  // Turns places into findings for `addTo`. Places in the text are freed of overlaps among
  // themselves first; those in pictures are only checked against what covers them.
  function findingsFor(
    { places, text, type, origin, correction }: PlacesToAdd<TextAuditPlace>,
    entities: readonly ReviewEntity[],
    document: ReviewedText,
  ): ReviewEntity[] {
    // Coverage is worked out from the list being added to, not taken from the places, whose
    // `covering` tells only how things stood when they were found.
    const { index, coveringOf } = coverFinder(entities, document);
    // One stamp serves the whole call, so the ids differ only by the position behind it: the start
    // in the text, or picture, line and offset.
    const stamp = idStamp();
    const matches = places.map(({ match }) => match);
    const inText = withoutOverlaps(matches.filter((match) => match.source === 'text')).flatMap((match) => {
      const spot = spotAt(document, match);
      if (!spot || coveringOf(match, type, text)?.kind === 'same') return [];
      const id = `entity-project-${origin}-${stamp}-${match.start}`;
      const added = missedFinding(id, spot, type, NOTES[origin].text);
      // A longer finding of the same type makes the new one needless, though `coveringOf` may not
      // call it 'same'. With a finding from 3 to 10, a new one of its type from 5 to 8 is dropped;
      // one of another type is still added, and `absorbSelectionOverlaps` then deals with the
      // overlap.
      const around = [...index.inText.overlapping(match)];
      return around.some(({ entity }) => isSameType(entity, added) && containsEntity(entity, added))
        ? []
        : added;
    });
    const inPictures = matches
      .filter((match) => match.source === 'image_ocr')
      .filter((match) => coveringOf(match, type, text)?.kind !== 'same')
      .map((match) => {
        const id = `entity-project-${origin}-img-${stamp}-${match.imageIndex}-${match.lineIndex}-${match.offset}`;
        return missedFinding(id, pictureSpotOf(match), type, NOTES[origin].picture);
      });
    const added = [...inText, ...inPictures];
    if (!correction) return added;
    return added.map((entity) => {
      // A picture is covered where it writes what was read.
      const recognizedText = isPictureEntity(entity) ? entity.text : correction.recognizedText;
      return applyOcrTextCorrection(entity, { ...correction, recognizedText });
    });
  }

  return {
    find,

    async read(item, draft) {
      const reason = unreadable(item);
      if (reason)
        return { text: '', masksByText: false, openPlaces: async () => ({ places: [], gaps: [reason] }) };
      const document = kind.reviewedText(item);
      const { markdown, pictures } = document;
      const shown = readableTextOf(document);
      // The order matters: the readable text comes first and the picture lines follow, so that
      // `openPlaces` can tell from an offset where a find lies. With 10 characters of readable
      // text, the first picture line starts at 11, after the line break.
      const text = [shown.text, ...pictures.flatMap(({ lines }) => lines.map((line) => line.text))].join(
        '\n',
      );
      return {
        text,
        masksByText: kind.replacesByText,
        async openPlaces(found) {
          if (found.length === 0) return { places: [], gaps: [] };
          const marked = coverFinder(kind.findings(draft), document);
          // Built at the first place without a mark and then kept for the rest, since following
          // every finding to its other places is extra work that a fully marked document doesn't
          // need.
          let reached: typeof marked | undefined;
          const isReached = (match: EntityTextAuditMatch, type: string, text: string) => {
            if (!kind.replacesByText) return false;
            reached ??= coverFinder(kind.findings(draft), document, true);
            return !!reached.coveringOf(match, type, text);
          };
          // A marked place is never open, and one that no finding reaches is. A place that is
          // masked only because its text is masked elsewhere is offered with `isReached`, provided
          // that it lies in the text and `canStayAlone` agrees; in a picture it is left out.
          const openAt = (match: EntityTextAuditMatch, one: FoundText): OpenPlace<TextAuditPlace>[] => {
            const { type, text } = one.sought;
            if (marked.coveringOf(match, type, text)) return [];
            const open = { found: one, place: placeOf(match) };
            if (!isReached(match, type, text)) return [open];
            return match.source === 'text' && canStayAlone(document.text, match)
              ? [{ ...open, isReached: true }]
              : [];
          };
          // A find that ends at or before the end of the readable text lies in it; one that ends
          // later is looked up in the pictures by its wording.
          const isInText = ({ end }: FoundText) => end <= shown.text.length;
          const inText = found.filter(isInText).flatMap((one) => {
            // Offsets in the readable text aren't offsets in the document, so they are translated
            // before coverage or left-out Markdown is checked.
            const match = { ...shown.inDocument(one), source: 'text' as const };
            const isKept = !markdown || !isLeftOut(markdown, match);
            return isKept ? openAt(match, one) : [];
          });
          // Picture finds are grouped by their wording and only the first of each group is used,
          // because `collectPictureMatches` already returns every place with that wording. A name
          // read three times in pictures thus gives three places, not nine.
          const written = groupBy(
            found.filter((one) => !isInText(one)),
            ({ start, end }) => text.slice(start, end),
          );
          const inPictures = [...written].flatMap(([form, [one]]) =>
            collectPictureMatches(document, form).flatMap((match) => openAt(match, one)),
          );
          return { places: [...inText, ...inPictures], gaps: [] };
        },
      };
    },

    prepareAdditions: oneByOne(async (item, request) => ({
      // Works on the draft handed in at that moment. Existing findings give way to the new ones
      // first, then the new ones are appended, and only the joined list is pruned. When nothing is
      // left to add, the same draft object comes back.
      addTo(draft) {
        const document = kind.reviewedText(item);
        const entities = entitiesOf(item, draft);
        const added = findingsFor(request, entities, document);
        if (added.length === 0) return draft;
        const list = [...absorbSelectionOverlaps(entities, added), ...added];
        return withEntities(draft, pruneRedundantEntities(list, document));
      },
    })),

    // The findings stay in the list and are marked as rejected; those not named by `ids` keep
    // their object.
    reject: (draft, ids) => ({
      ...draft,
      entities: draft.entities.map((entity) =>
        ids.has(entity.id) ? asRejected(entity, DELETED_NOTE, 'project') : entity,
      ),
    }),

    // Sorts a correction into three groups: findings that change, places still written as misread,
    // and places that already have the correct text but no finding. It only plans; the draft isn't
    // changed.
    async planCorrection(item, draft, request, isSource) {
      const { recognizedText, correctedText, targetType: type } = request;
      const document = kind.reviewedText(item);
      const entities = kind.findings(draft);
      const drawn = isSource ? drawnRegionOf(request, entities, document) : undefined;
      const { sameEntityIds, uncoveredMatches, summary } = planDocumentOcrTextCorrection(
        // Another document may have a finding with the same id.
        { ...request, sourceEntityId: isSource ? request.sourceEntityId : undefined },
        entities,
        document,
        drawn as DrawnPictureRegion | undefined,
      );
      // A deleted box masks nothing any more, so it must not hide a misread place.
      const live = entities.filter(({ deleted }) => !deleted);
      const misread = uncoveredMatches.filter((match) => !drawnOver(match, document, live)).map(placeOf);
      const isOtherText = distinctCorrectionTexts(recognizedText, correctedText).length > 1;
      // A second search, now for the corrected text, since the plan above looked only for what was
      // read.
      const { places, gaps } = await find(item, draft, { text: correctedText, type });
      const known = new Set(misread.map(({ id }) => id));
      // The document's own text can't have been misread, but a drawn text is wanted wherever it stands.
      const others = places.filter(({ id, match }) =>
        isOtherText ? !known.has(id) : request.source === 'manual-draw' && match.source === 'text',
      );
      // Places covered by the 'same' finding show up nowhere, as nothing is left to do there. Of
      // five others with two open, one held by another finding and two settled, two are missed and
      // the conflict count rises by one.
      return {
        entityIds: sameEntityIds,
        misread,
        missed: others.filter(({ covering }) => !covering),
        conflictCount:
          summary.conflictCount + others.filter(({ covering }) => covering?.kind === 'other').length,
        gaps,
      };
    },
  };
}
