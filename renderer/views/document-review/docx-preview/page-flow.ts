// Puts drawn pages on the screen in portions. The user reads the first page while a long document is laid out.

/** In characters: some pages at first, then what lays out within a few frames. */
const FIRST_PORTION = 2500;
const PORTION = 20_000;
/** What an element costs beside its text. */
const BLOCK_COST = 20;
const LONGEST_FRAME_MS = 100;
const LEAST_PICTURE_SIZE = 10;
const TOLERATED_OVERHANG = 2;

/** Unlike a timer or a frame, a message is not slowed down in a covered window. */
function nextTask(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}

/** Gives the browser the chance to draw. A covered window takes none, and is not waited for. */
export function nextPaint(): Promise<void> {
  if (document.hidden) return nextTask();
  return new Promise<void>((resolve) => {
    requestAnimationFrame(() => resolve());
    setTimeout(resolve, LONGEST_FRAME_MS);
  }).then(nextTask);
}

/** Shows the first portion at once, and answers the operation that shows the others. */
export function showFirstPortion(
  wrapper: HTMLElement,
  host: HTMLElement,
): (signal: AbortSignal) => Promise<void> {
  const steps: [parent: Element, child: Element][] = [];
  for (const page of [...wrapper.children]) {
    steps.push([wrapper, page]);
    page.remove();
    for (const article of page.querySelectorAll(':scope > article')) {
      for (const block of article.children) steps.push([article, block]);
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
      await nextTask();
      signal.throwIfAborted();
      showPortion(PORTION);
      // Lays this portion out now, so that no frame has to do it for several.
      wrapper.getBoundingClientRect();
    }
  };
}

/** A page that names no header has the one before it; the library draws none there. */
export function repeatHeadersAndFooters(wrapper: HTMLElement): void {
  for (const tag of ['header', 'footer']) {
    let previous: Element | undefined;
    for (const page of wrapper.children) {
      const own = page.querySelector(`:scope > ${tag}`);
      if (own) previous = own;
      else if (previous) {
        const copy = previous.cloneNode(true) as HTMLElement;
        copy.dataset.clonedHf = 'true';
        if (tag === 'header') page.prepend(copy);
        else page.append(copy);
      }
    }
  }
}

/** The library places a floating picture from its paragraph, whatever Word measured from; a seal can end up off the page. */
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
