/*
 * Answers the page's requests to register, read, release and re-check source documents, keeping
 * the state that belongs to each source in step with the registry. Registration goes through
 * `registerSource` to `register`, which sends names with a legacy Office extension to conversion
 * and hands other files to the registry as they are. The maps in `SourceServices` are shared by
 * these functions and keyed by source id, or by page key for recognitions, so a release has to
 * clear them along with the record. Registering and reading turn errors into failure answers,
 * while `readSourceForTask` lets a failed lookup reject.
 */
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type {
  ImportedFile,
  LegacyOfficeOrigin,
  RegisterSourceAnswer,
  RegisterSourceRequest,
  SourceFailure,
  SourceRef,
} from '#bridge/contract/sources.ts';
import type { RequestAnswer } from '#bridge/contract.ts';
import { handle } from '#main/base/channels.ts';
import { sha256 } from '#main/base/sha256.ts';
import { isDocxPackage } from '#main/office/legacy/docx-parts.ts';
import {
  type LegacyOfficeExtension,
  resolveLegacyOfficeExtension,
} from '#main/office/legacy/legacy-extension.ts';
import type { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import type { OfficeSourcePage } from '#main/office/legacy/page-map.ts';
import { holdSameDocument } from '#main/office/legacy/round-trip.ts';
import { convertVmlPicturesToDrawing } from '#main/office/legacy/vml-pictures.ts';
import { COMPOUND_FILE_SIGNATURE, readCompoundFileNames } from '#main/office/reading/compound-file.ts';
import { textLineCache } from '#main/pipelines/pdf/text/extraction/text-line-cache.ts';
import { codedError, codeOf, messageOf } from '#shared/errors.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { ocrPagesKey, type SourceOcrServices, seedOcrResults } from './source-ocr-pages.ts';
import { hasChanged, type ResolvedSource, type SourceRegistry, toBuffer } from './source-registry.ts';

const OLD_WORKBOOK = '文件实际为旧版 .xls 格式，请用 Excel 或 WPS 另存为 .xlsx 后再导入。';

/** What export needs to know of a source that came as ".doc" or ".wps". */
export interface LegacyOfficeSource extends LegacyOfficeOrigin {
  /**
   * Set only after a real conversion; a reused reviewed DOCX or a renamed package leaves it
   * undefined.
   */
  sourcePages?: OfficeSourcePage[];
  /**
   * Absent when the request brought bytes without a path. The registry itself doesn't know this
   * path, because the converted DOCX is registered as bytes.
   */
  originalSourcePath?: string;
}

export interface SourceServices {
  registry: SourceRegistry;
  legacyOfficeBySource: Map<string, LegacyOfficeSource>;
  /** For a source that an unlock made: the path of the locked file. */
  unlockedSourcePaths: Map<string, string>;
  /** What the detection runs of a source found of its text and structure so far. */
  canonicalDocumentsBySource: Map<string, CanonicalDocumentSidecar>;
  /** Recognitions that run now, by the key of their pages: requests for the same pages share one. */
  ocrLoads: Map<string, Promise<unknown>>;
  legacyOffice: Pick<LegacyOfficeService, 'importLegacyToDocx'>;
  /** null: no recognised pages are kept. */
  ocr: SourceOcrServices | null;
}

/**
 * The error's own code wins over `defaultCode`, and a blank one counts as none. With neither, the
 * answer has no `errorCode` key at all.
 */
function failure(error: unknown, fallback: string, defaultCode?: string): SourceFailure {
  const errorCode = codeOf(error)?.trim() || defaultCode;
  const message = messageOf(error, fallback);
  return { success: false, error: message, ...(errorCode ? { errorCode } : {}) };
}

/**
 * Any error, even a failed import, counts as "not encrypted", so the file goes on to conversion
 * and fails there if it can't be read.
 */
async function isEncryptedOfficeFile(bytes: Buffer): Promise<boolean> {
  try {
    // Loaded here, because few starts of the application ever see such a file.
    const { default: officeCrypto } = await import('officecrypto-tool');
    return officeCrypto.isEncrypted(bytes);
  } catch {
    return false;
  }
}

/** A locked workbook lies in the same container as one of the old format, which has no password to ask for. */
async function isLockedWorkbook(sourceId: string, registry: SourceRegistry): Promise<boolean> {
  const size = registry.get(sourceId)?.size ?? 0;
  const { length } = COMPOUND_FILE_SIGNATURE;
  // The length is compared first because `readRange` throws for a range that goes beyond the
  // registered size. An ordinary .xlsx is a ZIP package and leaves here after a few bytes, without
  // being read whole.
  if (size < length || !COMPOUND_FILE_SIGNATURE.equals(await registry.readRange(sourceId, 0, length)))
    return false;
  const names = compoundFileNames(await registry.readRange(sourceId, 0, size));
  // Without either stream name the container is taken for an encrypted package. That includes a
  // container whose names can't be read, since `compoundFileNames` then gives an empty set.
  if (!names.has('workbook') && !names.has('book')) return true;
  // The source is registered by now, but the failure answer carries no id with which the page
  // could release it.
  await registry.release([sourceId]);
  throw codedError('LEGACY_EXCEL', OLD_WORKBOOK);
}

function compoundFileNames(bytes: Buffer): Set<string> {
  try {
    return readCompoundFileNames(bytes);
  } catch {
    return new Set();
  }
}

/** Registers an input and hands it the recognised pages that were kept under its file name. */
export async function registerSourceRef(
  input: RegisterSourceRequest,
  { registry, ocr }: Pick<SourceServices, 'registry' | 'ocr'>,
): Promise<SourceRef> {
  const { sourceRef, created } = await registry.register(input);
  // Only a new source takes over the pages kept by name. A path that was registered already keeps
  // whatever lies under its own key, which is where `seedOcrResults` looks later.
  const pages = created ? ocr?.pages.get(sourceRef.fileName) : undefined;
  if (pages?.length) ocr?.pages.set(ocrPagesKey(sourceRef.id), pages);
  return sourceRef;
}

/**
 * The order of the cases matters: a reviewed conversion is reused first, then a DOCX package, then
 * a locked file, and only what remains is converted. Errors are thrown to `register`, which makes
 * the answer of them.
 */
async function registerLegacyOffice(
  request: RegisterSourceRequest,
  fileName: string,
  extension: LegacyOfficeExtension,
  services: SourceServices,
): Promise<RegisterSourceAnswer> {
  // Bytes in the request win over the path; the file is read only when they are missing or empty.
  let bytes = toBuffer(request.fileBuffer);
  if (bytes.length === 0 && request.filePath) bytes = await readFile(request.filePath.trim());
  if (bytes.length === 0) {
    throw codedError('LEGACY_OFFICE_SOURCE_MISSING', '缺少原始文档内容，无法开始兼容转换');
  }
  // Hash of the file as the user has it, not of the DOCX made from it. `changedFiles` compares it
  // with the file on disk, so the converted content's hash would report each such file as changed.
  const original = { sha256: sha256(bytes) };
  const reviewed = services.registry.get(request.reviewed?.id ?? '')?.legacyOffice;
  const readReviewed = async () => (await services.registry.resolve({ sourceRef: request.reviewed })).buffer;

  const registerConverted = async (
    docx: Uint8Array,
    origin: LegacyOfficeOrigin,
    sourcePages?: OfficeSourcePage[],
  ) => {
    // Registered without the path: given one, the registry would copy the old file instead of the
    // DOCX. Each call therefore makes a new id, even for the same original.
    const sourceRef = await registerSourceRef({ fileName, fileBuffer: docx, legacyOffice: origin }, services);
    const originalSourcePath = request.filePath;
    services.legacyOfficeBySource.set(sourceRef.id, { ...origin, sourcePages, originalSourcePath });
    return sourceRef;
  };

  // The same original was converted for the review, so its DOCX serves again under a new id, with
  // no second conversion.
  if (reviewed?.originalSha256 === original.sha256) {
    const sourceRef = await registerConverted(await readReviewed(), reviewed);
    return { ...original, success: true, sourceRef };
  }
  // Some programs save a DOCX package under the old extension.
  if (isDocxPackage(bytes)) {
    const { buffer, convertedInlineImages } = await convertVmlPicturesToDrawing(bytes);
    return {
      ...original,
      success: true,
      sourceRef: await registerConverted(buffer, { extension, normalizationVersion: 3 }),
      legacyOffice: { extension, internalDocxReused: true, normalizedInlineImages: convertedInlineImages },
    };
  }
  // A locked file can't be converted yet, so the original itself is registered and gets no entry
  // in `legacyOfficeBySource`.
  if (await isEncryptedOfficeFile(bytes)) {
    return {
      ...original,
      success: true,
      sourceRef: await registerSourceRef(request, services),
      needsPassword: true,
    };
  }
  const converted = await services.legacyOffice.importLegacyToDocx(bytes, fileName, extension, {
    isForReview: true,
  });
  const { engine, engineVersion, sourcePages, durationMs, warning } = converted;
  const origin: LegacyOfficeOrigin = {
    extension,
    engine,
    engineVersion,
    normalizationVersion: 3,
    originalSha256: original.sha256,
  };
  let docx = converted.buffer;
  // A reviewed source without the original's hash can't be matched above, so the two DOCX files
  // are compared instead. If they hold the same document, the stored bytes are registered and the
  // content hash stays that of the review. The new origin carries the original's hash, so a later
  // import that names this source as reviewed takes the short way.
  if (reviewed && !reviewed.originalSha256) {
    const stored = await readReviewed();
    if (holdSameDocument(stored, docx)) docx = stored;
  }
  return {
    ...original,
    success: true,
    sourceRef: await registerConverted(docx, origin, sourcePages),
    legacyOffice: { extension, engine, durationMs },
    ...(warning && { warning }),
  };
}

/**
 * Joins size, modification and change time, such as "5120:1700000000000:1700000000500". Undefined
 * when there is no path or the file can't be reached.
 */
async function stampOf(path = ''): Promise<string | undefined> {
  const status = await stat(path.trim()).catch(() => undefined);
  return status && [status.size, status.mtimeMs, status.ctimeMs].join(':');
}

export async function registerSource(
  request: RegisterSourceRequest,
  services: SourceServices,
): Promise<RegisterSourceAnswer> {
  // Taken before the file is read, so that a change meanwhile shows later.
  const stamp = await stampOf(request.filePath);
  const answer = await register(request, services);
  return answer.success && stamp ? { ...answer, stamp } : answer;
}

async function register(
  request: RegisterSourceRequest,
  services: SourceServices,
): Promise<RegisterSourceAnswer> {
  try {
    const fileName = (request.fileName || basename(request.filePath ?? '')).trim();
    const legacyOfficeExtension = resolveLegacyOfficeExtension(fileName);
    if (legacyOfficeExtension)
      return await registerLegacyOffice(request, fileName, legacyOfficeExtension, services);
    const sourceRef = await registerSourceRef(request, services);
    // Runs after registration because the check reads its ranges through the registry.
    const isLocked =
      fileName.toLowerCase().endsWith('.xlsx') && (await isLockedWorkbook(sourceRef.id, services.registry));
    const sha256 = services.registry.get(sourceRef.id)?.bufferHash;
    return { success: true, sourceRef, ...(sha256 && { sha256 }), ...(isLocked && { needsPassword: true }) };
  } catch (error) {
    return failure(error, '登记 sourceRef 失败');
  }
}

/**
 * Ids come from the page unchecked. Only records that were really removed count: with just "a"
 * registered, ["a", "a", "x", 7] gives `released` 1.
 */
export async function releaseSources(
  sourceIds: readonly unknown[],
  services: SourceServices,
): Promise<RequestAnswer<'desensitization:release-sources'>> {
  const { registry, ocr } = services;
  let released = 0;
  let removedEngineCaches = 0;
  for (const id of sourceIds) {
    if (typeof id !== 'string' || !id.trim()) continue;
    for (const record of await registry.release([id])) {
      released += 1;
      services.canonicalDocumentsBySource.delete(record.id);
      services.legacyOfficeBySource.delete(record.id);
      services.unlockedSourcePaths.delete(record.id);
      const keys = [ocrPagesKey(record.id)];
      // Pages under a file name may serve several sources. The record has left the registry by
      // now, so this asks whether another source still bears the name.
      if (!registry.hasFileName(record.fileName)) keys.push(record.fileName);
      for (const key of keys) {
        ocr?.pages.delete(key);
        services.ocrLoads.delete(key);
      }
      // Its lines are kept by their pixels, so those of one document can't be told from the others.
      textLineCache.clear();
      // A streamed source that was never read whole has no hash, and so nothing to clear by.
      if (ocr && record.bufferHash)
        removedEngineCaches += ocr.results.clear({ bufferHashes: [record.bufferHash] });
    }
  }
  return { success: true, released, removedEngineCaches };
}

/** The one way in which detection reads a source. */
export async function readSourceForTask(
  request: { sourceRef?: { id?: string; fileName?: string } | null; fileName?: string },
  { registry, ocr }: Pick<SourceServices, 'registry' | 'ocr'>,
): Promise<ResolvedSource> {
  // Outside the try on purpose: an expired or changed source must reach the caller, while a
  // failure to seed must not.
  const source = await registry.resolve(request);
  try {
    if (ocr) await seedOcrResults(source, ocr);
  } catch {
    // Without the stored pages the document is recognised again.
  }
  return source;
}

export async function readSource(
  sourceRef: SourceRef,
  services: SourceServices,
): Promise<RequestAnswer<'desensitization:read-source'>> {
  try {
    const { fileName, buffer } = await readSourceForTask({ sourceRef }, services);
    return { success: true, fileName, data: buffer };
  } catch (error) {
    // Decides only for errors without a code of their own. A size mismatch, whose message names
    // sourceRef, becomes SOURCE_REF_EXPIRED; a message without that word becomes
    // READ_SOURCE_FAILED.
    const isReference = /sourceref/i.test(messageOf(error));
    return failure(error, '读取 sourceRef 失败', isReference ? 'SOURCE_REF_EXPIRED' : 'READ_SOURCE_FAILED');
  }
}

export async function changedFiles(
  files: readonly ImportedFile[],
): Promise<RequestAnswer<'desensitization:changed-files'>> {
  const changed: string[] = [];
  for (const { path, sha256, stamp } of files) {
    // Reading a whole batch again would keep the user waiting.
    if (stamp && (await stampOf(path)) === stamp) continue;
    // The hash decides once the stamp differs or is missing, so a file saved again with the same
    // content isn't reported. Neither is one that is gone or can't be read.
    if (await hasChanged(path, { bufferHash: sha256 }).catch(() => false)) changed.push(path);
  }
  return { changed };
}

/**
 * A missing request is replaced by empty input, so the handlers still answer: registering and
 * reading with a failure, releasing with zero counts, the change check with an empty list.
 */
export function registerSourceChannels(services: SourceServices): void {
  handle('desensitization:register-source', (_page, request) => registerSource(request ?? {}, services));
  handle('desensitization:release-sources', (_page, request) =>
    releaseSources(Array.isArray(request?.sourceIds) ? request.sourceIds : [], services),
  );
  handle('desensitization:changed-files', (_page, request) => changedFiles(request?.files ?? []));
  handle('desensitization:read-source', (_page, request) => readSource(request?.sourceRef, services));
}
