// Looks again at some pages of a PDF under review: at those that were turned, or for the seals that are missing.
// The result goes to its document, whichever is on screen by then.
import { defineStore } from 'pinia';
import { shallowReactive } from 'vue';
import type { DetectionFailure, SealCheckResult } from '#bridge/contract/detection.ts';
import { entityPageNumber } from '#renderer/review/model/entities/pages/unlocated.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import type { PageRotations } from '#renderer/review/pages/page-review-contract.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { normalizePageNumberList } from '#shared/geometry/mask-geometry.ts';
import { normalizeRotation } from '#shared/geometry/rotation.ts';
import { compactText } from '#shared/pdf/compact-text.ts';
import { type BatchItem, findingsDraftOf, pageDraftOf } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { filterToEnabledTypes } from '../documents/entity-choices.ts';
import { userTextOf } from '../documents/failure-texts.ts';
import { showToast } from '../documents/notices.ts';
import { keepOpenChecks, largePagesNoteOf } from '../documents/unchecked-parts.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { keepOcrPage, keepPdfText } from '../kinds/readers/pdf-reader.ts';
import { useEntityScope } from './entity-scope.ts';
import { useFurtherRecognition } from './further-recognition.ts';
import { dropTextsDeletedInProject } from './project-deletions.ts';
import { moveFindings } from './readers/moved-findings.ts';
import { answerOf, detectOnly, useDetectionRequests } from './requests.ts';
import { trimEntityText } from './trim-entity-text.ts';

const ROTATION_FAILURE = '旋转页重新智能识别失败';

interface RotationRequest {
  pageRotations: PageRotations;
  pageNumbers: number[];
}

function withTurnedPages(
  earlier: PageRotations,
  { pageRotations, pageNumbers }: RotationRequest,
): PageRotations {
  const turned = pageNumbers.map((page) => [page, normalizeRotation(pageRotations[page])]);
  const all: PageRotations = { ...earlier, ...Object.fromEntries(turned) };
  return Object.fromEntries(Object.entries(all).filter(([, degrees]) => degrees !== 0));
}

export const usePageRechecks = defineStore('workbench-page-rechecks', () => {
  const documents = useDocuments();
  const review = useActiveReview();
  const scope = useEntityScope();
  const requests = useDetectionRequests();
  const further = useFurtherRecognition();

  const sealStatuses = shallowReactive(new Map<BatchItem, string>());

  const viewOf = (item: BatchItem) => (item === documents.activeBatchItem ? review.view : null);
  const isBusy = (item: BatchItem) => item.detectStatus !== 'ready' || further.isRunning(item);

  async function readTurnedPages(item: BatchItem, turn: RotationRequest, signal: AbortSignal): Promise<void> {
    const { pageNumbers } = turn;
    const typeIds = scope.typeIdsFor(item);
    const request = {
      ...requests.requestFor(
        item,
        `detectOnly_pdf_rotation_${documents.isBatch ? 'batch' : 'single'}`,
        typeIds,
      ),
      pageNumbers,
      recognizedPages: item.pages.completedPages.filter((page) => !pageNumbers.includes(page)),
      manualPageRotations: turn.pageRotations,
    };
    const { desensitization } = pelno();
    const subscriptions = [
      desensitization.onPageProcessed((_, event) => {
        if (event.requestId === request.requestId) keepOcrPage(item, event);
      }),
      // All pages are read for it, which takes a while in a long document.
      desensitization.onProgress((_, { requestId, message }) => {
        if (requestId === request.requestId && message) further.showWaiting(item, message);
      }),
    ];
    const result = await detectOnly(request, signal).finally(() => {
      for (const unsubscribe of subscriptions) unsubscribe();
    });
    // A page that could not be read has no findings, and must not lose its earlier ones for that.
    if (result.pdfOcrOutcome?.failures.length) throw new Error(ROTATION_FAILURE);
    const earlierText = item.documentText;
    const found = keepPdfText(item, result, true);
    review.editFindings(item, (draft) => ({
      ...draft,
      entities: moveFindings(draft.entities, earlierText, item.canonicalDocument),
    }));
    const completedPages = normalizePageNumberList([...item.pages.completedPages, ...pageNumbers]);
    item.pages = { ...item.pages, completedPages };
    const matches = filterToEnabledTypes(found, typeIds).map(trimEntityText);
    const isTurned = (match: PIIMatch) => pageNumbers.includes(entityPageNumber(match));
    review.takeFindings(item, matches.filter(isTurned), { isFinal: true, pageNumbers });
    // Other pages may mention what could be read on these only now. What was found there before stays as it is.
    const keyOf = (page: number, text: string) => `${page}:${compactText(text)}`;
    const known = new Set(
      findingsDraftOf(item)?.entities.map((entity) => keyOf(entityPageNumber(entity), entity.text)),
    );
    const mentions = matches.filter(
      (match) => !isTurned(match) && !known.has(keyOf(entityPageNumber(match), match.original)),
    );
    review.takeFindings(item, mentions);
    dropTextsDeletedInProject(item);
    viewOf(item)?.markRotationRedetectComplete?.(turn.pageRotations);
    review.editReview(item, (draft) => {
      if (!('pageRotations' in draft)) return draft;
      return {
        ...draft,
        pageRotations: withTurnedPages(draft.pageRotations, turn),
        manualOnlyRotationPages: draft.manualOnlyRotationPages.filter((page) => !pageNumbers.includes(page)),
      };
    });
    await keepOpenChecks(item);
  }

  async function redetectRotatedPages(item: BatchItem, turn: RotationRequest): Promise<void> {
    if (isBusy(item)) {
      viewOf(item)?.markRotationRedetectFailed?.();
      return showToast('当前识别任务仍在结束，请稍后再试', 'warning');
    }
    const pages = `第 ${turn.pageNumbers.join('、')} 页`;
    further.showWaiting(item, `正在重新智能识别${pages}`);
    await further.begin(item, async (signal) => {
      try {
        await readTurnedPages(item, turn, signal);
        further.showSuccessNotice(item, `已重新智能识别${pages}`);
      } catch (error) {
        further.clearStatus(item);
        viewOf(item)?.markRotationRedetectFailed?.();
        if (!signal.aborted) showToast(userTextOf(error, ROTATION_FAILURE), 'error');
      }
    });
  }

  async function searchSeals(item: BatchItem, signal: AbortSignal): Promise<void> {
    review.syncActiveReviewIntoItem();
    const request = {
      ...requests.requestFor(item, 'seal_supplement', ['seal']),
      sealsOnly: true,
      completedSealPages: item.pages.sealProgress?.completedPageNumbers ?? [],
      excludedSealPages: pageDraftOf(item)?.deletedPageNumbers ?? [],
    };
    const { desensitization } = pelno();
    const unsubscribe = desensitization.onProgress((_, { requestId, message }) => {
      if (requestId === request.requestId && message) sealStatuses.set(item, message);
    });
    const sent = desensitization.detectOnly(request) as Promise<
      (SealCheckResult & { success: true }) | DetectionFailure
    >;
    const result = await answerOf<SealCheckResult & { success: true }>(
      request.requestId,
      sent,
      signal,
    ).finally(unsubscribe);
    item.pages = { ...item.pages, sealProgress: result.sealProgress ?? item.pages.sealProgress };
    review.takeFindings(item, result.matches);
    if (result.sealWarning) showToast(result.sealWarning, 'warning');
    else if (result.sealProgress?.status === 'complete') showToast('印章补检完成，已保留原有审查修改');
    else showToast(largePagesNoteOf(item) || '印章补检未完成，已完成页面和结果已保留', 'warning');
  }

  async function runSealSupplement(item: BatchItem): Promise<void> {
    if (isBusy(item)) return;
    sealStatuses.set(item, '正在准备印章补检');
    await further.begin(item, async (signal) => {
      try {
        await searchSeals(item, signal);
      } catch (error) {
        if (!signal.aborted) showToast(userTextOf(error, '印章补检失败'), 'error');
      } finally {
        sealStatuses.delete(item);
      }
    });
  }

  /** The view runs this check itself, but may be gone before it ends. No export starts until it has. */
  function followVisualCheck(item: BatchItem, unclaimed: Promise<readonly IncomingEntity[]>): Promise<void> {
    const taken = unclaimed.then(async (findings) => {
      if (findings.length > 0 && documents.findItemById(item.id) === item)
        review.takeFindings(item, findings);
      await keepOpenChecks(item);
      documents.markChanged(item);
    });
    if (further.isRunning(item)) return taken;
    return further.begin(item, (signal) =>
      Promise.race([
        taken,
        new Promise<void>((resolve) => signal.addEventListener('abort', () => resolve())),
      ]),
    );
  }

  const sealPropsOf = (item: BatchItem) =>
    sealStatuses.has(item) && { sealSupplementActive: true, sealSupplementStatus: sealStatuses.get(item) };

  return { redetectRotatedPages, runSealSupplement, followVisualCheck, sealPropsOf };
});
