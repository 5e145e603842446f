// JSON Lines as bytes.

const NEWLINE = 0x0a;
const BATCH_BYTES = 512 * 1024;

export class LineSplitter {
  #pending: Buffer[] = [];
  /** Of the line that has no end yet. */
  pendingBytes = 0;

  /** The lines that end in this block, each with its newline. They may share the block's memory. */
  split(block: Buffer): Buffer[] {
    const lines: Buffer[] = [];
    let start = 0;
    for (let end = block.indexOf(NEWLINE); end >= 0; end = block.indexOf(NEWLINE, start)) {
      lines.push(this.#finish(block.subarray(start, end + 1)));
      start = end + 1;
    }
    if (start < block.length) {
      this.#pending.push(block.subarray(start));
      this.pendingBytes += block.length - start;
    }
    return lines;
  }

  #finish(end: Buffer): Buffer {
    if (this.pendingBytes === 0) return end;
    this.pendingBytes = 0;
    return joinAndWipe([...this.#pending.splice(0), end]);
  }
}

/** A cipher or a deflater would else be called once for each record. */
export class LineBatcher {
  #lines: Buffer[] = [];
  #bytes = 0;

  /** Answers the batch that has no room for this line. */
  add(line: Buffer): Buffer | undefined {
    const full = this.#bytes + line.length > BATCH_BYTES ? this.flush() : undefined;
    this.#lines.push(line);
    this.#bytes += line.length;
    return full;
  }

  flush(): Buffer | undefined {
    if (this.#bytes === 0) return undefined;
    this.#bytes = 0;
    return joinAndWipe(this.#lines.splice(0));
  }
}

export function joinAndWipe(pieces: readonly Buffer[]): Buffer {
  const joined = Buffer.concat(pieces);
  for (const piece of pieces) piece.fill(0);
  return joined;
}
