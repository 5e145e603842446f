// The recognised pages of the open documents, by source: what review, search and the review file read.
import type { OcrPage } from '#shared/ocr-page.ts';

const MAX_ENTRIES = 50;
const MAX_BYTES = 128 * 1024 * 1024;
const MIN_ESTIMATE = 1024;

/** A page is kept as it was reported, which may be without lines. */
export interface StoredOcrPage extends Partial<OcrPage> {
  pageNumber: number;
}

export interface CacheStats {
  files: number;
  estimatedBytes: number;
  maxBytes: number;
}

/** Each page of a document is stored with all those before it. */
const bytesOfPages = new WeakMap<StoredOcrPage, number>();

function estimateBytes(page: StoredOcrPage): number {
  const { ocrText = '', lines = [], words = [], pictures = [] } = page;
  let bytes = 256 + 2 * ocrText.length + 192 * (words.length + pictures.length);
  for (const { text, charBoxes = [] } of [...lines, ...pictures.flatMap((picture) => picture.lines)])
    bytes += 192 + 2 * text.length + 96 * charBoxes.length;
  bytesOfPages.set(page, bytes);
  return bytes;
}

export function estimateOcrPagesBytes(pages: readonly StoredOcrPage[]): number {
  const bytes = pages.reduce((total, page) => total + (bytesOfPages.get(page) ?? estimateBytes(page)), 0);
  return Math.max(MIN_ESTIMATE, bytes);
}

const withoutPictures = ({ pictures: _, ...page }: StoredOcrPage): StoredOcrPage => page;

export class OcrDataCache {
  /** Oldest write first; reading changes nothing. */
  readonly #entries = new Map<string, { pages: StoredOcrPage[]; bytes: number }>();
  #bytes = 0;

  get(key: string): StoredOcrPage[] | undefined {
    return this.#entries.get(key)?.pages;
  }

  /** Pages that alone exceed the budget are not kept, and cost the other documents nothing. */
  set(key: string, pages: StoredOcrPage[]): void {
    this.delete(key);
    const isTooLong = (list: StoredOcrPage[]) => estimateOcrPagesBytes(list) > MAX_BYTES;
    if (isTooLong(pages) && isTooLong(pages.map(withoutPictures))) return;
    this.#keep(key, pages);
    // Pictures only save the next run time, so they go before any page does.
    for (const [held, { pages: full }] of this.#entries) {
      if (this.#bytes <= MAX_BYTES) break;
      this.#keep(held, full.map(withoutPictures));
    }
    while (this.#entries.size > MAX_ENTRIES || this.#bytes > MAX_BYTES) {
      this.delete(this.#entries.keys().next().value!);
    }
  }

  /** In the place that its key has, if any. */
  #keep(key: string, pages: StoredOcrPage[]): void {
    const bytes = estimateOcrPagesBytes(pages);
    this.#bytes += bytes - (this.#entries.get(key)?.bytes ?? 0);
    this.#entries.set(key, { pages, bytes });
  }

  /** Adds one page, or replaces the one with its number. */
  put(key: string, page: StoredOcrPage): void {
    if (!key || !Number.isFinite(page.pageNumber)) return;
    const others = (this.get(key) ?? []).filter(({ pageNumber }) => pageNumber !== page.pageNumber);
    this.set(
      key,
      [...others, page].sort((a, b) => a.pageNumber - b.pageNumber),
    );
  }

  delete(key: string): void {
    this.#bytes -= this.#entries.get(key)?.bytes ?? 0;
    this.#entries.delete(key);
  }

  stats(): CacheStats {
    return { files: this.#entries.size, estimatedBytes: this.#bytes, maxBytes: MAX_BYTES };
  }
}
