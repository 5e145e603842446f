// Reads one output of a child process within bounds, as bytes and as lines.
import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';

const DEFAULT_MAX_BYTES = 16 * 1024 * 1024;
/** A progress bar redraws itself after a lone carriage return. */
const LINE_END = /[\r\n]/;

export interface OutputOptions {
  /** More than this ends the run; 16 MiB unless given. With `keepLastBytes` it bounds a single line only. */
  maxBytes?: number;
  /** For a log, which may go on for ever: only its end is kept. */
  keepLastBytes?: number;
  /** Hears every line that isn't empty, as UTF-8, until the run is given up. */
  onLine?: (line: string) => void;
}

export interface OutputWatcher {
  isWanted(): boolean;
  onData(): void;
  onTooMuch(): void;
}

/** The returned function answers what was kept. */
export function readOutput(
  stream: Readable,
  { maxBytes = DEFAULT_MAX_BYTES, keepLastBytes, onLine }: OutputOptions,
  watcher: OutputWatcher,
): () => Buffer {
  const decoder = new StringDecoder('utf8');
  let chunks: Buffer[] = [];
  let length = 0;
  let openLine = '';
  let openLineBytes = 0;

  const keep = (chunk: Buffer) => {
    length += chunk.length;
    if (keepLastBytes !== undefined) {
      const all = Buffer.concat([...chunks, chunk]);
      chunks = [all.subarray(Math.max(0, all.length - keepLastBytes))];
    } else if (length > maxBytes) watcher.onTooMuch();
    else chunks.push(chunk);
  };
  const splitLines = (text: string) => {
    for (const [index, piece] of text.split(LINE_END).entries()) {
      if (index > 0) {
        if (openLine && watcher.isWanted()) onLine?.(openLine);
        openLine = '';
        openLineBytes = 0;
      }
      openLine += piece;
      openLineBytes += Buffer.byteLength(piece);
      if (openLineBytes > maxBytes) watcher.onTooMuch();
    }
  };

  stream.on('data', (chunk: Buffer) => {
    if (!watcher.isWanted()) return;
    watcher.onData();
    keep(chunk);
    if (onLine) splitLines(decoder.write(chunk));
  });
  stream.on('end', () => splitLines(`${decoder.end()}\n`));
  return () => Buffer.concat(chunks);
}
