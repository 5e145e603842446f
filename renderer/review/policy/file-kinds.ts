// What kind of document a file is, by its name alone.

import { isExcelInput } from '#shared/tables/table-format.ts';

type DocumentKind = 'docx' | 'pdf' | 'image' | 'markdown' | 'unsupported';
export type FileKind = DocumentKind | 'excel';

const KIND_OF_EXTENSION: Record<string, DocumentKind> = {
  '.docx': 'docx',
  '.doc': 'docx',
  '.wps': 'docx',
  '.pdf': 'pdf',
  '.jpg': 'image',
  '.jpeg': 'image',
  '.png': 'image',
  '.md': 'markdown',
  '.markdown': 'markdown',
};

export function baseName(path: string): string {
  return path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
}

/** In lower case, with its dot. A name that only begins with a dot has none. */
export function pathExtensionOf(path: string): string {
  const name = baseName(path);
  const dot = name.lastIndexOf('.');
  return dot > 0 ? name.slice(dot).toLowerCase() : '';
}

function documentKindOf(path: string): DocumentKind {
  return KIND_OF_EXTENSION[pathExtensionOf(path)] ?? 'unsupported';
}

export function legacyOfficeExtensionOf(path: string): '.doc' | '.wps' | null {
  const extension = pathExtensionOf(path);
  return extension === '.doc' || extension === '.wps' ? extension : null;
}

export function fileKindOf(path: string): FileKind {
  return isExcelInput(path) ? 'excel' : documentKindOf(path);
}
