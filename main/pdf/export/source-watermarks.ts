import { sampleWatermarks } from '#shared/pdf/read-page-structure.ts';
import { analyzePdfPage } from '../library/analyze-page.ts';
import type { PdfDocument } from '../library/pdf-library.ts';

/** Finds the watermarks of an open document, so that an export can leave them out. */
export class SourceWatermarkScanner {
  readonly #document: PdfDocument;
  #hints: Promise<string[]> | undefined;

  constructor(document: PdfDocument) {
    this.#document = document;
  }

  /** The places of the watermarks in the page's operator list. */
  async page(pageNumber: number): Promise<number[]> {
    this.#hints ??= sampleWatermarks((sample) => this.#analyze(sample), this.#document.numPages);
    return (await this.#analyze(pageNumber, await this.#hints)).watermarkOperators;
  }

  async #analyze(pageNumber: number, watermarkHints?: string[]) {
    return analyzePdfPage(await this.#document.getPage(pageNumber), { watermarkHints });
  }
}
