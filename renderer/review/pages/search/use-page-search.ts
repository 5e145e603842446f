// The search bar of a view of pages: the query, its hits, the scope and the current hit.
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue';
import type { DocSearchScope } from '#renderer/review/model/units/document-search.ts';
import { messageOf } from '#shared/errors.ts';
import type {
  MetricsByPage,
  OcrSource,
  PageHit,
  PageSurfaceHandle,
  TextSearchResult,
} from '../surface-contract.ts';
import { buildPageHits, type HitContext } from './find-hits.ts';
import { type OcrSearchResult, searchOcrPages } from './ocr-search.ts';

const TYPING_PAUSE_MS = 200;
const TEXT_SEARCH_FAILED = '文本搜索失败，请重试';

export interface PageSearchNeeds {
  surface(): Pick<PageSurfaceHandle, 'measurePages' | 'searchTextLayer' | 'scrollToBox'> | null | undefined;
  ocrSource(): OcrSource;
  /** The kept pages that only OCR can read. Without any, nothing is said about OCR. */
  ocrPages(): readonly number[];
  /** Changes whenever more pages have been recognised. */
  ocrRevision?(): unknown;
  context(): HitContext;
}

/**
 * The query is stored with its results, since the field may already hold a newer one while these
 * hits are still shown.
 */
interface Found {
  query: string;
  metrics: MetricsByPage;
  text: TextSearchResult | null;
  /** A text says why it failed. */
  ocr: OcrSearchResult | string;
}

/**
 * A search that threw has a null `text` and gets the general failure, as does one that got through
 * no page; otherwise the failed pages are counted.
 */
function textNoticeOf({ text }: Found): string {
  if (text?.failedPages === 0) return '';
  return text?.searchedPages ? `${text.failedPages} 页搜索失败，结果可能不完整` : TEXT_SEARCH_FAILED;
}

function ocrNoticeOf({ ocr }: Found, needed: readonly number[]): string {
  if (needed.length === 0) return '';
  if (typeof ocr === 'string') return ocr;
  const checked = new Set(ocr.checkedPageNumbers);
  const count = needed.filter((page) => checked.has(page)).length;
  return count < needed.length ? `仅检查了 ${count}/${needed.length} 页；其余页面尚未就绪` : '';
}

export function usePageSearch(needs: PageSearchNeeds) {
  const query = ref('');
  const scope = ref<DocSearchScope>('all');
  const searching = ref(false);
  const found = shallowRef<Found | null>(null);
  // An index into all hits, not into those of the scope, so a change of scope keeps the place.
  const position = ref(0);
  let isStale = false;
  /** Of a review that was opened again: its reader stays where they had left. */
  let restored = '';
  // Belongs to the latest search. `stop` replaces it, so each run can tell by its own signal
  // whether it was superseded.
  let running = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const none: PageHit[] = [];
  // Findings are read here and not in `run`, so when reactive findings change, the hits are built
  // anew without another search.
  const hits = computed(() => {
    if (!found.value) return none;
    const { query: asked, text, ocr, metrics } = found.value;
    const places = { text: text?.places ?? [], ocr: typeof ocr === 'string' ? [] : ocr.places };
    return buildPageHits(asked, places, needs.context(), metrics);
  });
  const positions = computed(() => {
    const all = [...hits.value.keys()];
    return {
      all,
      in: all.filter((at) => hits.value[at].inEntity),
      out: all.filter((at) => !hits.value[at].inEntity),
    };
  });
  const inScope = computed(() => positions.value[scope.value]);
  // The hits may shrink under a stored position: 3 becomes 1 when two are left. With no hits this
  // is -1, which gives a null active hit and a display of 0.
  const current = computed(() => Math.min(position.value, hits.value.length - 1));

  function goTo(index: number | undefined): void {
    if (index === undefined) return;
    position.value = index;
    void needs.surface()?.scrollToBox(hits.value[index].boxes[0]);
  }

  function stop(): void {
    clearTimeout(timer);
    running.abort();
    running = new AbortController();
  }

  async function run(): Promise<void> {
    stop();
    const { signal } = running;
    const asked = query.value.trim();
    const surface = needs.surface();
    searching.value = !!asked && !!surface;
    if (!asked || !surface) {
      found.value = null;
      return;
    }
    const metrics = await surface.measurePages();
    // Each search catches its own failure, so the places of the other one are still shown.
    const [text, ocr] = await Promise.all([
      surface.searchTextLayer(asked, signal).catch(() => null),
      searchOcrPages(needs.ocrSource(), asked, metrics).catch((error) => messageOf(error)),
    ]);
    // Nothing may be written from here on, not even `searching`: that now belongs to whatever
    // stopped this run.
    if (signal.aborted) return;
    // Repeating the same query, as when more pages were recognised, refreshes the hits without
    // moving the view.
    const isNew = found.value?.query !== asked;
    found.value = { query: asked, metrics, text, ocr };
    searching.value = false;
    // Must come before the jump, which takes the first hit of the scope.
    if (inScope.value.length === 0) scope.value = 'all';
    if (isNew && asked !== restored) goTo(inScope.value[0]);
    restored = '';
  }

  function runSoon(): void {
    if (!query.value.trim()) return void run();
    // Stopped before the pause, or the answer to the previous text could still arrive during it.
    stop();
    searching.value = true;
    timer = setTimeout(run, TYPING_PAUSE_MS);
  }

  // Has to be synchronous: `searchFor` relies on the timer being set during its assignment, so
  // that its own `run` clears it. Flushed later, the watcher would abort that run.
  watch(query, runSoon, { flush: 'sync' });
  // The deleted pages are joined to compare them by content, so a new array with the same pages
  // starts no search.
  watch([() => needs.ocrRevision?.(), () => needs.context().deletedPages?.join(), needs.surface], () => {
    // A search that is under way ends first, or pages that keep arriving would never let one end.
    if (searching.value) isStale = true;
    else runSoon();
  });
  watch(searching, (isBusy) => {
    if (isBusy || !isStale) return;
    isStale = false;
    runSoon();
  });
  // Covers hits that vanish without a search, such as the last one inside a finding. While
  // searching, the wanted scope has to outlast the empty list.
  watch(positions, () => {
    if (inScope.value.length === 0 && !searching.value) scope.value = 'all';
  });
  onScopeDispose(stop);

  return {
    query,
    scope: computed(() => scope.value),
    searching: computed(() => searching.value),
    hits,
    activeHit: computed((): PageHit | null => hits.value[current.value] ?? null),
    count: computed(() => hits.value.length),
    inCount: computed(() => positions.value.in.length),
    outCount: computed(() => positions.value.out.length),
    /** Of the scope. */
    total: computed(() => inScope.value.length),
    /** Counted from 1 within the scope; 0 when the current hit isn't in it. */
    currentDisplay: computed(() => inScope.value.indexOf(current.value) + 1),
    notice: computed(() => {
      if (!found.value) return '';
      return [textNoticeOf(found.value), ocrNoticeOf(found.value, needs.ocrPages())]
        .filter(Boolean)
        .join('；');
    }),
    // Steps by index from the current hit even when that lies outside the scope, and wraps at the
    // end.
    next: () => goTo(inScope.value.find((at) => at > current.value) ?? inScope.value[0]),
    previous: () => goTo(inScope.value.findLast((at) => at < current.value) ?? inScope.value.at(-1)),
    setScope(wanted: DocSearchScope): void {
      scope.value = positions.value[wanted].length > 0 ? wanted : 'all';
      // Stays on the current hit if the new scope contains it, else takes the next one after it,
      // else the first.
      goTo(inScope.value.find((at) => at >= current.value) ?? inScope.value[0]);
    },
    restoreQuery(text: string): void {
      restored = text.trim();
      query.value = text;
    },
    /** At once, without the pause for typing. */
    async searchFor(text: string, wanted: DocSearchScope = 'all'): Promise<void> {
      if (!text.trim()) return;
      query.value = text.trim();
      // Forgets the earlier result, so asking for the same text again counts as new and jumps to
      // its first hit.
      found.value = null;
      scope.value = wanted;
      await run();
    },
    clear(): void {
      // The synchronous watcher sees the empty query and runs at once, which aborts a search under
      // way and drops its hits.
      query.value = '';
      scope.value = 'all';
    },
  };
}

export type PageSearch = ReturnType<typeof usePageSearch>;
