// The pages of the document: which are kept, how they are turned, and at which the user stands.
import { computed, shallowRef } from 'vue';
import { LAST_PAGE_STAYS } from '#renderer/review/screen/blocked-by.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { addRotations, normalizeRotation } from '#shared/geometry/rotation.ts';
import { remainingPageNumbers, sanitizePageNumbers, snapToKeptPage } from '../geometry/page-numbers.ts';
import type { PageRotations } from '../page-review-contract.ts';

export const turnedPagesOf = (rotations: PageRotations): number[] =>
  sanitizePageNumbers(Object.keys(rotations));

export function sanitizeRotations(rotations: PageRotations = {}): PageRotations {
  const turns = turnedPagesOf(rotations).map((page) => [page, normalizeRotation(rotations[page])]);
  return Object.fromEntries(turns.filter(([, degrees]) => degrees !== 0));
}

/** A new record that says the same would have all pages laid out and drawn again. */
function setIfChanged<T>(cell: { value: T }, value: T): void {
  if (JSON.stringify(cell.value) !== JSON.stringify(value)) cell.value = value;
}

export function usePageState() {
  const toast = useToastStore();
  /** 0 until the document is loaded. */
  const totalPages = shallowRef(0);
  const currentPage = shallowRef(1);
  const deletedPageNumbers = shallowRef<readonly number[]>([]);
  const pageRotations = shallowRef<PageRotations>({});
  const manualOnlyPages = shallowRef<readonly number[]>([]);
  /** On top of the committed ones, until the user has decided what becomes of the pages' findings. */
  const pendingRotations = shallowRef<PageRotations>({});

  const keptPages = computed(() => remainingPageNumbers(totalPages.value, deletedPageNumbers.value));
  const pendingPages = computed(() => turnedPagesOf(pendingRotations.value));
  const shownRotations = computed(() => {
    const shown = { ...pageRotations.value };
    for (const page of pendingPages.value)
      shown[page] = addRotations(shown[page], pendingRotations.value[page]);
    return sanitizeRotations(shown);
  });

  function setDeletedPages(pages: readonly number[]): void {
    const deleted = sanitizePageNumbers(pages, totalPages.value);
    if (totalPages.value > 0 && deleted.length === totalPages.value) {
      deleted.shift();
      toast.error(LAST_PAGE_STAYS);
    }
    setIfChanged(deletedPageNumbers, deleted);
    if (totalPages.value > 0) currentPage.value = snapToKeptPage(currentPage.value, keptPages.value);
  }

  function setRotations(rotations: PageRotations | undefined, manualOnly: readonly number[] = []): void {
    setIfChanged(pageRotations, sanitizeRotations(rotations));
    setIfChanged(manualOnlyPages, sanitizePageNumbers(manualOnly));
  }

  function setTotalPages(count: number): void {
    totalPages.value = count;
    setDeletedPages(deletedPageNumbers.value);
  }

  return {
    totalPages,
    currentPage,
    deletedPageNumbers,
    keptPages,
    pageRotations,
    manualOnlyPages,
    pendingRotations,
    pendingPages,
    shownRotations,
    setTotalPages,
    setDeletedPages,
    setRotations,
  };
}

export type PageState = ReturnType<typeof usePageState>;
