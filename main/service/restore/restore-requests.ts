// Whoever restores sees every original of a table, so each request brings a proof of the password of its own.

import { mkdir } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import type {
  BatchRestoreAnswer,
  BatchRestoreOutcome,
  BatchRestoreRequest,
  FindTablesAnswer,
  FindTablesRequest,
  InspectMappingAnswer,
  RestoreAnswer,
  RestoreFailure,
  RestoreProgress,
  RestoreRequest,
  TableRequest,
} from '#bridge/contract/pseudonym.ts';
import { removeAbandonedFiles } from '#main/base/atomic-file.ts';
import { sendToPage } from '#main/base/channels.ts';
import { isInsideFolder } from '#main/base/inside-folder.ts';
import { isPathFree } from '#main/base/path-exists.ts';
import { getUserDataPath } from '#main/base/paths.ts';
import { writingOriginalsInto } from '#main/base/unfinished-files.ts';
import type { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import { tableOfDocument } from '#main/storage/pseudonym-tables/project-table.ts';
import type { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import { buildRestoreMapping, type RestoreMapping } from '#main/storage/pseudonym-tables/restore-mapping.ts';
import { metaOf, type PseudonymMappingTable } from '#main/storage/pseudonym-tables/table.ts';
import { showSaveDialog } from '#platform/dialogs.ts';
import type { AppPage } from '#platform/types.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import { numberOf, trimmedTextOf } from '#shared/unknown-values.ts';
import type { AuthSessions } from '../auth/auth-sessions.ts';
import { askOutOfReach } from './assistant-reach.ts';
import { readDocumentText } from './document-text.ts';
import { findRestoreTables } from './find-tables.ts';
import { firstNumberedPath, restoredPathOf } from './output-names.ts';
import type { RestoreKind } from './restore-kinds.ts';

const NAMED_FAILURES = 3;

const AUTH_REQUIRED: RestoreFailure = {
  success: false,
  error: '请重新输入假名回填密码后继续。',
  error_type: 'AUTH_REQUIRED',
};
const NO_INPUT: RestoreFailure = { success: false, error: '请选择需要假名回填的文档' };
/** There a restored file could take the place of a table or of the key file. */
const OWN_FOLDER: RestoreFailure = { success: false, error: '不能保存到软件的数据文件夹，请另选保存位置。' };

export interface RestoreServices {
  tables: PseudonymMappingStore;
  sessions: AuthSessions;
}

const progressTo =
  (page: AppPage) =>
  ({ percent, message }: RestoreProgress) =>
    sendToPage(page, 'pseudonym:restore-progress', { percent, message });

export async function inspectRestoreMapping(
  page: AppPage,
  request: TableRequest,
  { tables, sessions }: RestoreServices,
): Promise<InspectMappingAnswer> {
  if (!sessions.consumeAuthSessionToken(page.id, request?.authToken)) return AUTH_REQUIRED;
  try {
    const { irreversibleAmountCount } = metaOf(await tables.readByPath(request.mappingPath));
    return {
      success: true,
      ambiguities: [],
      irreversibleAmountCount: numberOf(irreversibleAmountCount),
      authToken: sessions.issueAuthSessionToken(page.id),
    };
  } catch (error) {
    return { success: false, error: messageOf(error, '假名表无法读取'), error_type: codeOf(error) };
  }
}

/** Its answer holds originals. */
export async function findTablesFor(
  page: AppPage,
  request: FindTablesRequest,
  { tables, sessions }: RestoreServices,
  legacyOffice: Pick<LegacyOfficeService, 'importLegacyToDocx'>,
): Promise<FindTablesAnswer> {
  if (!sessions.consumeAuthSessionToken(page.id, request?.authToken)) return AUTH_REQUIRED;
  const inputPaths = Array.isArray(request.inputPaths) ? request.inputPaths.filter(trimmedTextOf) : [];
  if (inputPaths.length === 0) return NO_INPUT;
  try {
    return await findRestoreTables({ inputPaths }, tables, legacyOffice, progressTo(page));
  } catch (error) {
    return { success: false, error: messageOf(error, '假名表无法读取'), error_type: codeOf(error) };
  }
}

export async function restoreOne(
  page: AppPage,
  request: RestoreRequest,
  kind: RestoreKind,
  { tables, sessions }: RestoreServices,
): Promise<RestoreAnswer> {
  if (!sessions.consumeAuthSessionToken(page.id, request?.authToken)) return AUTH_REQUIRED;
  const { inputPath } = request;
  if (!trimmedTextOf(inputPath)) return NO_INPUT;
  const table = await tables.readByPath(request.mappingPath);
  const outputPath = await chooseOutputPath(page, request, kind);
  if (!outputPath) return { success: false, canceled: true };
  if (isInsideFolder(outputPath, getUserDataPath())) return OWN_FOLDER;
  // What a restore that was killed has left there holds originals.
  await removeAbandonedFiles(dirname(outputPath));
  const obstacle = await kind.obstacle?.();
  if (obstacle) return obstacle;
  const mappingData = await mappingFor(table, inputPath, { ...request, legacyOffice: kind.legacyOffice });
  const file = { inputPath, outputPath, mappingData, onProgress: progressTo(page) };
  return writingOriginalsInto(dirname(outputPath), () => kind.restore(file));
}

/** Several documents may share the table, and each gets back what it had. */
export async function mappingFor(
  table: PseudonymMappingTable,
  inputPath: string,
  {
    legacyOffice,
    isReport,
    documentName = inputPath,
  }: Pick<RestoreKind, 'legacyOffice'> & Pick<RestoreRequest, 'isReport' | 'documentName'>,
): Promise<RestoreMapping> {
  const isShared = metaOf(table).scope === 'project';
  const text = isShared ? await readDocumentText(inputPath, legacyOffice).catch(() => undefined) : undefined;
  return buildRestoreMapping(tableOfDocument(table, documentName, text, isReport)).mappingData;
}

async function chooseOutputPath(
  page: AppPage,
  { inputPath, outputPath, preserveExistingOutput }: RestoreRequest,
  kind: RestoreKind,
): Promise<string | undefined> {
  if (!outputPath) {
    return askOutOfReach(page, kind.saveTitle, [inputPath], async (folder) => {
      const { filePath } = await showSaveDialog({
        title: kind.saveTitle,
        defaultPath: restoredPathOf(inputPath, folder),
        filters: [kind.saveFilter(inputPath)],
        parent: page.window,
      });
      return filePath;
    });
  }
  if (!preserveExistingOutput) return outputPath;
  const free = await firstNumberedPath(outputPath, isPathFree);
  if (!free) throw new Error('无法分配假名回填输出文件名');
  return free;
}

export async function restoreBatch(
  page: AppPage,
  request: BatchRestoreRequest,
  kind: RestoreKind,
  { tables, sessions }: RestoreServices,
): Promise<BatchRestoreAnswer> {
  if (!sessions.consumeAuthSessionToken(page.id, request?.authToken)) return AUTH_REQUIRED;
  const { mappingPath, outputDir } = request;
  const inputPaths = Array.isArray(request.inputPaths) ? request.inputPaths.filter(trimmedTextOf) : [];
  if (inputPaths.length === 0) return NO_INPUT;
  if (!trimmedTextOf(mappingPath)) return { success: false, error: '请选择假名表' };
  if (!trimmedTextOf(outputDir)) return { success: false, error: '请选择输出文件夹' };
  const table = await tables.readByPath(mappingPath);
  const obstacle = await kind.obstacle?.();
  if (obstacle) return obstacle;
  try {
    await mkdir(outputDir, { recursive: true });
  } catch {
    return { success: false, error: '无法创建输出文件夹，请换一个可写位置后重新验证密码再试。' };
  }
  await removeAbandonedFiles(outputDir);

  const onProgress = progressTo(page);
  const results: BatchRestoreOutcome['results'] = [];
  for (const [index, inputPath] of inputPaths.entries()) {
    const { isReport } = request;
    const mappingData = await mappingFor(table, inputPath, { legacyOffice: kind.legacyOffice, isReport });
    const file = { inputPath, outputPath: restoredPathOf(inputPath, outputDir), mappingData, onProgress };
    const restored = await writingOriginalsInto(outputDir, () =>
      kind.restoreInBatch(file, index, inputPaths.length),
    );
    results.push({ ...restored, inputPath });
  }

  const stats = batchStatsOf(results);
  const { successful_files: done, failed_files: failed } = stats;
  onProgress({ percent: 100, message: failed ? `${done} 份已回填，${failed} 份未完成` : kind.batchDone });
  if (!failed) return { success: true, outputDir, results, stats };
  const reasons = results.flatMap((result) =>
    result.success ? [] : `${basename(result.inputPath)}：${result.error}`,
  );
  const error = `${done} ${kind.batchSucceeded}，${failed} 份未完成。${reasons.slice(0, NAMED_FAILURES).join('；')}`;
  return { success: false, partial: done > 0, error, outputDir, results, stats };
}

function batchStatsOf(results: BatchRestoreOutcome['results']): BatchRestoreOutcome['stats'] {
  const replacements = results.flatMap((result) => (result.success ? result.stats.total_replacements : []));
  return {
    total_files: results.length,
    successful_files: replacements.length,
    failed_files: results.length - replacements.length,
    total_replacements: replacements.reduce((sum, count) => sum + count, 0),
    residual_tokens: results.flatMap((result) => (result.success ? result.stats.residual_tokens : [])),
    zero_replacement_files: replacements.filter((count) => count === 0).length,
  };
}
