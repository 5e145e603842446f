// What masked files are called.
import { fittingName } from '#shared/fitting-name.ts';
import { groupBy } from '#shared/group-by.ts';

const MASKED_SUFFIX = '_已脱敏';

/** The directory ends with its slash. A name that only begins with a dot has no extension. */
export function splitOutputPath(path: string) {
  const source = path.replaceAll('\\', '/');
  const directory = source.slice(0, source.lastIndexOf('/') + 1);
  const name = source.slice(directory.length);
  const dot = name.lastIndexOf('.');
  const extension = dot > 0 && dot < name.length - 1 ? name.slice(dot) : '';
  return { directory, name, extension, base: name.slice(0, name.length - extension.length) };
}

/** Keeps the path's own separators, and the last one where it belongs to a root: "C:\". */
export function folderOf(path: string): string {
  const folder = path.slice(0, splitOutputPath(path).directory.length);
  return /^(?:[a-z]:)?[\\/]$/i.test(folder) ? folder : folder.slice(0, -1);
}

export function defaultMaskedFileName(fileName: string): string {
  const { base, extension } = splitOutputPath(fileName.trim());
  if (!base) return '已脱敏文件';
  return base.endsWith(MASKED_SUFFIX) ? base + extension : fittingName(base, MASKED_SUFFIX + extension);
}

/** 合同_已脱敏.pdf with "_遮盖" is 合同_遮盖.pdf. */
export function appendOutputSuffix(fileName: string, suffix: string, otherExtension?: string): string {
  const { base, extension } = splitOutputPath(defaultMaskedFileName(fileName));
  const stem = base.endsWith(MASKED_SUFFIX) ? base.slice(0, -MASKED_SUFFIX.length) : base;
  return fittingName(stem, suffix + (otherExtension ? `.${otherExtension}` : extension));
}

/** The extension is given without its dot. */
export function withExtension(path: string, extension: string): string {
  return `${path.slice(0, path.length - splitOutputPath(path).extension.length)}.${extension}`;
}

export type FolderOrganization = 'tree' | 'flat';

/** Names the outputs of one folder batch. No name is given twice, whatever its case. */
export function createOutputFileNamer(
  organization: FolderOrganization,
): (sourcePath: string, suffix?: string) => string {
  const given = new Set<string>();
  return (sourcePath, suffix = MASKED_SUFFIX) => {
    const { directory, base, extension } = splitOutputPath(sourcePath);
    const pathWith = (ending: string) =>
      (organization === 'tree' ? directory : '') + fittingName(base, suffix + ending);
    let path = pathWith(extension);
    for (let number = 2; given.has(path.toLowerCase()); number++) path = pathWith(` (${number})${extension}`);
    given.add(path.toLowerCase());
    return path;
  };
}

/** 合同.docx and 合同.pdf, which both leave as Markdown, become 合同_DOCX.md and 合同_PDF.md. */
export function createMarkdownNamer(
  sourcePaths: readonly string[],
  organization: FolderOrganization,
): (sourcePath: string) => string {
  const keyOf = (sourcePath: string) => {
    const { directory, base } = splitOutputPath(sourcePath);
    return `${organization === 'tree' ? directory : ''}${base}`.toLowerCase();
  };
  const namesakes = groupBy(sourcePaths, keyOf);
  return (sourcePath) => {
    const { directory, base, extension } = splitOutputPath(sourcePath);
    const isAlone = (namesakes.get(keyOf(sourcePath))?.length ?? 0) < 2;
    return `${directory}${base}${isAlone ? '' : `_${extension.slice(1).toUpperCase() || 'FILE'}`}.md`;
  };
}
