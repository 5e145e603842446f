/*
 * Opens a plain review file and gives its project in the second schema, whichever of the two
 * schemas it was stored in, together with the source bytes. Entries are read and checked first,
 * then the snapshot is validated and, if old, upgraded, and after that each document is matched
 * with its source. On the way, recognised pages go into the caller's cache and outdated text
 * layouts are dropped from the snapshot, so reading has an effect beyond the returned value.
 */
import { readMarkdownDocument } from '#main/markdown/markdown-thread.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import { type Fields, isRecord, textOf } from '#shared/unknown-values.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import {
  upgradeWorkspaceSnapshotToV2,
  validateWorkspaceSnapshotV1,
  validateWorkspaceSnapshotV2,
} from '#shared/workspace/validate-snapshot.ts';
import { hasQavExtension } from '../qav-format.ts';
import { type CheckedEntries, parseArchiveJsonEntry, readCheckedEntries } from './checked-entries.ts';
import {
  demand,
  documentEntry,
  type QavV1Manifest,
  resolveControlledSourceEntry,
  WorkspaceArchiveError,
} from './layout.ts';
import { cacheOcrPages, type OcrPageCache } from './ocr-exchange.ts';

export interface QavV1Content {
  /**
   * In the current form even for an older file; `migratedFromV1` tells what was stored.
   */
  manifest: QavV1Manifest;
  snapshot: WorkspaceSnapshotV2;
  /** By document id. */
  sources: Record<string, Buffer>;
  /** The file held a snapshot of the first schema. */
  migratedFromV1: boolean;
}

export async function readQavV1(filePath: string, ocrPages: OcrPageCache): Promise<QavV1Content> {
  demand(hasQavExtension(filePath), 'WORKSPACE_EXTENSION_REQUIRED', '请选择 .qav 脱敏审查文件');
  const checked = await readCheckedEntries(filePath);
  const { manifest, entries } = checked;
  const snapshot = snapshotOf(checked);
  // The manifest and the snapshot are separate entries, so each could be well formed and still
  // belong to different projects.
  demand(
    snapshot.projectId === manifest.projectId && snapshot.documents.length === manifest.documentCount,
    'WORKSPACE_MANIFEST_MISMATCH',
    'manifest 与 workspace 内容不一致',
  );
  const sources: [string, Buffer][] = [];
  for (const document of snapshot.documents) {
    const source = entries.get(resolveControlledSourceEntry(document));
    demand(source, 'WORKSPACE_SOURCE_MISSING', `缺少文档源文件：${document.fileName}`);
    // A Markdown document without a stored sidecar has no offsets to compare, so the check is
    // skipped.
    const hasReading = document.fileKind === 'markdown' && document.detection.markdownSourceSidecar;
    if (hasReading) await checkMarkdown(document, source, entries);
    sources.push([document.id, source]);
    // Comes after the source checks, so the pages of a document refused by them don't reach the
    // cache.
    cacheOcrPages(document, source, ocrPages);
    dropOutdatedCanonical(document.detection);
  }
  return {
    manifest: currentFormOf(manifest),
    snapshot,
    sources: Object.fromEntries(sources),
    migratedFromV1: checked.manifestVersion === 1,
  };
}

function snapshotOf({ snapshotBytes, manifestVersion }: CheckedEntries): WorkspaceSnapshotV2 {
  try {
    const stored = parseArchiveJsonEntry(snapshotBytes, 'WORKSPACE_SNAPSHOT_INVALID');
    // The second schema must be valid as it stands; defaults and the upgrade are for the first
    // one.
    if (manifestVersion === 2) {
      validateWorkspaceSnapshotV2(stored);
      return stored;
    }
    // These two lists may be absent from older snapshots, and have to be filled in before
    // validation. A value that isn't a record is left to the validator.
    if (isRecord(stored)) {
      stored.workspaceCorrections ??= [];
      stored.reviewDecisionEvents ??= [];
    }
    validateWorkspaceSnapshotV1(stored);
    return upgradeWorkspaceSnapshotToV2(stored);
  } catch (error) {
    // Parse, validation and upgrade failures all leave with this one code.
    throw new WorkspaceArchiveError(
      'WORKSPACE_SNAPSHOT_INVALID',
      messageOf(error, 'workspace schema invalid'),
    );
  }
}

/** The review's offsets are worth something only if the source still gives the text that they were taken from. */
async function checkMarkdown(
  document: WorkspaceDocument,
  source: Buffer,
  entries: CheckedEntries['entries'],
): Promise<void> {
  const { fileName } = document;
  const bytes = entries.get(documentEntry(document, 'markdown-source.json'));
  demand(bytes, 'WORKSPACE_MARKDOWN_SIDECAR_MISSING', `缺少 Markdown sidecar：${fileName}`);
  // Parsing and writing again removes differences in whitespace, but the order of keys still
  // counts in the comparison.
  const stored = JSON.stringify(parseArchiveJsonEntry(bytes, 'WORKSPACE_MARKDOWN_SIDECAR_INVALID'));
  const sidecar = document.detection.markdownSourceSidecar;
  demand(
    stored === JSON.stringify(sidecar),
    'WORKSPACE_MARKDOWN_SIDECAR_MISMATCH',
    `Markdown sidecar 与 workspace 不一致：${fileName}`,
  );
  // The source is read again and must give the text whose hash the sidecar recorded, or the stored
  // offsets would point at other characters.
  const reading = await readMarkdownDocument(fileName, source, {
    expectedHash: textOf(sidecar?.scanTextSha256),
  }).catch((error) => {
    // Inside the catch, this throws for a changed text; any other failure falls through to the
    // error below, which calls the source invalid.
    demand(
      codeOf(error) !== 'MARKDOWN_REVIEW_CHANGED',
      'WORKSPACE_MARKDOWN_SOURCE_HASH_MISMATCH',
      'Markdown 源码哈希或审查坐标不一致',
    );
    throw new WorkspaceArchiveError(
      'WORKSPACE_MARKDOWN_SOURCE_INVALID',
      messageOf(error, `Markdown 源文件损坏：${fileName}`),
    );
  });
  // The text can be equal while the bytes differ, so the hash of the source itself is compared as
  // well.
  demand(
    reading.sidecar.sourceSha256 === sidecar?.sourceSha256,
    'WORKSPACE_MARKDOWN_SOURCE_HASH_MISMATCH',
    `Markdown 源码哈希或 offset 映射不一致：${fileName}`,
  );
}

/** The lines of a text PDF were once put together in another way; the page builds such a document again. */
function dropOutdatedCanonical(detection: unknown): void {
  if (!isRecord(detection) || !isRecord(detection.canonicalDocument)) return;
  // The document may sit under `data` or be stored bare; the default covers the bare form.
  const { data = detection.canonicalDocument } = detection.canonicalDocument;
  const meta = isRecord(data) && isRecord(data.extractionMeta) ? data.extractionMeta : {};
  // A missing `lineAssembly` counts as outdated too. Documents from other adapters are kept.
  if (meta.adapter === 'canonical-text-pdf' && meta.lineAssembly !== 1) delete detection.canonicalDocument;
}

function currentFormOf(manifest: Fields): QavV1Manifest {
  return {
    format: 'morvek-qav',
    schemaVersion: 2,
    projectId: textOf(manifest.projectId),
    projectName: textOf(manifest.projectName),
    createdAt: textOf(manifest.createdAt),
    updatedAt: textOf(manifest.updatedAt),
    appVersion: textOf(manifest.appVersion),
    documentCount: Number(manifest.documentCount),
    activeDocumentId: typeof manifest.activeDocumentId === 'string' ? manifest.activeDocumentId : null,
    checksums: manifest.checksums as QavV1Manifest['checksums'],
  };
}
