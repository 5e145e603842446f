// The documents that came back, and the pseudonym table that most likely belongs to them.
import { baseName } from '#shared/file-kinds.ts';
import type { ListedPseudonymTable } from '#shared/pseudonym-table.ts';

export type RestoreKind = 'office' | 'markdown' | 'spreadsheet';

const DOCUMENT_EXTENSION = /\.(docx?|wps|xlsx|csv|md|markdown)$/;
/** What exports and restores append, in any number: "合同_假名化_已回填 (2)". */
const ADDED_SUFFIX =
  /[_-]?(已回填|遮罩假名化|假名化文本|假名化|假名版|已脱敏|脱敏版|默认脱敏)(?: \(\d+\)|_\d+)?$/;

/** In the order of the summary. */
const FORMATS: readonly { label: string; kind: RestoreKind; name: RegExp }[] = [
  { label: 'Word/WPS', kind: 'office', name: /\.(docx?|wps)$/i },
  { label: 'Markdown', kind: 'markdown', name: /\.(md|markdown)$/i },
  { label: 'Excel', kind: 'spreadsheet', name: /\.xlsx$/i },
  { label: 'CSV', kind: 'spreadsheet', name: /\.csv$/i },
];

export function kindOf(path: string): RestoreKind {
  return FORMATS.find(({ name }) => name.test(path))?.kind ?? 'office';
}

function countFormats(paths: readonly string[]) {
  return FORMATS.map(({ label, name }) => ({
    label,
    count: paths.filter((path) => name.test(path)).length,
  })).filter(({ count }) => count > 0);
}

export function inputSummary(paths: readonly string[]): string {
  if (paths.length <= 1) return baseName(paths[0] ?? '');
  const parts = countFormats(paths).map(({ label, count }) => `${count} 份 ${label}`);
  return `${paths.length} 份文档（${parts.join(' · ')}）`;
}

export function formatLabel(paths: readonly string[]): string {
  return (
    countFormats(paths)
      .map(({ label }) => label)
      .join(' + ') || 'Word/WPS'
  );
}

/** "D:\\出\\" and "合同.第二稿.docx" -> "D:\\出\\合同.第二稿_已回填.docx" */
export function restoredPathIn(folder: string, fileName: string): string {
  const dot = fileName.lastIndexOf('.');
  const end = dot > 0 ? dot : fileName.length;
  const separator = folder.startsWith('/') ? '/' : '\\';
  return `${folder.replace(/[\\/]$/, '')}${separator}${fileName.slice(0, end)}_已回填${fileName.slice(end)}`;
}

function normalizedDocumentStem(path: string): string {
  let stem = baseName(path).toLowerCase().replace(DOCUMENT_EXTENSION, '');
  while (ADDED_SUFFIX.test(stem)) stem = stem.replace(ADDED_SUFFIX, '');
  return stem;
}

/** The tables that can serve these documents, the recommended one first, and whether its name says so. */
export function pickDefaultMappingTable(tables: readonly ListedPseudonymTable[], paths: readonly string[]) {
  const newestFirst = tables
    .filter(({ scope }) => paths.length <= 1 || scope === 'project')
    .sort((a, b) => b.tsForSort - a.tsForSort);
  const stem = paths.length === 1 ? normalizedDocumentStem(paths[0]) : '';
  const stemsOf = (names: readonly string[] = []) => names.map(normalizedDocumentStem).filter(Boolean);
  const madeFrom = (fits: (source: string) => boolean) =>
    newestFirst.find(({ sourceFiles }) => stem && stemsOf(sourceFiles).some(fits));
  const writtenAs = newestFirst.filter(({ meta }) =>
    stemsOf(Object.values(meta?.outputNames ?? {})).includes(stem),
  );
  // The opinion on 【姓名001】 may have been written for many a client.
  const isUnsure = new Set(writtenAs.map(({ sourceFiles }) => stemsOf(sourceFiles).join('/'))).size > 1;
  // The same name goes before a similar one: the table of "合同2" would put other people's names into "合同".
  const matched =
    madeFrom((source) => source === stem) ??
    writtenAs.at(0) ??
    madeFrom((source) => source.includes(stem) || stem.includes(source));
  return {
    candidates: matched ? [matched, ...newestFirst.filter((table) => table !== matched)] : newestFirst,
    isMatched: matched !== undefined && !(isUnsure && matched === writtenAs[0]),
  };
}
