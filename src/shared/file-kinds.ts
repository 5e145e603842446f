// What kind of document a file is, by its name alone.

import { isExcelInput } from './tables/table-format.ts';

export type InputDocumentKind = 'docx' | 'pdf' | 'image' | 'markdown' | 'unsupported';
export type FileKind = InputDocumentKind | 'excel';

const KIND_OF_EXTENSION: Readonly<Record<string, InputDocumentKind>> = {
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

export const DOCUMENT_EXTENSIONS: readonly string[] = Object.keys(KIND_OF_EXTENSION);
const FURTHER_PICTURES = ['.gif', '.bmp', '.webp'];

export function baseName(path: string): string {
  return path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
}

/** In lower case, with its dot. A name that only begins with a dot has none. */
export function pathExtensionOf(path: string): string {
  const name = baseName(path);
  const dot = name.lastIndexOf('.');
  return dot > 0 ? name.slice(dot).toLowerCase() : '';
}

export function legacyOfficeExtensionOf(path: string): '.doc' | '.wps' | null {
  const extension = pathExtensionOf(path);
  return extension === '.doc' || extension === '.wps' ? extension : null;
}

export function resolveInputDocumentKind(path: string): InputDocumentKind {
  return KIND_OF_EXTENSION[pathExtensionOf(path)] ?? 'unsupported';
}

/** Callers from outside may have pictures masked that no window takes in. */
export function maskableKindOf(path: string): Exclude<InputDocumentKind, 'unsupported'> | undefined {
  const kind = resolveInputDocumentKind(path);
  if (kind !== 'unsupported') return kind;
  return FURTHER_PICTURES.includes(pathExtensionOf(path)) ? 'image' : undefined;
}

/** The kind of a document or spreadsheet. */
export function fileKindOf(path: string): FileKind {
  return isExcelInput(path) ? 'excel' : resolveInputDocumentKind(path);
}
