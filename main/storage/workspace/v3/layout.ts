import { extname } from 'node:path';
import { sha256 } from '#main/base/sha256.ts';
import type { PersistedIndexManifest } from '#main/storage/disk-index/manifest.ts';
import { CodedError } from '#shared/errors.ts';
import { type Fields, fieldsOf } from '#shared/unknown-values.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { entryNameFault } from '../entry-names.ts';
import { type ProjectFacts, SAFE_ID, SOURCE_EXTENSION } from '../v2/layout.ts';
import {
  type DocumentCollection,
  type PayloadField,
  type ProjectCollection,
  splitField,
  V3_PAYLOAD_FIELDS,
  V3_SEGMENTED_COLLECTIONS,
} from './primitives/fields.ts';
import type { PayloadManifest } from './primitives/payloads.ts';
import { isWithin } from './primitives/records.ts';
import type { QavV3Code } from './primitives/segment-error.ts';
import type { SegmentDescriptor } from './primitives/segments.ts';

/** The entries that every file has. */
export const V3_ENTRY_NAMES = {
  manifest: 'manifest.json',
  index: 'workspace/index.json',
  projectModeBase: 'project/project-mode-base.json',
  rules: 'project/rules.json',
  profile: 'project/profile.json',
} as const;
export const DECISION_FOLDER = 'project/decisions';
export const AUDIT_FOLDER = 'audit/events';

const EXTENSION_BY_KIND: Record<string, string> = { docx: '.docx', pdf: '.pdf', markdown: '.md' };

export type SnapshotDocument = WorkspaceSnapshotV2['documents'][number];
type DocumentName = Pick<SnapshotDocument, 'id' | 'fileName' | 'fileKind'>;

/** An index beside a list, by which a reader finds single records. No file needs one. */
export interface ProjectLookup extends PersistedIndexManifest {
  sourceFingerprint: string;
}

export interface ReviewLookup extends ProjectLookup {
  layoutVersion: 1 | 2;
  entityRecords: number;
  idRecords: number;
  pageRecords: number;
}

interface DocumentCounts {
  entityCount: number;
  reviewEntityCount: number;
  ocrPageCount: number;
}

export interface QavV3DocumentManifest extends DocumentName, DocumentCounts {
  sourceEntry: string;
  sourceBytes: number;
  metaEntry: string;
  /** The light state as of the last save. */
  shellStateEntry: string;
  shellStateBytes: number;
  /** The light state as of the last save that had the whole document. */
  baseStateEntry: string;
  baseStateBytes: number;
  payloads: Partial<Record<PayloadField, PayloadManifest>>;
  collections: Partial<Record<DocumentCollection, SegmentDescriptor[]>>;
  reviewLookup?: ReviewLookup;
}

export interface QavV3Manifest {
  format: 'morvek-qav';
  schemaVersion: 3;
  containerVersion: 1;
  appVersion: string;
  projectId: string;
  createdAt: string;
  updatedAt: string;
  documentCount: number;
  sourceBytes: number;
  entityCount: number;
  ocrPages: number;
  documents: QavV3DocumentManifest[];
  global: {
    projectModeBaseBytes: number;
    projectModeCollections: Partial<Record<ProjectCollection, SegmentDescriptor[]>>;
    projectModeLookups?: Partial<Record<ProjectCollection, ProjectLookup>>;
    decisionSegments: SegmentDescriptor[];
    auditSegments: SegmentDescriptor[];
  };
}

export interface QavV3WorkspaceIndex extends ProjectFacts {
  schemaVersion: 3;
  workspaceSchemaVersion: 2;
  activeDocumentId: string | null;
  documents: (DocumentName &
    DocumentCounts & {
      relativePath?: string;
      route: unknown;
      recognitionProgress?: unknown;
      pdfOcrProgress?: unknown;
    })[];
}

export class QavV3ArchiveError extends CodedError<QavV3Code> {
  override readonly name = 'QavV3ArchiveError';
}

export function demand(condition: unknown, code: QavV3Code, message: string): asserts condition {
  if (!condition) throw new QavV3ArchiveError(code, message);
}

export function withinLimit(value: number, limit: number, message: string): void {
  demand(value <= limit, 'QAV_V3_LIMIT_EXCEEDED', message);
}

export function assertCount(value: unknown, code: QavV3Code, label: string): asserts value is number {
  demand(isWithin(value, 0), code, `${label} 必须是安全的非负整数`);
}

export function assertSafeV3Id(id: unknown, label: '项目 ID' | '文档 ID'): void {
  demand(
    typeof id === 'string' && SAFE_ID.test(id),
    'QAV_V3_INVALID_ID',
    `${label} 包含不安全字符或长度超限`,
  );
}

export function assertSafeV3Entry(name: string): void {
  const fault = entryNameFault(name);
  demand(
    !fault,
    'QAV_V3_UNSAFE_ENTRY',
    `拒绝${fault === 'traversal' ? '路径穿越' : '不安全'}归档条目：${name}`,
  );
}

export function documentEntries(id: string) {
  const folder = `documents/${id}`;
  return {
    meta: `${folder}/meta.json`,
    shell: `${folder}/state/shell.json`,
    base: `${folder}/state/base.json`,
    sourceStem: `${folder}/source`,
    lookupFolder: `${folder}/lookups/review`,
    payloadPrefix: (field: PayloadField) => `${folder}/state/payload/${field.replace('.', '-')}`,
    segmentPrefix: (collection: DocumentCollection) => `${folder}/state/${collection.replace('.', '/')}`,
  };
}

export function sourceEntryOf({ id, fileName, fileKind }: DocumentName): string {
  const extension = extname(fileName).toLowerCase();
  return (
    documentEntries(id).sourceStem +
    (SOURCE_EXTENSION.test(extension) ? extension : (EXTENSION_BY_KIND[fileKind] ?? '.img'))
  );
}

export function projectLookupFolder(collection: string): string {
  return `project/lookups/${collection}`;
}

/** documents/a/lookups/review/…, project/lookups/sharedMapping/… */
const LOOKUP_ENTRY = /^(?:documents\/[^/]+\/lookups\/review|project\/lookups\/[^/]+)\//;

export function isLookupEntry(name: string): boolean {
  return LOOKUP_ENTRY.test(name);
}

/** Ties a lookup to the list that it was made of. */
export function segmentFingerprint(segments: readonly SegmentDescriptor[] = []): string {
  return sha256(
    JSON.stringify(segments.map((segment) => [segment.sha256, segment.itemCount, segment.uncompressedBytes])),
  );
}

export function allBuckets({
  documents,
  global,
}: QavV3Manifest): { entry: string; bytes: number; sha256: string }[] {
  const bucketsIn = (folder: string, lookup?: ProjectLookup) =>
    (lookup?.buckets ?? []).map((bucket) => ({ ...bucket, entry: `${folder}/${bucket.name}` }));
  return [
    ...documents.flatMap(({ id, reviewLookup }) => bucketsIn(documentEntries(id).lookupFolder, reviewLookup)),
    ...Object.entries(global.projectModeLookups ?? {}).flatMap(([collection, lookup]) =>
      bucketsIn(projectLookupFolder(collection), lookup),
    ),
  ];
}

export function allSegments({ documents, global }: QavV3Manifest): SegmentDescriptor[] {
  const lists = [...documents.map(({ collections }) => collections), global.projectModeCollections].flatMap(
    (byName) => Object.values(byName),
  );
  return [...lists, global.decisionSegments, global.auditSegments].flat();
}

export function allPayloads({ documents }: QavV3Manifest): PayloadManifest[] {
  return documents.flatMap(({ payloads }) => Object.values(payloads));
}

export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

export function fieldValue(state: unknown, field: DocumentCollection | PayloadField): unknown {
  const [record, member] = splitField(field);
  return fieldsOf(fieldsOf(state)[record])[member];
}

/** A document's state without what stands in segments and payloads. */
export function lightStateOf(state: unknown): { detection: Fields; review: Fields; exportState: unknown } {
  const { detection, review, exportState } = fieldsOf(state);
  const light = { detection: { ...fieldsOf(detection) }, review: { ...fieldsOf(review) }, exportState };
  for (const [record, member] of [...V3_SEGMENTED_COLLECTIONS, ...V3_PAYLOAD_FIELDS].map(splitField))
    delete light[record][member];
  return light;
}
