/*
 * Turns a save request into the manifest, the workspace index and the zip entries of an archive.
 * One ArchivePlan goes through the planning steps and collects the entries of documents and lists;
 * the manifest is put together after them, as it holds their counts and segments, and archiveOf
 * encodes it and sets it first. Query indexes are optional: if the finished archive breaks a
 * limit, it is put together again without them. Code for parts that the snapshot doesn't hold is
 * imported only when a document or list needs it.
 */
import { turnTaker } from '#main/base/long-work.ts';
import type { NewZipEntry } from '#main/base/zip/zip-writer.ts';
import { fieldsOf } from '#shared/unknown-values.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import {
  AUDIT_FOLDER,
  assertSafeV3Entry,
  assertSafeV3Id,
  DECISION_FOLDER,
  demand,
  isLookupEntry,
  type ProjectLookup,
  type QavV3DocumentManifest,
  type QavV3Manifest,
  type QavV3WorkspaceIndex,
  V3_ENTRY_NAMES,
  withinLimit,
} from '../layout.ts';
import { PROJECT_MARKER_FIELDS, type ProjectMode } from '../markers.ts';
import { type ProjectCollection, V3_PROJECT_MODE_COLLECTIONS } from '../primitives/fields.ts';
import { V3_LIMITS } from '../primitives/limits.ts';
import type { SegmentDescriptor } from '../primitives/segments.ts';
import type { Spool } from '../primitives/spool.ts';
import { planDocument } from './document.ts';
import { planProjectLookup, planReviewLookup } from './lookups.ts';
import { ArchivePlan, encodeJsonEntry, ownMember, type QavV3WriteRequest } from './plan.ts';
import type { MarkedDocument } from './stored-document.ts';

const { maxBaseStateBytes, maxManifestBytes } = V3_LIMITS;

/**
 * The first entry is `manifest` in encoded form, so a change to `manifest` has to go through
 * archiveOf again, as in withoutLookups.
 */
export interface PlannedArchive {
  manifest: QavV3Manifest;
  index: QavV3WorkspaceIndex;
  entries: NewZipEntry[];
}

export async function planQavV3Archive(request: QavV3WriteRequest, spool: Spool): Promise<PlannedArchive> {
  const { snapshot, appVersion } = request;
  const {
    projectId,
    createdAt,
    updatedAt,
    rulesetSnapshot,
    workspaceCorrections,
    inheritedPseudonymProfile,
  } = snapshot;
  assertSafeV3Id(projectId, '项目 ID');
  const plan = new ArchivePlan(request, spool);
  const documents = await planDocuments(plan);

  const mode: ProjectMode = fieldsOf(snapshot.projectModeSnapshot);
  const elsewhere = await projectListsElsewhere(plan, mode);
  // `null` says that the project has no mode at all; an empty mode gives `{}`.
  const modeBase = encodeJsonEntry(
    snapshot.projectModeSnapshot ? baseOf(mode) : null,
    maxBaseStateBytes,
    '项目模式基础状态',
  );
  const projectLists = await planProjectCollections(plan, mode, elsewhere);
  const audit = { event: 'workspace_saved', at: updatedAt, revision: snapshot.contentRevision };
  const sumOf = (count: 'sourceBytes' | 'entityCount' | 'ocrPageCount') =>
    documents.reduce((sum, document) => sum + document[count], 0);
  const manifest: QavV3Manifest = {
    format: 'morvek-qav',
    schemaVersion: 3,
    containerVersion: 1,
    appVersion,
    projectId,
    createdAt,
    updatedAt,
    documentCount: documents.length,
    sourceBytes: sumOf('sourceBytes'),
    entityCount: sumOf('entityCount'),
    ocrPages: sumOf('ocrPageCount'),
    documents,
    global: {
      projectModeBaseBytes: modeBase.length,
      ...projectLists,
      decisionSegments: await plan.addList(snapshot.reviewDecisionEvents, DECISION_FOLDER, '审查决策'),
      auditSegments: await plan.addList([audit], AUDIT_FOLDER, '审计事件'),
    },
  };
  const index = indexOf(snapshot, documents);
  const rules = { rulesetSnapshot, workspaceCorrections, inheritedPseudonymProfile };
  const entries: NewZipEntry[] = [
    { name: V3_ENTRY_NAMES.index, data: encodeJsonEntry(index, maxManifestBytes, 'QAV V3 工作区索引') },
    { name: V3_ENTRY_NAMES.projectModeBase, data: modeBase },
    { name: V3_ENTRY_NAMES.rules, data: encodeJsonEntry(rules, maxBaseStateBytes, '项目规则') },
    {
      name: V3_ENTRY_NAMES.profile,
      data: encodeJsonEntry(snapshot.profileSnapshot ?? null, maxBaseStateBytes, '项目画像'),
    },
    ...plan.entries,
  ];
  // Indexes add entries and lengthen the manifest, so they alone can break a limit: with 20 index
  // entries, an archive 5 above `maxEntries` is 15 below it without them.
  try {
    return archiveOf(manifest, index, entries);
  } catch {
    // What isn't their fault fails again.
    return withoutLookups({ manifest, index, entries });
  }
}

/**
 * `others` must come without a manifest, since one is added here, before the entries are counted
 * against `maxEntries`.
 */
function archiveOf(
  manifest: QavV3Manifest,
  index: QavV3WorkspaceIndex,
  others: readonly NewZipEntry[],
): PlannedArchive {
  const entries = [
    { name: V3_ENTRY_NAMES.manifest, data: encodeJsonEntry(manifest, maxManifestBytes, 'QAV V3 清单') },
    ...others,
  ];
  withinLimit(entries.length, V3_LIMITS.maxEntries, '归档条目数量超过安全上限');
  for (const { name } of entries) assertSafeV3Entry(name);
  return { manifest, index, entries };
}

/** For a save that they would cost. */
export function withoutLookups({ manifest, index, entries }: PlannedArchive): PlannedArchive {
  // Fields are left out of copies, so the plan that was passed in stays as it is.
  const documents = manifest.documents.map(({ reviewLookup: _left, ...document }) => document);
  const { projectModeLookups: _left, ...global } = manifest.global;
  // The old manifest entry goes with the index entries: it still names them, and archiveOf adds a
  // new one.
  const others = entries.filter(({ name }) => name !== V3_ENTRY_NAMES.manifest && !isLookupEntry(name));
  return archiveOf({ ...manifest, documents, global }, index, others);
}

/**
 * Gives the manifests in the order of the snapshot, on which indexOf relies. The documents are
 * planned one after the other, and the first duplicate id or broken limit ends the save.
 */
async function planDocuments(plan: ArchivePlan): Promise<QavV3DocumentManifest[]> {
  const { documents, activeDocumentId } = plan.request.snapshot;
  withinLimit(documents.length, V3_LIMITS.maxDocuments, '文档数量超过安全上限');
  const planned = new Map<string, QavV3DocumentManifest>();
  const letOthersIn = turnTaker();
  let sourceBytes = 0;
  for (const document of documents) {
    assertSafeV3Id(document.id, '文档 ID');
    demand(!planned.has(document.id), 'QAV_V3_DUPLICATE_DOCUMENT', `文档 ID 重复：${document.id}`);
    const manifest = await planAnyDocument(plan, document);
    planned.set(document.id, manifest);
    // Keeps an index that planning already gave, and builds one otherwise. The map holds this same
    // object, so what is set here reaches the result.
    manifest.reviewLookup ??= await planReviewLookup(plan, manifest);
    sourceBytes += manifest.sourceBytes;
    withinLimit(sourceBytes, V3_LIMITS.maxTotalBytes, '源文件总量超过安全上限');
    await letOthersIn();
  }
  // An empty id passes as no active document; indexOf stores it as `null`.
  demand(!activeDocumentId || planned.has(activeDocumentId), 'QAV_V3_INDEX_INVALID', '活动文档不存在');
  return [...planned.values()];
}

/** Documents and lists that the snapshot doesn't hold whole are rare, and their planning is loaded only for them. */
async function planAnyDocument(plan: ArchivePlan, document: MarkedDocument): Promise<QavV3DocumentManifest> {
  // Findings that the request supplies apart from the snapshot count as not whole too, even if the
  // document has no marker.
  const isWhole = !(
    document.__qavV3Lazy ||
    document.__qavV3Partial ||
    ownMember(plan.request.reviewEntitySources, document.id)
  );
  if (isWhole) return planDocument(plan, document);
  const { planStoredDocument } = await import('./stored-document.ts');
  return planStoredDocument(plan, document);
}

/**
 * Gives functions by collection that plan the lists `mode` doesn't hold whole; none for a
 * collection means that its list is taken from `mode`.
 */
async function projectListsElsewhere(plan: ArchivePlan, mode: ProjectMode) {
  const isWhole = !(
    mode.__qavV3Lazy ||
    mode.removedFileOverrideDocumentIds ||
    plan.request.projectCollectionSources
  );
  if (isWhole) return {};
  const { listsElsewhere } = await import('./project-collections.ts');
  return listsElsewhere(plan, mode);
}

async function copiedProjectLookup(
  plan: ArchivePlan,
  collection: ProjectCollection,
  segments: readonly SegmentDescriptor[],
): Promise<ProjectLookup | undefined> {
  if (!plan.request.fallbackReader) return undefined;
  const { copyProjectLookup } = await import('./copied-lookups.ts');
  return copyProjectLookup(plan, plan.request.fallbackReader, collection, segments);
}

/**
 * Works on a copy because planProjectCollections reads the lists from the same `mode` later;
 * deleted from the original, they would be gone by then.
 */
function baseOf(mode: ProjectMode): ProjectMode {
  const base = { ...mode };
  for (const field of [...V3_PROJECT_MODE_COLLECTIONS, ...PROJECT_MARKER_FIELDS]) delete base[field];
  return base;
}

async function planProjectCollections(
  plan: ArchivePlan,
  mode: ProjectMode,
  elsewhere: Awaited<ReturnType<typeof projectListsElsewhere>>,
) {
  const planned: Pick<QavV3Manifest['global'], 'projectModeCollections' | 'projectModeLookups'> = {
    projectModeCollections: {},
  };
  for (const collection of V3_PROJECT_MODE_COLLECTIONS) {
    const prefix = `project/project-mode/${collection}`;
    const label = `项目模式 ${collection}`;
    // `??` looks at the call and not at its result: where a function stands in `elsewhere`, its
    // promise is taken even if it gives no segments, and `mode` is not asked.
    const segments = await (elsewhere[collection]?.(prefix, label) ??
      plan.addList(mode[collection], prefix, label));
    // An empty list leaves no trace in the manifest and needs no index.
    if (segments.length === 0) continue;
    planned.projectModeCollections[collection] = segments;
    // Copying comes first; if neither way gives an index, the list is saved without one.
    const lookup =
      (await copiedProjectLookup(plan, collection, segments)) ??
      (await planProjectLookup(plan, collection, segments));
    if (lookup) planned.projectModeLookups = { ...planned.projectModeLookups, [collection]: lookup };
  }
  return planned;
}

/**
 * Pairs documents with `planned` by place, so both must have the same order and length. Empty
 * paths and missing progress become `undefined`, which JSON leaves out, while a missing active
 * document is written as `null`.
 */
function indexOf(snapshot: WorkspaceSnapshotV2, planned: QavV3DocumentManifest[]): QavV3WorkspaceIndex {
  return {
    schemaVersion: 3,
    workspaceSchemaVersion: 2,
    projectId: snapshot.projectId,
    projectName: snapshot.projectName,
    createdAt: snapshot.createdAt,
    updatedAt: snapshot.updatedAt,
    activeDocumentId: snapshot.activeDocumentId || null,
    contentRevision: snapshot.contentRevision,
    documents: snapshot.documents.map(
      ({ id, fileName, fileKind, relativePath, route, detection }, place) => ({
        id,
        fileName,
        fileKind,
        relativePath: relativePath || undefined,
        route,
        recognitionProgress: fieldsOf(detection).recognitionProgress ?? undefined,
        pdfOcrProgress: fieldsOf(detection).pdfOcrProgress ?? undefined,
        entityCount: planned[place].entityCount,
        reviewEntityCount: planned[place].reviewEntityCount,
        ocrPageCount: planned[place].ocrPageCount,
      }),
    ),
    entitySelection: snapshot.entitySelection,
    orgExemptions: snapshot.orgExemptions,
    folderBatch: snapshot.folderBatch ?? undefined,
    aiJobId: snapshot.aiJobId,
  };
}
