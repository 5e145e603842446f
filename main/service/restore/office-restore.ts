// A returned Word document gets its originals back in the format in which it went out. Only DOCX can be edited, so
// the old formats make the way there and back.
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import type { RestoreProgress, RestoreResult } from '#bridge/contract/pseudonym.ts';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { inWorkFolder } from '#main/base/work-folders.ts';
import {
  formatNameOf,
  type LegacyOfficeExtension,
  resolveLegacyOfficeExtension,
} from '#main/office/legacy/legacy-extension.ts';
import type { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import type { DocxFormatPreserver } from '#main/office/masking/script-bridge.ts';
import { hasImportedFile } from '#main/office/reading/main-part.ts';
import type { RestoreMapping } from '#main/storage/pseudonym-tables/restore-mapping.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import { readDocumentText } from './document-text.ts';
import { leftIn } from './unrestored-tokens.ts';

/** What reads a document for its text doesn't see it there, so that nobody could say what is left in it. */
const TEXT_ELSEWHERE = 'DOCX_TEXT_ELSEWHERE';
const TEXT_ELSEWHERE_ADVICE =
  '该 DOCX 嵌有尚未并入正文的外部内容，无法完整回填。请用 Word 或 WPS 打开并另存为新的 .docx 后重试。';
const RESTORING = '正在匹配假名并回填原始内容…';

export interface OfficeRestoreRequest {
  inputPath: string;
  outputPath: string;
  mappingData: RestoreMapping;
  preserver: Pick<DocxFormatPreserver, 'restorePseudonym'>;
  legacyOfficeService: Pick<LegacyOfficeService, 'importLegacyToDocx' | 'exportDocxToLegacy'>;
  onProgress?(progress: RestoreProgress): void;
}

export async function restoreLegacyOfficePseudonyms(request: OfficeRestoreRequest): Promise<RestoreResult> {
  const { inputPath, outputPath, mappingData, preserver } = request;
  const failure = (error_type: string, error: string): RestoreResult => ({
    success: false,
    outputPath,
    error,
    error_type,
  });
  const extension = resolveLegacyOfficeExtension(inputPath);
  if (!extension) {
    if (extname(inputPath).toLowerCase() !== '.docx') {
      return failure('OFFICE_RESTORE_FORMAT_UNSUPPORTED', '假名回填仅支持 Word/WPS 文档。');
    }
    const source = await readFile(inputPath).catch(() => undefined);
    if (source && hasImportedFile(source)) return failure(TEXT_ELSEWHERE, TEXT_ELSEWHERE_ADVICE);
    const result = await preserver.restorePseudonym(inputPath, outputPath, mappingData, request.onProgress);
    return { ...(await withUnrestored(result, outputPath, mappingData)), outputPath };
  }
  if (extname(outputPath).toLowerCase() !== extension) {
    const text = `${formatNameOf(extension)} 文档回填后必须保存为原格式 ${extension}`;
    return failure('LEGACY_OFFICE_OUTPUT_EXTENSION_MISMATCH', text);
  }
  const source = await readFile(inputPath).catch(() => undefined);
  if (!source) return failure('INPUT_NOT_READABLE', `输入文件不可读: ${inputPath}`);
  return inWorkFolder((folder) =>
    restoreThroughDocx(request, source, extension, folder).catch((error) =>
      failure(codeOf(error) ?? 'LEGACY_OFFICE_PSEUDONYM_RESTORE_FAILED', messageOf(error)),
    ),
  );
}

async function restoreThroughDocx(
  { inputPath, outputPath, mappingData, preserver, legacyOfficeService, onProgress }: OfficeRestoreRequest,
  source: Buffer,
  extension: LegacyOfficeExtension,
  folder: string,
): Promise<RestoreResult> {
  const format = formatNameOf(extension);
  const fileName = basename(inputPath);
  const converted = join(folder, 'converted-input.docx');
  const restored = join(folder, 'restored-output.docx');

  onProgress?.({ percent: 3, message: `正在读取并转换 ${format} 文档…` });
  const imported = await legacyOfficeService.importLegacyToDocx(source, fileName, extension);
  await writeFile(converted, imported.buffer);

  onProgress?.({ percent: 22, message: RESTORING });
  const result = await preserver.restorePseudonym(converted, restored, mappingData, ({ percent, message }) =>
    onProgress?.({
      percent: Math.min(78, 22 + Math.round((Math.max(0, percent) / 100) * 56)),
      message: message || RESTORING,
    }),
  );
  if (!result.success) return { ...result, outputPath };

  onProgress?.({ percent: 80, message: `正在生成并校验 ${format} 文档…` });
  const exported = await legacyOfficeService.exportDocxToLegacy(
    await readFile(restored),
    fileName,
    extension,
    {
      preferredEngine: imported.engine,
    },
  );
  await mkdir(dirname(outputPath), { recursive: true });
  await replaceFileAtomically(outputPath, exported.buffer);
  onProgress?.({ percent: 100, message: `${format} 假名回填完成` });
  const legacyOffice = {
    extension,
    engine: exported.engine,
    importDurationMs: imported.durationMs,
    exportDurationMs: exported.durationMs,
    verificationDurationMs: exported.verificationDurationMs,
  };
  return { ...(await withUnrestored(result, restored, mappingData)), outputPath, legacyOffice };
}

/** The file is there, whatever becomes of the search. */
async function withUnrestored<Result extends RestoreResult>(
  result: Result,
  docxPath: string,
  mappingData: RestoreMapping,
): Promise<Result> {
  if (!result.success) return result;
  const text = await readDocumentText(docxPath).catch(() => undefined);
  return { ...result, stats: { ...result.stats, ...leftIn(text, mappingData) } };
}
