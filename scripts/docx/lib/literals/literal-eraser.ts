import { createRequire } from 'node:module';
import type iconv from 'iconv-lite';

/** Only once there is such a file: hardly any document has one, and loading it would delay all. */
const loadIconv = (): typeof iconv => createRequire(import.meta.url)('iconv-lite');

interface ByteNode {
  next: Map<number, ByteNode>;
  /** What covers a text that ends here, in its own encoding: one star after another. */
  star: Buffer | null;
}

/** How files other than XML write text. */
const ENCODINGS = [
  { encode: (text: string) => Buffer.from(text, 'utf16le'), star: Buffer.from('*', 'utf16le') },
  { encode: (text: string) => Buffer.from(text, 'utf16le').swap16(), star: Buffer.from('\0*') },
  { encode: (text: string) => Buffer.from(text), star: Buffer.from('*') },
  { encode: (text: string) => loadIconv().encode(text, 'gb18030'), star: Buffer.from('*') },
];

/** Fewer bytes than these come together by chance in pictures and packed data. */
const MIN_BYTES = 4;

/** Covers texts with stars inside files whose structure has to stay as it is. */
export class LiteralEraser {
  readonly #root: ByteNode = { next: new Map(), star: null };

  constructor(texts: Iterable<string>) {
    for (const text of texts) {
      for (const { encode, star } of ENCODINGS) this.#add(encode(text), star);
    }
  }

  #add(bytes: Buffer, star: Buffer): void {
    if (bytes.length < MIN_BYTES) return;
    let node = this.#root;
    for (const byte of bytes) {
      let child = node.next.get(byte);
      if (!child) node.next.set(byte, (child = { next: new Map(), star: null }));
      node = child;
    }
    node.star ??= star;
  }

  /** Changes the bytes in place. Answers whether there was anything to cover. */
  erase(data: Buffer): boolean {
    let isChanged = false;
    for (let start = 0; start < data.length; start++) {
      let node = this.#root.next.get(data[start]);
      let found: { end: number; star: Buffer } | undefined;
      for (let end = start + 1; node; end++) {
        if (node.star) found = { end, star: node.star };
        node = end < data.length ? node.next.get(data[end]) : undefined;
      }
      if (!found) continue;
      data.fill(found.star, start, found.end);
      start = found.end - 1;
      isChanged = true;
    }
    return isChanged;
  }
}
