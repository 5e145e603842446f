// Which exports there are, and who writes each.
import type { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import type { ServiceParts } from '../service-state.ts';
import { prepareDocx, prepareDocxAsMarkdown, prepareLegacyOffice } from './writers/docx.ts';
import { prepareImage, prepareImageAsMarkdown } from './writers/image.ts';
import { markdownCopyWriter } from './writers/markdown-export.ts';
import { prepareMarkdownSource } from './writers/markdown-source.ts';
import { preparePdf, preparePdfAsDocx, preparePdfAsMarkdown, type ReadPdfText } from './writers/pdf.ts';
import type { ExportWriter } from './writers/task.ts';

export type ExportKind =
  | 'docx'
  | 'markdown'
  | 'pdf'
  | 'image'
  | 'legacy-office'
  | 'pdf-as-docx'
  | 'docx-as-markdown'
  | 'pdf-as-markdown'
  | 'image-as-markdown';

export interface ExportRoads {
  writers: Record<ExportKind, ExportWriter>;
  pseudonymTables: PseudonymMappingStore;
}

export function exportRoads(
  { legacyOffice, engines, markdownExport }: ServiceParts,
  pseudonymTables: PseudonymMappingStore,
): ExportRoads {
  const readText: ReadPdfText = async (bytes, fileName, { onProgress, ...options }) => {
    const engine = await engines.forTask();
    return engine.processPdf({ bytes, fileName, onProgress, options });
  };
  return {
    writers: {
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
    },
    pseudonymTables,
  };
}
