// Puts drawn pages on the screen in portions. The user reads the first page while a long document is laid out.
import { yieldToPage } from '#renderer/shell/yield-to-page.ts';
import { FLOWS_ON } from './render/nodes.ts';

/** In characters: some pages at first, then what lays out within a few frames. */
const FIRST_PORTION = 2500;
const PORTION = 20_000;
/** What an element costs beside its text. */
const BLOCK_COST = 20;
/** After a change the browser visits every sibling of what changed, and a page without breaks has thousands. */
const BLOCKS_PER_GROUP = 40;
const LEAST_PICTURE_SIZE = 10;
const TOLERATED_OVERHANG = 2;

/** A group that is painted by itself is passed over when another changes; but it would cover a drawing that floats into it. */
function groupAt(blocks: readonly Element[], from: number): HTMLElement {
  const group = document.createElement('div');
  const around = blocks.slice(Math.max(0, from - BLOCKS_PER_GROUP), from + 2 * BLOCKS_PER_GROUP);
  if (!around.some((block) => block.querySelector('div, svg, img'))) group.style.isolation = 'isolate';
  return group;
}

/** Its label is drawn by the style sheet: it is no text of the document. */
function pageBreakBefore(page: Element): Element[] {
  const first = page.querySelector<HTMLElement>(':scope > article > *');
  if (first?.style.getPropertyValue(FLOWS_ON)) return [];
  const divider = document.createElement('div');
  divider.className = 'docx-page-break-divider';
  return [divider];
}

/** Shows the first portion at once, and answers the operation that shows the others. */
export function showFirstPortion(
  wrapper: HTMLElement,
  host: HTMLElement,
): (signal: AbortSignal) => Promise<void> {
  const steps: [parent: Element, child: Element][] = [];
  for (const page of [...wrapper.children]) {
    if (steps.length > 0) for (const divider of pageBreakBefore(page)) steps.push([wrapper, divider]);
    steps.push([wrapper, page]);
    page.remove();
    for (const article of page.querySelectorAll(':scope > article')) {
      const blocks = [...article.children];
      for (let from = 0; from < blocks.length; from += BLOCKS_PER_GROUP) {
        const group = groupAt(blocks, from);
        steps.push([article, group]);
        for (const block of blocks.slice(from, from + BLOCKS_PER_GROUP)) steps.push([group, block]);
      }
      article.replaceChildren();
    }
  }
  host.append(wrapper);
  let next = 0;
  const showPortion = (size: number) => {
    for (let room = size; room > 0 && next < steps.length; ) {
      const [parent, child] = steps[next++];
      parent.append(child);
      room -= BLOCK_COST + (child.textContent?.length ?? 0);
    }
  };
  showPortion(FIRST_PORTION);
  return async (signal) => {
    while (next < steps.length) {
      await yieldToPage();
      signal.throwIfAborted();
      showPortion(PORTION);
      // Lays this portion out now, so that no frame has to do it for several.
      wrapper.getBoundingClientRect();
    }
  };
}

/** What floats can end up off the page, where nobody would see it. */
export function keepPicturesOnPages(wrapper: HTMLElement): void {
  const moves = [
    ...wrapper.querySelectorAll<HTMLElement>('[data-docx-picture], [data-docx-vml-image]'),
  ].flatMap((picture) => {
    const page = picture.closest('section')!;
    const { width, position } = picture.closest('span')!.parentElement!.style;
    const isFloating = (width === '0px' && position === 'relative') || picture.style.position === 'absolute';
    const [own, limit] = [picture.getBoundingClientRect(), page.getBoundingClientRect()];
    const scale = limit.width / page.offsetWidth;
    const isInGroup = picture.closest('[data-docx-vml-group]');
    if (!isFloating || isInGroup || !(Math.min(own.width, own.height) / scale >= LEAST_PICTURE_SIZE))
      return [];
    const shift = (low: 'left' | 'top', high: 'right' | 'bottom') => {
      const back = (own[high] - limit[high]) / scale > TOLERATED_OVERHANG ? limit[high] - own[high] : 0;
      return (
        ((limit[low] - own[low] - back) / scale > TOLERATED_OVERHANG ? limit[low] - own[low] : back) / scale
      );
    };
    return [{ picture, x: shift('left', 'right'), y: shift('top', 'bottom') }];
  });
  for (const { picture, x, y } of moves) if (x || y) picture.style.translate = `${x}px ${y}px`;
}
