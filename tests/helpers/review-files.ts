// Small review projects, and what it takes to store them.

import { Readable } from 'node:stream';
import { sha256 } from '#main/base/sha256.ts';
import type { WorkspaceSource } from '#main/storage/workspace/container-zip.ts';
import type { QavV2WriteRequest } from '#main/storage/workspace/v2/writer.ts';
import type { WorkspaceSnapshot } from '#shared/workspace/snapshot.ts';

export const SECRET_NAME = '欧阳修远';
/**
 * Thirty-two bytes that never change, so that what one test run writes another can open.
 */
export const FIXED_KEY = Buffer.alloc(32, 7);
const TIME = '2026-03-01T08:00:00.000Z';

export function ocrPage(pageNumber: number, text = SECRET_NAME) {
  const lines = [{ text, confidence: 0.9, bbox: { x: 1, y: 2, width: 30, height: 10 } }];
  return { pageNumber, pageWidth: 600, pageHeight: 800, lines };
}

/**
 * Without `pages` the detection has no `ocrCachePages` at all, rather than an empty list.
 * `findings` may be large, to make a project of considerable size.
 */
export function scanDocument(id: string, { pages = 0, findings = 1 } = {}) {
  const entities = Array.from({ length: findings }, (_, index) => {
    // 600 and 797 share no factor, so no two findings get the same corner before index 478,200.
    // Index 600 gives x 0 and y 600; index 797 gives x 197 and y 0.
    const bboxes = [{ pageNumber: 1, x: index % 600, y: index % 797, width: 30, height: 10 }];
    // The hash is taken from the index and not from the text, which is the same for all findings
    // and would give them all one hash.
    const anchor = { kind: 'pdf', pageNumber: 1, bboxes, textHash: sha256(`${index}`).slice(0, 8) };
    return { id: `e${index}`, type: 'name', text: SECRET_NAME, pageNumber: 1, anchor };
  });
  // The findings appear twice under the same ids: in `detection` with their anchor, in `review`
  // without it but with the anchor's boxes directly on the entity. Code that compares the two
  // sides relies on both coming from one list.
  return {
    id,
    fileName: `${id}.pdf`,
    fileKind: 'pdf',
    sourceEntry: `documents/${id}/source.pdf`,
    route: { selectedKey: 'general', systemKey: 'general', systemConfidence: null },
    detection: {
      documentText: `原告${SECRET_NAME}`,
      entities,
      bboxes: [],
      ...(pages > 0 && { ocrCachePages: Array.from({ length: pages }, (_, index) => ocrPage(index + 1)) }),
    },
    review: {
      schemaVersion: 1,
      kind: 'pdf',
      isPreviewMode: false,
      hasVisitedPreview: false,
      enablePseudonymization: false,
      pseudonymEntries: [],
      maskStyle: 'black',
      entities: entities.map(({ anchor, ...entity }) => ({ ...entity, bboxes: anchor.bboxes })),
      pageRotations: {},
      manualOnlyRotationPages: [],
      viewport: { pageNumber: 1, scale: 1.5 },
    },
    exportState: {
      kind: 'pdf',
      exportMarkdown: false,
      exportDocx: false,
      pseudonymTableName: '对照表',
      redact: true,
      redactPseudo: false,
      maskStyle: 'black',
    },
  };
}

/**
 * `changes` replaces whole top-level fields and doesn't merge into them. The cast goes through
 * `unknown`, so the compiler won't notice when this object and the snapshot type drift apart.
 * Without documents the active one is null.
 */
export function projectOf(documents: { id: string }[], changes: object = {}): WorkspaceSnapshot {
  return {
    schemaVersion: 2,
    projectId: 'project-1',
    projectName: '借款纠纷',
    createdAt: TIME,
    updatedAt: TIME,
    activeDocumentId: documents[0]?.id ?? null,
    contentRevision: 1,
    documents,
    rulesetSnapshot: null,
    profileSnapshot: null,
    projectModeSnapshot: null,
    reviewDecisionEvents: [],
    workspaceCorrections: [],
    ...changes,
  } as unknown as WorkspaceSnapshot;
}

/** The project that the files in `tests/documents/stored/` hold. */
export function storedProject(changes: object = {}): WorkspaceSnapshot {
  // Only the first document has OCR pages, so both cases occur in one project. A change here or in
  // `scanDocument` has to agree with the stored files.
  return projectOf([scanDocument('a', { pages: 2 }), scanDocument('b')], changes);
}

/**
 * The bytes follow from the id alone, so a test can work out again what it should read back.
 */
export function sourceBytesOf(id: string): Buffer {
  return Buffer.from(`%PDF ${id} ${SECRET_NAME}`);
}

/**
 * The size is known before anything is read, and each `open` gives a new stream. The array around
 * the bytes matters: a bare `Uint8Array` would be iterated number by number instead of arriving as
 * one chunk.
 */
export function sourceOf(bytes: Uint8Array): WorkspaceSource {
  return { uncompressedBytes: bytes.length, open: () => Readable.from([bytes]) };
}

/**
 * Keyed by document id, for writers that take whole buffers; `streamedSources` gives the same
 * bytes to those that take streams.
 */
export function plainSources({ documents }: WorkspaceSnapshot): Record<string, Buffer> {
  return Object.fromEntries(documents.map(({ id }) => [id, sourceBytesOf(id)]));
}

export function streamedSources({ documents }: WorkspaceSnapshot): Record<string, WorkspaceSource> {
  return Object.fromEntries(documents.map(({ id }) => [id, sourceOf(sourceBytesOf(id))]));
}

/** A file of one document under `FIXED_KEY`. */
export function v2Request(
  filePath: string,
  source = sourceOf(sourceBytesOf('a')),
  contentRevision = 1,
): QavV2WriteRequest {
  // This layout splits a document: the route goes into `meta`, the other three parts into `state`,
  // and the index lists only its id.
  const { route, detection, review, exportState } = scanDocument('a');
  const project = { projectId: 'project-1', projectName: '借款纠纷', createdAt: TIME, updatedAt: TIME };
  return {
    filePath,
    dek: FIXED_KEY,
    keySlots: [],
    appVersion: '1.0.0',
    workspaceIndex: {
      ...project,
      schemaVersion: 2,
      contentRevision,
      activeDocumentId: 'a',
      documentIds: ['a'],
    },
    documents: [
      {
        id: 'a',
        fileName: 'a.pdf',
        fileKind: 'pdf',
        meta: { route },
        state: { detection, review, exportState },
        source,
        ocrSegments: [],
      },
    ],
  };
}

/** The entries of a plain file of the oldest generation, which nothing writes any more. */
export function oldestEntries(
  snapshot: WorkspaceSnapshot,
  manifest: object = {},
  text = JSON.stringify(snapshot),
): Record<string, Buffer> {
  // `text` can differ from the snapshot, even be broken JSON, and still gets a matching checksum
  // below.
  const entries: Record<string, Buffer> = {
    'workspace.json': Buffer.from(text),
    'audit/events.jsonl': Buffer.from('{}\n'),
  };
  // The sources have to be in before the checksums are taken, or they would be missing from them.
  // The manifest can't be among them, because it holds them.
  for (const { id, sourceEntry } of snapshot.documents) entries[sourceEntry] = sourceBytesOf(id);
  const checksums = Object.fromEntries(Object.entries(entries).map(([name, bytes]) => [name, sha256(bytes)]));
  const { projectId, activeDocumentId, documents } = snapshot;
  const head = {
    format: 'morvek-qav',
    schemaVersion: 1,
    projectId,
    activeDocumentId,
    documentCount: documents.length,
  };
  // `manifest` comes last, so it can replace any field of the head and even the checksums, for
  // files that contradict themselves.
  return { 'manifest.json': Buffer.from(JSON.stringify({ ...head, checksums, ...manifest })), ...entries };
}
