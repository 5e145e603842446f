// The back end's road to the programs that write Word documents: the masking with formatting kept, and the return
// of originals into a pseudonymised document.
import { mkdir, readFile, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { entryFile } from '#main/base/app-entry.ts';
import { asDataFolderError, DataFolderError } from '#main/base/data-folder.ts';
import { findOcrModelFolder, missingOcrModelFiles } from '#main/base/ocr-models.ts';
import { getResourcesPath, getSafeTempDir } from '#main/base/paths.ts';
import type {
  CommentHandlingMode,
  ConvertedWordFile,
  DocxMaskEntity,
  DocxMaskStats,
  LinePlace,
  OcrFallbackReport,
  ReplacementOccurrence,
} from '#shared/docx/masking-run.ts';
import { codedError, codeOf, messageOf } from '#shared/errors.ts';
import type { DocxRestoreStats } from '#shared/pseudonym-table.ts';
import { isObject } from '#shared/unknown-values.ts';
import { prepareDocxTask, runDocxTask } from '../docx-thread.ts';
import {
  type DocumentScriptRun,
  failure,
  prepareScript,
  runDocumentScript,
  type ScriptFailure,
  type ScriptProgressReceiver,
} from './document-script.ts';
import { type DocxImageOcrInfo, trimImageOcrInfo } from './image-lines.ts';
import { packMaskingRequest } from './masking-request.ts';
import type { PreservedOutputCheck } from './output-check.ts';

export type { DocxMaskEntity };

/**
 * Both in milliseconds. The idle limit ends a run that shows no activity, the hard limit one that
 * takes too long in all. computeRunTimeouts never makes the first larger than the second.
 */
export interface TimeoutPolicy {
  idleMs: number;
  hardMs: number;
}

/**
 * Only success is sure to be there, so redact also tests outputPath before it goes on. From
 * redact, a result without timeoutPolicy was settled before the run: already cancelled, or no
 * masking script.
 */
export interface DocxScriptResult {
  success: boolean;
  outputPath?: string;
  stats?: Partial<DocxMaskStats>;
  error?: string;
  error_type?: string;
  error_code?: string;
  ocrFallback?: Partial<OcrFallbackReport>;
  timeoutPolicy?: TimeoutPolicy;
  replacements?: ReplacementOccurrence[];
  converted?: ConvertedWordFile;
  validation?: PreservedOutputCheck;
  /** The tested output. */
  outputBuffer?: Uint8Array;
}

export type DocxRestoreResult =
  { success: true; outputPath: string; stats: DocxRestoreStats } | ScriptFailure;

export interface DocxDependencyStatus {
  available: boolean;
  kind: 'ok' | 'script-missing';
  detail?: string;
}

export interface RedactOptions {
  stripHeaders?: boolean;
  stripImages?: boolean;
  stripComments?: boolean;
  commentHandlingMode?: CommentHandlingMode;
  imageOcrInfos?: readonly DocxImageOcrInfo[];
  keptPlaces?: readonly LinePlace[];
  markedPlaces?: readonly LinePlace[];
  cancelSignal?: AbortSignal;
  replacementsReport?: boolean;
  healDanglingFontRels?: boolean;
  /** Also gives the output as Markdown. */
  asMarkdown?: boolean;
}

export interface DocxFormatPreserverOptions {
  maskingScript?: string;
  restoreScript?: string;
  modelDir?: string;
  isPackaged?: boolean;
}

const maskingScript = () => entryFile('scripts/docx/redact_docx_inplace');
const RESTORE_TIMEOUT_MS = 120_000;
const MIB = 1024 * 1024;

/**
 * One shared object for a cancellation before the start and for one during the run, so that both
 * look the same to the caller. In the first case redact returns this very object, so nobody may
 * change its fields.
 */
const CANCELLED = failure('CANCELLED', 'Word/WPS 文档脱敏已取消');

/**
 * Removal is asked for by giving no switch. As a Record over the modes, it won't compile with a
 * new mode until that has an entry.
 */
const COMMENT_OPTION: Record<CommentHandlingMode, readonly string[]> = {
  keep: ['--keep-comments'],
  anonymize: ['--anonymize-comments'],
  remove: [],
};

/** For a document that will soon be masked: to start the program takes as long as its work. */
export const prepareMasking = () => prepareScript(maskingScript());

/**
 * One request's access to the document programs. Whatever goes wrong in a run comes back as its result, except that
 * there is no room for its files.
 */
export class DocxFormatPreserver {
  readonly #maskingScript: string;
  readonly #restoreScript: string;
  readonly #modelDir: string | undefined;
  /**
   * Decides two things that must agree: whether the program may skip pictures it can't read, and
   * whether resolveOcrFallbackFailure then accepts such a result.
   */
  readonly #isPackaged: boolean;

  constructor(options: DocxFormatPreserverOptions = {}) {
    const resources = getResourcesPath();
    this.#maskingScript = options.maskingScript ?? maskingScript();
    this.#restoreScript = options.restoreScript ?? entryFile('scripts/docx/restore_pseudonym_docx');
    this.#isPackaged = options.isPackaged ?? resources !== undefined;
    this.#modelDir = options.modelDir ?? findOcrModelFolder();
  }

  async checkDependency(): Promise<DocxDependencyStatus> {
    // Size 0 is falsy, so an empty file counts as missing, here and where redact and
    // restorePseudonym look for their scripts.
    if (await fileSize(this.#maskingScript)) return { available: true, kind: 'ok' };
    const detail = `Word/WPS 文档处理程序不存在: ${this.#maskingScript}`;
    return { available: false, kind: 'script-missing', detail };
  }

  /**
   * Writes the masked copy of a document and tests it against the original. The folder of the output, which is to be a
   * work folder, also takes what the program writes for a while.
   */
  async redact(
    document: Uint8Array,
    outputPath: string,
    entities: readonly DocxMaskEntity[],
    onProgress?: ScriptProgressReceiver,
    options: RedactOptions = {},
  ): Promise<DocxScriptResult> {
    if (options.cancelSignal?.aborted) return CANCELLED;
    if (!(await fileSize(this.#maskingScript))) {
      return failure('SCRIPT_NOT_FOUND', `Word/WPS 文档脱敏脚本不存在: ${this.#maskingScript}`);
    }
    const pictures = (options.imageOcrInfos ?? []).map(trimImageOcrInfo);
    const timeoutPolicy = computeRunTimeouts(document.length, entities.length, pictures.length);
    // Settled once, because the switch for the program and the check of its output must go by the
    // same mode.
    const commentMode = commentModeOf(options);
    // It will check the output.
    prepareDocxTask(document).catch(() => undefined);
    try {
      const folder = dirname(outputPath);
      await mkdir(folder, { recursive: true });
      // Only paths and switches go on the command line; the document, entities, places and
      // pictures travel in the packed input.
      const args = [
        ...['--output', outputPath],
        ...(options.stripHeaders ? ['--strip-headers'] : []),
        ...(options.stripImages ? ['--strip-images'] : []),
        ...COMMENT_OPTION[commentMode],
        ...this.#modelOption(),
        ...(options.replacementsReport ? ['--replacements-report'] : []),
        ...(options.asMarkdown ? ['--as-markdown'] : []),
        ...(options.healDanglingFontRels ? ['--heal-dangling-font-rels'] : []),
        ...(this.#isPackaged ? [] : ['--allow-ocr-fallback-skip']),
      ];
      const { keptPlaces, markedPlaces } = options;
      const input = packMaskingRequest({ document, entities, keptPlaces, markedPlaces, pictures });
      const run = { args, input, folder, onProgress, cancelSignal: options.cancelSignal };
      const result = await this.#runMasking(run, timeoutPolicy);
      // Thrown inside the try, so that a full disk reported by the program goes the same way as
      // one met by mkdir: the catch hands it to asDataFolderError.
      if (result.error_code === 'DISK_FULL') throw codedError('ENOSPC', result.error ?? '');
      // Stands before the test of success, because a run may report success though it skipped
      // pictures.
      const unread = this.resolveOcrFallbackFailure(result);
      if (unread) {
        // The refused copy may still show text in its pictures, so it is deleted. If that fails,
        // the OCR failure is still what the caller gets.
        await rm(result.outputPath ?? outputPath, { force: true }).catch(() => {});
        return { ...unread, timeoutPolicy };
      }
      if (!result.success || !result.outputPath) return { ...result, timeoutPolicy };
      const checked = await checkOutput(document, result.outputPath, { ...options, commentMode });
      // The check is spread last, so its failure overwrites the success that the program reported.
      // What the check doesn't set stays as the program gave it.
      return { ...result, timeoutPolicy, ...checked };
    } catch (cause) {
      const error = asDataFolderError(cause, getSafeTempDir());
      if (error instanceof DataFolderError) throw error;
      return { ...failure('PROCESSING_ERROR', `Word/WPS 文档脱敏失败: ${messageOf(error)}`), timeoutPolicy };
    }
  }

  /** The mapping goes through standard input: it must never lie on the disk in plain text. */
  async restorePseudonym(
    inputPath: string,
    outputPath: string,
    mapping: unknown,
    onProgress?: ScriptProgressReceiver,
  ): Promise<DocxRestoreResult> {
    if (!(await fileSize(this.#restoreScript))) {
      return failure('SCRIPT_NOT_FOUND', `假名还原脚本不存在: ${this.#restoreScript}`);
    }
    // Compared with undefined, unlike the script above: an empty input file passes here and is
    // left to the program.
    if ((await fileSize(inputPath)) === undefined) {
      return failure('INPUT_NOT_READABLE', `输入文件不可读: ${inputPath}`);
    }
    try {
      await mkdir(dirname(outputPath), { recursive: true });
      const result = await runDocumentScript({
        script: this.#restoreScript,
        args: ['--input', inputPath, '--output', outputPath, '--mapping-stdin'],
        input: JSON.stringify(mapping),
        onProgress,
        hardLimit: {
          milliseconds: RESTORE_TIMEOUT_MS,
          failure: failure('TIMEOUT', `脚本执行超时（${RESTORE_TIMEOUT_MS / 1000}秒）`),
        },
        title: '脚本',
      });
      return result as DocxRestoreResult;
    } catch (error) {
      // An error's own code, such as EACCES from mkdir, becomes the code of the result;
      // PROCESSING_ERROR stands in where there is none.
      return failure(codeOf(error) ?? 'PROCESSING_ERROR', messageOf(error));
    }
  }

  /**
   * A picture whose text could not be read would leave the application unmasked. Only a run from the sources,
   * which may lack the OCR models, lets it pass.
   */
  resolveOcrFallbackFailure(result: DocxScriptResult): DocxScriptResult | undefined {
    const report = readFallbackReport(result.ocrFallback);
    const isRefused = result.error_type === 'DOCX_IMAGE_OCR_UNAVAILABLE';
    // With unavailable true and failedImages 2, a packaged application gets a failure that names
    // two pictures, while a run from the sources gets undefined and keeps its copy. With
    // failedImages 0 nothing was skipped. A refusal by the program itself fails in both.
    const isSkipped = report?.unavailable === true && report.failedImages > 0;
    if (!isRefused && !(isSkipped && this.#isPackaged)) return undefined;
    // A refusal may come without a report or with a count of 0; the message then speaks of one
    // picture.
    return {
      ...failure(
        'DOCX_IMAGE_OCR_UNAVAILABLE',
        `文档内有 ${report?.failedImages || 1} 张图片需要识别后才能脱敏，但本机 OCR 组件不可用，请修复安装`,
      ),
      ...(report && { ocrFallback: report }),
    };
  }

  async #runMasking(
    run: Pick<DocumentScriptRun, 'args' | 'input' | 'folder' | 'onProgress' | 'cancelSignal'>,
    { idleMs, hardMs }: TimeoutPolicy,
  ): Promise<DocxScriptResult> {
    const seconds = (milliseconds: number) => Math.round(milliseconds / 1000);
    const idle = `Word/WPS 文档脱敏长时间无活动（${seconds(idleMs)}秒）`;
    const hard = `Word/WPS 文档脱敏超过硬上限（${seconds(hardMs)}秒）`;
    const result = await runDocumentScript({
      ...run,
      script: this.#maskingScript,
      idleLimit: { milliseconds: idleMs, failure: failure('TIMEOUT_IDLE', idle) },
      hardLimit: { milliseconds: hardMs, failure: failure('TIMEOUT_HARD', hard) },
      cancelled: CANCELLED as ScriptFailure,
      title: 'Word/WPS 文档脱敏脚本',
    });
    return result as DocxScriptResult;
  }

  #modelOption(): string[] {
    const folder = this.#modelDir;
    // One missing model file is enough to drop the option; an incomplete folder is never passed
    // on.
    return folder && missingOcrModelFiles(folder).length === 0 ? ['--model-dir', folder] : [];
  }
}

/** Larger documents and more pictures may take longer, within bounds. */
export function computeRunTimeouts(bytes: number, entities: number, images: number): TimeoutPolicy {
  // A negative size counts as 0. For 10 MiB, 200 entities and 3 pictures, idle is 180,000 + 50,000
  // + 60,000 = 290,000 ms and hard is 600,000 + 150,000 + 180,000 + 100,000 = 1,030,000 ms.
  const mib = Math.max(0, bytes) / MIB;
  const idleMs = Math.round(180_000 + 5000 * mib + 20_000 * images);
  const hardMs = Math.round(600_000 + 15_000 * mib + 60_000 * images + 500 * entities);
  // The caps are ten minutes and one hour. The hard limit starts at 600,000, just where the idle
  // one is capped, so the idle limit can't outlast it. With a tiny document, 21 pictures reach the
  // idle cap.
  return { idleMs: Math.min(idleMs, 600_000), hardMs: Math.min(hardMs, 3_600_000) };
}

function commentModeOf({ commentHandlingMode, stripComments }: RedactOptions): CommentHandlingMode {
  // An explicit mode wins: keep together with stripComments still keeps the comments. Anonymizing
  // can be asked for by the mode alone.
  return commentHandlingMode ?? (stripComments ? 'remove' : 'keep');
}

async function fileSize(path: string): Promise<number | undefined> {
  try {
    const entry = await stat(path);
    return entry.isFile() ? entry.size : undefined;
  } catch {
    return undefined;
  }
}

async function checkOutput(
  input: Uint8Array,
  outputPath: string,
  options: RedactOptions & { commentMode: CommentHandlingMode },
): Promise<Partial<DocxScriptResult>> {
  // An output that can't be read is judged as empty bytes, so the verdict comes from the
  // validation and not from an exception.
  const output = await readFile(outputPath).catch(() => new Uint8Array());
  const { stripHeaders, stripImages, commentMode, cancelSignal } = options;
  const asked = { stripHeaders, stripImages, commentMode };
  const validation = await runDocxTask('validate', { bytes: input, output, options: asked }, cancelSignal);
  if (validation.ok) return { validation, outputBuffer: output };
  const error = validation.error || '输出 Word 文档（.docx） 结构校验失败';
  return { ...failure('OUTPUT_VALIDATION_FAILED', error), validation };
}

/**
 * The report comes from outside the type system, so each field is checked: unavailable must be
 * exactly true, 2.7 pictures become 2, -1 and the string "3" become 0, and a blank reason becomes
 * null.
 */
function readFallbackReport(report: unknown): OcrFallbackReport | undefined {
  if (!isObject(report)) return undefined;
  const { unavailable, failedImages, reason } = report as Record<string, unknown>;
  return {
    unavailable: unavailable === true,
    failedImages: Number.isFinite(failedImages) ? Math.max(0, Math.trunc(failedImages as number)) : 0,
    reason: (typeof reason === 'string' && reason.trim()) || null,
  };
}
