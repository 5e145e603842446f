/*
 * Holds the rules of the plain workspace archive: its limits, its fixed entry names, the form of
 * its manifest and the checks on entry names. Broken rules go through demand, which throws a
 * WorkspaceArchiveError with a code. Paths of documents are built and compared in the form that
 * assertSafeWorkspaceEntry returns.
 */
import { extname } from 'node:path';
import { CodedError } from '#shared/errors.ts';
import { textOf } from '#shared/unknown-values.ts';
import { markdownExtensionOf, type WorkspaceDocument } from '#shared/workspace/documents.ts';
import { ABSOLUTE_NAME, ODD_SEGMENT } from '../entry-names.ts';

/** A plain file is read and written whole in memory. */
export const QAV_V1_ARCHIVE_LIMITS = {
  maxEntries: 2000,
  maxEntryBytes: 256 * 1024 ** 2,
  maxTotalBytes: 1024 ** 3,
  maxJsonBytes: 64 * 1024 ** 2,
} as const;

export const MANIFEST_ENTRY = 'manifest.json';
export const SNAPSHOT_ENTRY = 'workspace.json';

/**
 * Describes version 2 alone, though readCheckedEntries also accepts version 1.
 */
export interface QavV1Manifest {
  format: 'morvek-qav';
  schemaVersion: 2;
  projectId: string;
  projectName: string;
  createdAt: string;
  updatedAt: string;
  appVersion: string;
  documentCount: number;
  activeDocumentId: string | null;
  /** SHA-256 by entry name, of every entry but the manifest. */
  checksums: Record<string, string>;
}

export class WorkspaceArchiveError extends CodedError<`WORKSPACE_${string}`> {
  override readonly name = 'WorkspaceArchiveError';
}

/**
 * As an assertion it also narrows the type, so callers can use the tested value without another
 * check.
 */
export function demand(
  condition: unknown,
  code: WorkspaceArchiveError['code'],
  message: string,
): asserts condition {
  if (!condition) throw new WorkspaceArchiveError(code, message);
}

/** The name with forward slashes, under which the entry is looked up and its checksum kept. */
export function assertSafeWorkspaceEntry(written: string): string {
  // Done before the tests, so that they see one spelling: a\b is tested and returned as a/b.
  const name = written.replaceAll('\\', '/');
  demand(name !== '' && !ABSOLUTE_NAME.test(name), 'WORKSPACE_UNSAFE_ENTRY', `拒绝绝对路径条目：${written}`);
  demand(!ODD_SEGMENT.test(name), 'WORKSPACE_UNSAFE_ENTRY', `拒绝路径穿越或异常条目：${written}`);
  return name;
}

/**
 * The check runs on the joined path, so an odd document id is caught as well as an odd name.
 */
export function documentEntry({ id }: WorkspaceDocument, name: string): string {
  return assertSafeWorkspaceEntry(`documents/${id}/${name}`);
}

export function resolveControlledSourceEntry(document: WorkspaceDocument): string {
  const { id, fileKind, fileName } = document;
  const name = assertSafeWorkspaceEntry(textOf(document.sourceEntry));
  const stem = `documents/${id}/source`;
  if (fileKind === 'markdown') {
    // Markdown must match exactly, with the original extension from the sidecar if there is one,
    // else that of the file name.
    const isControlled =
      name ===
      stem + (document.detection.markdownSourceSidecar?.originalExtension ?? markdownExtensionOf(fileName));
    demand(isControlled, 'WORKSPACE_INVALID_SOURCE_ENTRY', `Markdown 文档 ${id} 的 sourceEntry 不在受控路径`);
    return name;
  }
  demand(name.startsWith(stem), 'WORKSPACE_INVALID_SOURCE_ENTRY', `文档 ${id} 的 sourceEntry 不在受控目录`);
  // A bare stem gets its extension here: for document 7, the image Scan.JPG gives
  // documents/7/source.jpg, and an image without an extension gives .png.
  if (name !== stem) return name;
  return stem + (fileKind === 'image' ? extname(fileName).toLowerCase() || '.png' : `.${fileKind}`);
}
