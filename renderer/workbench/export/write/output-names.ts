// What masked files are called.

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
  return `${base}${base.endsWith(MASKED_SUFFIX) ? '' : MASKED_SUFFIX}${extension}`;
}

/** 合同_已脱敏.pdf with "_遮盖" is 合同_遮盖.pdf. */
export function appendOutputSuffix(fileName: string, suffix: string): string {
  const { base, extension } = splitOutputPath(defaultMaskedFileName(fileName));
  return `${base.endsWith(MASKED_SUFFIX) ? base.slice(0, -MASKED_SUFFIX.length) : base}${suffix}${extension}`;
}

export type FolderOrganization = 'tree' | 'flat';

/** Names the outputs of one folder batch. No name is given twice, whatever its case. */
export function createOutputFileNamer(organization: FolderOrganization): (sourcePath: string) => string {
  const given = new Set<string>();
  return (sourcePath) => {
    const { directory, base, extension } = splitOutputPath(sourcePath);
    const stem = `${organization === 'tree' ? directory : ''}${base}${MASKED_SUFFIX}`;
    let path = stem + extension;
    for (let number = 2; given.has(path.toLowerCase()); number++) path = `${stem} (${number})${extension}`;
    given.add(path.toLowerCase());
    return path;
  };
}
