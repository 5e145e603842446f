// Keeps the blocks near the view in the page, and empty space of the right height for all the others.
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { isWideChar } from '#shared/geometry/char-ranges.ts';
import { PAPER_PADDING, TextBlockVirtualizer } from './text-block-virtualizer.ts';
import type { DrawnBlock, TextDocument } from './text-document.ts';

/** A shorter text is drawn whole. */
const LEAST_VIRTUAL_LENGTH = 100_000;
const DEFAULT_WIDTH = 600;

/** Good enough until the block is drawn and measured, and far cheaper than a canvas for a million characters. */
function estimateWidth(line: string): number {
  let width = 0;
  for (const character of line) width += isWideChar(character) ? 13 : 7;
  return width;
}

export class BlockWindow {
  readonly #source: TextDocument;
  readonly #scroller: HTMLElement;
  readonly #content: HTMLElement;
  readonly #model: TextBlockVirtualizer;
  readonly #drawn = new Map<number, DrawnBlock>();
  #first = 0;
  #last = 0;

  constructor(
    source: TextDocument,
    entities: readonly ReviewEntity[],
    scroller: HTMLElement,
    content: HTMLElement,
  ) {
    this.#source = source;
    this.#scroller = scroller;
    this.#content = content;
    const { text } = source;
    const uncut =
      text.length < LEAST_VIRTUAL_LENGTH ? [{ start: 0, end: text.length }] : source.uncutRanges(entities);
    this.#model = new TextBlockVirtualizer(text, content.clientWidth || DEFAULT_WIDTH, uncut, estimateWidth);
    content.replaceChildren();
    content.style.padding = '';
  }

  get drawnSpan(): TextSpan {
    const { blocks } = this.#model;
    return { start: blocks[this.#first]?.start ?? 0, end: blocks[this.#last - 1]?.end ?? 0 };
  }

  /** Answers whether other blocks are drawn now. */
  follow(zoom: number): boolean {
    this.#measure();
    const { first, last } = this.#model.window(
      this.#scroller.scrollTop / zoom,
      this.#scroller.clientHeight / zoom,
    );
    if (first === this.#first && last === this.#last) return false;
    for (const [index, { element }] of this.#drawn) {
      if (index >= first && index < last) continue;
      element.remove();
      this.#drawn.delete(index);
    }
    // Blocks that stay are not moved: that would end a selection in them.
    let next: HTMLElement | null = null;
    for (let index = last - 1; index >= first; index--) {
      const block = this.#drawn.get(index) ?? this.#source.drawBlock(this.#model.blocks[index]);
      if (!this.#drawn.has(index)) this.#content.insertBefore(block.element, next);
      this.#drawn.set(index, block);
      next = block.element;
    }
    this.#first = first;
    this.#last = last;
    this.#source.setBlocks([...this.#drawn.values()]);
    const model = this.#model;
    this.#content.style.padding = `${model.top(first)}px 0 ${model.height - model.top(last)}px`;
    return true;
  }

  /** Scrolls so far that the block of the offset is drawn. */
  bringNear(offset: number, zoom: number): void {
    const index = this.#model.blockAtOffset(offset);
    if (this.#drawn.has(index)) return;
    this.#scroller.scrollTop = (this.#model.top(index) + PAPER_PADDING) * zoom;
    this.follow(zoom);
  }

  #measure(): void {
    // A hidden surface measures nothing.
    if (this.#content.clientWidth === 0) return;
    this.#model.measure(
      [...this.#drawn].map(([index, { element }]) => ({ index, height: element.offsetHeight })),
    );
  }
}
