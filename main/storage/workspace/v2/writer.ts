import { isFullDisk, isRefusedWrite } from '#main/base/data-folder.ts';
import { jsonPieces } from '#main/base/json-blocks.ts';
import { type DeflatedData, TextPacker } from '#main/base/zip/text-packer.ts';
import type { NewZipEntry, StreamedData } from '#main/base/zip/zip-writer.ts';
import { SecureContainerError } from '#main/storage/container/container-error.ts';
import { type ContainerZipRequest, type WorkspaceSource, writeContainerZip } from '../container-zip.ts';
import { hasQavExtension } from '../qav-format.ts';
import { replaceWhenChecked } from './checked-replace.ts';
import {
  assertCount,
  assertSafeId,
  assertSafeV2EntryName,
  demand,
  QAV_V2_LIMITS as LIMITS,
  QavV2ArchiveError,
  type QavV2DocumentManifest,
  type QavV2DocumentPlan,
  type QavV2Manifest,
  type QavV2WorkspaceIndex,
  sourceEntryOf,
  V2_ENTRIES,
  withinLimit,
} from './layout.ts';
import { QavV2SecureReader } from './reader.ts';

export interface QavV2WriteRequest extends Pick<ContainerZipRequest, 'dek' | 'keySlots'> {
  filePath: string;
  appVersion: string;
  workspaceIndex: QavV2WorkspaceIndex;
  documents: readonly QavV2DocumentPlan[];
  projectMode?: unknown;
  rules?: unknown;
  profile?: unknown;
  decisions?: readonly unknown[];
  auditEvents?: readonly unknown[];
  /** Runs when the new file has been read back: the moment to close a reader of the old one. */
  beforeReplace?: () => void | Promise<void>;
}

export async function writeQavV2(request: QavV2WriteRequest): Promise<QavV2Manifest> {
  const { filePath, dek, keySlots } = request;
  demand(hasQavExtension(filePath), 'QAV_V2_EXTENSION_REQUIRED', 'QAV V2 文件必须使用 .qav 扩展名');
  const manifest = planManifest(request);
  const entries = await planEntries(request, manifest);
  try {
    await replaceWhenChecked(filePath, async (outputPath) => {
      await writeContainerZip({ outputPath, entries, dek, keySlots, objectId: manifest.projectId });
      const written = await QavV2SecureReader.open(outputPath, dek);
      const records = entries.filter(({ isCompressed }) => isCompressed !== false);
      await written.verifyEntries(records.map(({ name }) => name)).finally(() => written.close());
      const { projectId, documentCount } = written.manifest;
      const isSame = projectId === manifest.projectId && documentCount === manifest.documentCount;
      demand(isSame, 'QAV_V2_VERIFY_FAILED', '写后校验清单与保存请求不一致');
      await request.beforeReplace?.();
    });
  } catch (cause) {
    if (cause instanceof QavV2ArchiveError) throw cause;
    // Of a full disk or a folder without write access the system says more than we do, and the page has advice for it.
    const reason = cause instanceof SecureContainerError ? cause.cause : cause;
    if (isFullDisk(reason) || isRefusedWrite(reason)) throw reason;
    if (cause instanceof SecureContainerError) throw cause;
    throw new QavV2ArchiveError('QAV_V2_WRITE_FAILED', '写入 QAV V2 归档失败', { cause });
  }
  return manifest;
}

function planManifest({ workspaceIndex: index, documents, appVersion }: QavV2WriteRequest): QavV2Manifest {
  assertSafeId(index.projectId, '项目 ID');
  demand(index.schemaVersion === 2, 'QAV_V2_INDEX_INVALID', '工作区索引版本必须是 2');
  demand(index.documentIds.length === documents.length, 'QAV_V2_INDEX_INVALID', '工作区索引文档数量不一致');
  withinLimit(documents.length, LIMITS.maxDocuments, '文档数量超过安全上限');

  const planned = new Map<string, QavV2DocumentManifest>();
  let sourceBytes = 0;
  let ocrPages = 0;
  for (const document of documents) {
    assertSafeId(document.id, '文档 ID');
    demand(!planned.has(document.id), 'QAV_V2_DUPLICATE_DOCUMENT', `文档 ID 重复：${document.id}`);
    const record = planDocument(document);
    sourceBytes += record.sourceBytes;
    withinLimit(sourceBytes, LIMITS.maxTotalBytes, '源文件总量超过容器安全上限');
    for (const { pageCount } of record.ocrSegments) ocrPages += pageCount;
    planned.set(record.id, record);
  }
  demand(
    new Set(index.documentIds).size === planned.size && index.documentIds.every((id) => planned.has(id)),
    'QAV_V2_INDEX_INVALID',
    '工作区索引包含重复或未知文档 ID',
  );
  const active = index.activeDocumentId;
  demand(!active || planned.has(active), 'QAV_V2_INDEX_INVALID', '活动文档 ID 不在工作区索引中');
  return {
    format: 'morvek-qav',
    schemaVersion: 2,
    containerVersion: 1,
    appVersion,
    projectId: index.projectId,
    createdAt: index.createdAt,
    updatedAt: index.updatedAt,
    documentCount: planned.size,
    sourceBytes,
    ocrPages,
    documents: [...planned.values()],
  };
}

function planDocument(document: QavV2DocumentPlan): QavV2DocumentManifest {
  const { id, fileName, fileKind } = document;
  const sourceBytes = document.source.uncompressedBytes;
  assertCount(sourceBytes, 'QAV_V2_SOURCE_INVALID', '源文件大小');
  withinLimit(sourceBytes, LIMITS.maxSourceBytes, `文档 ${id} 的源文件超过 4 GiB 安全上限`);
  return {
    id,
    fileName,
    fileKind,
    sourceEntry: sourceEntryOf(document),
    sourceBytes,
    metaEntry: `documents/${id}/meta.json`,
    stateEntry: `documents/${id}/state.json`,
    ocrSegments: document.ocrSegments.map(({ pageCount, uncompressedBytes }, index) => {
      assertCount(pageCount, 'QAV_V2_OCR_INVALID', 'OCR 分段页数');
      assertCount(uncompressedBytes, 'QAV_V2_OCR_INVALID', 'OCR 分段大小');
      withinLimit(pageCount, LIMITS.maxOcrSegmentPages, 'OCR 分段页数超过 100 页');
      withinLimit(uncompressedBytes, LIMITS.maxOcrSegmentBytes, 'OCR 分段超过 16 MiB');
      const entry = `documents/${id}/ocr/segment-${String(index + 1).padStart(6, '0')}.jsonl`;
      return { entry, pageCount, uncompressedBytes };
    }),
  };
}

async function planEntries(request: QavV2WriteRequest, manifest: QavV2Manifest): Promise<NewZipEntry[]> {
  const packer = new TextPacker();
  const json = (value: unknown, label: string) => packJson(value, label, packer);
  const entries: NewZipEntry[] = [
    { name: V2_ENTRIES.manifest, data: await json(manifest, 'QAV V2 清单') },
    { name: V2_ENTRIES.index, data: await json(request.workspaceIndex, '工作区索引') },
    { name: V2_ENTRIES.projectMode, data: await json(request.projectMode ?? null, '项目模式') },
    { name: V2_ENTRIES.rules, data: await json(request.rules ?? null, '项目规则') },
    { name: V2_ENTRIES.profile, data: await json(request.profile ?? null, '项目画像') },
    { name: V2_ENTRIES.decisions, data: jsonLines(request.decisions ?? [], '审查决策') },
    { name: V2_ENTRIES.audit, data: jsonLines(request.auditEvents ?? [], '审计事件') },
  ];
  for (const [index, { id, meta, state, source, ocrSegments }] of request.documents.entries()) {
    const record = manifest.documents[index];
    for (const [place, segment] of ocrSegments.entries()) {
      entries.push({ name: record.ocrSegments[place].entry, data: streamed(segment) });
    }
    entries.push(
      { name: record.metaEntry, data: await json(meta, `文档 ${id} 元数据`) },
      { name: record.stateEntry, data: await json(state, `文档 ${id} 状态`) },
      { name: record.sourceEntry, data: streamed(source), isCompressed: false },
    );
  }
  withinLimit(entries.length, LIMITS.maxEntries, '归档条目数量超过安全上限');
  for (const { name } of entries) assertSafeV2EntryName(name);
  return entries;
}

function streamed(source: WorkspaceSource): StreamedData {
  return { size: source.uncompressedBytes, open: () => source.open() };
}

async function packJson(value: unknown, label: string, packer: TextPacker): Promise<DeflatedData> {
  demand(value !== undefined, 'QAV_V2_JSON_INVALID', `${label} 不能是 undefined`);
  try {
    return bounded(await packer.pack(jsonPieces(value)), label);
  } catch (cause) {
    if (cause instanceof QavV2ArchiveError) throw cause;
    throw new QavV2ArchiveError('QAV_V2_JSON_INVALID', `${label} 无法序列化`, { cause });
  }
}

function jsonLines(values: readonly unknown[], label: string): Buffer {
  const lines = values.map((value, index) => `${jsonText(value, `${label} 第 ${index + 1} 行`)}\n`);
  return bounded(Buffer.from(lines.join('')), label);
}

function bounded<Data extends { length: number }>(data: Data, label: string): Data {
  withinLimit(data.length, LIMITS.maxJsonBytes, `${label} 超过 64 MiB 安全上限`);
  return data;
}

function jsonText(value: unknown, label: string): string {
  let text: string | undefined;
  try {
    text = JSON.stringify(value);
  } catch (cause) {
    throw new QavV2ArchiveError('QAV_V2_JSON_INVALID', `${label} 无法序列化`, { cause });
  }
  demand(text !== undefined, 'QAV_V2_JSON_INVALID', `${label} 不能是 undefined`);
  return text;
}
