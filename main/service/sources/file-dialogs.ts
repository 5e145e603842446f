// The dialogs and plain file requests that the page makes around single documents.
import { mkdir, readFile, stat } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type { Failure } from '#bridge/contract/envelope.ts';
import type {
  FileInfo,
  ProcessFilesAnswer,
  ProcessFilesRequest,
  ReadFileRecord,
  SelectFilesAnswer,
} from '#bridge/contract/files.ts';
import { handle } from '#main/base/channels.ts';
import { app } from '#platform/app.ts';
import { showOpenDialog } from '#platform/dialogs.ts';
import { openPath } from '#platform/shell-actions.ts';
import type { AppPage, FileFilter } from '#platform/types.ts';
import { textOf } from '#shared/unknown-values.ts';
import { defaultOutputDir, exportChannels, MASKED_FOLDER } from '../export/export-channels.ts';
import { answerFailure, failureText } from '../failures/failure-answer.ts';
import { compactUtcTime } from '../folders/result-folder.ts';
import { askSavePath } from '../save-path.ts';
import { supportedInputExtensions } from './input-kinds.ts';

const ALL_FILES: FileFilter = { name: '所有文件', extensions: ['*'] };

const OPEN_FILTERS: FileFilter[] = [
  { name: '支持的文件', extensions: supportedInputExtensions({ includeExcel: true }) },
  { name: 'Word/WPS 文档', extensions: ['doc', 'docx', 'wps'] },
  { name: 'PDF 文档', extensions: ['pdf'] },
  { name: '表格（XLSX / CSV）', extensions: ['xlsx', 'csv'] },
  { name: 'Markdown 文档', extensions: ['md', 'markdown'] },
  { name: '图片文件', extensions: ['jpg', 'jpeg', 'png'] },
  ALL_FILES,
];

const PICTURES: FileFilter = {
  name: '图片文件',
  extensions: ['jpg', 'jpeg', 'png', 'gif', 'bmp', 'webp'],
};

const SAVE_FILTERS: Readonly<Record<string, FileFilter>> = {
  docx: { name: 'Word 文档（.docx）', extensions: ['docx'] },
  doc: { name: 'Word 97-2003 文档', extensions: ['doc'] },
  wps: { name: 'WPS 文字文档', extensions: ['wps'] },
  pdf: { name: 'PDF 文档', extensions: ['pdf'] },
  md: { name: 'Markdown 文档', extensions: ['md'] },
  markdown: { name: 'Markdown 文档', extensions: ['markdown'] },
  ...Object.fromEntries(PICTURES.extensions.map((extension) => [extension, PICTURES])),
};

const ANY_SAVE_FILTERS: FileFilter[] = [
  { name: 'Word/WPS 文档', extensions: ['doc', 'docx', 'wps'] },
  { name: 'PDF 文档', extensions: ['pdf'] },
  { name: 'Markdown 文档', extensions: ['md', 'markdown'] },
  PICTURES,
  ALL_FILES,
];

function extensionOf(fileName: string): string {
  return extname(fileName).slice(1);
}

/** The dialog proposes the document's own format first. */
export function saveFilters(fileName: string): FileFilter[] {
  const own = SAVE_FILTERS[extensionOf(fileName.trim()).toLowerCase()];
  return own ? [own, ALL_FILES] : ANY_SAVE_FILTERS;
}

/** A picture may leave in another format than its own. */
function savedExtensions(fileName: string): string[] {
  const own = extensionOf(fileName.trim()).toLowerCase();
  if (!own) return [];
  return SAVE_FILTERS[own] === PICTURES ? [own, ...PICTURES.extensions] : [own];
}

async function describeFile(path: string): Promise<FileInfo> {
  const { size } = await stat(path);
  return { path, name: basename(path), size, ext: extname(path).toLowerCase() };
}

async function selectFiles(page: AppPage, request?: { title?: string }): Promise<SelectFilesAnswer> {
  const { canceled, filePaths } = await showOpenDialog({
    title: textOf(request?.title) || '选择要脱敏的文件',
    filters: OPEN_FILTERS,
    multiple: true,
    parent: page.window,
  });
  if (canceled) return { canceled, filePaths: [] };
  return { canceled, filePaths, fileInfos: await Promise.all(filePaths.map(describeFile)) };
}

async function readRecord(filePath: string): Promise<ReadFileRecord> {
  const fileName = basename(filePath);
  const fileType = extensionOf(filePath);
  try {
    const buffer = await readFile(filePath);
    return { fileName, fileType: fileType.toLowerCase(), filePath, success: true, buffer };
  } catch (error) {
    return { fileName, fileType, filePath, success: false, error: failureText(error) };
  }
}

/** Reads the files and makes a new folder for what becomes of them. */
export async function processFiles(request: ProcessFilesRequest): Promise<ProcessFilesAnswer> {
  const outputDir = join(request?.options?.outputDir || defaultOutputDir(), compactUtcTime());
  try {
    await mkdir(join(outputDir, MASKED_FOLDER), { recursive: true });
  } catch (error) {
    return { success: false, error: failureText(error), results: [] };
  }
  const results: ReadFileRecord[] = [];
  for (const filePath of request?.filePaths ?? []) results.push(await readRecord(filePath));
  return { success: true, outputDir, results };
}

export async function openOutputFolder(folderPath: string): Promise<{ success: true } | Failure> {
  try {
    // Opening a file would start whatever program it is or belongs to.
    if (!(await stat(folderPath)).isDirectory()) throw new Error('Not a folder');
    await openPath(folderPath);
    return { success: true };
  } catch {
    return { success: false, error: '无法打开输出文件夹，请在文件管理器中手动查看。' };
  }
}

export function registerFileChannels(): void {
  handle('desensitization:select-files', selectFiles);

  handle('desensitization:select-save-path', async (page, request) => {
    const fileName = String(request?.defaultFileName ?? '');
    const filters = saveFilters(fileName);
    const filePath = await askSavePath(
      { title: '保存脱敏文件', defaultPath: fileName, filters, parent: page.window },
      savedExtensions(fileName),
    );
    return filePath ? { canceled: false, filePath } : { canceled: true, filePath: null };
  });

  handle('desensitization:select-output-dir', async (page) => {
    const { filePaths } = await showOpenDialog({
      title: '选择脱敏文件输出目录',
      select: 'folder',
      parent: page.window,
    });
    const [outputDir] = filePaths;
    return outputDir ? { canceled: false, outputDir } : { canceled: true, outputDir: null };
  });

  handle('desensitization:get-default-output-dir', async () => {
    const outputDir = defaultOutputDir();
    try {
      await mkdir(outputDir, { recursive: true });
      return { success: true, outputDir };
    } catch (error) {
      return { success: false, error: failureText(error), outputDir: app.getPath('home') };
    }
  });

  handle('desensitization:open-output-dir', (_page, folderPath) => openOutputFolder(folderPath));

  handle('desensitization:read-file', (_page, filePath) =>
    answerFailure(async () => {
      const data = await readFile(filePath);
      const fileType = extensionOf(filePath).toLowerCase();
      return { success: true, data, fileName: basename(filePath), fileType };
    }),
  );

  handle('desensitization:process-files', (_page, request) => processFiles(request));
  handle('desensitization:save-file', (_page, request) => exportChannels.deliverDesensitizedFile(request));
  handle('desensitization:save-report', (_page, request) => exportChannels.deliverReport(request));
}
