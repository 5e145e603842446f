// Word documents are masked in place, so that they keep their layout. When that fails, a plain document with the
// masked text takes its place, except for old formats, which would lose everything by it.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { DocxNotices } from '#bridge/contract/export.ts';
import { DataFolderError, inDataFolder } from '#main/base/data-folder.ts';
import { getSafeTempDir } from '#main/base/paths.ts';
import { inWorkFolder } from '#main/base/work-folders.ts';
import { activePacks, matchesPseudonymMapRecordFields } from '#main/engine/user-rules/capability-registry.ts';
import type { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import type { DocxImageOcrInfo } from '#main/office/masking/image-lines.ts';
import { linePlacesOf } from '#main/office/masking/line-places.ts';
import {
  DocxFormatPreserver,
  type DocxMaskEntity,
  type DocxScriptResult,
} from '#main/office/masking/script-bridge.ts';
import { foldedText } from '#main/office/reading/folded-text.ts';
import type { DocxResult } from '#main/pipelines/document-results.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import { isCancellationError } from '#main/service/tasks/task-cancellation.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import {
  type ConvertedWordFile,
  type CroppedPicture,
  MAIN_TEXT_REGIONS,
  type UnmaskedFinding,
} from '#shared/docx/masking-run.ts';
import { isShortCode, standsAlone } from '#shared/entities/occurrence-boundaries.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { codedError } from '#shared/errors.ts';
import { overlappingRuns, withoutHidden } from '#shared/masked-parts.ts';
import type { SavedPseudonymTable } from '#shared/pseudonym-table.ts';
import { generateDesensitizedDocx } from '../masked-text-docx.ts';
import { resolveDocxExportConfig } from './docx-export-config.ts';
import {
  addReviewedBoxes,
  findUncoveredInPictures,
  narrowToReviewedTexts,
  pictureReadingsOf,
  recognisedByPage,
} from './docx-image-texts.ts';
import { collectDocxNotices, collectPlainTextNotices, readOriginalFacts } from './docx-notices.ts';
import { type MarkdownExport, readSourcePages, startMarkdown, writeMarkdown } from './markdown-export.ts';
import { assignPseudonyms, saveDocxPseudonymTable } from './pseudonyms.ts';
import {
  type ApplyTask,
  checkTarget,
  type PreparedOutput,
  UNREADABLE_SOURCE,
  type WrittenOutput,
  writeOutput,
} from './task.ts';

/**
 * ATTEMPT_START needs one entry for each attempt. With a third attempt and no third entry, the
 * percent in the progress callback would become NaN.
 */
const MAX_ATTEMPTS = 2;
/** Where the progress of each attempt starts. */
const ATTEMPT_START = [10, 18];

/** The masking with the layout kept: its document, or why there is none. */
interface Preservation {
  /**
   * Set only when the masking succeeded. Its presence, not a missing error, is what later steps
   * test to learn whether the layout was kept.
   */
  docx?: Uint8Array;
  /** Where it leaves as Markdown. */
  converted?: ConvertedWordFile;
  /**
   * Filled only for a Markdown export, from the statistics of the masking run.
   */
  croppedPictures?: CroppedPicture[];
  /**
   * Null on success. On failure the text goes into the result of the export, and bytesOf quotes it
   * when it has to refuse.
   */
  error: string | null;
  /**
   * A code from the dependency check, from the masking script or from a thrown error. bytesOf
   * compares it to decide which advice to add.
   */
  errorType: string | null;
  /**
   * Comes from the check of the masked file, or from maskDocx once the plain text has taken its
   * place. A Markdown export gets none here.
   */
  notices?: DocxNotices;
}

/**
 * What maskDocx hands to each write callback. It is built in memory beforehand, so writing does
 * not mask again.
 */
interface MaskedDocx {
  source: Uint8Array;
  preservation: Preservation;
  /** The masked text, where the layout could not be kept or the review brought no text. */
  plain: DocxResult | undefined;
  /**
   * The matches of the plain text run where that succeeded, otherwise those of the request, with
   * pseudonyms if these were asked for.
   */
  matches: PIIMatch[];
}

type LegacyOfficeConverter = Pick<LegacyOfficeService, 'exportDocxToLegacy'>;

const WRITING = '正在写入脱敏文档…';

/**
 * The bytes are settled only when the output is written, so a failure to produce any document
 * surfaces from write, not from the preparation.
 */
export function prepareDocx(task: ApplyTask): Promise<PreparedOutput> {
  return maskDocx(task, async (outputPath, masked) => ({
    outputPath: await writeOutput(task, outputPath, await bytesOf(task, masked), WRITING),
  }));
}

/**
 * Needs a task with legacyOffice set. Only the path is lowercased, so the extension has to be
 * lower case with its dot: for ".doc", "Report.DOC" passes and "Report.docx" is refused.
 */
export async function checkLegacyTarget(task: ApplyTask, outputPath: string): Promise<void> {
  const { extension } = task.legacyOffice!;
  if (!outputPath.toLowerCase().endsWith(extension)) {
    throw codedError(
      'LEGACY_OFFICE_OUTPUT_EXTENSION_MISMATCH',
      `${extension.slice(1).toUpperCase()} 文档必须使用 ${extension} 扩展名导出`,
    );
  }
  await checkTarget()(task, outputPath);
}

/**
 * For these tasks bytesOf throws unless the layout was kept, so the converter only ever receives a
 * document that was masked in place.
 */
export function prepareLegacyOffice(
  task: ApplyTask,
  converter: LegacyOfficeConverter,
): Promise<PreparedOutput> {
  return maskDocx(task, async (outputPath, masked) => {
    const { buffer, result } = await convertToLegacyOffice(task, await bytesOf(task, masked), converter);
    return { outputPath: await writeOutput(task, outputPath, buffer, WRITING), result };
  });
}

/**
 * With a reviewed text the Markdown is begun while the Word masking still runs, and takes the
 * masked file as a promise. Without one it has to wait for the plain text run, which supplies the
 * text and the canonical document.
 */
export function prepareDocxAsMarkdown(
  task: ApplyTask,
  markdownExport: MarkdownExport,
  legacyOffice: Pick<LegacyOfficeService, 'readDocxSourcePages'>,
): Promise<PreparedOutput> {
  const { request } = task;
  const start = async (
    { source, plain, matches }: Omit<MaskedDocx, 'preservation'>,
    preserving: Promise<Preservation>,
  ) => {
    const officeSourcePages = await readSourcePages(task, source, legacyOffice);
    const input = {
      sourceKind: 'docx' as const,
      sourceBuffer: source,
      maskedFile: preserving.then(({ docx, converted, croppedPictures }) => ({
        sanitizedSourceBuffer: docx,
        converted,
        croppedPictures,
      })),
      removedRegions: removedRegionsOf(task),
      canonicalDocument: request.reviewCanonicalDocument ?? plain?.canonicalDocument,
      originalText: request.reviewDocumentText || plain?.originalText,
      officeSourcePages,
      matches,
    };
    return startMarkdown(task, input, markdownExport);
  };
  // Shared by the early start and the writer, so the Markdown is started at most once. Later
  // writes reuse the same promise, and a rejected one rejects again.
  let started: ReturnType<typeof start> | undefined;
  return maskDocx(
    task,
    async (outputPath, masked) => {
      started ??= start(masked, Promise.resolve(masked.preservation));
      return writeMarkdown(task, outputPath, await started);
    },
    (matches, preserving) => {
      // At this moment no plain text result exists. Starting now would leave the Markdown without
      // its text, so the writer starts it later.
      if (!hasReviewedText(task)) return;
      started = start({ source: task.source.buffer, plain: undefined, matches }, preserving);
      // The writer awaits this promise only after the masking has ended. Without a handler until
      // then, an early failure would count as an unhandled rejection; the writer still sees the
      // error.
      started.catch(() => undefined);
    },
  );
}

/**
 * A text of nothing but white space counts as none.
 */
const hasReviewedText = ({ request }: ApplyTask) => (request.reviewDocumentText ?? '').trim() !== '';

/**
 * Runs the steps that all the exports share: pseudonyms, their table, the masking in place and,
 * where needed, the plain text run. What differs is left to the write callback; startBeside lets a
 * caller begin work before the masking is done.
 */
async function maskDocx(
  task: ApplyTask,
  write: (outputPath: string, masked: MaskedDocx) => Promise<WrittenOutput>,
  startBeside?: (matches: PIIMatch[], preserving: Promise<Preservation>) => void,
): Promise<PreparedOutput> {
  const { request, fileName, signal } = task;
  task.report({
    fileName,
    type: 'start',
    stage: 'mask',
    percent: 0,
    message: '正在生成脱敏文档…',
  });
  const matches = request.enablePseudonymization ? assignPseudonyms(request.matches) : request.matches;
  // Saved before the masking because the masking needs the path of the table afterwards, to add
  // where each replacement was written.
  const pseudonymTable = await saveDocxPseudonymTable(task, matches, removedRegionsOf(task));

  throwIfAborted(signal);
  const source = task.source.buffer;
  const maskInPlace = () => inWorkFolder((folder) => preserveLayout(task, folder, matches, pseudonymTable));
  // Not awaited yet, so that startBeside can run at the same time with this promise in hand.
  const preserving = inDataFolder(maskInPlace, getSafeTempDir());
  startBeside?.(matches, preserving);
  const preservation = await preserving;

  // A Markdown export needs only the reviewed text, even if the Word masking failed. A Word export
  // needs the masked file.
  const isDone = request._exportAsMarkdown ? hasReviewedText(task) : preservation.docx !== undefined;
  const plain = isDone ? undefined : await maskPlainText(task, source, matches);
  // Only the loss of both ways is a failure. If the plain run fails but a masked file exists, the
  // export goes on with that file.
  if (plain && !plain.success && !preservation.docx) return { failure: plain.error || UNREADABLE_SOURCE };
  if (plain && !preservation.docx && !request._exportAsMarkdown) {
    preservation.notices = collectPlainTextNotices(plain);
  }
  const finalMatches = plain?.success ? plain.matches : matches;
  task.report({
    fileName,
    type: 'done',
    stage: 'finalize',
    percent: 100,
    message: '脱敏文档生成完成',
  });

  const result = {
    _formatPreserved: preservation.docx !== undefined,
    _formatPreserveError: preservation.error,
    _formatPreserveErrorType: preservation.errorType,
    ...preservation.notices,
  };
  return {
    matches: finalMatches,
    pseudonymTable,
    async write(outputPath): Promise<WrittenOutput> {
      const written = await write(outputPath, {
        source,
        preservation,
        plain,
        matches: finalMatches,
      });
      // Fields that the writer returns win over the shared ones of the same name.
      return { ...written, result: { ...result, ...written.result } };
    },
  };
}

/**
 * Reports most failures as a value, so that maskDocx can fall back to plain text. Only a
 * cancellation or an error of the data folder is thrown on.
 */
async function preserveLayout(
  task: ApplyTask,
  folder: string,
  matches: PIIMatch[],
  pseudonymTable: SavedPseudonymTable | undefined,
): Promise<Preservation> {
  const { fileName, signal, docxPictures } = task;
  const { buffer } = task.source;
  const log = (task.log.docx ??= {});
  log.inputBytes = buffer.length;
  try {
    const preserver = new DocxFormatPreserver();
    const { available, kind, detail } = await preserver.checkDependency();
    if (!available) {
      // Returned before any attempt, since a retry would meet the same missing program.
      return { error: detail || 'Word/WPS 文档处理程序不可用', errorType: kind };
    }
    task.report({
      fileName,
      type: 'start',
      stage: 'mask',
      percent: 10,
      message: '正在保持格式脱敏…',
    });
    const { keptSpans, reviewDocumentText = '' } = task.request;
    // An empty list of kept spans still counts as given: toMaskEntities tests for undefined, not
    // for length.
    const findings = withShortMarks(matches, reviewDocumentText).flatMap((match) =>
      toMaskEntities(match, keptSpans !== undefined),
    );
    // They are masked by their text, and a long document repeats each name hundreds of times.
    const entities = [...new Map(findings.map((finding) => [JSON.stringify(finding), finding])).values()];
    const keptPlaces = linePlacesOf(reviewDocumentText, keptSpans ?? []);
    const markedPlaces = linePlacesOf(reviewDocumentText, marksWithinWords(matches, reviewDocumentText));
    const { imageOcrInfos, uncoveredInPictures } = pictureMasksOf(task, matches);
    // Counted before duplicates are dropped, so it can be larger than the number of entities that
    // the masking gets.
    log.entityCount = findings.length;
    log.imageCount = imageOcrInfos.length;
    const config = resolveDocxExportConfig(activePacks(task.capabilities));

    // What this file still shows says nothing of a Markdown that is made from it, and that has a check of its own.
    const original = task.request._exportAsMarkdown ? undefined : readOriginalFacts(buffer, matches, signal);
    // Nobody asks for it when the masking fails.
    original?.catch(() => undefined);
    let preservation: Preservation = { error: null, errorType: null };
    for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt += 1) {
      log.attempts = attempt;
      // Each attempt writes to its own file name, so a second one never meets what the first left
      // behind.
      const answer = await preserver.redact(
        buffer,
        join(folder, `masked-${attempt}.docx`),
        entities,
        ({ percent, message }) => {
          // At 50 percent of the script, the first attempt shows 10 + 36 = 46 and the second 18 +
          // 36 = 54. At 100 they show 82 and 90, and the cap holds anything beyond.
          const total = ATTEMPT_START[attempt - 1] + Math.round(0.72 * percent);
          task.report({ fileName, type: 'start', stage: 'mask', percent: Math.min(90, total), message });
        },
        {
          stripHeaders: task.request.removeHeaderFooter === true,
          stripImages: task.request.removeImages === true,
          stripComments: task.request.removeComments === true,
          commentHandlingMode: commentModeOf(task),
          imageOcrInfos,
          keptPlaces,
          markedPlaces,
          cancelSignal: signal,
          asMarkdown: task.request._exportAsMarkdown === true,
          ...config,
        },
      );
      // Checked before the answer is looked at, so that a cancelled run is neither retried nor
      // taken for a failed one.
      throwIfAborted(signal);
      log.idleTimeoutMs = answer.timeoutPolicy?.idleMs;
      log.hardTimeoutMs = answer.timeoutPolicy?.hardMs;
      if (answer.success && answer.outputPath) {
        // The file lies in the work folder, so its bytes are taken into memory before the callback
        // of that folder returns.
        const docx = answer.outputBuffer ?? (await readFile(answer.outputPath));
        await keepWrittenOccurrences(task, answer, pseudonymTable);
        // There are no original facts only when the result is to become Markdown, and then no
        // notices are collected.
        if (!original) {
          const { converted, stats } = answer;
          return { docx, converted, croppedPictures: stats?.images_cropped, error: null, errorType: null };
        }
        const evidence = {
          readPictures: docxPictures?.readPaths,
          reviewedText: task.request.reviewDocumentText,
          uncoveredInPictures: task.request.removeImages ? [] : uncoveredInPictures,
        };
        const notices = await collectDocxNotices(docx, await original, evidence, answer.stats, signal);
        return { docx, error: null, errorType: null, notices };
      }
      // Overwritten by each failed attempt, so the caller learns the reason of the last one.
      preservation = {
        error: answer.error || 'Word/WPS 文档脱敏失败',
        errorType: answer.error_type || 'DOCX_MASKING_FAILED',
      };
      if (attempt < MAX_ATTEMPTS) {
        const message = '版式保持首次尝试失败，正在重试…';
        task.report({ fileName, type: 'start', stage: 'mask', percent: 16, message });
      }
    }
    return preservation;
  } catch (error) {
    // An aborted signal goes first: whatever error the abort caused on its way, the caller gets
    // the cancellation.
    throwIfAborted(signal);
    // Trying with less can't help on a full disk, and a document without its tables is nothing to hand out unasked.
    if (isCancellationError(error) || error instanceof DataFolderError) throw error;
    const { message, code } = error as { message?: string; code?: string };
    return { error: message || String(error), errorType: code || 'PRESERVE_EXCEPTION' };
  }
}

/**
 * An explicit mode wins. Without one, comments are kept only if removeComments is exactly false; a
 * missing value removes them. The mode that anonymizes can only be asked for explicitly.
 */
function commentModeOf({ request }: ApplyTask): 'keep' | 'remove' | 'anonymize' {
  return request.commentHandlingMode ?? (request.removeComments === false ? 'keep' : 'remove');
}

/** Known even when the masking with formatting kept has failed. */
function removedRegionsOf(task: ApplyTask): string[] {
  // Unlike comments, headers and pictures count as removed only on an explicit true.
  const { removeHeaderFooter, removeImages } = task.request;
  return [
    ...(removeHeaderFooter === true ? ['header_footer'] : []),
    ...(removeImages === true ? ['image_ocr'] : []),
    ...(commentModeOf(task) === 'remove' ? ['comment'] : []),
  ];
}

/**
 * The 5678 that the user marked in 13812345678 is no text to look for within others, but the mask of the number, which
 * would show it, must not.
 */
function withShortMarks(matches: PIIMatch[], text: string): PIIMatch[] {
  // The comparison is false for a missing position and for an empty one, so matches without a real
  // place in the text drop out here.
  const marks = matches
    .filter(({ masked, position }) => masked && position?.end > position?.start)
    .map(({ original, masked = '', position }) => ({ ...position, original, replacement: masked }));
  // Keyed by the text, not the place: a mask narrowed at one spot is used for every match with the
  // same original.
  const narrower = new Map<string, string>();
  for (const run of overlappingRuns(marks)) {
    const short = run.filter(({ original }) => isShortCode(original));
    if (short.length === 0) continue;
    for (const mark of run) {
      // Starts from the mask as narrowed so far, so what several runs hide adds up.
      const replacement = narrower.get(mark.original) ?? mark.replacement;
      // Only a mask with asterisks can show part of the original, as 138****5678 does. Other
      // replacements, such as a pseudonym, stay as they are.
      if (replacement.includes('*'))
        narrower.set(mark.original, withoutHidden(text, { ...mark, replacement }, short));
    }
  }
  return matches.map((match) => ({ ...match, masked: narrower.get(match.original) ?? match.masked }));
}

/** Short texts are looked for only where they stand alone, but the user may mark a piece of an address or a number. */
function marksWithinWords(matches: readonly PIIMatch[], text: string): TextSpan[] {
  return matches.flatMap(({ original, position }) => {
    // The slice must equal the original, so a position that does not fit this text is ignored. For
    // 5678 in 13812345678 the span 7 to 11 fits, and the digit before it makes it a mark within a
    // word.
    const isMarked =
      isShortCode(foldedText(original)) && text.slice(position?.start, position?.end) === original;
    return isMarked && !standsAlone(text, position) ? position : [];
  });
}

/**
 * A text in a picture is also looked for as it was read, should the user have corrected it. What an addition covers is
 * masked with it in the text, and is looked for beside that: at comments, and out of sight.
 */
function toMaskEntities(match: PIIMatch, isMainTextOne: boolean): DocxMaskEntity[] {
  const { meta, masked, type } = match;
  // How it was found is of no use to the masking, and the longest part of it.
  const { evidence: _evidence, sourceChain: _chain, coveredTexts = [], ...marks } = meta ?? {};
  const original = match.original || match.text || '';
  // True means that the mask itself is the pseudonym; otherwise the field may hold it. Anything
  // that is not a string is left out of the entity below.
  const pseudonym = meta?.pseudonym === true ? masked : meta?.pseudonym;
  const named = meta?.region ?? (match as { region?: string }).region;
  // Once kept spans are given, all regions of the main text are merged into one. Other regions
  // keep their name.
  const region = isMainTextOne && MAIN_TEXT_REGIONS.includes(named ?? '') ? 'main' : named;
  const entityOf = (text: string, place = region): DocxMaskEntity => ({
    text,
    original: text,
    ...(typeof pseudonym === 'string' && { pseudonym }),
    ...(masked && { masked }),
    type: type || 'UNKNOWN',
    ...(place && { region: place }),
    meta: marks,
  });
  // The set drops a picture reading that equals the original, so the same text is not sent twice.
  return [
    ...Array.from(new Set([original, ...pictureReadingsOf(match)]), (text) => entityOf(text)),
    ...coveredTexts.map((text) => entityOf(text, 'hidden')),
  ];
}

interface PictureMasks {
  imageOcrInfos: DocxImageOcrInfo[];
  uncoveredInPictures: UnmaskedFinding[];
}

/**
 * Readings that the task already holds are preferred; the ones sent with the request serve only
 * when it has none.
 */
function pictureMasksOf(
  { docxPictures, request, source }: ApplyTask,
  matches: readonly PIIMatch[],
): PictureMasks {
  const recognised = docxPictures?.infos.length
    ? (docxPictures.infos as DocxImageOcrInfo[])
    : recognisedByPage(request.ocrImageInfos, source.buffer);
  // Narrowing comes first, so the boxes that the review added are not narrowed away with the rest.
  const imageOcrInfos = addReviewedBoxes(narrowToReviewedTexts(recognised, matches), matches);
  // Without any lines the masking reads the pictures itself, and looks for the same texts.
  const isRead = recognised.length > 0;
  return {
    imageOcrInfos,
    uncoveredInPictures: isRead ? findUncoveredInPictures(imageOcrInfos, matches) : [],
  };
}

/** The masking knows best what it replaced where. The table is good without it too. */
async function keepWrittenOccurrences(
  task: ApplyTask,
  { replacements }: DocxScriptResult,
  table: SavedPseudonymTable | undefined,
): Promise<void> {
  // Replacements come from the script, so their shape is checked before they go into the saved
  // table.
  if (!table || !replacements || !matchesPseudonymMapRecordFields(replacements, task.capabilities)) return;
  await task.pseudonymTables.updateOccurrencesByPath(table.filePath, replacements).catch(() => undefined);
}

/**
 * Gets the original document, not a masked one, and returns a failure in its result. maskDocx
 * decides whether that matters.
 */
async function maskPlainText(task: ApplyTask, docx: Uint8Array, matches: PIIMatch[]): Promise<DocxResult> {
  throwIfAborted(task.signal);
  const engine = await new EngineFactory(null).forTask();
  const result = await engine.processDocx(docx, task.fileName, {
    mode: 'apply',
    matches,
    removedRegions: removedRegionsOf(task),
    cancelSignal: task.signal,
  });
  // The pipeline answers a cancellation like any other failure.
  throwIfAborted(task.signal);
  return result;
}

/**
 * Takes the masked file if there is one. Otherwise an old format is refused, and a Word export
 * gets a new document made from the masked text.
 */
async function bytesOf(
  { legacyOffice }: ApplyTask,
  { plain, preservation }: MaskedDocx,
): Promise<Uint8Array> {
  const { docx, error, errorType } = preservation;
  if (docx) return docx;
  if (legacyOffice) {
    const format = legacyOffice.extension.slice(1).toUpperCase();
    // Adds the advice to remove the pictures only if reading them was what stopped the masking.
    const wayOut = errorType === 'DOCX_IMAGE_OCR_UNAVAILABLE' ? '；也可以选择移除图片后重新导出' : '';
    throw codedError(
      'LEGACY_OFFICE_FORMAT_PRESERVATION_REQUIRED',
      `未能保留原文版式，已停止生成 ${format} 文件${error ? `，原因：${error}` : ''}${wayOut}`,
    );
  }
  // Without any masked text an error is thrown, so no empty document is handed out as a result.
  if (!plain?.desensitizedText) throw codedError('DOCUMENT_NOT_MASKED', error || '文档中没有可导出的文字');
  return generateDesensitizedDocx(plain.desensitizedText);
}

async function convertToLegacyOffice(task: ApplyTask, docx: Uint8Array, converter: LegacyOfficeConverter) {
  // The engine of the task is only a preference. The one reported in the result is the one that
  // the converter names in its answer.
  const { extension, engine: preferredEngine } = task.legacyOffice!;
  const { fileName, signal } = task;
  const message = `正在生成 ${extension.slice(1).toUpperCase()} 文档并校验…`;
  task.report({ fileName, type: 'page', stage: 'finalize', percent: 92, message });
  const { buffer, engine, durationMs, verificationDurationMs } = await converter.exportDocxToLegacy(
    docx,
    fileName,
    extension,
    {
      preferredEngine,
      signal,
    },
  );
  const legacyOfficeExport = { extension, engine, durationMs, verificationDurationMs };
  return { buffer, result: { legacyOfficeExport } };
}
