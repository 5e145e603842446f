// Which exports there are. One that has no writer is refused here, before anything is written.
import type { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import type { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import { codedError } from '#shared/errors.ts';
import { prepareDocx, prepareLegacyWord } from './writers/docx.ts';
import { prepareImage } from './writers/image.ts';
import { prepareMarkdownSource } from './writers/markdown-source.ts';
import { preparePdf } from './writers/pdf.ts';
import type { ExportWriter } from './writers/task.ts';

export type ExportKind =
  | 'docx'
  | 'markdown'
  | 'pdf'
  | 'image'
  | 'legacy-word'
  | 'pdf-as-docx'
  | 'docx-as-markdown'
  | 'pdf-as-markdown'
  | 'image-as-markdown';

export interface ExportRoads {
  writers: ReadonlyMap<ExportKind, ExportWriter>;
  pseudonymTables: PseudonymMappingStore;
}

export function exportRoads(
  legacyOffice: LegacyOfficeService,
  pseudonymTables: PseudonymMappingStore,
): ExportRoads {
  const writers = new Map<ExportKind, ExportWriter>([
    ['docx', { prepare: prepareDocx }],
    ['legacy-word', { prepare: (task) => prepareLegacyWord(task, legacyOffice) }],
    ['markdown', { prepare: prepareMarkdownSource }],
    ['pdf', { prepare: preparePdf }],
    ['image', { prepare: prepareImage }],
  ]);
  return { writers, pseudonymTables };
}

export const NO_EXPORT_ROAD = 'EXPORT_SERVICE_MISSING';

const NOT_WRITTEN = '本次未生成任何文件，审查进度已保留。';
const NO_TEXT_COPY = `当前版本还不能把该文件导出为 Markdown 或 Word 文本。${NOT_WRITTEN}请选择原文件格式导出。`;

export function writerFor({ writers }: ExportRoads, kind: ExportKind): ExportWriter {
  const writer = writers.get(kind);
  if (!writer) throw codedError(NO_EXPORT_ROAD, NO_TEXT_COPY);
  return writer;
}
