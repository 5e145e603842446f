// Holds a manifest against its archive: each entry is declared exactly once, with the size that it has.
// The types here are only what the file claims; a claim of the wrong shape throws, and the file is refused.

import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { isOneOf, isRecord } from '#shared/unknown-values.ts';
import {
  allSegments,
  assertCount,
  assertSafeV3Entry,
  assertSafeV3Id,
  demand,
  documentEntries,
  isLookupEntry,
  type QavV3DocumentManifest,
  type QavV3Manifest,
  type QavV3WorkspaceIndex,
  V3_ENTRY_NAMES,
  withinLimit,
} from '../layout.ts';
import { V3_PAYLOAD_FIELDS } from '../primitives/fields.ts';
import { V3_LIMITS } from '../primitives/limits.ts';
import { type ChunkedPayload, chunkEntry, type PayloadManifest } from '../primitives/payloads.ts';
import { isHex256 } from '../primitives/records.ts';
import type { SegmentDescriptor } from '../primitives/segments.ts';
import { dropUnsoundLookups } from './lookups.ts';

const INVALID = 'QAV_V3_MANIFEST_INVALID';

/** Takes an entry off the list of those not yet declared. One that is named many times would be read many times. */
type Declare = (name: string, missingText: string, size?: number) => ZipEntry;

/**
 * Works from the outside in. checkTotals comes first because it proves that the manifest is a
 * record and that its documents are a list, which the loops below rely on. After that every
 * claimed entry is taken off one shared copy of the archive's entries, so a second claim to the
 * same entry fails, and whatever remains at the end was claimed by nobody.
 */
export function checkManifest(
  manifest: QavV3Manifest,
  index: QavV3WorkspaceIndex,
  entries: ReadonlyMap<string, ZipEntry>,
): void {
  checkTotals(manifest, index);
  // A copy, since declare deletes from it while dropUnsoundLookups still needs the complete map.
  const undeclared = new Map(entries);
  const declare: Declare = (name, missingText, size) => {
    const entry = undeclared.get(name);
    // One code stands for three cases: the entry is absent, it was already taken by an earlier
    // claim, or its size differs. Without a size only the first two are tested, and the caller has
    // to compare sizes itself where one was claimed.
    demand(entry && (size === undefined || entry.size === size), 'QAV_V3_ENTRY_MISSING', missingText);
    undeclared.delete(name);
    return entry;
  };
  for (const name of Object.values(V3_ENTRY_NAMES)) declare(name, `缺少条目：${name}`);

  const ids = new Set<string>();
  for (const document of manifest.documents) {
    assertSafeV3Id(document.id, '文档 ID');
    demand(!ids.has(document.id), 'QAV_V3_DUPLICATE_DOCUMENT', `文档 ID 重复：${document.id}`);
    ids.add(document.id);
    checkDocumentEntries(document, declare);
    for (const [field, payload] of Object.entries(document.payloads))
      checkPayload(document.id, field, payload, declare);
  }
  // Segments go through the same declare as documents and payloads, so a segment cannot point at
  // an entry that a payload has already claimed.
  for (const segment of allSegments(manifest)) checkSegment(segment, declare);
  dropUnsoundLookups(manifest, entries);

  // Must come after all the declarations. Lookup entries are passed over, so one that nobody
  // declared does not make the file invalid.
  const stray = [...undeclared.keys()].find((name) => !isLookupEntry(name));
  demand(stray === undefined, 'QAV_V3_UNDECLARED_ENTRY', `存在未声明条目：${stray}`);
  // Null means that no document is active and is accepted, also when there are documents. Any
  // other value has to be an ID gathered in the loop above.
  demand(
    index.activeDocumentId === null || ids.has(index.activeDocumentId),
    'QAV_V3_INDEX_INVALID',
    '活动文档不存在',
  );
}

function checkTotals(manifest: QavV3Manifest, index: QavV3WorkspaceIndex): void {
  demand(
    isRecord(manifest) &&
      manifest.format === 'morvek-qav' &&
      manifest.schemaVersion === 3 &&
      manifest.containerVersion === 1 &&
      isRecord(index) &&
      index.schemaVersion === 3 &&
      index.workspaceSchemaVersion === 2,
    INVALID,
    'QAV V3 清单或索引版本无效',
  );
  // Both lists must have exactly documentCount members, so a count of 2 with lists of 2 and 3 is
  // refused.
  demand(
    manifest.projectId === index.projectId &&
      [manifest.documents, index.documents].every(
        (list) => Array.isArray(list) && list.length === manifest.documentCount,
      ),
    'QAV_V3_INDEX_INVALID',
    'QAV V3 清单与索引不一致',
  );
  assertSafeV3Id(manifest.projectId, '项目 ID');
  // Needs no assertCount before it: by now documentCount equals the length of an array, so it is a
  // whole number of zero or more.
  withinLimit(manifest.documentCount, V3_LIMITS.maxDocuments, '文档数量超过安全上限');
  assertCount(manifest.sourceBytes, INVALID, '源文件总量');
  assertCount(manifest.entityCount, INVALID, '实体总量');
  assertCount(manifest.ocrPages, INVALID, 'OCR 页总量');
  withinLimit(manifest.sourceBytes, V3_LIMITS.maxTotalBytes, '源文件总量超过安全上限');
}

/**
 * Names are worked out anew from the ID and the claimed ones must equal them, so a document cannot
 * claim the entries of another. Of the source only the stem and the dot are fixed; what follows
 * the dot may vary.
 */
function checkDocumentEntries(document: QavV3DocumentManifest, declare: Declare): void {
  const { id, sourceEntry, sourceBytes, shellStateBytes, baseStateBytes } = document;
  const names = documentEntries(id);
  demand(
    typeof sourceEntry === 'string' &&
      sourceEntry.startsWith(`${names.sourceStem}.`) &&
      document.metaEntry === names.meta &&
      document.shellStateEntry === names.shell &&
      document.baseStateEntry === names.base,
    INVALID,
    `文档 ${id} 的条目路径无效`,
  );
  // The gap in the pattern is the meta entry: it is declared like the others, but no size is
  // claimed for it, so nothing is left to compare. The order of names must match the order of the
  // variables.
  const [source, , shell, base] = [sourceEntry, names.meta, names.shell, names.base].map((name) =>
    declare(name, `缺少条目：${name}`),
  );
  assertCount(sourceBytes, INVALID, '文档源文件大小');
  assertCount(shellStateBytes, INVALID, '文档轻量状态大小');
  assertCount(baseStateBytes, INVALID, '文档基础状态大小');
  const tooLarge = `文档 ${id} 的声明大小超过安全上限`;
  withinLimit(sourceBytes, V3_LIMITS.maxSourceBytes, tooLarge);
  withinLimit(shellStateBytes, V3_LIMITS.maxShellStateBytes, tooLarge);
  withinLimit(baseStateBytes, V3_LIMITS.maxBaseStateBytes, tooLarge);
  // Sizes are compared here and not by declare, after the claims have been proved to be counts
  // within their limits. The source must also be stored without compression.
  demand(
    !source.isCompressed &&
      source.size === sourceBytes &&
      shell.size === shellStateBytes &&
      base.size === baseStateBytes,
    INVALID,
    `文档 ${id} 的大小或存储方式不一致`,
  );
}

function checkPayload(id: string, field: string, payload: PayloadManifest, declare: Declare): void {
  demand(isOneOf(field, V3_PAYLOAD_FIELDS) && payload, INVALID, `文档 ${id} 的载荷类型无效`);
  assertCount(payload.uncompressedBytes, INVALID, '文档载荷大小');
  withinLimit(payload.uncompressedBytes, V3_LIMITS.maxDocumentPayloadBytes, `文档 ${id} 的载荷超过安全上限`);
  const prefix = documentEntries(id).payloadPrefix(field);
  // The presence of chunks decides the layout. Null counts as present and then fails in
  // checkChunks, because it is no list.
  if (payload.chunks !== undefined) {
    checkChunks(id, prefix, payload, declare);
    return;
  }
  const { entry, encoding, uncompressedBytes } = payload;
  // The layout with a single entry is held to the base state's limit in addition to the payload
  // limit above, and must not name an encoding. All three conditions share one code, so a wrong
  // path is reported as an exceeded limit too.
  demand(
    entry === `${prefix}.json` && encoding === undefined && uncompressedBytes <= V3_LIMITS.maxBaseStateBytes,
    'QAV_V3_LIMIT_EXCEEDED',
    `文档 ${id} 的旧版载荷超过安全上限`,
  );
  declare(entry, `载荷缺失或大小不一致：${entry}`, uncompressedBytes);
}

function checkChunks(id: string, prefix: string, payload: ChunkedPayload, declare: Declare): void {
  const { encoding, chunks } = payload;
  demand(encoding === 'json-utf8' || encoding === 'utf8-string', INVALID, `文档 ${id} 的载荷编码无效`);
  demand(payload.entry === undefined, INVALID, `文档 ${id} 的载荷同时声明新旧布局`);
  const badChunk = `文档 ${id} 的载荷分块无效`;
  demand(Array.isArray(chunks) && chunks.length > 0, INVALID, badChunk);
  // The bytes are summed for either encoding; textEnd moves only for text.
  let [bytes, textEnd] = [0, 0];
  for (const [place, { entry, uncompressedBytes, sha256, logicalStart, logicalEnd }] of chunks.entries()) {
    // Places count from 0 and entry names from 1, so the chunk at place 0 must be
    // chunk-000001.bin. A missing size fails here as well, because undefined <= n is false;
    // declare would otherwise skip its comparison.
    demand(
      entry === chunkEntry(prefix, place + 1) &&
        uncompressedBytes <= V3_LIMITS.maxSegmentBytes &&
        isHex256(sha256),
      INVALID,
      badChunk,
    );
    bytes += declare(entry, `载荷分块缺失或大小不一致：${entry}`, uncompressedBytes).size;
    if (encoding === 'json-utf8') {
      demand(
        logicalStart === undefined && logicalEnd === undefined,
        INVALID,
        `文档 ${id} 的 JSON 载荷包含无效逻辑范围`,
      );
      continue;
    }
    assertCount(logicalStart, INVALID, '文本载荷起点');
    assertCount(logicalEnd, INVALID, '文本载荷终点');
    // Ranges must join without gap or overlap, starting at 0: after 0 to 100 the next has to start
    // at 100. An empty range, such as 100 to 100, passes. readTextRange takes the end of the last
    // chunk as the length of the text on the strength of this.
    demand(logicalStart === textEnd && logicalEnd >= logicalStart, INVALID, `文档 ${id} 的文本载荷范围无效`);
    textEnd = logicalEnd;
  }
  demand(bytes === payload.uncompressedBytes, INVALID, `文档 ${id} 的载荷总量不一致`);
}

function checkSegment(
  { entry, itemCount, uncompressedBytes, sha256 }: SegmentDescriptor,
  declare: Declare,
): void {
  // Segment paths are not rebuilt from an ID as document paths are, so the path itself is checked
  // before it is used in messages and looked up.
  assertSafeV3Entry(entry);
  assertCount(itemCount, INVALID, '分段条数');
  assertCount(uncompressedBytes, INVALID, '分段大小');
  withinLimit(itemCount, V3_LIMITS.maxSegmentItems, `分段超过安全上限：${entry}`);
  withinLimit(uncompressedBytes, V3_LIMITS.maxSegmentBytes, `分段超过安全上限：${entry}`);
  demand(isHex256(sha256), INVALID, '分段摘要无效');
  declare(entry, `分段缺失或大小不一致：${entry}`, uncompressedBytes);
}
