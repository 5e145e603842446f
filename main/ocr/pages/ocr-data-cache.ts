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

export function estimateOcrPagesBytes(pages: readonly StoredOcrPage[]): number {
  let bytes = 0;
  for (const { ocrText = '', lines = [], words = [] } of pages) {
    bytes += 256 + 2 * ocrText.length + 192 * words.length;
    for (const { text, charBoxes = [] } of lines) bytes += 192 + 2 * text.length + 96 * charBoxes.length;
  }
  return Math.max(MIN_ESTIMATE, bytes);
}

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
    const bytes = estimateOcrPagesBytes(pages);
    if (bytes > MAX_BYTES) return;
    this.#entries.set(key, { pages, bytes });
    this.#bytes += bytes;
    while (this.#entries.size > MAX_ENTRIES || this.#bytes > MAX_BYTES) {
      this.delete(this.#entries.keys().next().value!);
    }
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
