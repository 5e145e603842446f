// The document on screen, and the traffic of drafts between its record and its view.

import { until } from '@vueuse/core';
import { defineStore } from 'pinia';
import { computed, nextTick, shallowRef, watch } from 'vue';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import type { ExcelReviewDraft } from '#renderer/views/sheet-review/sheet-review-contract.ts';
import { codeOf } from '#shared/errors.ts';
import type { LongWork } from '#shared/long-work.ts';
import {
  type BatchItem,
  type FindingsDraft,
  isSheetDraft,
  isViewable,
  type ReviewDraft,
} from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { showToast } from '../documents/notices.ts';
import { readItemSource } from '../documents/source-bytes.ts';
import { DOCUMENT_KINDS, textKindOf } from '../kinds/document-kinds.ts';
import { editInSlices } from '../kinds/tables/edit-in-slices.ts';
import { defaultReviewDraft } from './default-draft.ts';
import type { ReviewViewHandle } from './view-handle.ts';

const LONGEST_MOUNTING_MS = 10_000;

function switchFailureText(error: unknown): string {
  if (codeOf(error) === 'SOURCE_READ_TIMEOUT')
    return '切换超时：这份文件较大，读取超过 30 秒。当前审查已保留，请稍后再试';
  // A save takes along what can still be read, asks for the originals of the rest, and goes on from the new file.
  return '切换失败：暂时无法读取这份文档的原件。当前审查已保留，请先保存审查进度，再切换';
}

export const useActiveReview = defineStore('workbench-active-review', () => {
  const documents = useDocuments();
  const project = useProjectModeStore();

  const mounted = shallowRef<{ item: BatchItem; view: ReviewViewHandle } | null>(null);
  /**
   * What the view builds its list from whenever one of its inputs changes. It is not the record's draft, which is
   * replaced after every edit, and would have the view start over each time.
   */
  const startDraft = shallowRef<ReviewDraft | null>(null);
  /** The change to another document that is under way. */
  let switching: Promise<void> | null = null;

  /** Until the page has been drawn again, the mounted view may still be that of the previous document. */
  const view = computed(() =>
    mounted.value?.item === documents.activeBatchItem ? mounted.value.view : null,
  );

  function attachView(item: BatchItem, handle: ReviewViewHandle | null): void {
    if (handle && handle !== mounted.value?.view) mounted.value = { item, view: handle };
    else if (!handle && mounted.value?.item === item) mounted.value = null;
  }

  const viewSettled = async (): Promise<void> => view.value?.settled?.();
  let rewriting: Promise<unknown> = Promise.resolve();

  /** For a change of several drafts that belongs together, and takes a while. */
  function rewrite(change: () => Promise<void>): Promise<void> {
    const own = rewriting.then(change);
    rewriting = own.catch(() => {});
    return own;
  }

  /** To be awaited before the drafts are exported, saved or left: until then a change may be under way. */
  async function settled(): Promise<void> {
    await rewriting;
    await viewSettled();
  }

  function syncActiveReviewIntoItem(): void {
    const item = documents.activeBatchItem;
    if (item && view.value) item.reviewDraft = view.value.getReviewDraft();
  }

  function editReview(item: BatchItem, edit: (draft: ReviewDraft) => ReviewDraft): void {
    const isActive = item === documents.activeBatchItem;
    if (isActive) syncActiveReviewIntoItem();
    const draft = edit(item.reviewDraft ?? defaultReviewDraft(item));
    if (draft === item.reviewDraft) return;
    item.reviewDraft = draft;
    if (isActive) {
      startDraft.value = draft;
      view.value?.applyReviewDraft(draft);
    }
    documents.markChanged(item);
  }

  function editFindings(item: BatchItem, edit: (draft: FindingsDraft) => FindingsDraft): void {
    editReview(item, (draft) => (isSheetDraft(draft) ? draft : edit(draft)));
  }

  function editSheet(item: BatchItem, edit: (draft: ExcelReviewDraft) => ExcelReviewDraft): void {
    editReview(item, (draft) => (isSheetDraft(draft) ? edit(draft) : draft));
  }

  const editSheetInSlices = (
    item: BatchItem,
    work: (draft: ExcelReviewDraft) => LongWork<Partial<ExcelReviewDraft>>,
  ): Promise<void> => editInSlices({ edit: (change) => editSheet(item, change), settled: viewSettled }, work);

  function takeFindings(
    item: BatchItem,
    findings: readonly IncomingEntity[],
    { isFinal = false, pageNumbers }: { isFinal?: boolean; pageNumbers?: readonly number[] } = {},
  ): void {
    editFindings(item, (draft) => textKindOf(item).withFindings(item, draft, findings, isFinal, pageNumbers));
  }

  async function showDocument(item: BatchItem): Promise<void> {
    if (switching || item === documents.activeBatchItem) return;
    switching = bringOnScreen(item);
    await switching;
    switching = null;
  }

  /** Resolves once the view of the document that was chosen last can be asked. */
  async function shown(): Promise<void> {
    await switching;
    await until(view).toBeTruthy({ timeout: LONGEST_MOUNTING_MS });
  }

  /** A failure leaves the previous document on screen. */
  async function bringOnScreen(item: BatchItem): Promise<void> {
    try {
      await settled();
      const bytes = DOCUMENT_KINDS[item.fileKind].showsSourceBytes ? await readItemSource(item) : null;
      if (!documents.batchItems.includes(item)) return;
      syncActiveReviewIntoItem();
      const previous = documents.activeBatchItem;
      item.originalBuffer = bytes;
      documents.activeBatchDocId = item.id;
      await nextTick();
      if (previous) previous.originalBuffer = null;
    } catch (error) {
      if (documents.batchItems.includes(item)) showToast(switchFailureText(error), 'error');
    }
  }

  async function offerDocument(item: BatchItem): Promise<void> {
    const shown = documents.activeBatchItem;
    if (!shown || !isViewable(shown)) await showDocument(item);
  }

  watch(
    () => {
      const item = documents.activeBatchItem;
      return [item, item?.documentText, item?.detectStatus, project.isUnifiedMode] as const;
    },
    ([item]) => {
      syncActiveReviewIntoItem();
      startDraft.value = item?.reviewDraft ?? null;
    },
    { flush: 'sync' },
  );

  return {
    view,
    startDraft,
    attachView,
    settled,
    rewrite,
    syncActiveReviewIntoItem,
    editReview,
    editFindings,
    editSheet,
    editSheetInSlices,
    takeFindings,
    showDocument,
    shown,
    offerDocument,
  };
});
