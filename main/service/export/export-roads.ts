// Which exports there are. One that has no writer is refused here, before anything is written.
import { codedError } from '#shared/errors.ts';
import { prepareDocx } from './writers/docx.ts';
import { prepareMarkdownSource } from './writers/markdown-source.ts';
import type { PseudonymTableServices } from './writers/pseudonym-tables.ts';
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
  /** null: pseudonymised exports are refused. */
  pseudonymTables: PseudonymTableServices | null;
}

export const EXPORT_ROADS: ExportRoads = {
  writers: new Map([
    ['docx', { prepare: prepareDocx }],
    ['markdown', { prepare: prepareMarkdownSource }],
  ]),
  pseudonymTables: null,
};

export const NO_EXPORT_ROAD = 'EXPORT_SERVICE_MISSING';

const NOT_WRITTEN = '本次未生成任何文件，审查进度已保留。';
const NO_TEXT_COPY = `当前版本还不能把该文件导出为 Markdown 或 Word 文本。${NOT_WRITTEN}请选择原文件格式导出。`;
const NO_PSEUDONYMS = `当前版本还不能保存受保护的假名表，假名化文档将无法还原，已停止导出。${NOT_WRITTEN}请改用遮盖（* 号）方式导出。`;

const REFUSALS: ReadonlyMap<ExportKind, string> = new Map([
  ['pdf', `当前版本还不能导出脱敏 PDF。${NOT_WRITTEN}`],
  ['image', `当前版本还不能导出脱敏图片。${NOT_WRITTEN}`],
  [
    'legacy-word',
    `当前版本还不能生成 DOC/WPS 文件。${NOT_WRITTEN}请用 Word 或 WPS 把原文另存为 .docx 后重新导入。`,
  ],
]);

export function writerFor({ writers }: ExportRoads, kind: ExportKind): ExportWriter {
  const writer = writers.get(kind);
  if (!writer) throw codedError(NO_EXPORT_ROAD, REFUSALS.get(kind) ?? NO_TEXT_COPY);
  return writer;
}

export function pseudonymTablesOf({ pseudonymTables }: ExportRoads): PseudonymTableServices {
  if (!pseudonymTables) throw codedError(NO_EXPORT_ROAD, NO_PSEUDONYMS);
  return pseudonymTables;
}
