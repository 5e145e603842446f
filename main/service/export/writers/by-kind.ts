import type { ServiceParts } from '#main/service/service-state.ts';
import { prepareDocx, prepareDocxAsMarkdown, prepareLegacyOffice } from './docx.ts';
import { prepareImage, prepareImageAsMarkdown } from './image.ts';
import { markdownCopyWriter } from './markdown-export.ts';
import { prepareMarkdownSource } from './markdown-source.ts';
import { preparePdf, preparePdfAsDocx, preparePdfAsMarkdown, type ReadPdfText } from './pdf.ts';
import type { ExportKind, ExportWriter } from './task.ts';

export function writersByKind({
  legacyOffice,
  engines,
  markdownExport,
}: ServiceParts): Record<ExportKind, ExportWriter> {
  const readText: ReadPdfText = async (bytes, fileName, { onProgress, ...options }) => {
    const engine = await engines.forTask();
    return engine.processPdf({ bytes, fileName, onProgress, options });
  };
  return {
    docx: { prepare: prepareDocx },
    'legacy-office': { prepare: (task) => prepareLegacyOffice(task, legacyOffice) },
    markdown: { prepare: prepareMarkdownSource },
    pdf: { prepare: preparePdf },
    image: { prepare: prepareImage },
    'pdf-as-docx': { prepare: (task) => preparePdfAsDocx(task, readText) },
    'docx-as-markdown': markdownCopyWriter((task) =>
      prepareDocxAsMarkdown(task, markdownExport, legacyOffice),
    ),
    'pdf-as-markdown': markdownCopyWriter((task) => preparePdfAsMarkdown(task, readText, markdownExport)),
    'image-as-markdown': markdownCopyWriter((task) => prepareImageAsMarkdown(task, markdownExport)),
  };
}
