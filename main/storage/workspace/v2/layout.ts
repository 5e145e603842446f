import { extname } from 'node:path';
import { isCount } from '#main/storage/container/container-format.ts';
import { CodedError } from '#shared/errors.ts';
import type { WorkspaceFileKind } from '#shared/workspace/documents.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { MAX_COMPRESSION_RATIO, type WorkspaceSource } from '../container-zip.ts';
import { entryNameFault } from '../entry-names.ts';

const MIB = 1024 ** 2;
const GIB = 1024 ** 3;

export const QAV_V2_LIMITS = {
  maxDocuments: 10_000,
  maxEntries: 100_000,
  maxTotalBytes: 32 * GIB,
  maxSourceBytes: 4 * GIB,
  maxJsonBytes: 64 * MIB,
  maxOcrSegmentBytes: 16 * MIB,
  maxOcrSegmentPages: 100,
  maxOcrPageBytes: 8 * MIB,
  maxCompressionRatio: MAX_COMPRESSION_RATIO,
  maxFileNameBytes: 1024,
} as const;

/** The entries that every file has. */
export const V2_ENTRIES = {
  manifest: 'manifest.json',
  index: 'workspace/index.json',
  projectMode: 'project/project-mode.json',
  rules: 'project/rules.json',
  profile: 'project/profile.json',
  decisions: 'project/decisions.jsonl',
  audit: 'audit/events.jsonl',
} as const;

/** doc-1, 7f3a.b_c */
export const SAFE_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/;
/** .docx, .mp4 */
export const SOURCE_EXTENSION = /^\.[a-z0-9]{1,10}$/;
const EXTENSION_BY_KIND: Record<string, string> = { docx: '.docx', pdf: '.pdf', excel: '.xlsx' };

export interface QavV2DocumentManifest {
  id: string;
  fileName: string;
  fileKind: WorkspaceFileKind;
  sourceEntry: string;
  sourceBytes: number;
  metaEntry: string;
  stateEntry: string;
  ocrSegments: { entry: string; pageCount: number; uncompressedBytes: number }[];
}

export interface QavV2Manifest {
  format: 'morvek-qav';
  schemaVersion: 2;
  containerVersion: 1;
  appVersion: string;
  projectId: string;
  createdAt: string;
  updatedAt: string;
  documentCount: number;
  sourceBytes: number;
  ocrPages: number;
  documents: QavV2DocumentManifest[];
}

/** What an index holds of the project itself. */
export type ProjectFacts = Pick<
  WorkspaceSnapshotV2,
  | 'projectId'
  | 'projectName'
  | 'createdAt'
  | 'updatedAt'
  | 'contentRevision'
  | 'entitySelection'
  | 'orgExemptions'
  | 'folderBatch'
  | 'aiJobId'
>;

export interface QavV2WorkspaceIndex extends ProjectFacts {
  schemaVersion: 2;
  /** Of the snapshot that the file was made from; absent means 1. */
  workspaceSchemaVersion?: 1 | 2;
  activeDocumentId: string | null;
  documentIds: string[];
}

export interface OcrSegmentPlan extends WorkspaceSource {
  pageCount: number;
}

export interface QavV2DocumentPlan {
  id: string;
  fileName: string;
  fileKind: WorkspaceFileKind;
  meta: unknown;
  state: unknown;
  source: WorkspaceSource;
  ocrSegments: OcrSegmentPlan[];
}

export class QavV2ArchiveError extends CodedError<`QAV_V2_${string}`> {
  override readonly name = 'QavV2ArchiveError';
}

type Code = QavV2ArchiveError['code'];

export function demand(condition: unknown, code: Code, message: string): asserts condition {
  if (!condition) throw new QavV2ArchiveError(code, message);
}

export function withinLimit(value: number, limit: number, message: string): void {
  demand(value <= limit, 'QAV_V2_LIMIT_EXCEEDED', message);
}

export function assertCount(value: unknown, code: Code, label: string): asserts value is number {
  demand(isCount(value), code, `${label} 必须是安全的非负整数`);
}

export function assertSafeId(id: unknown, label: '项目 ID' | '文档 ID'): asserts id is string {
  demand(
    typeof id === 'string' && SAFE_ID.test(id),
    'QAV_V2_INVALID_ID',
    `${label} 包含不安全字符或长度超限`,
  );
}

export function assertSafeV2EntryName(name: string): string {
  const fault = entryNameFault(name);
  if (!fault) return name;
  const texts = {
    length: '归档条目名称为空或过长',
    form: `拒绝不安全归档条目：${name}`,
    traversal: `拒绝路径穿越或异常归档条目：${name}`,
  };
  throw new QavV2ArchiveError('QAV_V2_UNSAFE_ENTRY', texts[fault]);
}

export function sourceEntryOf({
  id,
  fileName,
  fileKind,
}: Pick<QavV2DocumentPlan, 'id' | 'fileName' | 'fileKind'>): string {
  const extension = extname(fileName).toLowerCase();
  return `documents/${id}/source${SOURCE_EXTENSION.test(extension) ? extension : (EXTENSION_BY_KIND[fileKind] ?? '.img')}`;
}
