// Remembers which files this run wrote as successful exports, and from what source. Whoever hands a file on, above
// all to someone outside, checks here that it is still exactly what the export wrote.
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { resolve } from 'node:path';
import { sha256 } from '#main/base/sha256.ts';

const KEPT_RECEIPTS = 512;

export interface OutputReceipt {
  /** Identity of the source's path. */
  source: string;
  /** SHA-256 of the output. */
  hash: string;
}

/** Names a source without telling its path. */
export function sourceIdentityOf(sourcePath: string): string {
  const path = resolve(sourcePath);
  return sha256(process.platform === 'win32' ? path.toLowerCase() : path);
}

export class OutputReceipts {
  /** By resolved path, the oldest first. */
  readonly #receipts = new Map<string, OutputReceipt>();

  record(outputPath: string, sourcePath: string | undefined, bytes: Uint8Array): void {
    if (!sourcePath || bytes.length === 0) return;
    this.recordPrepared(outputPath, { source: sourceIdentityOf(sourcePath), hash: sha256(bytes) });
  }

  /** Takes the receipt of a file as it is now, to be stored once the export has succeeded. */
  async prepareFile(outputPath: string, sourcePath: string | undefined): Promise<OutputReceipt | undefined> {
    if (!sourcePath) return undefined;
    const hash = createHash('sha256');
    let length = 0;
    for await (const chunk of createReadStream(outputPath, { highWaterMark: 65_536 })) {
      hash.update(chunk as Buffer);
      length += (chunk as Buffer).length;
    }
    return length > 0 ? { source: sourceIdentityOf(sourcePath), hash: hash.digest('hex') } : undefined;
  }

  recordPrepared(outputPath: string, receipt: OutputReceipt | undefined): void {
    if (!receipt) return;
    const path = resolve(outputPath);
    if (!this.#receipts.has(path) && this.#receipts.size >= KEPT_RECEIPTS) {
      this.#receipts.delete(this.#receipts.keys().next().value!);
    }
    this.#receipts.set(path, receipt);
  }

  async recordFile(outputPath: string, sourcePath: string | undefined): Promise<void> {
    this.recordPrepared(outputPath, await this.prepareFile(outputPath, sourcePath));
  }

  verify(outputPath: string, sourceIdentity: string, bytes: Uint8Array): boolean {
    const receipt = this.#receipts.get(resolve(outputPath));
    return (
      receipt !== undefined &&
      sourceIdentity !== '' &&
      receipt.source === sourceIdentity &&
      receipt.hash === sha256(bytes)
    );
  }
}

/** The one store of the process. */
export const outputReceipts = new OutputReceipts();
