// The document behind the surface: its loading, the sizes of its pages, its watermarks and its text.
import { computed, onScopeDispose, ref, shallowRef, toRaw } from 'vue';
import { remainingPageNumbers } from '#renderer/review/pages/geometry/page-numbers.ts';
import { nearestPlace } from '#renderer/review/pages/search/nearest-place.ts';
import { searchOcrPages } from '#renderer/review/pages/search/ocr-search.ts';
import type {
  LocatedText,
  MetricsByPage,
  PageMetrics,
  PdfSurfaceProps,
} from '#renderer/review/pages/surface-contract.ts';
import { withTimeLimit } from '#renderer/review/pages/time-limit.ts';
import { messageOf } from '#shared/errors.ts';
import type { PageWatermarkFingerprint } from '#shared/pdf/source-page.ts';
import { logPdfLoading } from './loading-log.ts';
import { openPdfFile, type PdfFile } from './pdf-file.ts';
import { DocumentText } from './text/document-text.ts';
import { ocrPageText, type PageText } from './text/page-text.ts';
import { withPrintPlaces } from './text/print-places.ts';
import { measureText } from './text/text-layer.ts';

const SLOW_FROM_MS = 15_000;
const MEASURING_LIMIT_MS = 10_000;

/**
 * Nothing is read until `load` is called. `open` then fills `metrics` and `file`, and everything
 * that needs page sizes waits for it through `measurePages`. A failure is left in `failure`
 * instead of being thrown to the caller.
 */
export function usePdfDocument(props: Readonly<PdfSurfaceProps>) {
  const file = shallowRef<PdfFile | null>(null);
  const failure = ref('');
  const isSlow = ref(false);
  const metrics = shallowRef<MetricsByPage>({});
  const garbledPages = shallowRef<number[]>([]);
  // Belongs to the latest `load`. It is aborted by the next load, by a failed opening and when the
  // owning scope ends, so work that holds an older signal can tell that its result is no longer
  // wanted.
  let life = new AbortController();
  let opening: Promise<void> = Promise.resolve();
  let measuring: Promise<void> | undefined;

  const keptPages = computed(() => {
    const count = file.value?.pageCount ?? 0;
    const kept = remainingPageNumbers(count, props.deletedPages);
    // With every page deleted, page 1 still counts as kept: 3 pages with 1, 2 and 3 deleted give
    // [1]. Before a file is open the count is 0 and the list stays empty.
    return kept.length === 0 && count > 0 ? [1] : kept;
  });

  async function open(signal: AbortSignal): Promise<void> {
    const slowTimer = setTimeout(() => (isSlow.value = !signal.aborted), SLOW_FROM_MS);
    try {
      const opened = await openPdfFile(toRaw(props.bytes), signal);
      // A first page that can't be measured doesn't fail the opening; `metrics` then starts empty
      // and `measure` asks for that page again.
      const first = await opened.metrics(1).catch(() => undefined);
      // A later load may have begun during the awaits, and its state must not be overwritten by
      // this one.
      if (signal.aborted) return;
      // Replaced and not merged, since sizes of the earlier document would be wrong here. Set
      // before `file`, so whoever reacts to the new file already finds the size of page 1.
      metrics.value = first ? { 1: first } : {};
      file.value = opened;
      logPdfLoading('[PDF-MOUNT] init success');
    } catch (error) {
      if (signal.aborted) return;
      failure.value = messageOf(error);
      logPdfLoading(`[PDF-INIT] failed: ${failure.value}; stack=${(error as Error).stack ?? 'n/a'}`);
      logPdfLoading(`[PDF-MOUNT] init failed: ${failure.value}`);
      // The signal wasn't aborted, so `life` is still the controller of this very opening and no
      // newer load is stopped.
      life.abort();
    } finally {
      clearTimeout(slowTimer);
    }
  }

  function load(): void {
    life.abort();
    life = new AbortController();
    failure.value = '';
    isSlow.value = false;
    // Kept so that `measurePages` can wait for it. `open` handles its own errors, so a failed
    // opening resolves too, with no new `file` set.
    opening = open(life.signal);
  }
  onScopeDispose(() => life.abort());

  async function measure(pageNumbers: readonly number[]): Promise<void> {
    const missing = pageNumbers.filter((page) => !metrics.value[page]);
    if (!file.value || missing.length === 0) return;
    const found: Record<number, PageMetrics> = {};
    // Each size is put into `found` as it arrives, so when the time limit strikes, the pages read
    // by then are still used.
    const reading = missing.map(async (page) => (found[page] = await file.value!.metrics(page)));
    // A page that can't be measured says so when it is drawn.
    await withTimeLimit(Promise.allSettled(reading), MEASURING_LIMIT_MS, '页面尺寸读取超时').catch(() => {});
    // Merged into the value as it is now, not as it was before the wait. A size that another call
    // has stored meanwhile wins over the one found here.
    metrics.value = { ...found, ...metrics.value };
  }

  async function measurePages(): Promise<MetricsByPage> {
    await opening;
    // Callers share one run over all pages: the first starts it, and the others await the same
    // promise.
    if (file.value) measuring ??= measure(remainingPageNumbers(file.value.pageCount));
    await measuring;
    return metrics.value;
  }

  const knownWatermarks = computed(
    () => props.watermarks && new Map(props.watermarks.pages.map((page) => [page.pageNumber, page])),
  );
  /** The same for as long as the page looks the same. */
  const watermarkKeyOf = (page: number): string =>
    knownWatermarks.value ? (knownWatermarks.value.get(page)?.operators.join() ?? '?') : '';

  async function watermarkOf(page: number): Promise<PageWatermarkFingerprint | undefined> {
    return knownWatermarks.value
      ? (knownWatermarks.value.get(page) ?? file.value?.findWatermark(page))
      : undefined;
  }

  const text = new DocumentText({
    async read(page) {
      // If the watermark look-up fails, the text is read without a fingerprint instead of not at
      // all.
      const own = await file.value!.text(page, await watermarkOf(page).catch(() => undefined));
      return withPrintPlaces(own, () => props.ocrSource.keptOcrPages);
    },
    versionOf: watermarkKeyOf,
    onGarbled(page) {
      if (!garbledPages.value.includes(page))
        garbledPages.value = [...garbledPages.value, page].sort((a, b) => a - b);
    },
  });

  /** null while the page hasn't been recognised. */
  async function recognisedText(pageNumber: number): Promise<PageText | null> {
    const { fileName, ocrCacheKey } = props.ocrSource;
    const ask = (more = {}) =>
      window.ipc?.invoke('image-review:get-ocr-page', { fileName, ocrCacheKey, pageNumber, ...more });
    let answer = await ask();
    // The file crosses the bridge only when the page has to be read from it.
    answer = answer?.success
      ? answer
      : await ask({
          pdfBuffer: toRaw(props.bytes),
          totalPages: file.value?.pageCount,
          pageNumbers: keptPages.value,
        });
    // Read after the awaits, so a size measured in the meantime counts. Without a size the result
    // is null even if the page was recognised.
    const size = metrics.value[pageNumber];
    return answer?.success && size ? ocrPageText({ ...answer.page, pageNumber }, size, measureText) : null;
  }

  async function locateTextOnPage(
    wanted: string,
    yHint?: number | null,
    page?: number | null,
  ): Promise<LocatedText | null> {
    if (!wanted.trim()) return null;
    const recognised = await searchOcrPages(props.ocrSource, wanted, await measurePages(), page).catch(
      () => null,
    );
    // A page that was asked for by number is searched even if it is deleted; without one, only
    // kept pages count.
    const places = recognised?.places.filter(({ pageNumber }) =>
      page ? pageNumber === page : keptPages.value.includes(pageNumber),
    );
    // Recognised text goes first. The document's own text is searched only when that gives no
    // place.
    return (
      nearestPlace(places ?? [], yHint, 'ocr') ??
      text.locate(wanted, keptPages.value, yHint, page).catch(() => null)
    );
  }

  return {
    file,
    failure,
    isSlow,
    metrics,
    keptPages,
    garbledPages,
    text,
    load,
    measure,
    measurePages,
    watermarkKeyOf,
    watermarkOf,
    recognisedText,
    locateTextOnPage,
  };
}

export type PdfDocument = ReturnType<typeof usePdfDocument>;
