// A long document takes the parser many seconds, and one paragraph of thousands of marks takes it hours. So documents
// are read and written in a thread, which is given up when the user cancels or no end is in sight.
import { isAbortError } from '#main/base/abort-error.ts';
import { runInThread } from '#main/base/limited-thread.ts';
import {
  type MarkdownDocument,
  MarkdownInputAdapter,
  MarkdownInputError,
  type MarkdownInputErrorCode,
  sha256,
  TOO_COMPLEX,
} from './markdown-input-adapter.ts';
import {
  MarkdownSourceWriter,
  type MarkdownWriteInput,
  type MarkdownWriteResult,
} from './markdown-source-writer.ts';

type MarkdownTask =
  | { read: { fileName: string; bytes: Uint8Array; expectedHash: string | undefined } }
  | { write: MarkdownWriteInput };

type TaskAnswer =
  | { document: Omit<MarkdownDocument, 'sourceBuffer'> }
  | { written: MarkdownWriteResult }
  | { refused: { code: MarkdownInputErrorCode; message: string } };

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
  const answer = await runTask({ read: { fileName, bytes, expectedHash } }, limitMs, signal);
  if (!('document' in answer)) throw new Error('Markdown 解析失败');
  const document = { ...answer.document, sourceBuffer: bytes };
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

export async function writeMarkdownDocument(
  input: MarkdownWriteInput,
  signal?: AbortSignal,
): Promise<MarkdownWriteResult> {
  const answer = await runTask({ write: input }, limitFor(input.sourceBuffer), signal);
  if (!('written' in answer)) throw new Error('Markdown 安全写回未通过');
  return answer.written;
}

function limitFor({ length }: Uint8Array): number {
  return LEAST_LIMIT_MS + length * LIMIT_PER_BYTE_MS;
}

async function runTask(task: MarkdownTask, limitMs: number, signal?: AbortSignal): Promise<TaskAnswer> {
  let answer: TaskAnswer;
  try {
    answer = (await runInThread('markdown', task, limitMs, signal)) as TaskAnswer;
  } catch (error) {
    if (isAbortError(error)) throw error;
    throw new MarkdownInputError('MARKDOWN_PARSE_FAILED', TOO_COMPLEX);
  }
  if ('refused' in answer) throw new MarkdownInputError(answer.refused.code, answer.refused.message);
  return answer;
}

/** Inside the thread. */
export function runMarkdownTask(task: MarkdownTask): TaskAnswer {
  if ('write' in task) return { written: new MarkdownSourceWriter().write(task.write) };
  const { fileName, bytes, expectedHash } = task.read;
  try {
    // The syntax tree is large, and only the reading itself needs it.
    const {
      tree: _,
      sourceBuffer: __,
      ...document
    } = new MarkdownInputAdapter().parseForScanHash(fileName, bytes, expectedHash);
    return { document };
  } catch (error) {
    if (!(error instanceof MarkdownInputError)) throw error;
    return { refused: { code: error.code, message: error.message } };
  }
}
