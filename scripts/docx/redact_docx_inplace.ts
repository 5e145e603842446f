// Writes the masked copy of a Word document with its formatting kept. The application starts it once for each
// document; the result is the last line of standard output, progress goes to standard error.
import { existsSync, statSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { environment } from '#platform/environment.ts';
import type { CommentHandlingMode, DocxMaskEntity } from '#shared/docx/masking-run.ts';
import { codedError, codeOf, messageOf } from '#shared/errors.ts';
import { explainFileError, MaskingError } from './lib/masking-error.ts';
import {
  DocxImageOcrUnavailableError,
  type ImageLine,
  type ImageRecords,
} from './lib/pictures/embedded-images.ts';
import { type OcrEngineLoader, PictureOcr } from './lib/pictures/picture-ocr.ts';
import { logWarning } from './lib/progress.ts';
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
  input: { type: 'string' },
  output: { type: 'string' },
  entities: { type: 'string' },
  'kept-places': { type: 'string' },
  'strip-headers': { type: 'boolean' },
  'strip-images': { type: 'boolean' },
  'image-ocr-paths': { type: 'string' },
  'model-dir': { type: 'string' },
  'keep-comments': { type: 'boolean' },
  'anonymize-comments': { type: 'boolean' },
  'replacements-report': { type: 'string' },
  'heal-dangling-font-rels': { type: 'boolean' },
  'allow-ocr-fallback-skip': { type: 'boolean' },
} as const;

interface Failure {
  success: false;
  error: string;
  error_type?: string;
  error_code?: string;
  ocrFallback?: unknown;
}

/** A failure that is told as it is, without the frame of an unexpected error. */
const INVALID_INPUT = 'INVALID_INPUT';

type CommandLine = ReturnType<typeof readCommandLine>;

function readCommandLine() {
  const { values } = parseArgs({ options: OPTIONS, strict: true, allowPositionals: false });
  const { input, output, entities } = values;
  if (!input || !output || !entities) throw new Error('--input, --output and --entities are required');
  return { ...values, input, output, entities };
}

function isFile(path: string): boolean {
  return existsSync(path) && statSync(path).isFile();
}

/** The list itself, or the path of a file that holds it. */
async function readEntities(value: string): Promise<DocxMaskEntity[]> {
  let list: unknown;
  try {
    list = JSON.parse(isFile(value) ? await readFile(value, 'utf8') : value);
  } catch (error) {
    const isUnreadable = codeOf(error) !== undefined;
    const what = isUnreadable ? '实体列表解析失败' : '实体列表JSON解析失败';
    throw codedError(INVALID_INPUT, `${what}: ${messageOf(error)}`);
  }
  if (!Array.isArray(list)) throw codedError(INVALID_INPUT, '实体列表解析失败: entities must be a list');
  return list.filter((entity) => entity && typeof entity === 'object');
}

/** Records with the lines of each picture, or just the names of pictures, which are then covered whole. */
async function readImageRecords(path: string | undefined): Promise<ImageRecords> {
  const records = new Map<string, readonly ImageLine[]>();
  if (!path || !isFile(path)) return records;
  try {
    const list: unknown = JSON.parse(await readFile(path, 'utf8'));
    for (const item of Array.isArray(list) ? list : []) {
      const name = typeof item === 'string' ? item : item?.path;
      if (typeof name !== 'string' || !name.trim()) continue;
      const partName = name.trim().replace(/\\/g, '/').replace(/^\/+/, '');
      records.set(partName, Array.isArray(item.lines) ? item.lines : []);
    }
  } catch (error) {
    logWarning(`image records ignored: ${messageOf(error)}`);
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

async function redact(line: CommandLine): Promise<RedactionResult> {
  const entities = await readEntities(line.entities);
  if (!isFile(line.input)) throw codedError(INVALID_INPUT, `输入文件不存在: ${line.input}`);
  await mkdir(dirname(resolve(line.output)), { recursive: true }).catch((error) => {
    throw explainFileError(error, line.output);
  });
  return redactDocxPreserveFormat(line.input, line.output, entities, {
    stripHeaders: line['strip-headers'] === true,
    stripImages: line['strip-images'] === true,
    commentMode: commentModeOf(line),
    healFontRelationships: line['heal-dangling-font-rels'] === true,
    allowOcrFallbackSkip: line['allow-ocr-fallback-skip'] === true,
    imageRecords: await readImageRecords(line['image-ocr-paths']),
    keptPlaces: line['kept-places'] ? JSON.parse(await readFile(line['kept-places'], 'utf8')) : [],
    ocr: new PictureOcr(line['model-dir'], loadOcrEngine),
  });
}

function describeFailure(error: unknown): Failure {
  const code = codeOf(error);
  if (code === INVALID_INPUT) return { success: false, error: messageOf(error) };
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

async function run(line: CommandLine): Promise<void> {
  let result: Failure | Record<string, unknown>;
  try {
    const { stats, occurrences, ocrFallback } = await redact(line);
    const report = line['replacements-report'];
    if (report) {
      await writeFile(report, JSON.stringify({ occurrences })).catch((error) =>
        logWarning(`replacements report write failed: ${messageOf(error)}`),
      );
    }
    result = { success: true, outputPath: resolve(line.output), stats, ocrFallback };
  } catch (error) {
    result = describeFailure(error);
    process.exitCode = 1;
  }
  // Ends here: an engine that is still loaded would keep the process alive.
  process.stdout.write(`${JSON.stringify(result)}\n`, () => process.exit());
}

let line: CommandLine | undefined;
try {
  line = readCommandLine();
} catch (error) {
  process.stderr.write(`redact_docx_inplace: ${messageOf(error)}\n`);
  process.exitCode = USAGE_ERROR;
}
if (line) await run(line);
