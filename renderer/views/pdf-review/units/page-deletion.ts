// Leaving pages out of the export, and taking them back. Their findings are not touched.
import { refAutoReset } from '@vueuse/core';
import { computed, nextTick, type Ref } from 'vue';
import type { ToolbarStatusResult } from '#renderer/review/components/toolbar/toolbar-types.ts';
import type { PageMasking } from '#renderer/review/pages/units/masking.ts';
import { LAST_PAGE_STAYS, type PageState } from '#renderer/review/pages/units/page-state.ts';
import { NOTICE_MS } from '#renderer/review/pages/units/pane.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';

interface Needs {
  pages: PageState;
  isBusy: Readonly<Ref<boolean>>;
  scrollToPage(pageNumber: number): void;
  onChange(): void;
  undoable: PageMasking['undoable'];
}

export function usePageRemoval({ pages, isBusy, scrollToPage, onChange, undoable }: Needs) {
  const toast = useToastStore();
  const lastDeleted = refAutoReset(0, NOTICE_MS);

  function setDeletedPages(deleted: readonly number[], nextPage?: number): void {
    pages.currentPage.value = nextPage ?? pages.currentPage.value;
    pages.setDeletedPages(deleted);
    const page = pages.currentPage.value;
    onChange();
    void nextTick().then(() => scrollToPage(page));
  }
  const applyDeletedPages = undoable(setDeletedPages);

  function deleteCurrentPage(): void {
    if (isBusy.value) return;
    if (pages.keptPages.value.length <= 1) return void toast.error(LAST_PAGE_STAYS);
    const page = pages.currentPage.value;
    applyDeletedPages([...pages.deletedPageNumbers.value, page]);
    lastDeleted.value = page;
  }

  const deletedWithout = (restored: readonly number[]) =>
    pages.deletedPageNumbers.value.filter((page) => !restored.includes(page));

  function restorePages(restored: readonly number[]): void {
    if (!isBusy.value) applyDeletedPages(deletedWithout(restored));
  }

  const undoStatus = computed((): ToolbarStatusResult | null => {
    const page = lastDeleted.value;
    if (!pages.deletedPageNumbers.value.includes(page)) return null;
    return {
      kind: 'success',
      text: `已删除第 ${page} 页（当前页序），导出时不包含本页`,
      actionLabel: '撤销',
    };
  });

  /** No step of its own: Ctrl+Z would take the page out again. */
  function undoDeletion(): void {
    if (undoStatus.value && !isBusy.value)
      setDeletedPages(deletedWithout([lastDeleted.value]), lastDeleted.value);
  }

  return { undoStatus, deleteCurrentPage, restorePages, undoDeletion };
}
