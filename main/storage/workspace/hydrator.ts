// From an encrypted workspace file to the snapshot that the page works on. The sources stay in the file.

import { codedError, codeOf, messageOf } from '#shared/errors.ts';
import { type Fields, fieldsOf } from '#shared/unknown-values.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import {
  normalizeWorkspaceSnapshot,
  validateWorkspaceSnapshotV2,
} from '#shared/workspace/validate-snapshot.ts';
import type { QavContainerManager, QavReader } from './container-manager.ts';
import { HydratedWorkspace } from './hydrated-workspace.ts';
import { isDamage } from './qav-format.ts';
import { QavV2HydrationError, validateDocumentMeta, validateDocumentState } from './v2/document-check.ts';
import { type QavV2DocumentManifest, V2_ENTRIES } from './v2/layout.ts';
import { QavV2SecureReader } from './v2/reader.ts';
import { V3_ENTRY_NAMES } from './v3/layout.ts';
import type { QavV3SecureReader } from './v3/reader.ts';

/** Lists of work that only a runtime with the project on disk can carry on. */
const UNFINISHED_WORK = [
  'registrationProgressV3',
  'pendingEntityOccurrenceRefreshDocumentIds',
  'pendingEntityOccurrenceRemovalDocumentIds',
];

/**
 * What both layouts are reduced to before `assemble`. The fields are mostly `unknown` because the
 * snapshot as a whole is checked only afterwards.
 */
interface StoredRecords {
  documents: unknown[];
  rules: unknown;
  projectMode: unknown;
  profile: unknown;
  decisions: unknown[];
}

/**
 * Turns a reader of either layout into a `HydratedWorkspace`. After success the workspace owns the
 * reader; after a failure it has been closed here.
 */
export class QavHydrator {
  readonly #manager: QavContainerManager;

  constructor(manager: QavContainerManager) {
    this.#manager = manager;
  }

  /**
   * Errors of `openCompatible` reach the caller as they are, since only `openReader` wraps what it
   * catches.
   */
  async open(filePath: string): Promise<HydratedWorkspace> {
    return this.openReader(await this.#manager.openCompatible(filePath));
  }

  /** Works while the keys are locked. For callers outside the application. */
  async openForProtectedWrite(filePath: string): Promise<HydratedWorkspace> {
    return this.openReader(await this.#manager.openCompatible(filePath, true));
  }

  /** Takes over the reader, and closes it when it fails. */
  async openReader(reader: QavReader): Promise<HydratedWorkspace> {
    const isV2 = reader instanceof QavV2SecureReader;
    try {
      const { snapshot, lost } = await (isV2 ? snapshotOfV2(reader) : snapshotOfV3(reader));
      return new HydratedWorkspace(reader, snapshot, lost);
    } catch (cause) {
      // A failing close must not hide the reason why the opening failed.
      await reader.close().catch(() => undefined);
      // Errors that already say precisely what is wrong pass unchanged. The rest get the general
      // code of their layout, with the first error as `cause`.
      if (cause instanceof QavV2HydrationError) throw cause;
      if (isV2) throw new QavV2HydrationError('QAV_V2_HYDRATION_FAILED', '无法恢复 QAV V2 工作区', { cause });
      if (codeOf(cause)?.startsWith('QAV_V3_')) throw cause;
      throw codedError('QAV_V3_HYDRATION_FAILED', '无法恢复 QAV V3 工作区，原件未修改', { cause });
    }
  }
}

interface SoundPart {
  snapshot: WorkspaceSnapshotV2;
  /** The documents of which only the name is left. */
  lost: readonly string[];
}

/** A bad sector must not cost the review of all documents. */
async function readSoundDocuments<Manifest extends { id: string }>(
  manifests: readonly Manifest[],
  read: (manifest: Manifest) => Promise<unknown>,
) {
  const documents: unknown[] = [];
  const lost: string[] = [];
  for (const manifest of manifests) {
    try {
      documents.push(await read(manifest));
    } catch (error) {
      // The second condition is true when all other documents are lost already. Of three documents
      // two may be lost, and damage to the third fails the opening; a sole document fails it at
      // once, because 0 equals 1 - 1. An empty list of manifests gives two empty lists.
      if (!isDamage(error) || lost.length === manifests.length - 1) throw error;
      lost.push(manifest.id);
    }
  }
  return { documents, lost };
}

/**
 * Only the documents may be lost. The entries for rules, mode, profile and decisions are read
 * outside `readSoundDocuments`, so an error in one of them fails the whole opening.
 */
async function snapshotOfV2(reader: QavV2SecureReader): Promise<SoundPart> {
  const { documents, lost } = await readSoundDocuments(reader.manifest.documents, (manifest) =>
    readV2Document(reader, manifest),
  );
  // An index that states no schema version counts as version 1. `normalizeWorkspaceSnapshot` takes
  // either version and gives back the snapshot that is used.
  const snapshot = assemble(reader, reader.workspaceIndex.workspaceSchemaVersion ?? 1, {
    documents,
    rules: await reader.readJsonEntry(V2_ENTRIES.rules),
    projectMode: await reader.readJsonEntry(V2_ENTRIES.projectMode),
    profile: await reader.readJsonEntry(V2_ENTRIES.profile),
    decisions: await reader.readJsonLinesEntry(V2_ENTRIES.decisions),
  });
  try {
    return { snapshot: normalizeWorkspaceSnapshot(snapshot), lost };
  } catch (cause) {
    throw new QavV2HydrationError('QAV_V2_SNAPSHOT_INVALID', messageOf(cause, 'V2 工作区状态无效'), {
      cause,
    });
  }
}

/**
 * Puts together one document from the manifest record, its meta entry, its state entry and its OCR
 * segments. An error in any of them loses the document as a whole, never a part of it.
 */
async function readV2Document(reader: QavV2SecureReader, record: QavV2DocumentManifest): Promise<Fields> {
  const { id, fileName, fileKind, sourceEntry, ocrSegments } = record;
  const meta = await reader.readDocumentMeta(id);
  validateDocumentMeta(meta, id);
  const state = await reader.readDocumentState(id);
  validateDocumentState(state, id);
  const ocrCachePages: unknown[] = [];
  // One segment after the other, so that the pages keep the order of the segments.
  for (const index of ocrSegments.keys()) ocrCachePages.push(...(await reader.readOcrSegment(id, index)));
  return {
    id,
    fileName,
    fileKind,
    sourceEntry,
    ...present({ relativePath: meta.relativePath, legacyOffice: meta.legacyOffice }),
    route: meta.route,
    detection: ocrCachePages.length > 0 ? { ...state.detection, ocrCachePages } : state.detection,
    review: state.review,
    exportState: state.exportState,
  };
}

async function snapshotOfV3(reader: QavV3SecureReader): Promise<SoundPart> {
  const { documents, lost } = await readSoundDocuments(reader.manifest.documents, async (record) => {
    const document = await reader.readDocument(record.id);
    const [detection, review] = [fieldsOf(document.detection), fieldsOf(document.review)];
    // An image review counts the deleted boxes too: 3 active and 1 deleted must match a
    // `reviewEntityCount` of 4.
    const reviewed =
      review.kind === 'image'
        ? lengthOf(review.activeBBoxes) + lengthOf(review.deletedBBoxes)
        : lengthOf(review.entities);
    const isWhole =
      lengthOf(detection.entities) === record.entityCount &&
      reviewed === record.reviewEntityCount &&
      lengthOf(detection.ocrCachePages) === record.ocrPageCount;
    // Thrown inside the callback of `readSoundDocuments`, so `isDamage` decides whether it costs
    // this document or the whole opening.
    if (!isWhole) throw codedError('QAV_V3_DOCUMENT_COUNT_MISMATCH', 'V3 文档计数不一致，未载入审查状态');
    return document;
  });
  const projectMode = await reader.readProjectMode();
  // A list that is missing or empty has length 0 and doesn't stand in the way.
  if (UNFINISHED_WORK.some((list) => lengthOf(fieldsOf(projectMode)[list]) > 0)) {
    throw codedError(
      'QAV_V3_RUNTIME_UNSUPPORTED',
      '此 V3 含尚未完成的磁盘项目状态，请在来源版本完成后另存；原件未修改',
    );
  }
  const snapshot = assemble(reader, 2, {
    documents,
    projectMode,
    rules: await reader.readJsonEntry(V3_ENTRY_NAMES.rules),
    profile: await reader.readJsonEntry(V3_ENTRY_NAMES.profile),
    decisions: await reader.readSegments(reader.manifest.global.decisionSegments, '审查决策'),
  });
  // Unlike with V2, nothing is converted here: the assembled object itself is returned once it has
  // passed the check.
  validateWorkspaceSnapshotV2(snapshot);
  return { snapshot, lost };
}

/**
 * Builds the snapshot from the workspace index and the stored records. The result is unchecked, so
 * each caller has to validate or normalize it.
 */
function assemble(
  { workspaceIndex: index }: QavReader,
  schemaVersion: 1 | 2,
  stored: StoredRecords,
): unknown {
  const { rulesetSnapshot, workspaceCorrections, inheritedPseudonymProfile } = fieldsOf(stored.rules);
  // The active document may be among the lost ones. With a, b and c stored, b active and b lost,
  // `ids` is a and c, and a becomes active. An index without an active document stays so.
  const ids = stored.documents.map((document) => fieldsOf(document).id);
  return {
    schemaVersion,
    projectId: index.projectId,
    projectName: index.projectName,
    createdAt: index.createdAt,
    updatedAt: index.updatedAt,
    activeDocumentId:
      index.activeDocumentId && !ids.includes(index.activeDocumentId) ? ids[0] : index.activeDocumentId,
    contentRevision: index.contentRevision,
    documents: stored.documents,
    rulesetSnapshot: rulesetSnapshot ?? null,
    profileSnapshot: stored.profile ?? null,
    projectModeSnapshot: stored.projectMode ?? null,
    reviewDecisionEvents: stored.decisions,
    workspaceCorrections: Array.isArray(workspaceCorrections) ? workspaceCorrections : [],
    ...present({
      inheritedPseudonymProfile,
      entitySelection: index.entitySelection,
      orgExemptions: index.orgExemptions,
      folderBatch: index.folderBatch,
      aiJobId: index.aiJobId,
    }),
  };
}

/**
 * Leaves out the key itself, not just its value. Empty strings, 0 and false go as well, but an
 * empty list stays.
 */
function present(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value));
}

/**
 * Whatever isn't an array counts as 0, so a missing list agrees with a count of 0 in the manifest.
 */
function lengthOf(list: unknown): number {
  return Array.isArray(list) ? list.length : 0;
}
