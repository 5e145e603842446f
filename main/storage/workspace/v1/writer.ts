import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { removeAbandonedFiles, replaceFileAtomically } from '#main/base/atomic-file.ts';
import { type JsonForm, jsonBlocks } from '#main/base/json-blocks.ts';
import { turnTaker } from '#main/base/long-work.ts';
import { sha256 } from '#main/base/sha256.ts';
import { packZip } from '#main/base/zip/zip-writer.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import type { WorkspaceSnapshot, WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import {
  normalizeWorkspaceSnapshot,
  validateWorkspaceSnapshotV2,
} from '#shared/workspace/validate-snapshot.ts';
import { hasQavExtension } from '../qav-format.ts';
import {
  demand,
  documentEntry,
  QAV_V1_ARCHIVE_LIMITS as LIMITS,
  MANIFEST_ENTRY,
  type QavV1Manifest,
  resolveControlledSourceEntry,
  SNAPSHOT_ENTRY,
} from './layout.ts';
import { mergeOcrPages, type OcrPageCache } from './ocr-exchange.ts';

const REQUIRES_V2 = 'WORKSPACE_V1_REQUIRES_V2';

export interface QavV1WriteRequest {
  filePath: string;
  snapshot: WorkspaceSnapshot;
  /** By document id. */
  sources: Readonly<Record<string, Uint8Array>>;
  appVersion: string;
}

interface Entry {
  name: string;
  data: Uint8Array;
  isCompressed?: boolean;
}

export async function writeQavV1(request: QavV1WriteRequest, ocrPages: OcrPageCache): Promise<QavV1Manifest> {
  const { filePath } = request;
  const snapshot = copyToStore(request.snapshot);
  demand(hasQavExtension(filePath), 'WORKSPACE_EXTENSION_REQUIRED', '脱敏审查文件必须使用 .qav 扩展名');
  const sources = new Map(Object.entries(request.sources));
  mergeOcrPages(snapshot.documents, sources, ocrPages);

  const entries: Entry[] = [];
  const checksums: QavV1Manifest['checksums'] = {};
  const letOthersIn = turnTaker();
  for (const entry of entriesOf(snapshot, sources)) {
    entries.push(entry);
    checksums[entry.name] = sha256(entry.data);
    await letOthersIn();
  }
  const manifest: QavV1Manifest = {
    format: 'morvek-qav',
    schemaVersion: 2,
    projectId: snapshot.projectId,
    projectName: snapshot.projectName,
    createdAt: snapshot.createdAt,
    updatedAt: snapshot.updatedAt,
    appVersion: request.appVersion,
    documentCount: snapshot.documents.length,
    activeDocumentId: snapshot.activeDocumentId,
    checksums,
  };
  entries.unshift(jsonEntry(MANIFEST_ENTRY, manifest));
  checkLimits(entries);

  const archive = await packZip(entries);
  await mkdir(dirname(filePath), { recursive: true });
  await removeAbandonedFiles(dirname(filePath));
  await replaceFileAtomically(filePath, archive);
  return manifest;
}

function copyToStore(given: WorkspaceSnapshot): WorkspaceSnapshotV2 {
  const snapshot = normalizeWorkspaceSnapshot(given);
  if (snapshot === given) return withOwnDetections(snapshot);
  // The reader will hold the file to the second schema, which asks for more than the first.
  validateWorkspaceSnapshotV2(snapshot);
  return snapshot;
}

/** Only these are changed before they are written, and to copy all findings would cost more than to write them. */
function withOwnDetections(snapshot: WorkspaceSnapshotV2): WorkspaceSnapshotV2 {
  const documents = snapshot.documents.map(
    (document) => ({ ...document, detection: { ...document.detection } }) as WorkspaceDocument,
  );
  return { ...snapshot, documents };
}

function* entriesOf(
  snapshot: WorkspaceSnapshotV2,
  sources: ReadonlyMap<string, Uint8Array>,
): Generator<Entry> {
  yield parsedEntry(SNAPSHOT_ENTRY, snapshot, snapshot.documents);
  for (const document of snapshot.documents) yield* documentEntries(document, sources.get(document.id));
  const { projectModeSnapshot, rulesetSnapshot, profileSnapshot, updatedAt, contentRevision } = snapshot;
  if (projectModeSnapshot) yield jsonEntry('project-mode.json', projectModeSnapshot);
  if (rulesetSnapshot) yield jsonEntry('rules/ruleset-snapshot.json', rulesetSnapshot);
  if (profileSnapshot) yield jsonEntry('profiles/profile-snapshot.json', profileSnapshot);
  const event = { event: 'workspace_saved', at: updatedAt, revision: contentRevision };
  yield { name: 'audit/events.jsonl', data: Buffer.from(`${JSON.stringify(event)}\n`) };
}

function* documentEntries(document: WorkspaceDocument, source: Uint8Array | undefined): Generator<Entry> {
  const { fileName } = document;
  demand(source, 'WORKSPACE_SOURCE_MISSING', `缺少文档源文件：${fileName}`);
  demand(
    source.length <= LIMITS.maxEntryBytes,
    REQUIRES_V2,
    `文档超过 QAV V1 单条目上限，需要保存为 QAV V2：${fileName}`,
  );
  // Word files, PDFs and pictures are packed already.
  yield { name: resolveControlledSourceEntry(document), data: source, isCompressed: false };
  yield jsonEntry(documentEntry(document, 'detection.json'), document.detection);
  yield jsonEntry(documentEntry(document, 'review.json'), document.review);
  const sidecar = document.detection.markdownSourceSidecar;
  if (document.fileKind !== 'markdown' || !sidecar) return;
  yield parsedEntry(documentEntry(document, 'markdown-source.json'), sidecar);
}

function jsonEntry(
  name: string,
  value: unknown,
  limit: number = LIMITS.maxEntryBytes,
  opened?: JsonForm['opened'],
): Entry {
  const blocks: Buffer[] = [];
  let size = 0;
  for (const block of jsonBlocks(value, { lineEnd: '\n', opened })) {
    size += block.length;
    demandFits(size <= limit, name);
    blocks.push(block);
  }
  return { name, data: Buffer.concat(blocks, size) };
}

/** An entry that is parsed as a whole. Longer ones are read, but the next layouts suit them better. */
function parsedEntry(name: string, value: unknown, opened?: JsonForm['opened']): Entry {
  return jsonEntry(name, value, LIMITS.maxJsonBytes, opened);
}

function demandFits(fits: boolean, name: string): void {
  demand(fits, REQUIRES_V2, `条目超过 QAV V1 可重新打开的上限：${name}`);
}

function checkLimits(entries: readonly Entry[]): void {
  demand(
    entries.length <= LIMITS.maxEntries,
    REQUIRES_V2,
    '审查文件条目超过 QAV V1 可重新打开的上限，需要保存为 QAV V2',
  );
  let total = 0;
  for (const { name, data } of entries) {
    demandFits(data.length <= LIMITS.maxEntryBytes, name);
    total += data.length;
    demand(
      total <= LIMITS.maxTotalBytes,
      REQUIRES_V2,
      '审查文件解压体积超过 QAV V1 可重新打开的上限，需要保存为 QAV V2',
    );
  }
}
