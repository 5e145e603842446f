// The lines of the picture regions that were recognised last, by their pixels. All tasks share it.
import type { PdfOcrLine } from '#main/canonical/pdf/source-pages.ts';

const MAX_BYTES = 64 * 1024 * 1024;
const MAX_ENTRIES = 2048;

function estimateBytes(lines: readonly PdfOcrLine[]): number {
  return lines.reduce(
    (sum, { text, charBoxes }) => sum + 256 + 2 * text.length + 160 * (charBoxes?.length ?? 0),
    256,
  );
}

export class TextLineCache {
  /** Least recently used first. */
  readonly #entries = new Map<string, { lines: PdfOcrLine[]; bytes: number }>();
  #bytes = 0;

  get(key: string): PdfOcrLine[] | undefined {
    const entry = this.#entries.get(key);
    if (!entry) return undefined;
    this.#entries.delete(key);
    this.#entries.set(key, entry);
    return entry.lines;
  }

  set(key: string, lines: PdfOcrLine[]): void {
    const bytes = estimateBytes(lines);
    if (bytes > MAX_BYTES) return;
    this.#delete(key);
    this.#entries.set(key, { lines, bytes });
    this.#bytes += bytes;
    while (this.#bytes > MAX_BYTES || this.#entries.size > MAX_ENTRIES) {
      this.#delete(this.#entries.keys().next().value!);
    }
  }

  clear(): void {
    this.#entries.clear();
    this.#bytes = 0;
  }

  #delete(key: string): void {
    this.#bytes -= this.#entries.get(key)?.bytes ?? 0;
    this.#entries.delete(key);
  }
}

export const textLineCache = new TextLineCache();
