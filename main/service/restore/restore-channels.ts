import { dirname } from 'node:path';
import type { ListMappingsAnswer, PickedFile, PickedFiles } from '#bridge/contract/pseudonym.ts';
import { handle } from '#main/base/channels.ts';
import type { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import type { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import { savePseudonymMapping } from '#main/storage/pseudonym-tables/save-mapping.ts';
import { showOpenDialog } from '#platform/dialogs.ts';
import type { AppPage, FileFilter } from '#platform/types.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import { textOf } from '#shared/unknown-values.ts';
import { answerFailure } from '../failures/failure-answer.ts';
import { openOutputFolder } from '../sources/file-dialogs.ts';
import { handleLongTask } from '../tasks/long-tasks.ts';
import { askOutOfReach } from './assistant-reach.ts';
import { MARKDOWN_FILES, MARKDOWN_RESTORE, wordRestore } from './restore-kinds.ts';
import {
  findTablesFor,
  inspectRestoreMapping,
  type RestoreServices,
  restoreBatch,
  restoreOne,
} from './restore-requests.ts';

interface Picker {
  title: string;
  filters: FileFilter[];
}

const WORD_FILES: FileFilter = { name: 'Word/WPS 文档', extensions: ['doc', 'docx', 'wps'] };
const WORD: Picker = { title: '选择需要假名回填的 Word 文档', filters: [WORD_FILES] };
const MARKDOWN: Picker = { title: '选择需要假名回填的 Markdown 文档', filters: [MARKDOWN_FILES] };
const ANY: Picker = {
  title: '选择需要假名回填的文档',
  filters: [
    { name: '支持的文档', extensions: ['doc', 'docx', 'wps', 'md', 'markdown', 'xlsx', 'csv'] },
    { name: '表格（XLSX / CSV）', extensions: ['xlsx', 'csv'] },
    WORD_FILES,
    MARKDOWN_FILES,
  ],
};

export function registerRestoreChannels(services: RestoreServices, legacyOffice: LegacyOfficeService): void {
  const word = wordRestore(legacyOffice);
  handle('pseudonym:select-input-docx', (page) => pickFile(page, WORD));
  handle('pseudonym:select-input-docx-batch', (page) => pickFiles(page, WORD));
  handle('pseudonym:select-input-markdown', (page) => pickFile(page, MARKDOWN));
  handle('pseudonym:select-input-markdown-batch', (page) => pickFiles(page, MARKDOWN));
  handle('pseudonym:select-input-files', (page) => pickFiles(page, ANY));

  handle('pseudonym:select-restore-dir', async (page, request) => {
    const title = '选择回填文件的保存文件夹';
    const outputDir = await askOutOfReach(page, title, request.inputPaths, async (defaultPath) => {
      const { filePaths } = await showOpenDialog({
        title,
        defaultPath,
        select: 'folder',
        parent: page.window,
      });
      return filePaths.at(0);
    });
    return outputDir ? { canceled: false, outputDir } : { canceled: true };
  });
  handleLongTask('pseudonym:find-restore-tables', (page, request) =>
    findTablesFor(page, request, services, legacyOffice),
  );
  handle('pseudonym:list-mappings', () => listMappings(services.tables));
  handle('pseudonym:save-mapping', (_page, request) =>
    answerFailure(async () => {
      const matches = Array.isArray(request?.matches) ? request.matches : [];
      const saved = await savePseudonymMapping(services.tables, { ...request, matches });
      services.tables.awaitCopies(saved);
      return { success: true, ...saved };
    }),
  );
  handle('pseudonym:withdraw-mapping', (_page, request) =>
    answerFailure(async () => {
      await services.tables.withdrawUnused(request?.filePath);
      return { success: true };
    }),
  );
  handle('pseudonym:inspect-restore-mapping', (page, request) =>
    inspectRestoreMapping(page, request, services),
  );
  handleLongTask('pseudonym:restore-docx', (page, request) => restoreOne(page, request, word, services));
  handleLongTask('pseudonym:restore-docx-batch', (page, request) =>
    restoreBatch(page, request, word, services),
  );
  handleLongTask('pseudonym:restore-markdown', (page, request) =>
    restoreOne(page, request, MARKDOWN_RESTORE, services),
  );
  handleLongTask('pseudonym:restore-markdown-batch', (page, request) =>
    restoreBatch(page, request, MARKDOWN_RESTORE, services),
  );
  handle('pseudonym:open-output-folder', (_page, filePath) =>
    openOutputFolder(textOf(filePath) && dirname(filePath)),
  );
}

async function pickFiles(page: AppPage, picker: Picker, multiple = true): Promise<PickedFiles> {
  if (page.isGone) return { success: false, error: '无活动窗口', filePaths: [] };
  const { filePaths } = await showOpenDialog({ ...picker, multiple, parent: page.window });
  return filePaths.length > 0
    ? { success: true, filePaths }
    : { success: false, error: '用户取消', filePaths: [] };
}

async function pickFile(page: AppPage, picker: Picker): Promise<PickedFile> {
  const picked = await pickFiles(page, picker, false);
  return picked.success
    ? { success: true, filePath: picked.filePaths[0] }
    : { success: false, error: picked.error };
}

async function listMappings(tables: PseudonymMappingStore): Promise<ListMappingsAnswer> {
  try {
    return { success: true, records: await tables.list(), unreadableFiles: tables.unreadableFiles };
  } catch (error) {
    return { success: false, code: codeOf(error), error: messageOf(error), records: [] };
  }
}
