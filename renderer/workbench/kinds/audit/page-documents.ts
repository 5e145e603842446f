// PDF files and pictures: places are boxes, found in a file's own text and on the recognised pages.
import { suppressedPdfDuplicateKeys } from '#renderer/review/model/entities/conflicts/page-conflicts.ts';
import {
  applyOcrTextCorrection,
  distinctCorrectionTexts,
  getEffectiveEntityText,
  isOcrDerivedEntity,
} from '#renderer/review/model/entities/ocr-correction.ts';
import { entityPageNumber } from '#renderer/review/model/entities/pages/unlocated.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { withCopies } from '#renderer/review/pages/findings/listed-entities.ts';
import { maskedPageEntities, onKeptPages } from '#renderer/review/pages/findings/masked-entities.ts';
import { isUnlocated, pageEntitiesFrom, toPageEntity } from '#renderer/review/pages/findings/page-entity.ts';
import { remainingPageNumbers } from '#renderer/review/pages/geometry/page-numbers.ts';
import type { PageReviewDraft } from '#renderer/review/pages/page-review-contract.ts';
import { searchFormOf } from '#renderer/review/pages/search/find-hits.ts';
import { searchOcrPages } from '#renderer/review/pages/search/ocr-search.ts';
import type { MetricsByPage, TextPlace } from '#renderer/review/pages/surface-contract.ts';
import { manualEntity } from '#renderer/review/pages/tools/manual-entity.ts';
import { planDocumentOcrCorrection } from '#renderer/review/pages/tools/regions/correction-plan.ts';
import {
  type Coverage,
  classifyOccurrenceCover,
  coverageOf,
  distinctOccurrences,
  type Occurrence,
  takesAddition,
} from '#renderer/review/pages/tools/text/occurrences.ts';
import { asUserAdded } from '#renderer/review/screen/review-state.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { idStamp } from '#renderer/views/document-review/findings/missed-findings.ts';
import { collectExactTextMatches } from '#renderer/views/document-review/findings/text-matches.ts';
import { SpanIndex } from '#renderer/views/document-review/marks/span-index.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { unreadPagesOf } from '#renderer/workbench/documents/page-reading.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { holdTogether } from '#shared/entities/joint-cover.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { type FoundText, fillsItsLine } from '#shared/entities/sought-texts.ts';
import { codeOf } from '#shared/errors.ts';
import type { PlacedBox } from '#shared/geometry/boxes.ts';
import { groupBy } from '#shared/group-by.ts';
import { pageViewProps } from '../pages/page-kind.ts';
import {
  type DocumentAudit,
  type OpenPlace,
  oneByOne,
  type PageAuditPlace,
  type PlacesToAdd,
} from './document-audit.ts';
import { splitExempted } from './masked-or-exempted.ts';
import { measurePicture, type OwnText, openPdfTextLayer, type SearchedPages } from './page-texts.ts';

/**
 * Stands for both ways a picture can fail, the measuring and the search of its recognised text, so
 * the user reads one message for either.
 */
const PICTURE_FAILURE = '图片OCR缓存搜索失败';

/** Of each source its meta, the note of the user's decision, and how its ids begin. */
const ORIGINS = {
  pdf_text: {
    id: 'entity-project-text',
    note: '项目面板文本层补录',
    meta: { textSource: 'pdf_native_text', rangeAdjusted: true, textLayerBbox: true },
  },
  pdf_ocr: { id: 'entity-project-ocr', note: '项目面板 OCR 补录', meta: { textSource: 'pdf_image_ocr' } },
  image_ocr: { id: 'project-panel', note: '项目面板图片补录', meta: { userAdjusted: true } },
} as const;

/**
 * What tells a PDF from a picture. pageDocumentAudit takes one of these and does the rest alike
 * for both: search, covers, additions, rejection and correction.
 */
interface PageKind {
  /**
   * May reject: withOwnText turns that into null, and search then reports readFailure and goes on
   * with the recognised pages.
   */
  openOwnText(item: BatchItem, draft: PageReviewDraft, signal?: AbortSignal): Promise<OwnText>;
  /** For the user. */
  readFailure: string;
  /** The pages that only OCR can read; null where there are none. */
  ocrPages(item: BatchItem, searched: SearchedPages): readonly number[] | null;
  /**
   * Given by placeOf to what OCR found; a place from a file's own text gets pdf_text whatever the
   * kind. It also picks the entry of ORIGINS for a new finding.
   */
  ocrSource: 'pdf_ocr' | 'image_ocr';
  /** Nothing where none of it could have been found. */
  ocrFailureText(error: Error, item: BatchItem): string | undefined;
  /**
   * Asked by planCorrection of live findings on kept pages. A finding refused here is neither
   * corrected nor counted among its copies.
   */
  canCorrect(item: BatchItem, entity: ReviewEntity): boolean;
}

/**
 * Works out anew what hides text in this draft. Masked and exempted findings get separate
 * coverages because coveringOf treats them differently; both are laid out on the same page sizes.
 */
function coversOf(item: BatchItem, draft: PageReviewDraft, metrics: MetricsByPage) {
  const { exempted, maskable } = splitExempted(draft.entities, item.documentText);
  const { deletedPageNumbers } = draft;
  const masked = maskedPageEntities(maskable, { deletedPageNumbers }).entities;
  return { masked, coverage: coverageOf(masked, metrics), exemptedCoverage: coverageOf(exempted, metrics) };
}

/**
 * Masks are asked first, and any cover by them counts. An exempted organisation is asked only when
 * no mask covers the place.
 */
function coveringOf(
  place: TextPlace,
  wanted: TypedText,
  { coverage, exemptedCoverage }: { coverage: Coverage; exemptedCoverage: Coverage },
) {
  const covering = classifyOccurrenceCover(place, wanted, coverage);
  if (covering) return covering;
  const spared = classifyOccurrenceCover(place, wanted, exemptedCoverage);
  // Only the organisation's own text counts as known. A name that merely stands inside it is not
  // hidden by it, so that place comes back uncovered.
  return spared?.kind === 'same' ? spared : undefined;
}

/** Of what detection has found, where in the document's text. */
function maskedInText(item: BatchItem, draft: PageReviewDraft): (span: TextSpan) => boolean {
  // Exempted organisations are left out here too, so a name inside one isn't taken for masked.
  const { maskable } = splitExempted(draft.entities, item.documentText);
  // Offsets are believed only if the document's text still reads the same there. A finding without
  // offsets (below 0), or with offsets that point at other words, is skipped, and the boxes on the
  // page decide about it later.
  const isThere = ({ text, startOffset, endOffset }: ReviewEntity) =>
    startOffset >= 0 && searchFormOf(item.documentText.slice(startOffset, endOffset)) === searchFormOf(text);
  const spans = maskable.filter(isThere).map(({ startOffset: start, endOffset: end }) => ({ start, end }));
  const index = new SpanIndex(spans);
  // The overlapping masks are judged together, since two findings side by side may hide a text
  // that neither hides alone.
  return (span) => holdTogether([...index.overlapping(span)], span);
}

/**
 * Characters taken on either side before blanks and signs are dropped, so likenessOf gives at most
 * 16, or 16.5 with the half point for lone texts.
 */
const REACH = 8;
/**
 * Keeps letters and digits alone, because line breaks, blanks and punctuation may differ between
 * the page and the document's text.
 */
const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]/gu, '').toLowerCase();

/** How many characters around two places of one text agree. The page and the document's text part their lines otherwise. */
function likenessOf(a: TextSpan & { text: string }, b: TextSpan & { text: string }): number {
  // The part before the place is reversed, so on both sides index 0 is the character next to the
  // place and the comparison runs outwards.
  const around = ({ text, start, end }: TextSpan & { text: string }) => [
    [...lettersOf(text.slice(Math.max(0, start - REACH), start))].reverse(),
    [...lettersOf(text.slice(end, end + REACH))],
  ];
  // Taken once, outside the loop; its two sides stand in the same order as those of the first
  // text, before and then after.
  const others = around(b);
  // Of a page that was read from its picture only the line is known, and of a cell that holds just this text nothing.
  const areBothAlone = fillsItsLine(a.text, a) && fillsItsLine(b.text, b);
  return around(a).reduce(
    (sum, side, at) => {
      // Counts up to the first difference. For 知礼 in 由宋知礼签字 and in 李知礼签字 the side before gives 0
      // (宋 against 李) and the side after gives 2 (签字), 2 in all. Where the other side is shorter,
      // the missing character counts as a difference; an empty side gives 0.
      const differsAt = side.findIndex((character, index) => character !== others[at][index]);
      return sum + (differsAt < 0 ? side.length : differsAt);
    },
    areBothAlone ? 0.5 : 0,
  );
}

/** Which of the places in the document's text this one is. None where it is one of the others: 知礼 in 宋知礼 */
function foundAt(
  { occurrence: { within } }: PageAuditPlace,
  text: string,
  found: readonly FoundText[],
  others: readonly TextSpan[],
): FoundText | undefined {
  // Without the text around the place there is nothing to compare, so the first one found stands
  // for it.
  if (!within) return found[0];
  const likeness = ({ start, end }: TextSpan) => likenessOf(within, { text, start, end });
  // On equal likeness the earlier one stays. There is no start value, so found must not be empty;
  // openPlaces passes groups that hold at least one.
  const best = found.reduce((one, next) => (likeness(next) > likeness(one) ? next : one));
  // Only a greater likeness rules the place out; on a tie it is still reported, so that a doubtful
  // place is shown rather than lost.
  return others.some((other) => likeness(other) > likeness(best)) ? undefined : best;
}

/** One that another finding already covers as its duplicate is left out. */
function withAdded(
  draft: PageReviewDraft,
  masked: readonly ReviewEntity[],
  added: ReviewEntity[],
): PageReviewDraft {
  // The new findings are passed behind the old ones and cut off again by count, so
  // pageEntitiesFrom has to keep number and order.
  const before = draft.entities;
  const fresh = pageEntitiesFrom([...before, ...added]).slice(before.length);
  // Duplicates are sought on the pages that get something new, which spares comparing the rest of
  // the document.
  const pages = new Set(fresh.map(entityPageNumber));
  // Findings without a place on the page can't lie over another one, so they take no part.
  const neighbours = masked.filter((entity) => pages.has(entityPageNumber(entity)) && !isUnlocated(entity));
  const suppressed = suppressedPdfDuplicateKeys([...neighbours, ...fresh]);
  // Only new findings are dropped. An older one stays in the draft even if the comparison names it
  // as a duplicate.
  const kept = fresh.filter(({ id }) => !suppressed.has(id));
  // Gives back the very same draft when nothing is left to add.
  return kept.length > 0 ? { ...draft, entities: [...before, ...kept] } : draft;
}

/**
 * Builds the finding from the text as it was read and applies a correction on top of it, so the
 * entity carries both. Source decides the id prefix, the note and the meta.
 */
function findingAt(
  { source, occurrence }: PageAuditPlace,
  { text, type, correction }: PlacesToAdd<PageAuditPlace>,
  stamp: number,
  index: number,
): ReviewEntity {
  const { id: prefix, note, meta } = ORIGINS[source];
  // The stamp is shared by one request and the index counts the places that remain after
  // filtering, for example entity-project-ocr-STAMP-0 and then -1.
  const id = `${prefix}-${stamp}-${index}`;
  // 35万元 for the 350,000元 of another document
  const read = correction ? text : occurrence.recognizedText;
  const finding = manualEntity({ text: read, type }, occurrence.boxes, meta);
  const entity = asUserAdded(toPageEntity({ ...finding, id }, id), note);
  return correction ? applyOcrTextCorrection(entity, correction) : entity;
}

type PageAudit = DocumentAudit<PageReviewDraft, PageAuditPlace>;

function pageDocumentAudit(kind: PageKind): PageAudit {
  // Lends the own text to one piece of work and closes it afterwards, also when the work fails.
  // The work must return a promise and must not keep the text for later.
  async function withOwnText<Result>(
    item: BatchItem,
    draft: PageReviewDraft,
    signal: AbortSignal | undefined,
    work: (own: OwnText | null) => Promise<Result>,
  ): Promise<Result> {
    // A file that can't be opened doesn't end the audit, as its recognised pages can still be
    // searched. An abort is swallowed here as well; search throws it again.
    const own = await kind.openOwnText(item, draft, signal).catch(() => null);
    return work(own).finally(() => own?.close());
  }

  // Looks for one text in the file's own text and in the recognised pages. What couldn't be looked
  // through doesn't throw but becomes a gap beside the places that were found; only an abort ends
  // the search.
  async function search(
    item: BatchItem,
    draft: PageReviewDraft,
    { text, type }: TypedText,
    own: OwnText | null,
    signal?: AbortSignal,
  ) {
    const gaps: string[] = [];
    // The one failed page stands for the whole file: it is enough to make search report
    // readFailure.
    const unread = { metrics: knownMetrics(item), places: [], failedPages: 1, garbledPages: [] };
    const searched: SearchedPages = (await own?.search(text).catch(() => undefined)) ?? unread;
    // The catch before this hides an abort, so it is checked here before its outcome is taken for
    // an unreadable file.
    throwIfAborted(signal);
    const { metrics } = searched;
    if (searched.failedPages > 0) gaps.push(kind.readFailure);

    const kept = (pageNumber: number) => !draft.deletedPageNumbers.includes(pageNumber);
    // Null skips OCR altogether, while an empty list still asks for it but expects no particular
    // page. Deleted pages are taken out so they aren't counted as unchecked.
    const expected = kind.ocrPages(item, searched)?.filter(kept);
    let recognised: TextPlace[] = [];
    if (expected) {
      const { ocrCacheKey, keptOcrPages } = pageViewProps(item);
      const source = { fileName: item.file.name, ocrCacheKey, keptOcrPages };
      // The error is kept as a value, so the places from the file's own text survive and an abort
      // can be told from a failure.
      const answer = await searchOcrPages(source, text, metrics).catch((error: Error) => error);
      throwIfAborted(signal);
      if (answer instanceof Error) {
        const failure = kind.ocrFailureText(answer, item);
        if (failure) gaps.push(failure);
      } else {
        recognised = answer.places;
        // With pages 2, 5 and 7 expected and 2 and 7 checked, the user is told 2/3. Checked pages
        // that weren't expected don't raise the count.
        const checked = expected.filter((page) => answer.checkedPageNumbers.includes(page)).length;
        if (checked < expected.length)
          gaps.push(`PDF图片页仅检查了 ${checked}/${expected.length} 页；其余页面尚未完成OCR`);
      }
    }

    // A place marked withinNumber is dropped for an amount, since part of a longer number is a
    // different amount. Other types keep such places.
    const isAmount = normalizeEntityType(type) === 'contract_amount';
    const from = (source: Occurrence['source'], places: readonly TextPlace[]): Occurrence[] =>
      places
        .filter(({ pageNumber, withinNumber }) => kept(pageNumber) && !(isAmount && withinNumber))
        .map((place) => ({ ...place, source, recognizedText: text }));
    // One passage may be found by both ways; merged here, it is listed and added once.
    const occurrences = distinctOccurrences([...from('text', searched.places), ...from('ocr', recognised)]);
    return { occurrences, metrics, gaps };
  }

  // The id follows from source, page and rounded box corners, so a repeated search gives the same
  // place the same id: pdf_ocr on page 3 with a box at 10.4, 20.6 becomes pdf_ocr:3:10:21.
  function placeOf(occurrence: Occurrence, metrics: MetricsByPage): PageAuditPlace {
    const { pageNumber, boxes } = occurrence;
    const source = occurrence.source === 'text' ? 'pdf_text' : kind.ocrSource;
    const id = [source, pageNumber, ...boxes.flatMap(({ x, y }) => [Math.round(x), Math.round(y)])].join(':');
    // The page size travels with the place, so prepareAdditions can work out covers without
    // opening the file again.
    return { id, source, occurrence, page: metrics[pageNumber] };
  }

  // Covered places stay in the result, with the finding that covers them. Callers that want only
  // open places have to filter, as openPlaces does.
  async function findIn(
    item: BatchItem,
    draft: PageReviewDraft,
    wanted: TypedText,
    own: OwnText | null,
    signal?: AbortSignal,
  ) {
    const { occurrences, metrics, gaps } = await search(item, draft, wanted, own, signal);
    const covers = coversOf(item, draft, metrics);
    const places = occurrences.map((occurrence): PageAuditPlace => {
      const covering = coveringOf(occurrence, wanted, covers);
      if (!covering) return placeOf(occurrence, metrics);
      const { id: entityId, type: entityType } = covering.entity;
      const entityText = getEffectiveEntityText(covering.entity);
      return {
        ...placeOf(occurrence, metrics),
        covering: { kind: covering.kind, entityId, entityText, entityType },
      };
    });
    return { places, gaps };
  }

  return {
    find: (item, draft, wanted, signal) =>
      withOwnText(item, draft, signal, (own) => findIn(item, draft, wanted, own, signal)),

    async read(item, draft) {
      const { documentText, pages } = item;
      // A page's recognised text is added only where the document's text lacks it. A page without
      // any counts as the empty string, which every text includes, so it adds nothing.
      const others = pages.cachePages.flatMap(({ ocrText = '' }) =>
        documentText.includes(ocrText) ? [] : ocrText,
      );
      // The document's text must come first: the offsets of findings count from its start, and
      // maskedInText compares them with offsets in this joined text.
      const text = [documentText, ...others].join('\n');
      return {
        text,
        masksByText: false,
        async openPlaces(found) {
          const isMasked = maskedInText(item, draft);
          // A text broken over two lines is put together again, with the blanks around the break
          // removed: 宋, line break, 知礼 becomes 宋知礼.
          const writtenAt = ({ start, end }: TextSpan) => text.slice(start, end).replace(/\s*\n\s*/g, '');
          // A page is searched without blanks and case, so that one search finds the places of 宋 知礼 and of 宋知礼.
          const written = groupBy(
            found.filter((one) => !isMasked(one)),
            (one) => searchFormOf(writtenAt(one)),
          );
          // Returns before the file is opened when everything found is masked already.
          if (written.size === 0) return { places: [], gaps: [] };
          return withOwnText(item, draft, undefined, async (own) => {
            const open: OpenPlace<PageAuditPlace>[] = [];
            const unsearched = new Set<string>();
            for (const ofForm of written.values()) {
              // The spellings in a group share one search form, so the first is enough to search
              // the pages; all of them are needed below to find the rival places.
              const forms = [...new Set(ofForm.map(writtenAt))];
              const wanted = { text: forms[0], type: ofForm[0].sought.type };
              const { places, gaps } = await findIn(item, draft, wanted, own);
              // Each search of the same file may report the same gap; the set tells the user once.
              for (const gap of gaps) unsearched.add(gap);
              const known = new Set(ofForm.map(({ start }) => start));
              // Places with the same characters that weren't handed in as found, such as part of a
              // longer name. foundAt uses them to drop page places that resemble these more.
              const others = forms
                .flatMap((form) => collectExactTextMatches(text, form))
                .filter(({ start }) => !known.has(start));
              // The second check, by boxes: it catches masks whose offsets said nothing in the
              // document's text.
              for (const place of places.filter(({ covering }) => !covering)) {
                const found = foundAt(place, text, ofForm, others);
                if (found) open.push({ place, found });
              }
            }
            return { places: open, gaps: [...unsearched] };
          });
        },
      };
    },

    prepareAdditions: oneByOne(async (item, request) => {
      // Taken before addTo, so running addTo again on the same draft gives the same ids.
      const stamp = idStamp();
      const metrics = Object.fromEntries(
        request.places.map(({ occurrence, page }) => [occurrence.pageNumber, page]),
      );
      return {
        addTo(draft) {
          // Covers are worked out from the draft handed in now, as it may have gained findings
          // since the places were found.
          const covers = coversOf(item, draft, metrics);
          const added = request.places
            .filter(({ occurrence }) => {
              const cover = coveringOf(occurrence, request, covers);
              // With origin add, takesAddition may let a place through although something covers
              // it; any other origin takes uncovered places only.
              return request.origin === 'add' ? takesAddition(cover, request.text) : !cover;
            })
            .map((place, index) => findingAt(place, request, stamp, index));
          return added.length > 0 ? withAdded(draft, covers.masked, added) : draft;
        },
      };
    }),

    /** The origin stays as it is: a finding that detection made doesn't become the user's by being rejected. */
    reject: (draft, ids) => ({
      ...draft,
      entities: draft.entities.map((entity) => {
        if (!ids.has(entity.id)) return entity;
        // What the review state held before stays, and only status and note are replaced.
        const reviewState = {
          ...entity.meta.reviewState,
          status: 'rejected',
          note: '项目内全部删除',
        } as const;
        const meta = { ...entity.meta, reviewState, reviewDecisionScope: 'project' };
        // The finding is marked and not removed, so it remains in the draft while splitExempted
        // stops counting it as a mask.
        return { ...entity, deleted: true, meta };
      }),
    }),

    // Searches the text as read and the right text, then plans twice: first for the misread
    // places, then for those where the right or drawn text stands unmasked.
    async planCorrection(item, draft, request, isSource) {
      const { recognizedText, correctedText, targetType: type, source, sourceAnchor } = request;
      // If both texts count as the same, a second search would find nothing new, and the first
      // answer serves for both.
      const isOtherText = distinctCorrectionTexts(recognizedText, correctedText).length > 1;
      const [read, right] = await withOwnText(item, draft, undefined, async (own) => {
        const asRead = await search(item, draft, { text: recognizedText, type }, own);
        return [asRead, isOtherText ? await search(item, draft, { text: correctedText, type }, own) : asRead];
      });
      const { metrics } = read;
      const { coverage } = coversOf(item, draft, metrics);
      // The drawn box belongs to the document it was drawn in; in the project's other documents
      // its position means nothing.
      const drawn: PlacedBox[] = isSource && source === 'manual-draw' && sourceAnchor ? [sourceAnchor] : [];
      const situation = {
        coverage,
        drawn,
        correctable: onKeptPages(draft.entities, draft.deletedPageNumbers).filter(
          (entity) => !entity.deleted && kind.canCorrect(item, entity),
        ),
      };
      // Another document may have a finding with the same id.
      const own = { ...request, sourceEntityId: isSource ? request.sourceEntityId : undefined };
      const plan = planDocumentOcrCorrection(own, {
        ...situation,
        texts: [recognizedText],
        occurrences: read.occurrences.filter((occurrence) => occurrence.source === 'ocr'),
      });

      const covered = planDocumentOcrCorrection(own, {
        ...situation,
        texts: [recognizedText, correctedText],
        // The file's own text can't have been misread, but a drawn text is wanted wherever it stands.
        occurrences: right.occurrences.filter(
          (occurrence) => isOtherText || (source === 'manual-draw' && occurrence.source === 'text'),
        ),
      });
      const misread = plan.uncoveredMatches;
      // The filter compares objects, so distinctOccurrences has to hand back those it was given.
      // What is misread is thereby not listed again as missed.
      const missed = distinctOccurrences([...misread, ...covered.uncoveredMatches]).filter(
        (occurrence) => !misread.includes(occurrence),
      );
      const { correctable } = situation;
      // Findings that the plan names by id; their copies are added next, so that one passage
      // doesn't keep two readings.
      const chosen = correctable.filter(({ id }) => plan.sameEntityIds.has(id));
      return {
        entityIds: new Set(withCopies(chosen, correctable, false).map(({ id }) => id)),
        misread: misread.map((occurrence) => placeOf(occurrence, metrics)),
        missed: missed.map((occurrence) => placeOf(occurrence, metrics)),
        conflictCount: plan.summary.conflictCount + covered.summary.conflictCount,
        gaps: [...new Set([...read.gaps, ...right.gaps])],
      };
    },
  };
}

/** For a file that can't be opened now, the sizes that detection noted. */
export function knownMetrics({ canonicalDocument }: BatchItem): MetricsByPage {
  // A page with a missing or zero width or height is left out, as boxes can't be related to a page
  // without a size.
  const sized = (canonicalDocument?.pages ?? []).flatMap(({ pageNumber, width, height }) =>
    width && height ? [[pageNumber, { width, height }] as const] : [],
  );
  return Object.fromEntries(sized);
}

export const PDF_AUDIT = pageDocumentAudit({
  openOwnText: (item, { deletedPageNumbers }, signal) => openPdfTextLayer(item, deletedPageNumbers, signal),
  readFailure: 'PDF文本层读取失败',
  ocrPages({ pages: { pdfType, targetPages, recognizedPages, totalPages } }, { garbledPages }) {
    const isScanned = pdfType === 'scanned';
    // A scanned file without chosen pages needs all of them: with totalPages 3 that is 1, 2 and 3.
    // Otherwise the chosen pages count, whatever the file's type.
    const due = isScanned && targetPages.length === 0 ? remainingPageNumbers(totalPages) : targetPages;
    // Pages recognised earlier and pages whose own text proved garbled are added once each: chosen
    // 2, recognised 2 and garbled 5 give 2 and 5.
    const pages = [...new Set([...due, ...recognizedPages, ...garbledPages])];
    // A scanned file gets a list even if it is empty, so its OCR is still asked; another file
    // without such pages gets null and no OCR search.
    return isScanned || pages.length > 0 ? pages : null;
  },
  ocrSource: 'pdf_ocr',
  ocrFailureText: (error) =>
    codeOf(error) === 'OCR_PAGES_MISSING'
      ? 'PDF OCR数据不存在，请重新识别后检查'
      : 'PDF OCR搜索失败，图片页无法完整检查',
  canCorrect({ pages: { pdfType = 'hybrid', recognizedPages } }, entity) {
    if (!isOcrDerivedEntity(entity, { pdfType })) return false;
    // Detection gives a page's own text the same marks as recognised text; only the page tells them apart.
    const { textSource } = entity.meta;
    // In a scanned file the OCR mark is enough. Elsewhere the finding must name its text source or
    // lie on a recognised page.
    return pdfType === 'scanned' || !!textSource || recognizedPages.includes(entityPageNumber(entity));
  },
});

export const IMAGE_AUDIT = pageDocumentAudit({
  // The picture is measured once, and each search returns that same answer without places, so
  // whatever is found comes from OCR. If measuring fails, opening fails and readFailure is
  // reported.
  async openOwnText(item) {
    const nothing = { metrics: await measurePicture(item), places: [], failedPages: 0, garbledPages: [] };
    return { search: async () => nothing, close: () => {} };
  },
  readFailure: PICTURE_FAILURE,
  // Empty and not null: OCR must be asked, but there is no page count to compare.
  ocrPages: () => [],
  ocrSource: 'image_ocr',
  // All lines that were read went along with the question, so a photo may have none.
  ocrFailureText: (error, { canonicalDocument, pages }) =>
    codeOf(error) === 'OCR_PAGES_MISSING' && canonicalDocument && unreadPagesOf(pages).length === 0
      ? undefined
      : PICTURE_FAILURE,
  // No text of a picture comes from the file itself, so no finding has to be kept from correction.
  canCorrect: () => true,
});
