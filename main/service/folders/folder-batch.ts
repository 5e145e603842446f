// A folder that the user reviews and exports as one batch. Where it lies is remembered here: the page names its
// files by their path inside the folder, and its outputs by their path inside the result folder.
import { randomUUID } from 'node:crypto';
import type {
  CreateFolderOutputAnswer,
  CreateFolderOutputRequest,
  FolderScanAnswer,
} from '#bridge/contract/folders.ts';
import { handle } from '#main/base/channels.ts';
import { app } from '#platform/app.ts';
import { showOpenDialog } from '#platform/dialogs.ts';
import type { AppPage } from '#platform/types.ts';
import { answerFailure, failureText } from '../failures/failure-answer.ts';
import { expireFolderSessions, type ServiceState } from '../service-state.ts';
import { checkManifestEntries, markUnfinished, writeFolderManifest } from './folder-manifest.ts';
import { type FolderScan, findSourceChange, scanFolder } from './folder-scan.ts';
import { createResultFolder, resolveInsideResultFolder } from './result-folder.ts';

/**
 * The part of the service state that the folder channels share. The two session maps lead from an
 * id that the page holds to a path or scan kept here; unmaskedByOutput tells how many confirmed
 * findings still stand in an output.
 */
type FolderState = Pick<ServiceState, 'folderScanSessions' | 'folderExportSessions' | 'unmaskedByOutput'>;

const UNNAMED_BATCH = '文件夹批次';

/**
 * Doesn't expire anything itself, so callers run expireFolderSessions first. An absent id becomes
 * the text 'undefined', which no session has, as the ids start with 'scan_'.
 */
function findScan(state: FolderState, sessionId: unknown): FolderScan | undefined {
  return state.folderScanSessions.get(String(sessionId))?.result;
}

/**
 * Scans a folder and keeps the result under a new id. A failed scan stores nothing and is answered
 * with an error and canceled: false, so that the page can tell it from a closed dialog.
 */
async function openScanSession(state: FolderState, folderPath: string): Promise<FolderScanAnswer> {
  expireFolderSessions(state);
  try {
    const result = await scanFolder(folderPath);
    const sessionId = `scan_${randomUUID()}`;
    state.folderScanSessions.set(sessionId, { result, createdAt: Date.now() });
    // The root path is left out of the answer; later requests reach it through the session id.
    const { sourceRootPath: _, ...summary } = result;
    return { canceled: false, sessionId, ...summary };
  } catch (error) {
    return { canceled: false, error: failureText(error) };
  }
}

async function createFolderOutput(
  state: FolderState,
  page: AppPage,
  request: CreateFolderOutputRequest | undefined,
): Promise<CreateFolderOutputAnswer> {
  expireFolderSessions(state);
  const scan = findScan(state, request?.scanSessionId);
  // A blank name counts as none and gives way to that of the scan. Only without either does the
  // request fail, and it does so before a dialog opens.
  const sourceName = request?.sourceRootName?.trim() || scan?.sourceRootName;
  if (!sourceName) return { success: false, error: '文件夹批次信息已失效，请重新导入文件夹' };
  const { canceled, filePaths } = await showOpenDialog({
    title: '选择脱敏结果保存位置',
    select: 'folder',
    parent: page.window,
  });
  if (canceled) return { success: false, canceled: true };
  // With the source path at hand, a location inside or around the source folder is refused. The
  // folder is made before the session is stored, so a failure here leaves no session behind.
  const outputRoot = await createResultFolder(filePaths[0], sourceName, scan?.sourceRootPath);
  const exportSessionId = `export_${randomUUID()}`;
  state.folderExportSessions.set(exportSessionId, { outputRoot, createdAt: Date.now() });
  return { success: true, exportSessionId, outputRoot };
}

/**
 * Throws where findScan returns nothing, with the words that the caller passes as missing. Both
 * callers run inside answerFailure, which takes the error.
 */
function findResultFolder(state: FolderState, sessionId: unknown, missing: string): string {
  expireFolderSessions(state);
  const session = state.folderExportSessions.get(String(sessionId));
  if (!session) throw new Error(missing);
  return session.outputRoot;
}

export function registerFolderChannels(state: FolderState): void {
  handle('desensitization:select-folder', async (page) => {
    const { canceled, filePaths } = await showOpenDialog({
      title: '选择要批量审查的文件夹',
      select: 'folder',
      parent: page.window,
    });
    // A closed dialog is answered before filePaths is looked at, and no session comes of it.
    return canceled ? { canceled } : openScanSession(state, filePaths[0]);
  });

  handle('desensitization:scan-dropped-folder', (_page, request) => {
    const path: unknown = request?.folderPath;
    // What the page sends may be of any type, so it is tested before trim is called. An empty path
    // would resolve to the working directory of the process and must not reach the scan.
    if (typeof path === 'string' && path.trim()) return openScanSession(state, path);
    return { canceled: false, error: '未取得拖入文件夹的本地路径' };
  });

  handle('desensitization:create-folder-output', (page, request) =>
    answerFailure(() => createFolderOutput(state, page, request)),
  );

  handle('desensitization:validate-folder-source', async (_page, request) => {
    expireFolderSessions(state);
    const scan = findScan(state, request?.scanSessionId);
    // A text means that the file can't be used, undefined that it can. The request is read only
    // once a scan was found, and so it is certain to be there; a missing path becomes the text
    // 'undefined' and is looked up like any other.
    const error = scan
      ? await findSourceChange(scan, String(request.relativePath))
      : '文件夹扫描记录已失效，请重新导入文件夹';
    return error ? { success: false, error } : { success: true };
  });

  handle('desensitization:resolve-folder-output-path', (_page, request) =>
    answerFailure(() => {
      const expired = '文件夹导出会话已失效，请重新选择保存位置';
      const resultFolder = findResultFolder(state, request?.exportSessionId, expired);
      // The lookup above throws when there is no request, so its path can be read here without a
      // question mark.
      return { success: true, outputPath: resolveInsideResultFolder(resultFolder, request.relativePath) };
    }),
  );

  handle('desensitization:write-folder-manifest', (_page, request) =>
    answerFailure(async () => {
      const expired = '文件夹导出会话已失效，无法生成处理清单';
      const outputRoot = findResultFolder(state, request?.exportSessionId, expired);
      // The rows are checked before anything else is done with them. Then markUnfinished corrects
      // their status from the counts in the service state, so the page's word alone doesn't make a
      // success.
      const entries = checkManifestEntries(request.entries, outputRoot);
      const manifestPath = await writeFolderManifest(outputRoot, {
        batchName: request.batchName?.trim() || UNNAMED_BATCH,
        entries: markUnfinished(entries, outputRoot, state.unmaskedByOutput),
        completedAt: new Date(),
        appVersion: app.version,
      });
      return { success: true, manifestPath, outputRoot };
    }),
  );
}
