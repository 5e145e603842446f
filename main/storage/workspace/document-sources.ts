// Where the bytes of a project's documents come from when it is stored.

import { Readable } from 'node:stream';
import type { SourceRef } from '#bridge/contract/sources.ts';
import type { ProjectContent } from '#bridge/contract/workspace.ts';
import { type OcrCachePage, restoreOcrCachePages } from '#shared/ocr-cache-pages.ts';
import type { WorkspaceSnapshot } from '#shared/workspace/snapshot.ts';
import type { WorkspaceSource } from './container-zip.ts';
import type { ProviderRegistry } from './hydrated-workspace.ts';

/** What review files and recovery points need of the documents that the back end holds. */
export interface OpenDocuments extends ProviderRegistry {
  get(sourceId: string): { size: number } | undefined;
  /** That of the source that has taken its place in a save, else its own. */
  latestId(sourceId: string): string;
  openReadStream(sourceId: string): Promise<Readable>;
  /** Of what is read from a review file; `formerId` is that of the same content before it was saved there. */
  keepCopy(sourceId: string, formerId?: string): void;
  /** The file that the document was imported from, wherever its bytes are by now. */
  importedFrom: Pick<Map<string, string>, 'get' | 'set'>;
  /** So that searches in an opened scan need no new recognition. */
  keepOcrPages(sourceId: string, pages: OcrCachePage[]): void;
}

export function sentBytes({ sources }: ProjectContent, documentId: string): Uint8Array | undefined {
  const bytes = sources?.[documentId];
  return bytes instanceof Uint8Array && bytes.length > 0 ? bytes : undefined;
}

export function sourceOfBytes(bytes: Uint8Array): WorkspaceSource {
  return { uncompressedBytes: bytes.length, open: () => Readable.from([bytes]) };
}

export function referencedSource(
  { sourceRefs }: ProjectContent,
  documentId: string,
  documents: OpenDocuments,
): (WorkspaceSource & { sourceId: string }) | undefined {
  const sourceId = sourceRefs?.[documentId]?.id ?? '';
  const record = documents.get(sourceId);
  return (
    record && { sourceId, uncompressedBytes: record.size, open: () => documents.openReadStream(sourceId) }
  );
}

export function sourceIdsOf(sourceRefs: ProjectContent['sourceRefs']): string[] {
  return Object.values(sourceRefs ?? {}).flatMap((reference) => reference?.id ?? []);
}

/** The page states project and revision twice; when they differ it has mixed up two states. */
export function matchesItsSnapshot({ projectId, revision, snapshot }: ProjectContent): boolean {
  return !!snapshot && projectId === snapshot.projectId && revision === snapshot.contentRevision;
}

export function keepStoredOcrPages(
  snapshot: WorkspaceSnapshot,
  sourceRefs: Record<string, SourceRef>,
  documents: OpenDocuments,
): void {
  for (const { id, detection } of snapshot.documents) {
    const pages = restoreOcrCachePages(detection.ocrCachePages);
    if (sourceRefs[id] && pages.length > 0) documents.keepOcrPages(sourceRefs[id].id, pages);
  }
}
