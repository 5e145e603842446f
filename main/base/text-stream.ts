import { isAscii } from 'node:buffer';
import type { TextDecoder } from 'node:util';

/**
 * Text that comes in pieces. A `TextDecoder` takes ten times as long for a piece without other characters than ASCII, as most
 * of a sheet are, and makes a text of twice the size.
 */
export class TextStream {
  readonly #decoder: TextDecoder;
  /** The first piece may start with a byte order mark, and others with the rest of a character. */
  #isBetweenCharacters = false;

  constructor(decoder: TextDecoder) {
    this.#decoder = decoder;
  }

  decode(piece: Uint8Array): string {
    if (this.#isBetweenCharacters && isAscii(piece))
      return Buffer.from(piece.buffer, piece.byteOffset, piece.length).toString('latin1');
    if (piece.length > 0)
      this.#isBetweenCharacters = this.#decoder.encoding === 'utf-8' && piece[piece.length - 1] < 0x80;
    return this.#decoder.decode(piece, { stream: true });
  }

  /** What is left of a character that was cut off. */
  end(): string {
    return this.#decoder.decode();
  }
}
