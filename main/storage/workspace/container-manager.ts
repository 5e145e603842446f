/*
 * Saves, opens and migrates encrypted workspace files, and keeps nothing between calls but the key
 * hierarchy and the application's version. A file that is written gets a random key of its own,
 * which the hierarchy wraps into a slot stored with the file. Opening goes the other way: the
 * header gives the slot, the hierarchy unwraps the key, and a callback builds the reader from it.
 * Keys are handed only to such callbacks, while the readers go to the caller, who has to close
 * them.
 */
import { randomBytes } from 'node:crypto';
import type { QavMigrationResult } from '#bridge/contract/workspace.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/unknown-values.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import type { WorkspaceSnapshot } from '#shared/workspace/snapshot.ts';
import {
  normalizeWorkspaceSnapshot,
  validateWorkspaceSnapshotV2,
} from '#shared/workspace/validate-snapshot.ts';
import { KEY_BYTES } from '../container/sealing.ts';
import { peekSecureContainerHeader } from '../container/secure-container.ts';
import { SecureContainerReader } from '../container/secure-container-reader.ts';
import type { KeyHierarchy, LocalCmkKeySlot } from '../keys/key-hierarchy.ts';
import { usingKey } from '../keys/key-wrapping.ts';
import type { WorkspaceSource } from './container-zip.ts';
import { sniffQavFormat } from './qav-format.ts';
import { migrateQavV1ToV2 } from './v1/migration/migrate.ts';
import { validateDocumentMeta, validateDocumentState } from './v2/document-check.ts';
import type { QavV2DocumentPlan } from './v2/layout.ts';
import { cutOcrSegments } from './v2/ocr-segments.ts';
import { QavV2SecureReader } from './v2/reader.ts';
import { documentMetaOf, documentStateOf, projectRecordsOf, snapshotNeedsV3 } from './v2/snapshot-records.ts';
import { type QavV2WriteRequest, writeQavV2 } from './v2/writer.ts';
import { probeQavLayoutVersion, QavV3SecureReader } from './v3/reader.ts';
import { writeQavV3 } from './v3/writer.ts';

/**
 * Callers that need to know which one they hold look at `manifest.schemaVersion`, as saving does.
 */
export type QavReader = QavV2SecureReader | QavV3SecureReader;

/**
 * The codes keep their prefix also where both layouts are welcome, as in `openCompatible`.
 */
class QavV2ManagerError extends CodedError<`QAV_V2_${string}`> {
  override readonly name = 'QavV2ManagerError';
}

/** The one place that makes and unwraps the keys of this machine's encrypted workspace files. */
export class QavContainerManager {
  readonly #keys: KeyHierarchy;
  readonly #appVersion: string;

  constructor(keys: KeyHierarchy, appVersion: string) {
    this.#keys = keys;
    this.#appVersion = appVersion;
  }

  /** `sources` are by document id. Answers the layout that was written. */
  async saveSnapshot(
    filePath: string,
    snapshot: WorkspaceSnapshot,
    sources: Readonly<Record<string, WorkspaceSource>>,
    beforeReplace?: QavV2WriteRequest['beforeReplace'],
    isV3 = snapshotNeedsV3(snapshot),
  ): Promise<'v2' | 'v3'> {
    // Also where the first schema is stored as it is: opening will upgrade it, and must not fail then.
    const current = normalizeWorkspaceSnapshot(snapshot);
    await withNewLocalKey(this.#keys, async (key) => {
      const file = { ...key, filePath, appVersion: this.#appVersion, beforeReplace };
      if (isV3) {
        // The third layout stores the normalized snapshot, the second the one that was handed in.
        // Validation is needed only if normalizing has made a new object.
        if (current !== snapshot) validateWorkspaceSnapshotV2(current);
        await writeQavV3({ ...file, snapshot: current, sources });
        return;
      }
      // The arguments are built before the writer is called. A missing source or a document that
      // fails its check therefore throws while the target is still untouched.
      await writeQavV2({
        ...file,
        ...projectRecordsOf(snapshot),
        documents: snapshot.documents.map((document) => planDocument(document, sources)),
        auditEvents: [
          { event: 'workspace_saved', at: snapshot.updatedAt, revision: snapshot.contentRevision },
        ],
      });
    });
    return isV3 ? 'v3' : 'v2';
  }

  /** The caller closes the reader, as after every other opening. */
  openCompatible(filePath: string, protectedWrite = false): Promise<QavReader> {
    // The layout is known only after decryption, so it can't be checked before the key is there.
    // Saving passes `true`, to read the old file and the new one also while the keys are locked.
    return this.#withKeyOf(filePath, protectedWrite, '文件不是本地 QAV 工作区', (dek) =>
      openEitherLayout(filePath, dek, 'qav-workspace'),
    );
  }

  /** For callers outside the application that know only the second layout. */
  openV2(filePath: string): Promise<QavV2SecureReader> {
    return this.#openV2(filePath, false);
  }

  /** As `openV2`, also while the keys are locked. */
  openV2ForProtectedWrite(filePath: string): Promise<QavV2SecureReader> {
    return this.#openV2(filePath, true);
  }

  /** Its plaintext is the inner archive. */
  openLocalPlaintextContainer(filePath: string): Promise<SecureContainerReader> {
    return this.#withKeyOf(filePath, false, '文件不是本地 QAV V2 工作区', (dek) =>
      SecureContainerReader.open(filePath, dek),
    );
  }

  async migrateLegacy(sourcePath: string, targetPath: string): Promise<QavMigrationResult> {
    // Checked first, so that no key is made for a file that can't be migrated.
    if ((await sniffQavFormat(sourcePath)) !== 'v1') {
      throw new QavV2ManagerError('QAV_V2_MIGRATION_SOURCE_INVALID', '只有 QAV V1 文件需要迁移为 V2');
    }
    const { documentCount, sourceBytes, ocrPages } = await withNewLocalKey(this.#keys, (key) =>
      migrateQavV1ToV2({ ...key, sourcePath, targetPath, appVersion: this.#appVersion }),
    );
    return { sourceFilePath: sourcePath, filePath: targetPath, documentCount, sourceBytes, ocrPages };
  }

  async #openV2(filePath: string, protectedWrite: boolean): Promise<QavV2SecureReader> {
    const refusal = '文件不是 QAV V2';
    // `v2` is also the answer for the third layout, which differs only inside the encryption;
    // `QavV2SecureReader` refuses that one later.
    if ((await sniffQavFormat(filePath)) !== 'v2')
      throw new QavV2ManagerError('QAV_V2_FORMAT_REQUIRED', refusal);
    return this.#withKeyOf(filePath, protectedWrite, refusal, (dek) => QavV2SecureReader.open(filePath, dek));
  }

  async #withKeyOf<Result>(
    filePath: string,
    protectedWrite: boolean,
    refusal: string,
    use: (dek: Uint8Array) => Promise<Result>,
  ): Promise<Result> {
    const { objectType, keySlots } = await peekSecureContainerHeader(filePath);
    // The header can be read without a key, so a transfer copy is turned away before the key
    // hierarchy is asked for anything.
    if (objectType !== 'qav-workspace') throw new QavV2ManagerError('QAV_V2_FORMAT_REQUIRED', refusal);
    const slots = keySlots.filter((slot) => isRecord(slot) && slot.kind === 'local-cmk');
    // With no slot there is nothing to unwrap, and with two it would be unclear which one holds
    // the key.
    if (slots.length !== 1)
      throw new QavV2ManagerError('QAV_V2_LOCAL_KEY_SLOT_REQUIRED', '本机 QAV 缺少唯一的 CMK 密钥槽');
    // Comes before unwrapping, so that a file from another machine is reported as such, and not as
    // locked keys or a missing password.
    await this.#keys.checkLocalCmkSlot(slots[0]);
    const dek = await (protectedWrite
      ? this.#keys.unwrapLocalCmkSlotForProtectedWrite(slots[0])
      : this.#keys.unwrapLocalCmkSlot(slots[0]));
    // `use` has to finish everything that needs this key before its promise settles; the reader it
    // answers lives on after that.
    return usingKey(dek, use);
  }
}

/** The key is wiped when `use` has ended. */
export async function withNewLocalKey<Result>(
  keys: KeyHierarchy,
  use: (key: { dek: Buffer; keySlots: LocalCmkKeySlot[] }) => Promise<Result>,
): Promise<Result> {
  // The slot is made inside the callback, so that the key is already in the care of `usingKey` if
  // wrapping fails.
  return usingKey(randomBytes(KEY_BYTES), async (dek) =>
    use({ dek, keySlots: [await keys.createLocalCmkSlot(dek)] }),
  );
}

export async function openEitherLayout(
  filePath: string,
  dek: Uint8Array,
  objectType: 'qav-workspace' | 'qav-transfer',
): Promise<QavReader> {
  // The probe gets a container reader of its own. The file is then opened afresh for the reader
  // that the caller receives, and any version but 3 goes to the second layout.
  const version = await probeQavLayoutVersion(await SecureContainerReader.open(filePath, dek));
  const secure = await SecureContainerReader.open(filePath, dek);
  return (version === 3 ? QavV3SecureReader : QavV2SecureReader).openSecureReader(secure, objectType);
}

function planDocument(
  document: WorkspaceDocument,
  sources: Readonly<Record<string, WorkspaceSource>>,
): QavV2DocumentPlan {
  const { id, fileName, fileKind } = document;
  // Ids come from the project. Without `hasOwn`, one such as “constructor” would find an inherited
  // function instead of a missing source.
  const source = Object.hasOwn(sources, id) && sources[id];
  if (!source) throw new QavV2ManagerError('QAV_V2_SOURCE_MISSING', `缺少文档源文件：${fileName}`);
  const meta = documentMetaOf(document);
  const state = documentStateOf(document);
  // The snapshot's validators let through what opening refuses, and such a file must not replace a good one.
  validateDocumentMeta(meta, id);
  validateDocumentState(state, id);
  // A document without stored OCR pages is cut into segments from an empty list. The callback only
  // makes the error, so that it can name the document, which the cutting doesn't know.
  const ocrSegments = cutOcrSegments(
    document.detection.ocrCachePages ?? [],
    (page) => new QavV2ManagerError('QAV_V2_LIMIT_EXCEEDED', `文档 ${id} 的 OCR 第 ${page} 页超过 8 MiB`),
  );
  return { id, fileName, fileKind, meta, state, source, ocrSegments };
}
