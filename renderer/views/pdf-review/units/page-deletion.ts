// Leaving pages out of the export, and taking them back. Their findings are not touched.
import { refAutoReset } from '@vueuse/core';
import { computed, nextTick, type Ref } from 'vue';
import type { BlockedBy, ToolbarStatusResult } from '#renderer/review/components/toolbar/toolbar-types.ts';
import type { PageMasking } from '#renderer/review/pages/units/masking.ts';
import type { PageState } from '#renderer/review/pages/units/page-state.ts';
import { NOTICE_MS } from '#renderer/review/screen/notice.ts';

interface Needs {
  pages: PageState;
  blockedBy: Readonly<Ref<BlockedBy<'remove' | 'restore'>>>;
  scrollToPage(pageNumber: number): void;
  onChange(): void;
  undoable: PageMasking['undoable'];
}

export function usePageRemoval({ pages, blockedBy, scrollToPage, onChange, undoable }: Needs) {
  // Falls back to 0 after the notice time. No page has that number, so `undoStatus` becomes null
  // and the offer to undo goes away by itself.
  const lastDeleted = refAutoReset(0, NOTICE_MS);

  function setDeletedPages(deleted: readonly number[], nextPage?: number): void {
    pages.currentPage.value = nextPage ?? pages.currentPage.value;
    pages.setDeletedPages(deleted);
    // Read only after the deletion is set, so a current page that moved with it is the one
    // scrolled to.
    const page = pages.currentPage.value;
    onChange();
    // The column has to be laid out with the new set of pages before a position in it can be
    // scrolled to.
    void nextTick().then(() => scrollToPage(page));
  }
  const applyDeletedPages = undoable(setDeletedPages);

  function deleteCurrentPage(): void {
    if (blockedBy.value.remove) return;
    // Noted before the deletion is applied, since the current page may be another one afterwards.
    const page = pages.currentPage.value;
    applyDeletedPages([...pages.deletedPageNumbers.value, page]);
    lastDeleted.value = page;
  }

  // With 2, 5 and 7 deleted, restoring 5 leaves 2 and 7. Numbers that aren't deleted have no
  // effect.
  const deletedWithout = (restored: readonly number[]) =>
    pages.deletedPageNumbers.value.filter((page) => !restored.includes(page));

  function restorePages(restored: readonly number[]): void {
    if (!blockedBy.value.restore) applyDeletedPages(deletedWithout(restored));
  }

  const undoStatus = computed((): ToolbarStatusResult | null => {
    const page = lastDeleted.value;
    // Also covers a page that came back another way, such as by Ctrl+Z, while the notice was still
    // showing.
    if (!pages.deletedPageNumbers.value.includes(page)) return null;
    return {
      kind: 'success',
      text: `已删除第 ${page} 页（当前页序），导出时不包含本页`,
      undo: undoDeletion,
    };
  });

  /** No step of its own: Ctrl+Z would take the page out again. */
  function undoDeletion(): void {
    // Once the notice has run out there is nothing to take back, so a late call does nothing. The
    // page is passed as the next one too, which brings the view back to it.
    if (undoStatus.value && !blockedBy.value.restore)
      setDeletedPages(deletedWithout([lastDeleted.value]), lastDeleted.value);
  }

  return { undoStatus, deleteCurrentPage, restorePages, undoDeletion };
}
