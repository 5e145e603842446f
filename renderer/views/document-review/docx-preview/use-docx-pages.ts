// The life of the pages of one surface: drawing a file, following the properties, giving everything back.
import { onMounted, onScopeDispose, type Ref, shallowRef, watch } from 'vue';
import { nextPaint } from '#renderer/shell/yield-to-page.ts';
import { emphasisOf, useSpanHighlights } from '../marks/surface-wiring.ts';
import type { DocxPreviewFailure, DocxSurfaceProps } from '../surface-contract.ts';
import { DocxDocument } from './docx-document.ts';
import { openingOf, type PageContent, readPageContent } from './drawn-stories.ts';
import { keepPicturesOnPages, showFirstPortion } from './page-flow.ts';
import { placeFloatingPictures } from './pictures/floating.ts';
import { previewFailure, renderTimeLimitMs } from './preview-failure.ts';

const NOTICE_DELAY_MS = 15_000;

interface PagesEmit {
  (name: 'rendered'): void;
  (name: 'failed', failure: DocxPreviewFailure): void;
}

export function useDocxPages(
  props: DocxSurfaceProps,
  host: Readonly<Ref<HTMLElement | null>>,
  emit: PagesEmit,
) {
  const drawn = shallowRef<DocxDocument>();
  const status = shallowRef('');
  const failure = shallowRef<DocxPreviewFailure>();
  const showSpans = useSpanHighlights(props);
  let life: AbortController | undefined;
  let settled = Promise.resolve();
  /** Set once all pages stand. */
  let pages: PageContent | undefined;
  const isWhole = shallowRef(false);

  function highlightSpans(): void {
    showSpans((span) => drawn.value?.marks.rangesOf(span) ?? []);
    drawn.value?.pictures.showSearchHits(props);
  }

  function paint(): void {
    if (!drawn.value) return;
    drawn.value.paint(props);
    highlightSpans();
  }

  function tieToText(content: PageContent, text = props.documentText): DocxDocument {
    drawn.value?.clear();
    drawn.value = new DocxDocument(content, text);
    drawn.value.setEmphasis(emphasisOf(props));
    paint();
    return drawn.value;
  }

  function end(): void {
    life?.abort();
    drawn.value = pages = undefined;
    isWhole.value = false;
    status.value = '';
    host.value?.replaceChildren();
    highlightSpans();
  }

  function fail(code: DocxPreviewFailure['code'], error?: unknown): void {
    end();
    failure.value = previewFailure(code);
    // The message of a parser quotes the document.
    const cause = error instanceof Error ? error.name : '';
    window.ipc?.invoke('log:renderer-error', `[docx-preview] ${code}: ${cause}`).catch(() => {});
    emit('failed', failure.value);
  }

  async function renderDocxPreview(): Promise<void> {
    end();
    failure.value = undefined;
    const bytes = props.docxBuffer;
    if (!bytes?.byteLength) return fail('DOCX_PREVIEW_BUFFER_MISSING');
    life = new AbortController();
    const { signal } = life;
    status.value = '正在准备文档预览 · 首屏内容即将显示…';
    const timers = [
      setTimeout(() => (status.value = '文档较大，格式预览仍在生成，请稍候…'), NOTICE_DELAY_MS),
      setTimeout(
        fail,
        renderTimeLimitMs(bytes.byteLength, props.documentText.length),
        'DOCX_PREVIEW_INIT_TIMEOUT',
      ),
    ];
    const stopTimers = () => timers.forEach(clearTimeout);
    signal.addEventListener('abort', stopTimers);
    let code: DocxPreviewFailure['code'] = 'DOCX_PREVIEW_LIBRARY_LOAD_FAILED';
    try {
      const [library, { renderPages }] = await Promise.all([
        import('docx-preview'),
        import('./render/render-pages.ts'),
      ]);
      code = 'DOCX_PREVIEW_RENDER_FAILED';
      const { wrapper, style } = await renderPages(library, bytes, signal);
      signal.throwIfAborted();
      const content = readPageContent(wrapper);
      host.value!.append(style);
      const showOthers = showFirstPortion(wrapper, host.value!);
      // The first pages get their marks without waiting for those of all the others.
      const opening = openingOf(content);
      tieToText(opening.content, props.documentText.slice(0, opening.length));
      status.value = '';
      await nextPaint();
      signal.throwIfAborted();

      const text = props.documentText;
      const whole = tieToText(content);
      await showOthers(signal);
      host.value!.append((text === props.documentText ? whole : tieToText(content)).otherContent);
      placeFloatingPictures(wrapper);
      keepPicturesOnPages(wrapper);
      pages = content;
      isWhole.value = true;
      status.value = '';
      paint();
      emit('rendered');
    } catch (error) {
      if (!signal.aborted) fail(code, error);
    } finally {
      stopTimers();
    }
  }

  onMounted(() =>
    watch(
      () => props.docxBuffer,
      () => {
        settled = renderDocxPreview();
      },
      { immediate: true },
    ),
  );
  // The text grows while detection runs, by what is read in pictures.
  watch(
    () => props.documentText,
    () => pages && host.value?.append(tieToText(pages).otherContent),
  );
  watch([() => props.entities, () => props.conflicts, () => props.preview, () => props.ocrImageInfos], paint);
  watch(
    () => emphasisOf(props),
    (emphasis) => drawn.value?.setEmphasis(emphasis),
  );
  watch([() => props.searchHits, () => props.activeSearchHit, () => props.candidate], highlightSpans);
  onScopeDispose(end);

  return { drawn, isWhole, status, failure, whenSettled: () => settled };
}
