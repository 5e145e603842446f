/*
 * Builds the table that gives each kind of export its writer: the check of the target, the
 * preparation, the report on failure and the log. The writers get what they need from the service
 * parts through closures, so their prepare functions take little more than the task. Reading a
 * PDF's text and exporting Markdown are wrapped once here and shared by the kinds that need them.
 * The three Markdown copies get their writers from markdownCopyWriter instead of listing the
 * members.
 */
import type { ServiceParts } from '#main/service/service-state.ts';
import { exportChannels } from '../export-channels.ts';
import { logMarkdownSource, logWordExport } from '../export-logs.ts';
import { checkLegacyTarget, prepareDocx, prepareDocxAsMarkdown, prepareLegacyOffice } from './docx.ts';
import { prepareImage, prepareImageAsMarkdown } from './image.ts';
import { type MarkdownExport, markdownCopyWriter, unplacedReport } from './markdown-export.ts';
import { prepareMarkdownSource } from './markdown-source.ts';
import { preparePdf, preparePdfAsDocx, preparePdfAsMarkdown, type ReadPdfText } from './pdf.ts';
import { checkTarget, type ExportKind, type ExportWriter } from './task.ts';

/**
 * Fills the members that a writer must have where a kind has nothing to report or log.
 */
const nothing = () => undefined;

/**
 * The Record type makes the compiler ask for a writer as soon as ExportKind gains a member.
 */
export function writersByKind({
  legacyOffice,
  engines,
  markdownExport: worker,
}: ServiceParts): Record<ExportKind, ExportWriter> {
  // The engine is asked for at each reading, so building the table waits for none. onProgress is
  // taken out because processPdf expects it beside the options, not among them.
  const readText: ReadPdfText = async (bytes, fileName, { onProgress, ...options }) => {
    const engine = await engines.forTask();
    return engine.processPdf({ bytes, fileName, onProgress, options });
  };
  // Binds the worker, so that the writers pass only their request.
  const markdownExport: MarkdownExport = { export: (request) => exportChannels.markdown(request, worker) };
  return {
    docx: {
      extension: '.docx',
      check: checkTarget(),
      prepare: prepareDocx,
      failureReport: nothing,
      log: logWordExport('docx-input'),
    },
    'legacy-office': {
      extension: null,
      check: checkLegacyTarget,
      // The closure adds the legacyOffice part, which the task doesn't carry.
      prepare: (task) => prepareLegacyOffice(task, legacyOffice),
      failureReport: nothing,
      log: logWordExport('docx-input'),
    },
    markdown: {
      extension: null,
      check: checkTarget(),
      prepare: prepareMarkdownSource,
      failureReport: unplacedReport,
      log: logMarkdownSource,
    },
    pdf: {
      extension: null,
      check: checkTarget('.pdf'),
      prepare: preparePdf,
      failureReport: nothing,
      log: nothing,
    },
    image: {
      extension: null,
      check: checkTarget(),
      prepare: prepareImage,
      failureReport: nothing,
      log: nothing,
    },
    'pdf-as-docx': {
      extension: '.docx',
      check: checkTarget('.docx'),
      // Shares readText with the Markdown copy of a PDF, so both read the text through the same
      // engine call.
      prepare: (task) => preparePdfAsDocx(task, readText),
      failureReport: nothing,
      log: logWordExport('pdf-to-docx'),
    },
    'docx-as-markdown': markdownCopyWriter('docx', (task) =>
      prepareDocxAsMarkdown(task, markdownExport, legacyOffice),
    ),
    'pdf-as-markdown': markdownCopyWriter('pdf', (task) =>
      preparePdfAsMarkdown(task, readText, markdownExport),
    ),
    'image-as-markdown': markdownCopyWriter('image', (task) => prepareImageAsMarkdown(task, markdownExport)),
  };
}
