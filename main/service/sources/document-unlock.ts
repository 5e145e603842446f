// Takes the password off a document that the user has the right to open. The unlocked content exists in memory only
// and becomes a source of its own; the password is used once and kept nowhere.

import { writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import type { UnlockSourceAnswer, UnlockSourceRequest } from '#bridge/contract/files.ts';
import type { LegacyOfficeOrigin } from '#bridge/contract/sources.ts';
import { handle } from '#main/base/channels.ts';
import { runInThread } from '#main/base/limited-thread.ts';
import { inWorkFolder } from '#main/base/work-folders.ts';
import { LegacyOfficeError } from '#main/office/legacy/legacy-office-error.ts';
import type { OfficeSourcePage } from '#main/office/legacy/page-map.ts';
import { COMPOUND_FILE_SIGNATURE } from '#main/office/reading/compound-file.ts';
import { messageOf } from '#shared/errors.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';
import { unlockPdf } from './pdf-unlock.ts';
import { ProtectedDocumentError, UNLOCKED_DOCUMENT_MAX_BYTES } from './protected-document.ts';
import { registerSourceRef, type SourceServices } from './source-channels.ts';
import type { SourceRecord } from './source-registry.ts';

const MAX_PASSWORD_LENGTH = 4096;
const OFFICE_LIMIT_MS = 90_000;

/** How one kind of office file is recognised once it is unlocked, and what the user reads when it isn't. */
interface OfficeKind {
  signature: Buffer;
  invalid: string;
  tooLarge: string;
  unsupported: string;
  failed: string;
}

const ZIP_SIGNATURE = Buffer.from('PK');

const WORD_TEXTS = {
  tooLarge: '解锁后的文档过大',
  unsupported: '暂不支持此 Word 文档的加密方式',
  failed: 'Word 文档解锁失败，请检查文件是否损坏',
};

const DOCX: OfficeKind = {
  ...WORD_TEXTS,
  signature: ZIP_SIGNATURE,
  invalid: '解锁后未得到有效的 DOCX 文档',
};

const LEGACY_WORD: OfficeKind = {
  ...WORD_TEXTS,
  signature: COMPOUND_FILE_SIGNATURE,
  invalid: '解锁后未得到有效的 Word 文档',
};

const XLSX: OfficeKind = {
  signature: ZIP_SIGNATURE,
  invalid: '解锁后未得到有效的 XLSX 表格',
  tooLarge: '解锁后的表格过大',
  unsupported: '暂不支持此表格的加密方式',
  failed: '表格解锁失败，请检查文件是否损坏',
};

interface UnlockedDocument {
  bytes: Uint8Array;
  converted?: { origin: LegacyOfficeOrigin; sourcePages?: OfficeSourcePage[]; warning?: string };
}

export interface OfficeUnlockCalls {
  decrypt: { input: { locked: Uint8Array; password: string }; result: Uint8Array };
}

/** The file itself says how much work its key is, and a forged one can ask for days of it. */
export async function decryptOffice(
  locked: Buffer,
  password: string,
  limitMs = OFFICE_LIMIT_MS,
): Promise<Buffer> {
  const input = { locked, password };
  return Buffer.from(
    await runInThread<OfficeUnlockCalls, 'decrypt'>('office-unlock', 'decrypt', input, { limitMs }),
  );
}

async function unlockOffice(locked: Buffer, password: string, kind: OfficeKind): Promise<Buffer> {
  let unlocked: Buffer;
  try {
    unlocked = await decryptOffice(locked, password);
  } catch (error) {
    const message = messageOf(error, '');
    if (/password is incorrect/i.test(message)) {
      throw new ProtectedDocumentError('DOCUMENT_PASSWORD_INVALID', '密码不正确，请重试');
    }
    if (/unsupported encryption|not supported/i.test(message)) {
      throw new ProtectedDocumentError('DOCUMENT_ENCRYPTION_UNSUPPORTED', kind.unsupported);
    }
    throw new ProtectedDocumentError('DOCUMENT_UNLOCK_FAILED', kind.failed);
  }
  if (unlocked.length < 4 || !unlocked.subarray(0, kind.signature.length).equals(kind.signature)) {
    throw new ProtectedDocumentError('DOCUMENT_UNLOCK_FAILED', kind.invalid);
  }
  if (unlocked.length > UNLOCKED_DOCUMENT_MAX_BYTES) {
    throw new ProtectedDocumentError('DOCUMENT_UNLOCK_FAILED', kind.tooLarge);
  }
  return unlocked;
}

async function unlockLegacyOffice(
  locked: Buffer,
  password: string,
  fileName: string,
  extension: LegacyOfficeOrigin['extension'],
  { legacyOffice }: SourceServices,
): Promise<UnlockedDocument> {
  const unlocked = await unlockOffice(locked, password, LEGACY_WORD);
  const converted = await legacyOffice.importLegacyToDocx(unlocked, fileName, extension, {
    isForReview: true,
  });
  const { buffer, engine, engineVersion, sourcePages, warning } = converted;
  const origin: LegacyOfficeOrigin = { extension, engine, engineVersion, normalizationVersion: 3 };
  return { bytes: buffer, converted: { origin, sourcePages, warning } };
}

/** The unlock program reads a file. */
function unlockPdfSource(locked: Buffer, password: string): Promise<Buffer> {
  return inWorkFolder(async (folder) => {
    const path = join(folder, 'locked.pdf');
    await writeFile(path, locked);
    return unlockPdf(path, password);
  });
}

async function unlockDocument(
  record: SourceRecord,
  password: string,
  services: SourceServices,
): Promise<UnlockedDocument> {
  const extension = extname(record.fileName).toLowerCase();
  const readLocked = async () => (await services.registry.resolve({ sourceRef: { id: record.id } })).buffer;
  switch (extension) {
    case '.docx':
      return { bytes: await unlockOffice(await readLocked(), password, DOCX) };
    case '.xlsx':
      return { bytes: await unlockOffice(await readLocked(), password, XLSX) };
    case '.pdf':
      return { bytes: await unlockPdfSource(await readLocked(), password) };
    case '.doc':
    case '.wps':
      return unlockLegacyOffice(await readLocked(), password, record.fileName, extension, services);
    default:
      throw new ProtectedDocumentError(
        'DOCUMENT_ENCRYPTION_UNSUPPORTED',
        '目前仅支持解锁 Word/WPS、PDF 和 XLSX 表格',
      );
  }
}

export async function unlockSource(
  request: UnlockSourceRequest,
  services: SourceServices,
): Promise<UnlockSourceAnswer> {
  try {
    const id = trimmedTextOf(request?.sourceRef?.id);
    const password: unknown = request?.password;
    const record = services.registry.get(id);
    // A PDF may be locked only against changes, and then opens with an empty one.
    const isPdf = record !== undefined && extname(record.fileName).toLowerCase() === '.pdf';
    const isGiven = typeof password === 'string' && (password !== '' || isPdf);
    if (!id || !isGiven || password.length > MAX_PASSWORD_LENGTH) {
      throw new ProtectedDocumentError('DOCUMENT_PASSWORD_INVALID', '请输入文档的打开密码');
    }
    if (!record) throw new ProtectedDocumentError('DOCUMENT_UNLOCK_FAILED', '文件已失效，请重新导入');

    const { bytes, converted } = await unlockDocument(record, password, services);
    const { fileName, filePath } = record;
    const sourceRef = await registerSourceRef(
      { fileName, fileBuffer: bytes, legacyOffice: converted?.origin },
      services,
    );
    if (filePath) services.unlockedSourcePaths.set(sourceRef.id, filePath);
    if (converted) {
      const { origin, sourcePages } = converted;
      const source = { ...origin, sourcePages, originalSourcePath: filePath };
      services.legacyOfficeBySource.set(sourceRef.id, source);
    }
    await services.registry.release([id]);
    return { success: true, sourceRef, ...(converted?.warning && { warning: converted.warning }) };
  } catch (error) {
    // The words of a library may tell of the document, so only our own reach the page.
    return error instanceof ProtectedDocumentError || error instanceof LegacyOfficeError
      ? { success: false, error: error.message, errorCode: error.code }
      : { success: false, error: '文档解锁失败，请检查文件后重试', errorCode: 'DOCUMENT_UNLOCK_FAILED' };
  }
}

export function registerUnlockChannel(services: SourceServices): void {
  handle('desensitization:unlock-source', (_page, request) => unlockSource(request, services));
}
