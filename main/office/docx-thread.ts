// A file of a few kilobytes can hold XML for minutes and gigabytes. All but small documents are therefore read in a
// thread with limits on time and memory, and the application goes on meanwhile.
import { lingeringThreads } from '#main/base/limited-thread.ts';
import type { UnexaminedContent, UnmaskedFinding } from '#shared/docx/masking-run.ts';
import { codeOf } from '#shared/errors.ts';
import {
  type PreservedOutputCheck,
  type PreservedOutputOptions,
  validatePreservedDocxOutput,
} from './masking/output-check.ts';
import {
  type ConfirmedFinding,
  findUnmaskedFindings,
  readAllowances,
  type TextAllowance,
} from './masking/unmasked-findings.ts';
import {
  type DocxContents,
  findUnexaminedContent,
  readDocxContents,
  readDocxRouteText,
  tooComplex,
} from './reading/docx-contents.ts';
import { DocxPackage, XML_PART } from './reading/docx-package.ts';
import { type DocxCommentFacts, readCommentFacts } from './reading/notes.ts';
import { probeDocxPackage } from './reading/probe.ts';
import { findTypedForms } from './reading/typed-forms.ts';

/** So much is read sooner than a thread starts. */
const SMALL_XML_BYTES = 512 * 1024;
const LIMIT_MS = 120_000;
/** The checks of a masked copy follow each other, and the start of a thread takes longer than the first of them. */
const THREAD = { idleMs: 5000, heapMb: 1536 };

/** What the check of a masked copy has to know of the original. */
export interface OriginalFacts {
  allowances: TextAllowance[];
  commentAuthors: string[];
}

interface DocxAudit {
  unmaskedFindings: UnmaskedFinding[];
  unexaminedContent: UnexaminedContent;
  /** Those that were kept, and who is still named as their author. */
  comments: DocxCommentFacts;
}

export interface DocxCalls {
  read: { input: { bytes: Uint8Array }; result: DocxContents };
  routeText: { input: { bytes: Uint8Array }; result: string };
  start: { input: undefined; result: undefined };
  typedForms: { input: { bytes: Uint8Array; texts: string[] }; result: Map<string, string> };
  validate: {
    input: { bytes: Uint8Array; output: Uint8Array; options: PreservedOutputOptions };
    result: PreservedOutputCheck;
  };
  readOriginal: { input: { bytes: Uint8Array; findings: ConfirmedFinding[] }; result: OriginalFacts };
  /** Of the masked copy. */
  audit: { input: { bytes: Uint8Array; original: OriginalFacts }; result: DocxAudit };
}

export const docxHandlers: {
  [Method in keyof DocxCalls]: (input: DocxCalls[Method]['input']) => Promise<DocxCalls[Method]['result']>;
} = {
  read: ({ bytes }) => readDocxContents(bytes),
  routeText: ({ bytes }) => readDocxRouteText(bytes),
  start: async () => undefined,
  typedForms: async ({ bytes, texts }) => findTypedForms(bytes, texts),
  validate: async ({ bytes, output, options }) => validatePreservedDocxOutput(bytes, output, options),
  readOriginal: async ({ bytes, findings }) => ({
    allowances: readAllowances(bytes, findings),
    commentAuthors: readCommentFacts(bytes).authors,
  }),
  audit: async ({ bytes, original }) => {
    const { count, authors } = readCommentFacts(bytes);
    return {
      unmaskedFindings: findUnmaskedFindings(bytes, original.allowances),
      unexaminedContent: findUnexaminedContent(new DocxPackage(bytes)),
      comments: { count, authors: authors.filter((author) => original.commentAuthors.includes(author)) },
    };
  },
};

type DocxTask = Exclude<keyof DocxCalls, 'start'>;

const runInThread = lingeringThreads<DocxCalls>('docx', THREAD);

function needsThread(docx: Uint8Array): boolean {
  probeDocxPackage(docx);
  const parts = new DocxPackage(docx).entries.filter(({ name }) => XML_PART.test(name));
  return parts.reduce((sum, { size }) => sum + size, 0) > SMALL_XML_BYTES;
}

/** For a task that comes soon: the thread then needn't start first. */
export async function prepareDocxTask(docx: Uint8Array): Promise<void> {
  if (needsThread(docx)) await runInThread('start', undefined, { limitMs: LIMIT_MS });
}

export async function runDocxTask<Method extends DocxTask>(
  method: Method,
  input: DocxCalls[Method]['input'],
  signal?: AbortSignal,
): Promise<DocxCalls[Method]['result']> {
  if (!needsThread(input.bytes)) return docxHandlers[method](input);
  try {
    return await runInThread(method, input, { limitMs: LIMIT_MS, signal });
  } catch (error) {
    const isOutOfMemory = error instanceof Error && codeOf(error.cause) === 'ERR_WORKER_OUT_OF_MEMORY';
    throw isOutOfMemory || codeOf(error) === 'WORKER_TIMEOUT' ? tooComplex(error) : error;
  }
}
