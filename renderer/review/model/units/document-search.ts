// The search box of a text review. It works on the document's text, so it also finds what isn't drawn yet; the
// surface marks `docSearchHits`.

import { computed, type Ref, ref, watch } from 'vue';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { getOcrTextCorrection } from '../entities/ocr-correction.ts';
import { areHitsInEntities, findSearchHits, withCorrectedHits } from '../entities/text/search-hits.ts';
import type { ReviewEntity } from '../review-entity.ts';

/** "in": hits inside a finding; "out": those that would stay readable. */
export type DocSearchScope = 'all' | 'in' | 'out';

export interface DocumentSearchNeeds {
  docSearchQuery: Readonly<Ref<string>>;
  documentText: Readonly<Ref<string>>;
  entities: Readonly<Ref<readonly ReviewEntity[]>>;
  /** Whether the user can see this stretch of the text at all. */
  isShown?(hit: TextSpan): boolean;
  /** Scrolls to the hit that became the current one. */
  revealHit(hit: TextSpan): void;
}

export function useDocumentSearch(needs: DocumentSearchNeeds) {
  const query = computed(() => needs.docSearchQuery.value.trim());
  const currentIndex = ref(0);
  const docSearchScope = ref<DocSearchScope>('all');

  const textHits = computed(() =>
    findSearchHits(needs.documentText.value, query.value).filter((hit) => needs.isShown?.(hit) ?? true),
  );
  // The same list as long as no finding is corrected, so that a deletion doesn't repaint the hits.
  const docSearchHits = computed(() => {
    if (!query.value) return textHits.value;
    const corrected = needs.entities.value.filter(
      (entity) => !entity.deleted && getOcrTextCorrection(entity),
    );
    return withCorrectedHits(textHits.value, corrected, query.value);
  });
  const hitsOfScope = computed(() => {
    const lists: Record<DocSearchScope, number[]> = { all: [], in: [], out: [] };
    if (docSearchHits.value.length === 0) return lists;
    areHitsInEntities(docSearchHits.value, needs.entities.value).forEach((isInside, index) => {
      lists.all.push(index);
      lists[isInside ? 'in' : 'out'].push(index);
    });
    return lists;
  });
  const candidates = computed(() => hitsOfScope.value[docSearchScope.value]);
  const docSearchCurrentIndex = computed(() =>
    Math.max(0, Math.min(currentIndex.value, docSearchHits.value.length - 1)),
  );

  function activateDocSearchMark(index: number | undefined): void {
    if (index === undefined || !docSearchHits.value[index]) return;
    currentIndex.value = index;
    needs.revealHit(docSearchHits.value[index]);
  }

  function navDocSearchInScope(direction: 'next' | 'prev'): void {
    const current = docSearchCurrentIndex.value;
    const list = candidates.value;
    activateDocSearchMark(
      direction === 'next'
        ? (list.find((index) => index > current) ?? list[0])
        : (list.findLast((index) => index < current) ?? list.at(-1)),
    );
  }

  function setDocSearchScope(scope: DocSearchScope): void {
    const list = hitsOfScope.value[scope];
    docSearchScope.value = list.length > 0 ? scope : 'all';
    activateDocSearchMark(list.find((index) => index >= docSearchCurrentIndex.value) ?? list[0]);
  }

  /** Starts again at the first hit. */
  function refreshDocSearchMarks(): void {
    currentIndex.value = 0;
    activateDocSearchMark(candidates.value[0]);
  }

  watch([candidates, query], ([list, text], [, earlierText]) => {
    if (list.length === 0) docSearchScope.value = 'all';
    if (text !== earlierText) refreshDocSearchMarks();
  });

  return {
    docSearchHits,
    docSearchCurrentIndex,
    docSearchScope,
    docSearchCount: computed(() => docSearchHits.value.length),
    docSearchInCount: computed(() => hitsOfScope.value.in.length),
    docSearchOutCount: computed(() => hitsOfScope.value.out.length),
    /** Counted from 1 within the scope; 0 when the current hit isn't in it. */
    docSearchCurrentDisplay: computed(() => candidates.value.indexOf(docSearchCurrentIndex.value) + 1),
    navDocSearchInScope,
    setDocSearchScope,
    refreshDocSearchMarks,
  };
}

export type DocumentSearch = ReturnType<typeof useDocumentSearch>;
