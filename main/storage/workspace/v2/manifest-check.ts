// Holds a file's manifest and index against each other and against the entries that the archive really has.

import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { type Fields, fieldsOf, isOneOf, textOf, trimmedTextOf } from '#shared/unknown-values.ts';
import { validateEntitySelection } from '#shared/workspace/validate-snapshot.ts';
import {
  assertCount,
  assertSafeId,
  demand,
  QAV_V2_LIMITS as LIMITS,
  type QavV2DocumentManifest,
  type QavV2Manifest,
  type QavV2WorkspaceIndex,
  SOURCE_EXTENSION,
  V2_ENTRIES,
  withinLimit,
} from './layout.ts';

const MANIFEST = 'QAV_V2_MANIFEST_INVALID';
const INDEX = 'QAV_V2_INDEX_INVALID';
const FILE_KINDS = ['docx', 'pdf', 'image', 'markdown', 'excel'];

type Entries = ReadonlyMap<string, ZipEntry>;

export function checkManifest(
  storedManifest: unknown,
  storedIndex: unknown,
  entries: Entries,
): { manifest: QavV2Manifest; workspaceIndex: QavV2WorkspaceIndex } {
  checkHeads(fieldsOf(storedManifest), fieldsOf(storedIndex));
  const manifest = storedManifest as QavV2Manifest;
  const workspaceIndex = storedIndex as QavV2WorkspaceIndex;

  const ids = new Set<string>();
  const declared = new Set<string>(Object.values(V2_ENTRIES));
  let sourceBytes = 0;
  let ocrPages = 0;
  for (const document of manifest.documents) {
    checkDocumentFields(fieldsOf(document));
    demand(!ids.has(document.id), 'QAV_V2_DUPLICATE_DOCUMENT', `清单文档 ID 重复：${document.id}`);
    ids.add(document.id);
    checkDocumentEntries(document, entries);
    declared.add(document.sourceEntry).add(document.metaEntry).add(document.stateEntry);
    sourceBytes += document.sourceBytes;
    withinLimit(sourceBytes, LIMITS.maxTotalBytes, '清单源文件总量超过安全上限');
    for (const segment of document.ocrSegments) {
      checkSegment(fieldsOf(segment), document.id, entries, declared);
      declared.add(segment.entry);
      ocrPages += segment.pageCount;
    }
  }
  demand(
    sourceBytes === manifest.sourceBytes && ocrPages === manifest.ocrPages,
    MANIFEST,
    '清单容量统计不一致',
  );

  const { documentIds, activeDocumentId } = workspaceIndex;
  demand(
    documentIds.length === ids.size &&
      new Set(documentIds).size === ids.size &&
      documentIds.every((id) => ids.has(id)),
    INDEX,
    '工作区索引文档 ID 与清单不一致',
  );
  demand(activeDocumentId === null || ids.has(activeDocumentId), INDEX, '活动文档 ID 不在清单中');
  for (const name of Object.values(V2_ENTRIES)) {
    demand(entries.has(name), 'QAV_V2_ENTRY_MISSING', `缺少必要条目：${name}`);
  }
  for (const name of entries.keys()) {
    demand(declared.has(name), 'QAV_V2_UNDECLARED_ENTRY', `存在清单未声明条目：${name}`);
  }
  return { manifest, workspaceIndex };
}

function checkHeads(manifest: Fields, index: Fields): void {
  const { format, schemaVersion, containerVersion, projectId, documents } = manifest;
  demand(
    format === 'morvek-qav' && schemaVersion === 2 && containerVersion === 1,
    MANIFEST,
    'QAV V2 清单版本无效',
  );
  demand(index.schemaVersion === 2 && index.projectId === projectId, INDEX, '工作区索引与清单不一致');
  demand(isOneOf(index.workspaceSchemaVersion, [undefined, 1, 2]), INDEX, '工作区数据版本无效');
  assertSafeId(projectId, '项目 ID');
  demand(trimmedTextOf(manifest.appVersion), MANIFEST, '应用版本缺失');
  const times = [manifest.createdAt, manifest.updatedAt].map((time) => Date.parse(textOf(time)));
  demand(times.every(Number.isFinite), MANIFEST, '清单时间无效');
  demand(
    typeof index.projectName === 'string' && Array.isArray(index.documentIds),
    INDEX,
    '工作区索引字段无效',
  );
  validateEntitySelection(index.entitySelection);
  assertCount(index.contentRevision, INDEX, '内容修订号');
  assertCount(manifest.sourceBytes, MANIFEST, '源文件总量');
  assertCount(manifest.ocrPages, MANIFEST, 'OCR 总页数');
  demand(
    Array.isArray(documents) && documents.length === manifest.documentCount,
    MANIFEST,
    '清单文档数量不一致',
  );
  withinLimit(documents.length, LIMITS.maxDocuments, '清单文档数量超过安全上限');
}

function checkDocumentFields({ id, fileKind, fileName, ocrSegments, sourceBytes }: Fields): void {
  assertSafeId(id, '文档 ID');
  demand(isOneOf(fileKind, FILE_KINDS), MANIFEST, '文档类型无效');
  const isShort = Buffer.byteLength(textOf(fileName)) <= LIMITS.maxFileNameBytes;
  demand(trimmedTextOf(fileName) && isShort, MANIFEST, '文档文件名无效');
  demand(Array.isArray(ocrSegments), MANIFEST, 'OCR 分段清单无效');
  assertCount(sourceBytes, MANIFEST, '源文件大小');
}

function checkDocumentEntries(document: QavV2DocumentManifest, entries: Entries): void {
  const { id, sourceEntry, metaEntry, stateEntry } = document;
  const stem = `documents/${id}/source`;
  demand(
    textOf(sourceEntry).startsWith(stem) &&
      SOURCE_EXTENSION.test(sourceEntry.slice(stem.length)) &&
      metaEntry === `documents/${id}/meta.json` &&
      stateEntry === `documents/${id}/state.json`,
    MANIFEST,
    `文档 ${id} 的受控条目路径无效`,
  );
  const [source, meta, state] = [sourceEntry, metaEntry, stateEntry].map((name) => entries.get(name));
  demand(source && meta && state, 'QAV_V2_ENTRY_MISSING', `文档 ${id} 缺少必要条目`);
  const isAsDeclared = !source.isCompressed && source.size === document.sourceBytes;
  demand(isAsDeclared, MANIFEST, `文档 ${id} 的源文件大小或存储方式不一致`);
  withinLimit(source.size, LIMITS.maxSourceBytes, `文档 ${id} 的源文件超过安全上限`);
  withinLimit(Math.max(meta.size, state.size), LIMITS.maxJsonBytes, `文档 ${id} 的状态条目超过安全上限`);
}

function checkSegment(segment: Fields, id: string, entries: Entries, declared: ReadonlySet<string>): void {
  const { pageCount, uncompressedBytes } = segment;
  const name = textOf(segment.entry);
  assertCount(pageCount, MANIFEST, 'OCR 分段页数');
  assertCount(uncompressedBytes, MANIFEST, 'OCR 分段大小');
  demand(
    name.startsWith(`documents/${id}/ocr/segment-`) && name.endsWith('.jsonl'),
    MANIFEST,
    'OCR 分段路径无效',
  );
  demand(entries.get(name)?.size === uncompressedBytes, MANIFEST, 'OCR 分段大小与清单不一致');
  demand(!declared.has(name), MANIFEST, 'OCR 分段在清单中重复声明');
  withinLimit(pageCount, LIMITS.maxOcrSegmentPages, 'OCR 分段超过安全上限');
  withinLimit(uncompressedBytes, LIMITS.maxOcrSegmentBytes, 'OCR 分段超过安全上限');
}
