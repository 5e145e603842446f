// The documents that came back.
import { baseName } from '#shared/file-kinds.ts';

export type RestoreKind = 'office' | 'markdown' | 'spreadsheet';

/** In the order of the summary. */
const FORMATS: readonly { label: string; kind: RestoreKind; name: RegExp }[] = [
  { label: 'Word/WPS', kind: 'office', name: /\.(docx?|wps)$/i },
  { label: 'Markdown', kind: 'markdown', name: /\.(md|markdown)$/i },
  { label: 'Excel', kind: 'spreadsheet', name: /\.xlsx$/i },
  { label: 'CSV', kind: 'spreadsheet', name: /\.csv$/i },
];

/**
 * A name that fits no format counts as 'office', so this cannot tell whether a file is supported;
 * isRestorable does that.
 */
export function kindOf(path: string): RestoreKind {
  return FORMATS.find(({ name }) => name.test(path))?.kind ?? 'office';
}

export function isRestorable(path: string): boolean {
  return FORMATS.some(({ name }) => name.test(path));
}

/**
 * Keeps the order of FORMATS whatever the order of the paths, and leaves out formats that do not
 * occur.
 */
function countFormats(paths: readonly string[]) {
  return FORMATS.map(({ label, name }) => ({
    label,
    count: paths.filter((path) => name.test(path)).length,
  })).filter(({ count }) => count > 0);
}

/**
 * One document is shown by its name, and none gives the base name of an empty path. For a.docx and
 * b.md the text is "2 份文档（1 份 Word/WPS · 1 份 Markdown）".
 */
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
  // A dot at index 0 starts a name rather than an extension, so ".env" is kept whole and the
  // suffix goes to its end.
  const end = dot > 0 ? dot : fileName.length;
  // The style of the path is read from its first character. One trailing separator is cut below,
  // so that "D:\\出\\" does not get two.
  const separator = folder.startsWith('/') ? '/' : '\\';
  return `${folder.replace(/[\\/]$/, '')}${separator}${fileName.slice(0, end)}_已回填${fileName.slice(end)}`;
}
