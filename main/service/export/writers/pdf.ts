// A PDF leaves as page pictures with the masks painted in, so that no text stays below them, or as plain text in a
// Word or Markdown file.

import { selectRichestCanonicalDocument } from '#main/canonical/sidecar/canonical-merge.ts';
import type { MarkdownSourceKind } from '#main/markdown/copy/records/export-request.ts';
import { boxesOnPage } from '#main/pdf/export/masked-page.ts';
import type { SecurePdfRenderOptions } from '#main/pdf/export/secure-pdf-renderer.ts';
import type { DocumentResult } from '#main/pipelines/document-results.ts';
import type { PipelineProgressCallback } from '#main/pipelines/pipeline-events.ts';
import { isCancellationError } from '#main/service/tasks/task-cancellation.ts';
import type { FindOpenPlaces } from '#main/visual/masks/mask-drawing.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codedError } from '#shared/errors.ts';
import {
  matchOffsets,
  matchPageNumbers,
  pdfMaskGeometryError,
  withMatchOffsets,
} from '#shared/geometry/mask-geometry.ts';
import {
  groupMasksByPage,
  hasUnmeasuredBox,
  hasUnverifiedLocation,
} from '#shared/geometry/pdf-mask-geometry.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { mergePdfRegionEvidence } from '#shared/pdf/region-amount-evidence.ts';
import { textOf } from '#shared/unknown-values.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import { exportChannels, isPreflightBlock } from '../export-channels.ts';
import { assertAllEntitiesLocated, assertPdfTextAnchors, regionEvidenceOf } from '../export-prechecks.ts';
import { applyFailureCode } from '../failure-code.ts';
import { generateDesensitizedDocx } from '../masked-text-docx.ts';
import { maskTextCopy, readingsOf, withUnmarkedPlaces } from './confirmed-texts.ts';
import { exportAsMarkdown, type MarkdownExport } from './markdown-export.ts';
import { withPageSizes } from './page-sizes.ts';
import { checkPaint, linesOf } from './paint-check.ts';
import { withoutDeletedPages } from './pdf-pages.ts';
import { type ReviewedPdf, withoutSecondReadings } from './pdf-second-readings.ts';
import { assignPseudonyms, savePseudonymTable } from './pseudonyms.ts';
import {
  type ApplyTask,
  type PreparedOutput,
  UNREADABLE_SOURCE,
  type WrittenOutput,
  writeOutput,
} from './task.ts';

/** Reads the text of a PDF whose review brings none. */
export type ReadPdfText = (
  bytes: Uint8Array,
  fileName: string,
  options: { onProgress: PipelineProgressCallback; cancelSignal: AbortSignal },
) => Promise<DocumentResult>;

/**
 * The picture export. Findings without a sure place stop it before the pseudonym table is saved.
 * The PDF is rendered here and not in write, so that a failed rendering leaves no output file;
 * write only stores the finished bytes and hands out the result of the paint check.
 */
export async function preparePdf(task: ApplyTask): Promise<PreparedOutput> {
  const matches = withPseudonyms(task, start(task, false).matches);
  assertAllEntitiesLocated(matches, 'PDF 导出');
  assertLocationsVerified(matches);
  const pseudonymTable = await savePseudonymTable(task, matches);
  const { request, canonicalDocument, ocrPages } = task;
  // The kept findings are grouped once, and their boxes are worked out for whatever page and size
  // the check asks about.
  const kept = groupMasksByPage(request.keptMatches ?? []);
  const check = await checkPaint(task, canonicalDocument ?? linesOf(ocrPages), matches, (pageNumber, size) =>
    boxesOnPage(kept.get(pageNumber) ?? [], pageNumber, size),
  );
  const pdf = await renderSecurePdf(task, matches, check.findOpen);
  return {
    matches,
    pseudonymTable,
    async write(outputPath) {
      const written = await writeOutput(task, outputPath, pdf, '安全 PDF 已生成，正在写入文件…');
      return { outputPath: written, result: check.result };
    },
  };
}

/** What isn't painted, as a box that is only a guess, would leave readable without anybody being told. */
function assertLocationsVerified(matches: readonly PIIMatch[]): void {
  // Rejected findings pass whatever their boxes are. The first other one that is unsure stops the
  // export, and the error gets the first of its pages.
  const open = matches.find(
    (match) => !isRejectedEntity(match) && (hasUnverifiedLocation(match) || hasUnmeasuredBox(match)),
  );
  if (open) throw pdfMaskGeometryError(matchPageNumbers(open)[0]);
}

/**
 * The callback doesn't run until write is called, with the text, document and matches that
 * prepareText has put in order. Findings that stayed unmasked don't stop the export but come back
 * in the result, where the key is left out when there are none.
 */
export function preparePdfAsDocx(task: ApplyTask, readText: ReadPdfText): Promise<PreparedOutput> {
  return prepareText(task, readText, async (remaining, outputPath, { text, document, matches }) => {
    const masked = assertPdfTextAnchors(text, document, matches);
    const copy = await maskTextCopy(remaining, masked, matches);
    const docx = await generateDesensitizedDocx(copy.text);
    const { unmaskedFindings } = copy;
    return {
      outputPath: await writeOutput(task, outputPath, docx, '正在写入脱敏文档…'),
      result: unmaskedFindings.length > 0 ? { unmaskedFindings } : {},
    };
  });
}

export function preparePdfAsMarkdown(
  task: ApplyTask,
  readText: ReadPdfText,
  markdownExport: MarkdownExport,
): Promise<PreparedOutput> {
  // Unlike the Word export, this one neither checks the anchors nor masks the text itself:
  // exportAsMarkdown gets the text as it was read, with the matches beside it.
  return prepareText(task, readText, async (remaining, outputPath, { text, document, matches }) => {
    const input = {
      sourceKind: sourceKindOf(task.request.pdfType, document),
      canonicalDocument: document,
      originalText: text,
      matches,
    };
    return exportAsMarkdown(remaining, outputPath, input, markdownExport);
  });
}

function start(task: ApplyTask, isTextExport: boolean): ReviewedPdf {
  const reviewed = reviewedPdf(task, isTextExport);
  task.report({ fileName: task.fileName, type: 'start', stage: 'init', percent: 0, message: '开始处理PDF…' });
  return reviewed;
}

/**
 * Without the flag the matches keep the masks that they came with. With it they are new objects,
 * so table and file agree only if both are made from the returned list.
 */
function withPseudonyms({ request }: ApplyTask, matches: PIIMatch[]): PIIMatch[] {
  return request.enablePseudonymization ? assignPseudonyms(matches) : matches;
}

/**
 * What review left, without the pages that the user deleted. Findings that share a place all stay: a seal and the name
 * below it rarely cover one another whole, and painting both harms nothing.
 */
function reviewedPdf({ request, canonicalDocument }: ApplyTask, isTextExport: boolean): ReviewedPdf {
  const { keptMatches } = request;
  const deletedPages = request.deletedPageNumbers ?? [];
  // Findings that carry the deleted flag are dropped before the pages are looked at, and so for
  // both kinds of export.
  const matches = request.matches.filter((match) => !(match as { deleted?: unknown }).deleted);
  const text = textOf(request.reviewDocumentText);
  // The selection may give no document, and the text then goes on alone.
  const selection = selectRichestCanonicalDocument([{ document: canonicalDocument, source: 'review' }], {
    sourceText: text,
  });
  const document = selection.document ?? undefined;
  if (deletedPages.length === 0) return { text, document, matches, keptMatches };
  if (isTextExport) {
    // For a text export the pages are cut from the document here, so that text, findings and kept
    // places all belong to what remains.
    const remaining = withoutDeletedPages(document, matches, deletedPages, keptMatches);
    return { text: remaining.document.text, ...remaining };
  }
  // One that goes on over a page that stays has to be masked there.
  const isOnDeletedPage = (match: PIIMatch) => {
    // A finding without a page stays; the length is asked because every is true of an empty list.
    // With page 1 deleted, a finding on pages 1 and 2 stays, and one on page 1 alone goes.
    const pages = matchPageNumbers(match);
    return pages.length > 0 && pages.every((page) => deletedPages.includes(page));
  };
  // Text and document stay whole here, since renderSecurePdf passes the deleted page numbers on to
  // the renderer. The page numbers of the findings still count as in the source.
  return { text, document, matches: matches.filter((match) => !isOnDeletedPage(match)) };
}

/**
 * Does what both text exports share. The text and the pseudonym table are settled before it
 * returns; placing the findings and writing wait for write. A PDF that can't be read comes back as
 * a failure and isn't thrown.
 */
async function prepareText(
  task: ApplyTask,
  readText: ReadPdfText,
  write: (remaining: ApplyTask, outputPath: string, pdf: ReviewedPdf) => Promise<WrittenOutput>,
): Promise<PreparedOutput> {
  const { fileName, source, signal } = task;
  const reviewed = start(task, true);
  let { text, document } = reviewed;
  if (text.trim()) {
    task.report({ fileName, type: 'page', stage: 'mask', percent: 70, message: '正在生成文本导出内容…' });
  } else {
    // Reached when the review text is empty or holds nothing but blanks. The file name is set
    // after the progress is spread, so that the reader's events carry the name of the task.
    const read = await readText(source.buffer, fileName, {
      onProgress: (progress) => task.report({ ...progress, fileName }),
      cancelSignal: signal,
    });
    // Asked before the result is looked at, so that a cancelled reading ends as a cancellation and
    // not as an unreadable file.
    throwIfAborted(signal);
    if (!read.success || !read.originalText) return { failure: read.error || UNREADABLE_SOURCE };
    text = read.originalText;
    // The document of the review goes before the one just read, which only fills a gap.
    document ??= read.canonicalDocument;
  }
  const matches = withPseudonyms(task, reviewed.matches);
  const pseudonymTable = await savePseudonymTable(task, matches);
  return {
    matches,
    pseudonymTable,
    async write(outputPath) {
      // The order matters: page sizes are added first, second readings are taken out next, and
      // only what is left has its offsets moved by the amounts from regions.
      const placed = await withPageSizes(matches, document, source.buffer);
      const pdf = withoutSecondReadings({ text, document, matches: placed });
      const written = withReadAmounts(pdf, reviewed.keptMatches);
      const taskWith = (keptMatches?: PIIMatch[]) => ({ ...task, request: { ...task.request, keptMatches } });
      // The search runs over the text that has the amounts in it, so the kept places passed along
      // have to be the moved ones. With their old offsets they would point at other characters.
      const all = await withUnmarkedPlaces(taskWith(written.keptMatches), written.text, written.matches);
      return write(taskWith(reviewed.keptMatches), outputPath, { ...pdf, matches: all });
    },
  };
}

/**
 * Amounts that were read from regions come into the text, and what stands behind them moves, be it masked or left
 * readable. What stands around one reads otherwise.
 */
function withReadAmounts({ text, document, matches }: ReviewedPdf, keptMatches: PIIMatch[] = []) {
  const evidence = regionEvidenceOf(matches);
  // Without a document or an amount nothing moves, and the lists go back as they came.
  if (!document || evidence.length === 0) return { text: document?.text || text, matches, keptMatches };
  // Offsets that don't lead to their text may be counted from the start of a page, and stay as they are.
  const spanOf = (match: PIIMatch) => {
    const span = matchOffsets(match);
    // Compared without blanks, since a name that is torn over two lines has a break inside its
    // span.
    const form = span && withoutSpace(document.text.slice(span.start, span.end));
    return readingsOf(match).some((reading) => withoutSpace(reading) === form) ? span : undefined;
  };
  // The last character is followed and not the end behind it, as an amount put in right there
  // would stretch the finding over it. If three characters come in before a name at 8 to 11, its
  // markers at 8 and 10 come out at 11 and 13, and it ends at 14.
  const offsets = [...matches, ...keptMatches].flatMap((match) => {
    const span = spanOf(match);
    return span ? [span.start, span.end - 1] : [];
  });
  // An empty unit moves along with the character before which it stands.
  const followers = Array.from(new Set(offsets), (offset) => ({
    ...{ unitId: `offset-${offset}`, globalStart: offset, globalEnd: offset },
    ...{ order: 0, text: '', kind: '', sourceRegion: '', anchors: [] },
  }));
  const merged = mergePdfRegionEvidence({ ...document, units: [...document.units, ...followers] }, evidence)!;
  const places = new Map(merged.units.map(({ unitId, globalStart }) => [unitId, globalStart]));
  const move = (match: PIIMatch): PIIMatch => {
    const span = spanOf(match);
    if (!span) return match;
    const start = places.get(`offset-${span.start}`)!;
    const end = places.get(`offset-${span.end - 1}`)! + 1;
    const moved = withMatchOffsets(match, start, end);
    const now = merged.text.slice(start, end);
    // The same characters stand there as before, so only the offsets are new.
    if (now === document.text.slice(span.start, span.end)) return moved;
    // An amount inside the finding has changed its wording, as when 清和80元商行 becomes 清和1,580元商行.
    // The original stays as it was reviewed, and the new wording goes along in restoreOriginal.
    return { ...moved, meta: { ...match.meta, restoreOriginal: now } };
  };
  return { text: merged.text || text, matches: matches.map(move), keptMatches: keptMatches.map(move) };
}

async function renderSecurePdf(
  task: ApplyTask,
  matches: PIIMatch[],
  findOpen: FindOpenPlaces | undefined,
): Promise<Uint8Array> {
  const { request, fileName, source, signal } = task;
  try {
    const options: SecurePdfRenderOptions = {
      dpi: 150,
      adaptiveDpi: true,
      ...(request.pdfType && { pdfType: request.pdfType }),
      pageRotations: request.pageRotations,
      deletedPageNumbers: request.deletedPageNumbers,
      removeSourceWatermarks: request.removeSourceWatermarks === true,
      maskStyle: request.maskStyle,
      findOpen,
      onProgress: (progress) => task.report({ ...progress, fileName }),
      cancelSignal: signal,
    };
    const pdf = await exportChannels.pdf({ buffer: source.buffer, matches, options });
    // A PDF that is ready only after the task was cancelled is dropped before it is reported as
    // done.
    throwIfAborted(signal);
    // Done means rendered: the file itself is written later, when write is called.
    task.report({
      fileName,
      type: 'done',
      stage: 'finalize',
      percent: 100,
      message: '脱敏PDF生成完成',
    });
    return pdf;
  } catch (error) {
    // A cancelled task may fail with some other error, so the signal is asked first and the
    // cancellation wins.
    throwIfAborted(signal);
    // These go on unchanged; wrapped, a cancellation or a preflight block would look like a failed
    // rendering.
    if (isCancellationError(error) || isPreflightBlock(error)) throw error;
    const reason = error instanceof Error && error.message ? `原因：${error.message}` : '';
    // There is no second attempt by other means: the error ends the export. A reason is added only
    // if the error has a message, and the error itself stays as the cause.
    throw codedError(
      applyFailureCode(error, 'PDF_RENDER_FAILED'),
      `安全 PDF 生成失败，已停止导出，未生成保留文本层的文件。${reason}`,
      { cause: error },
    );
  }
}

/**
 * The type in the request goes before that of the document: with scanned, even a mixed document
 * counts as scanned-pdf. Whatever is left, a missing document too, counts as text-pdf.
 */
function sourceKindOf(
  pdfType: string | undefined,
  document: CanonicalDocumentSidecar | undefined,
): MarkdownSourceKind {
  if (pdfType === 'scanned') return 'scanned-pdf';
  if (pdfType === 'hybrid') return 'mixed-pdf';
  if (document?.fileType === 'scanned_pdf') return 'scanned-pdf';
  return document?.fileType === 'mixed' ? 'mixed-pdf' : 'text-pdf';
}
