import { existsSync } from 'node:fs';
import { copyFile, readFile, rm, writeFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { CrashLogExport, DocxSafeModeState } from '#bridge/contract/app.ts';
import type { RequestAnswer } from '#bridge/contract.ts';
import { handle, onPageMessage } from '#main/base/channels.ts';
import { appendCrashLog, crashLogPath } from '#main/base/crash-log.ts';
import { getAppRoot, getUserDataPath } from '#main/base/paths.ts';
import { exportChannels } from '#main/service/export/export-channels.ts';
import { toBuffer } from '#main/service/sources/source-registry.ts';
import { app } from '#platform/app.ts';
import { serveFile } from '#platform/channels.ts';
import { readClipboardText, writeClipboardText } from '#platform/clipboard.ts';
import { showSaveDialog } from '#platform/dialogs.ts';
import { pageFolder } from '#platform/settings.ts';
import { openLink } from '#platform/shell-actions.ts';
import { messageOf } from '#shared/errors.ts';
import { isOutsideLink } from '#shared/outside-link.ts';
import { textOf } from '#shared/unknown-values.ts';
import { developmentTaskLabel } from '../app-identity.ts';

const CLIPBOARD_LIMIT = 4096;
const LEGAL_DOCUMENTS: readonly string[] = ['agreement.md', 'product-intro.md', 'privacy-policy.md'];
const PDF_WORKER = 'pdfjs-dist/legacy/build/pdf.worker.min.mjs';

export async function writeClipboard(value: unknown): Promise<RequestAnswer<'app:write-clipboard-text'>> {
  const text = textOf(value);
  if (text === '' || text.length > CLIPBOARD_LIMIT) return { success: false, error: '剪贴板内容为空或过长' };
  try {
    await writeClipboardText(text);
    // Other programs may hold the clipboard without the system saying so.
    if ((await readClipboardText()) === text) return { success: true };
    return { success: false, error: '系统剪贴板未接受写入内容' };
  } catch (error) {
    return { success: false, error: messageOf(error, '写入系统剪贴板失败') };
  }
}

export async function readLegalDocument(name: string): Promise<RequestAnswer<'app:read-legal-doc'>> {
  try {
    // The list also keeps folder parts out of the path.
    if (!LEGAL_DOCUMENTS.includes(name)) throw new Error('Invalid document name');
    const folders = [join(pageFolder(), 'legal')];
    if (!app.isPackaged) folders.unshift(join(getAppRoot(), 'renderer', 'public', 'legal'));
    const path = folders.map((folder) => join(folder, name)).find((file) => existsSync(file));
    if (!path) throw new Error(`Legal document not found: ${name}`);
    return { success: true, content: await readFile(path, 'utf8') };
  } catch (error) {
    return { success: false, error: messageOf(error, 'Unknown error') };
  }
}

export async function exportCrashLog(): Promise<CrashLogExport> {
  if (!existsSync(crashLogPath())) {
    return { ok: false, errorCode: 'DOCX_CRASH_LOG_NOT_FOUND', error: 'crash.log 不存在' };
  }
  try {
    const { canceled, filePath } = await showSaveDialog({
      title: '导出崩溃日志',
      defaultPath: join(app.getPath('documents'), `tavrel-crash-${Date.now()}.log`),
      filters: [{ name: 'Log Files', extensions: ['log', 'txt'] }],
    });
    if (canceled || !filePath) {
      return { ok: false, canceled: true, errorCode: 'DOCX_CRASH_LOG_EXPORT_CANCELED' };
    }
    await copyFile(crashLogPath(), filePath);
    return { ok: true, filePath, errorCode: 'DOCX_CRASH_LOG_EXPORTED' };
  } catch {
    const error = '崩溃日志未能导出，请确认保存位置可写。';
    return { ok: false, errorCode: 'DOCX_CRASH_LOG_EXPORT_FAILED', error };
  }
}

/** After a crash in the preview of a Word document, the page shows such documents in a plainer way. */
function safeModeFile(): string {
  return join(getUserDataPath(), '.docx-preview-crash');
}

async function readSafeMode(): Promise<DocxSafeModeState> {
  try {
    return { safeMode: true, detail: await readFile(safeModeFile(), 'utf8') };
  } catch {
    return { safeMode: false };
  }
}

async function changeSafeMode(change: () => Promise<void>): Promise<RequestAnswer<'app:set-docx-safe-mode'>> {
  try {
    await change();
    return { ok: true };
  } catch (error) {
    return { ok: false, error: messageOf(error, String(error)) };
  }
}

/** The channels that a page may use as soon as it stands. */
export function registerAppChannels(): void {
  handle('app:get-env', () => ({
    mode: app.isPackaged ? 'production' : 'development',
    devTaskLabel: developmentTaskLabel(),
    appVersion: app.version,
    versions: { ...process.versions, browser: app.browserVersion },
  }));
  handle('app:get-version', () => ({ success: true, version: app.version }));
  handle('app:read-legal-doc', (_page, name) => readLegalDocument(name));
  onPageMessage('app:open-external', (_page, address) => {
    if (isOutsideLink(address)) openLink(address).catch(() => undefined);
  });
  handle('host:save-pdf-to-desensitized', (_page, pdf, fileName, outputDir) =>
    exportChannels.deliverPdfToDesensitized({ pdfBuffer: toBuffer(pdf), fileName, outputDir }),
  );
  let pdfWorker: string | undefined;
  handle('get-pdfjs-worker-path', () => {
    pdfWorker ??= serveFile(createRequire(import.meta.url).resolve(PDF_WORKER)).url;
    return { type: 'fileUrl', fileUrl: pdfWorker };
  });
}

export function registerClipboardChannel(): void {
  handle('app:write-clipboard-text', (_page, text) => writeClipboard(text));
}

export function registerDiagnosticChannels(): void {
  // The report itself may quote a document, so only the fact is recorded.
  const recordPageError = () => appendCrashLog('RENDERER JS ERROR (details omitted)');
  handle('log:renderer-error', () => {
    recordPageError();
    return { ok: true };
  });
  onPageMessage('log:renderer-error', recordPageError);
  handle('app:export-crash-log', () => exportCrashLog());
  handle('app:get-docx-safe-mode', () => readSafeMode());
  handle('app:set-docx-safe-mode', (_page, reason) =>
    changeSafeMode(() =>
      writeFile(safeModeFile(), JSON.stringify({ time: new Date().toISOString(), reason: String(reason) })),
    ),
  );
  handle('app:reset-docx-safe-mode', () => changeSafeMode(() => rm(safeModeFile(), { force: true })));
}
