// Widens the detection of a document that is under review: by more types, or by the text in its pictures.
// Both only add; what the user has confirmed, deleted or added stays as it is.
import { defineStore } from 'pinia';
import { computed, shallowReactive } from 'vue';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import type { VisualType } from '#bridge/contract/visual-check.ts';
import { unhideEntityByType } from '#renderer/review/model/decisions/type-visibility.ts';
import { isPictureEntity } from '#renderer/review/model/entities/entity-identity.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { createAbortError, isAbortError } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isDecidedEntity, isHiddenByType, isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import { type BatchItem, type DocxImageScanState, findingsDraftOf } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import {
  type ChoiceId,
  choiceLabels,
  choiceOfType,
  choicesPresent,
  filterToEnabledTypes,
  knownChoiceIds,
  VISUAL_TYPE_IDS,
} from '../documents/entity-choices.ts';
import { showToast } from '../documents/notices.ts';
import { useSession } from '../documents/session.ts';
import { hasCheckRecord, keepOpenChecks, lacksSealCheck } from '../documents/unchecked-parts.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { getItemEntities } from '../kinds/item-facts.ts';
import { marksToCheck } from '../kinds/readers/detection-reader.ts';
import { useEntityScope } from './entity-scope.ts';
import { dropTextsDeletedInProject } from './project-deletions.ts';
import { answerOf, detectOnly, useDetectionRequests } from './requests.ts';
import { trimEntityText } from './trim-entity-text.ts';

const SUCCESS_NOTICE_MS = 3200;
/** In a Word file only the run that reads the pictures looks for these. */
const PICTURE_TYPE_IDS: readonly ChoiceId[] = ['face', 'qr_code'];

export interface AddTypeStatus {
  kind: 'loading' | 'success';
  text: string;
}

const isOfTypes = (ids: readonly ChoiceId[], { type }: { type: string }) =>
  ids.some((id) => id === choiceOfType(type));
const isTakenOut = (entity: ReviewEntity) => isHiddenByType(entity) || isRejectedEntity(entity);

function restoreTypes<Entity extends ReviewEntity>(
  entities: readonly Entity[],
  ids: readonly ChoiceId[],
): Entity[] {
  return entities.map((entity) =>
    isOfTypes(ids, entity) && isTakenOut(entity) ? unhideEntityByType(entity) : entity,
  );
}

const isUnchecked = (item: BatchItem, id: ChoiceId) =>
  id === 'seal'
    ? lacksSealCheck(item)
    : item.pages.uncheckedVisualTypes.some((type) => choiceOfType(type) === id);

function addTypeReport(restored: number, added: number, ids: readonly ChoiceId[]): string {
  const parts = [restored > 0 && `已恢复${restored}处`, added > 0 && `新增识别${added}处`].filter(Boolean);
  return parts.join('，') || `当前文档没有可恢复或新增的${choiceLabels(ids)}`;
}

export const useFurtherRecognition = defineStore('workbench-further-recognition', () => {
  const documents = useDocuments();
  const review = useActiveReview();
  const scope = useEntityScope();
  const requests = useDetectionRequests();

  /** One at a time for a document. A result goes to its document, whichever is on screen by then. */
  const running = shallowReactive(
    new Map<BatchItem, { controller: AbortController; ended: Promise<void> }>(),
  );
  const statuses = shallowReactive(new Map<BatchItem, AddTypeStatus>());

  function begin(item: BatchItem, work: (signal: AbortSignal) => Promise<void>): Promise<void> {
    const controller = new AbortController();
    const ended = work(controller.signal).finally(() => running.delete(item));
    running.set(item, { controller, ended });
    return ended;
  }

  async function abort(item: BatchItem): Promise<void> {
    const run = running.get(item);
    run?.controller.abort(createAbortError());
    await run?.ended;
  }

  function entitiesOf(item: BatchItem): readonly ReviewEntity[] {
    review.syncActiveReviewIntoItem();
    return findingsDraftOf(item)?.entities ?? [];
  }
  function liveEntitiesOf(item: BatchItem): readonly ReviewEntity[] {
    review.syncActiveReviewIntoItem();
    return getItemEntities(item);
  }

  function showSuccessNotice(item: BatchItem, text: string): void {
    const status: AddTypeStatus = { kind: 'success', text };
    statuses.set(item, status);
    setTimeout(() => statuses.get(item) === status && statuses.delete(item), SUCCESS_NOTICE_MS);
  }

  /** All that has been read is searched, the pictures of a Word file too. */
  async function detectIncrementalTypes(item: BatchItem, ids: readonly ChoiceId[], signal: AbortSignal) {
    const { count, recognized } = item.docxImageScan;
    const needsPictures = count > 0 && (recognized || ids.some((id) => PICTURE_TYPE_IDS.includes(id)));
    const matches = await (needsPictures ? searchPictures : searchDocument)(item, ids, signal);
    return matches
      .filter((match) => isOfTypes(ids, match))
      .map((match) => trimEntityText({ ...match, meta: { ...match.meta, reviewTypeAdded: true } }));
  }

  async function searchDocument(item: BatchItem, ids: readonly ChoiceId[], signal: AbortSignal) {
    const request = {
      ...requests.requestFor(item, 'detectOnly_incremental_types', ids, false),
      // Whoever reviews it knows.
      acceptsRulesAlone: item.hasOnlyRules,
    };
    const result = await detectOnly(request, signal);
    await noteMarkChecks(item, marksToCheck(request.enabledRules), result);
    return result.matches;
  }

  /** A search for marks that came to its end takes back the warning of an earlier one. */
  async function noteMarkChecks(
    item: BatchItem,
    searched: readonly VisualType[],
    { uncheckedVisualTypes = [], sealProgress }: DetectOnlyResult,
  ): Promise<void> {
    if (searched.length === 0) return;
    const others = item.pages.uncheckedVisualTypes.filter((type) => !searched.includes(type));
    const open = hasCheckRecord(item) ? searched.filter((type) => type !== 'seal') : uncheckedVisualTypes;
    item.pages = {
      ...item.pages,
      uncheckedVisualTypes: [...others, ...open],
      sealProgress: searched.includes('seal') ? sealProgress : item.pages.sealProgress,
    };
    await keepOpenChecks(item);
    documents.markChanged(item);
  }

  /** The pictures count as read afterwards, so what they hold of the types already chosen is taken too. */
  async function searchPictures(item: BatchItem, ids: readonly ChoiceId[], signal: AbortSignal) {
    const chosen = scope.typeIdsFor(item);
    const { status } = item.docxImageScan;
    try {
      const matches = await scanPictures(item, [...new Set([...chosen, ...ids])], signal);
      const others = matches.filter((match) => !isOfTypes(ids, match));
      takePictureFindings(item, others);
      return matches;
    } catch (error) {
      setScan(item, { status });
      throw error;
    }
  }

  /** What was taken out comes back at once, and all that is wanted is searched for. */
  async function addEntityTypes(item: BatchItem, types: readonly string[]): Promise<void> {
    const ids = knownChoiceIds(types);
    if (ids.length === 0) return;
    if (item.detectStatus !== 'ready' || running.has(item)) {
      return showToast(`当前${documents.isBatch ? '批量' : ''}审查状态不支持补充识别`, 'warning');
    }
    const countLive = () => liveEntitiesOf(item).filter((entity) => isOfTypes(ids, entity)).length;
    const before = countLive();
    if (entitiesOf(item).some((entity) => isTakenOut(entity) && isOfTypes(ids, entity)))
      review.editFindings(item, (draft) => ({ ...draft, entities: restoreTypes(draft.entities, ids) }));
    const restored = countLive() - before;
    statuses.set(item, { kind: 'loading', text: '新增识别中' });
    await begin(item, async (signal) => {
      try {
        const matches = await detectIncrementalTypes(item, ids, signal);
        const known = countLive();
        if (matches.length > 0) review.takeFindings(item, matches);
        const present = choicesPresent(entitiesOf(item).filter((entity) => !isTakenOut(entity)));
        scope.enableFor(
          item,
          ids.filter((id) => present.has(id)),
        );

        const added = countLive() - known;
        const unchecked = ids.filter((id) => isUnchecked(item, id));
        if (unchecked.length > 0)
          showToast(`${choiceLabels(unchecked)}自动检查未完成，请以人工检查结果为准`, 'warning');
        const checked = ids.filter((id) => !unchecked.includes(id));
        if (restored + added > 0 || checked.length > 0)
          showSuccessNotice(item, addTypeReport(restored, added, checked));
        else statuses.delete(item);
      } catch {
        statuses.delete(item);
        if (!signal.aborted) showToast('补充识别未完成，已保留当前人工审查修改；请稍后重试。', 'error');
      }
    });
  }

  /**
   * For texts that a list no longer leaves readable or masks; all else stays as it is. Answers how many were added.
   * @param replaced The ids of findings that give way to what is found, or to nothing.
   */
  async function findAgain(
    item: BatchItem,
    types: readonly string[] | 'all',
    isWanted: (match: PIIMatch) => boolean,
    stopped: AbortSignal,
    replaced: ReadonlySet<string>,
  ): Promise<number> {
    // A list names texts. What else a search finds is dropped, so that no picture may count as read for it.
    const searched = scope.searchedTypesOf(item).filter((id) => !VISUAL_TYPE_IDS.includes(id));
    const ids =
      types === 'all' ? searched : searched.filter((id) => types.some((type) => choiceOfType(type) === id));
    if (ids.length + replaced.size === 0) return 0;
    await running.get(item)?.ended.catch(() => {});
    const before = liveEntitiesOf(item).length;
    await begin(item, async (signal) => {
      const matches =
        ids.length > 0 ? await detectIncrementalTypes(item, ids, AbortSignal.any([signal, stopped])) : [];
      const wanted = matches.filter(isWanted);
      if (replaced.size > 0)
        review.editFindings(item, (draft) => ({
          ...draft,
          entities: draft.entities.filter((entity) => !replaced.has(entity.id) || isDecidedEntity(entity)),
        }));
      if (wanted.length > 0) review.takeFindings(item, wanted);
    });
    return liveEntitiesOf(item).length - before;
  }

  /** A second call while the pictures are being read cancels that. */
  async function recognizeDocxImages(item: BatchItem): Promise<void> {
    if (item.docxImageScan.status === 'running') return abort(item);
    if (item.detectStatus !== 'ready' || running.has(item)) {
      return showToast('请等待当前识别完成后再识别图片文字', 'info');
    }
    await begin(item, async (signal) => {
      try {
        const added = await readPictures(item, signal);
        const result = added > 0 ? `已补充 ${added} 条候选敏感信息，请人工复核` : '未发现新的候选敏感信息';
        // Nobody looks for these in the pictures of a Word file.
        showToast(`图片文字识别完成，${result}；图片中的印章和签名请自行查看并框选`);
      } catch (error) {
        setScan(item, { status: isAbortError(error) ? 'canceled' : 'error' });
        if (documents.findItemById(item.id) !== item) return;
        if (isAbortError(error)) return showToast('已取消图片文字辅助识别，可稍后继续尝试');
        showToast(
          documents.isBatch
            ? '这份文档的图片文字辅助识别未完成，其他文档不受影响；请人工核查图片后再试。'
            : '图片文字辅助识别未完成，正文审查不受影响；请核对图片内容后再试。',
          'error',
        );
      }
    });
  }

  function setScan(item: BatchItem, changes: Partial<DocxImageScanState>): void {
    item.docxImageScan = { ...item.docxImageScan, requestId: null, ...changes };
  }

  /** Answers the number of new findings. */
  async function readPictures(item: BatchItem, signal: AbortSignal): Promise<number> {
    const matches = await scanPictures(item, scope.typeIdsFor(item), signal);
    const before = liveEntitiesOf(item).length;
    takePictureFindings(item, matches);
    return liveEntitiesOf(item).length - before;
  }

  /** In the text beside the pictures the user has decided about some places, and those stay as they are. */
  function takePictureFindings(item: BatchItem, found: readonly PIIMatch[]): void {
    const decided = entitiesOf(item).filter((entity) => isDecidedEntity(entity) && !isPictureEntity(entity));
    const isDecided = ({ position }: PIIMatch) =>
      decided.some(({ startOffset, endOffset }) => startOffset < position.end && position.start < endOffset);
    const matches = found.filter((match) => match.meta?.region === 'image_ocr' || !isDecided(match));
    item.detectedEntities = [...item.detectedEntities, ...matches];
    review.takeFindings(item, matches);
    dropTextsDeletedInProject(item);
  }

  async function scanPictures(item: BatchItem, typeIds: readonly ChoiceId[], signal: AbortSignal) {
    const request = requests.requestFor(
      item,
      `docx_image_ocr_${documents.isBatch ? 'batch' : 'single'}`,
      typeIds,
      true,
    );
    const { requestId } = request;
    setScan(item, { status: 'running', requestId });
    const sent = pelno().desensitization.recognizeDocxImages({
      ...request,
      sessionId: item.detectSessionId ?? requestId,
    });
    const result = await answerOf(requestId, sent, signal);
    if (result.ocrImageInfos.length > 0) item.ocrImageInfos = result.ocrImageInfos;
    if (result.originalText?.trim()) item.documentText = result.originalText;
    item.docxStructuredInput = result.docxStructuredInput ?? item.docxStructuredInput;
    item.canonicalDocument = result.canonicalDocument ?? item.canonicalDocument;
    setScan(item, { ...result.docxImageScan, recognized: true, status: 'done' });
    return filterToEnabledTypes(result.matches, typeIds).map(trimEntityText);
  }

  useSession().onRemove((items) => Promise.all(items.map(abort)));

  return {
    /** Findings may still be added to some document. */
    busy: computed(() => running.size > 0),
    isRunning: (item: BatchItem) => running.has(item),
    begin,
    showSuccessNotice,
    showWaiting: (item: BatchItem, text: string) => void statuses.set(item, { kind: 'loading', text }),
    clearStatus: (item: BatchItem) => void statuses.delete(item),
    addTypeStatusOf: (item: BatchItem) => statuses.get(item) ?? null,
    addEntityTypes,
    findAgain,
    recognizeDocxImages,
  };
});
