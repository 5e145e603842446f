// Writes the masked copy of a Word document with its formatting kept. The application starts it once for each
// document, if it can before there is one. That comes with all that is to be masked on standard input. The result is the
// last line of standard output, progress goes to standard error.
import { mkdir, readFile } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { parseArgs } from 'node:util';
import { readLateCommandLine } from '#main/office/masking/late-command-line.ts';
import { type MaskingRequest, unpackMaskingRequest } from '#main/office/masking/masking-request.ts';
import { environment } from '#platform/environment.ts';
import type { CommentHandlingMode, ConvertedWordFile } from '#shared/docx/masking-run.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import { explainFileError, MaskingError } from './lib/masking-error.ts';
import {
  DocxImageOcrUnavailableError,
  type ImageLine,
  type ImageRecords,
} from './lib/pictures/embedded-images.ts';
import { type OcrEngineLoader, PictureOcr } from './lib/pictures/picture-ocr.ts';
import { type RedactionResult, redactDocxPreserveFormat } from './lib/redaction.ts';

// Nothing that is loaded below may look for models on the network.
Object.assign(environment, {
  DISABLE_MODEL_SOURCE_CHECK: 'True',
  HF_HUB_OFFLINE: '1',
  HF_HUB_DISABLE_TELEMETRY: '1',
  TRANSFORMERS_OFFLINE: '1',
});

const USAGE_ERROR = 2;

const OPTIONS = {
  output: { type: 'string' },
  'strip-headers': { type: 'boolean' },
  'strip-images': { type: 'boolean' },
  'model-dir': { type: 'string' },
  'keep-comments': { type: 'boolean' },
  'anonymize-comments': { type: 'boolean' },
  'replacements-report': { type: 'boolean' },
  'heal-dangling-font-rels': { type: 'boolean' },
  'allow-ocr-fallback-skip': { type: 'boolean' },
  'as-markdown': { type: 'boolean' },
} as const;

interface Failure {
  success: false;
  error: string;
  error_type?: string;
  error_code?: string;
  ocrFallback?: unknown;
}

type CommandLine = ReturnType<typeof readCommandLine>;

function readCommandLine(args: readonly string[]) {
  const { values } = parseArgs({ args: [...args], options: OPTIONS, strict: true, allowPositionals: false });
  const { output } = values;
  if (!output) throw new Error('--output is required');
  return { ...values, output };
}

function readRequest(bytes: Buffer) {
  try {
    return unpackMaskingRequest(bytes);
  } catch {
    // The parser's own message quotes the text, which is made of names.
    throw new Error('待脱敏内容不完整');
  }
}

function imageRecordsOf({ pictures = [] }: MaskingRequest): ImageRecords {
  const records = new Map<string, readonly ImageLine[]>();
  for (const picture of pictures) {
    const { path, lines = [] } = typeof picture === 'string' ? { path: picture } : picture;
    records.set(path.replace(/\\/g, '/').replace(/^\/+/, ''), lines as readonly ImageLine[]);
  }
  return records;
}

function commentModeOf(line: CommandLine): CommentHandlingMode {
  if (line['anonymize-comments']) return 'anonymize';
  return line['keep-comments'] ? 'keep' : 'remove';
}

/** The recognition of text in pictures is loaded only when a picture needs it. */
const loadOcrEngine: OcrEngineLoader = async () => {
  const { OnnxOcrEngine } = await import('../ocr/lib/onnx/engine.ts');
  return (modelFolder) => OnnxOcrEngine.create(modelFolder);
};

async function redact(line: CommandLine, input: Buffer): Promise<RedactionResult> {
  const request = readRequest(input);
  await mkdir(dirname(resolve(line.output)), { recursive: true }).catch((error) => {
    throw explainFileError(error, line.output);
  });
  return redactDocxPreserveFormat(request.document, line.output, request.entities, {
    stripHeaders: line['strip-headers'] === true,
    stripImages: line['strip-images'] === true,
    commentMode: commentModeOf(line),
    healFontRelationships: line['heal-dangling-font-rels'] === true,
    allowOcrFallbackSkip: line['allow-ocr-fallback-skip'] === true,
    imageRecords: imageRecordsOf(request),
    keptPlaces: request.keptPlaces ?? [],
    markedPlaces: request.markedPlaces ?? [],
    ocr: new PictureOcr(line['model-dir'], loadOcrEngine),
  });
}

/** Here it takes less than the start of a program for it. That one also tells why a conversion fails. */
async function convertOutput(path: string): Promise<ConvertedWordFile | undefined> {
  const started = performance.now();
  try {
    const { convertWordFile } = await import('../markdown/lib/convert-word-file.ts');
    const markdown = convertWordFile(await readFile(path));
    const durationMs = Math.round(performance.now() - started);
    return { markdown, durationMs, peakRssBytes: process.resourceUsage().maxRSS * 1024 };
  } catch {
    return undefined;
  }
}

function describeFailure(error: unknown): Failure {
  const code = codeOf(error);
  if (error instanceof DocxImageOcrUnavailableError) {
    return {
      success: false,
      error: error.message,
      error_type: 'DOCX_IMAGE_OCR_UNAVAILABLE',
      ocrFallback: error.report,
    };
  }
  if (code === 'ERR_MODULE_NOT_FOUND' || code === 'ERR_DLOPEN_FAILED') {
    return {
      success: false,
      error: `缺少依赖: ${messageOf(error)}。请重新安装本软件`,
      error_type: 'MISSING_DEPENDENCY',
    };
  }
  if (!(error instanceof MaskingError)) {
    process.stderr.write(`${error instanceof Error ? error.stack : error}\n`);
  }
  return {
    success: false,
    error: `DOCX脱敏失败: ${messageOf(error)}`,
    error_type: 'PROCESSING_ERROR',
    ...(error instanceof MaskingError && { error_code: error.code }),
  };
}

async function run(line: CommandLine, input: Buffer): Promise<void> {
  let result: Failure | Record<string, unknown>;
  try {
    const { stats, occurrences, ocrFallback } = await redact(line, input);
    const replacements = line['replacements-report'] ? occurrences : undefined;
    const converted = line['as-markdown'] ? await convertOutput(line.output) : undefined;
    result = { success: true, outputPath: resolve(line.output), stats, ocrFallback, replacements, converted };
  } catch (error) {
    result = describeFailure(error);
    process.exitCode = 1;
  }
  // Ends here: an engine that is still loaded would keep the process alive.
  process.stdout.write(`${JSON.stringify(result)}\n`, () => process.exit());
}

const given = { args: process.argv.slice(2), input: await buffer(process.stdin) };
const work = given.args.length > 0 ? given : readLateCommandLine(given.input);
let line: CommandLine | undefined;
try {
  line = work && readCommandLine(work.args);
} catch (error) {
  process.stderr.write(`redact_docx_inplace: ${messageOf(error)}\n`);
  process.exitCode = USAGE_ERROR;
}
if (work && line) await run(line, work.input);
