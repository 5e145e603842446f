import { inflateSync } from 'node:zlib';

/**
 * Takes the place of `DecompressionStream`, through which the PDF library reads each of the many small streams of a page.
 * The one of Node.js waits for other threads several times for each, while this process has nothing else to do.
 */
export class PromptInflate {
  #bytes = new Uint8Array();

  constructor(format: string) {
    if (format !== 'deflate') throw new TypeError('Not supported');
  }

  readonly writable = {
    getWriter: () => ({
      write: async (bytes: Uint8Array<ArrayBuffer>) => {
        this.#bytes = bytes;
      },
      close: async () => undefined,
    }),
  };

  /** What is damaged throws here, and the library then reads as far as it can. */
  readonly readable = { [Symbol.iterator]: () => [inflateSync(this.#bytes)].values() };
}
