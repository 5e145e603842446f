// What both surfaces do alike around their marks: pointer events, emphasis, search hits, scrolling.
import { onScopeDispose } from 'vue';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { MARK_SELECTOR, type SurfaceProps } from '../surface-contract.ts';
import type { Emphasis } from './mark-layer.ts';

interface PointerEmit {
  (name: 'mark-click', entityId: string, event: MouseEvent): void;
  (name: 'mark-menu', entityId: string, event: MouseEvent): void;
  (name: 'conflict-click', entityId: string): void;
  (name: 'blank-click', event: MouseEvent): void;
}

export function pointerHandlers(props: SurfaceProps, emit: PointerEmit) {
  const idAt = ({ target }: MouseEvent, selector: string) =>
    (target as Element).closest<HTMLElement>(selector)?.dataset.id;
  return {
    onClick(event: MouseEvent): void {
      if (props.preview) return;
      const conflictId = idAt(event, '.docx-conflict-warning');
      const id = idAt(event, MARK_SELECTOR);
      if (conflictId) emit('conflict-click', conflictId);
      else if (id) emit('mark-click', id, event);
      else emit('blank-click', event);
    },
    onContextMenu(event: MouseEvent): void {
      const id = !props.preview && idAt(event, MARK_SELECTOR);
      if (!id) return;
      event.preventDefault();
      emit('mark-menu', id, event);
    },
  };
}

/** Dimming is a class around the marks from which these are excepted, so that selecting touches few marks. */
export function emphasisOf({ selectedIds, relatedIds, reviewTargetIds }: SurfaceProps): Emphasis {
  return { selected: selectedIds, related: relatedIds, 'markdown-export-review-target': reviewTargetIds };
}

/** Search hits and the candidate are highlights of the browser: they change no node and need no layout. */
export function useSpanHighlights(props: SurfaceProps) {
  let shown: [Highlight, StaticRange][] = [];
  const clear = () => {
    for (const [highlight, range] of shown) highlight.delete(range);
    shown = [];
  };
  onScopeDispose(clear);
  return (rangesOf: (span: TextSpan) => Iterable<StaticRange>): void => {
    clear();
    const { searchHits = [], activeSearchHit, candidate } = props;
    const show = (name: string, span: TextSpan) => {
      const highlight = CSS.highlights.get(name) ?? new Highlight();
      if (!CSS.highlights.has(name)) CSS.highlights.set(name, highlight);
      for (const range of rangesOf(span)) {
        highlight.add(range);
        shown.push([highlight, range]);
      }
    };
    searchHits.forEach((hit, index) => {
      show(index === activeSearchHit ? 'doc-search-active' : 'doc-search', hit);
    });
    if (candidate) show('missed-candidate', candidate);
  };
}

const SCROLL_MARGIN = 24;

/** Moves this one element: `scrollIntoView` would also shift the clipped pages and the screen around them. */
export function scrollToRect(
  scroller: HTMLElement,
  rect: DOMRect,
  block: 'center' | 'start' | 'nearest',
): void {
  const { top, left } = scroller.getBoundingClientRect();
  const { clientWidth, clientHeight } = scroller;
  const isInView = rect.top >= top + SCROLL_MARGIN && rect.bottom <= top + clientHeight - SCROLL_MARGIN;
  if (block === 'start') scroller.scrollTop += rect.top - top;
  else if (block === 'center' || !isInView)
    scroller.scrollTop += rect.top - top - (clientHeight - rect.height) / 2;
  if (rect.left < left || rect.right > left + clientWidth) {
    scroller.scrollLeft += rect.left - left - Math.max(0, clientWidth - rect.width) / 2;
  }
}
