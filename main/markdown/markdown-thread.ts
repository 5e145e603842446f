// A long document takes the parser many seconds, and one paragraph of thousands of marks takes it hours. So documents
// are read and written in a thread, which is given up when the user cancels or no end is in sight.

import { lingeringThreads } from '#main/base/limited-thread.ts';
import { sha256 } from '#main/base/sha256.ts';
import type { RequestHandlers } from '#main/base/worker-protocol.ts';
import { isAbortError } from '#shared/abort-error.ts';
import {
  type MarkdownDocument,
  MarkdownInputAdapter,
  MarkdownInputError,
  TOO_COMPLEX,
} from './markdown-input-adapter.ts';
import {
  MarkdownSourceWriter,
  type MarkdownWriteInput,
  type MarkdownWriteResult,
} from './markdown-source-writer.ts';

export interface MarkdownCalls {
  read: {
    input: { fileName: string; bytes: Uint8Array; expectedHash: string | undefined };
    result: Omit<MarkdownDocument, 'sourceBuffer'>;
  };
  write: { input: MarkdownWriteInput; result: MarkdownWriteResult };
}

export interface ReadMarkdownOptions {
  /** Of the scanned text that was reviewed. */
  expectedHash?: string;
  signal?: AbortSignal;
  limitMs?: number;
}

const LEAST_LIMIT_MS = 20_000;
/** Some ten times what a document with much formatting takes. */
const LIMIT_PER_BYTE_MS = 0.06;
const KEPT_MS = 10 * 60_000;
/** The files of a folder follow each other at once, and a short one is read in a fraction of a thread's start. */
const THREAD_IDLE_MS = 2000;

const runInThread = lingeringThreads<MarkdownCalls>('markdown', { idleMs: THREAD_IDLE_MS });

/** The document that was read last: its route, its findings and its export need the same reading. */
let lastReading: { key: string; document: MarkdownDocument; timer: NodeJS.Timeout } | undefined;

export async function readMarkdownDocument(
  fileName: string,
  bytes: Uint8Array,
  { expectedHash, signal, limitMs = limitFor(bytes) }: ReadMarkdownOptions = {},
): Promise<MarkdownDocument> {
  const key = `${sha256(bytes)} ${fileName}`;
  const known = lastReading?.key === key ? lastReading.document : undefined;
  if (known && (!expectedHash || known.sidecar.scanTextSha256 === expectedHash)) return known;
  const reading = await runTask('read', { fileName, bytes, expectedHash }, limitMs, signal);
  const document = { ...reading, sourceBuffer: bytes };
  // A review of old may have been made on another reading, which is nobody else's.
  if (!expectedHash) keepReading(key, document);
  return document;
}

function keepReading(key: string, document: MarkdownDocument): void {
  clearTimeout(lastReading?.timer);
  const timer = setTimeout(() => {
    lastReading = undefined;
  }, KEPT_MS);
  lastReading = { key, document, timer: timer.unref() };
}

export function writeMarkdownDocument(
  input: MarkdownWriteInput,
  signal?: AbortSignal,
): Promise<MarkdownWriteResult> {
  return runTask('write', input, limitFor(input.sourceBuffer), signal);
}

function limitFor({ length }: Uint8Array): number {
  return LEAST_LIMIT_MS + length * LIMIT_PER_BYTE_MS;
}

async function runTask<Method extends keyof MarkdownCalls>(
  method: Method,
  input: MarkdownCalls[Method]['input'],
  limitMs: number,
  signal?: AbortSignal,
): Promise<MarkdownCalls[Method]['result']> {
  try {
    return await runInThread(method, input, { limitMs, signal });
  } catch (error) {
    if (isAbortError(error)) throw error;
    // An error keeps its name on the way from the thread, but not its class.
    const { name, code, message } = error as MarkdownInputError;
    if (name === 'MarkdownInputError') throw new MarkdownInputError(code, message);
    throw new MarkdownInputError('MARKDOWN_PARSE_FAILED', TOO_COMPLEX);
  }
}

/** Inside the thread. */
export const markdownHandlers: RequestHandlers<MarkdownCalls> = {
  read({ fileName, bytes, expectedHash }) {
    // The syntax tree is large, and only the reading itself needs it.
    const {
      tree: _,
      sourceBuffer: __,
      ...document
    } = new MarkdownInputAdapter().parseForScanHash(fileName, bytes, expectedHash);
    return document;
  },
  write: (input) => new MarkdownSourceWriter().write(input),
};
