import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { appendCrashLog } from '#main/base/crash-log.ts';
import { setUserDataPath } from '#main/base/paths.ts';
import { isOutsideLink } from '#shared/outside-link.ts';
import { textWithLicences } from '#tools/licences.mjs';
import { exportCrashLog, readLegalDocument, registerAppChannels, writeClipboard } from './app-channels.ts';
import { findQavArgument } from './open-path.ts';

const handlers = vi.hoisted(() => new Map<string, (page: unknown, ...args: unknown[]) => unknown>());
vi.mock('#main/base/channels.ts', () => ({
  handle: handlers.set.bind(handlers),
  onPageMessage: () => undefined,
  sendToPage: () => undefined,
}));
const desktop = vi.hoisted(() => ({ clipboard: '', savePath: undefined as string | undefined }));
vi.mock('#platform/clipboard.ts', () => ({
  writeClipboardText: async (text: string) => {
    desktop.clipboard = text.replace('lost', '');
  },
  readClipboardText: async () => desktop.clipboard,
}));
vi.mock('#platform/dialogs.ts', () => ({
  showSaveDialog: async () => ({ canceled: !desktop.savePath, filePath: desktop.savePath }),
}));

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'app-channels-'));
  setUserDataPath(join(folder, 'user'));
});

afterEach(() => rmSync(folder, { recursive: true, force: true }));

it.each([
  ['a'.repeat(4096), undefined],
  ['a'.repeat(4097), '剪贴板内容为空或过长'],
  [7, '剪贴板内容为空或过长'],
  ['lost', '系统剪贴板未接受写入内容'],
])('puts text on the clipboard (case %#)', async (text, error) => {
  expect(await writeClipboard(text)).toEqual(error ? { success: false, error } : { success: true });
});

it('reads the legal documents and nothing else', async () => {
  expect(await readLegalDocument('agreement.md')).toMatchObject({ success: true });
  expect(await readLegalDocument('../agreement.md')).toEqual({
    success: false,
    error: 'Invalid document name',
  });
});

it('names every package that ships, with its licence', async () => {
  const answer = await readLegalDocument('product-intro.md');
  expect(answer, 'run node tools/licences.mjs').toEqual({ success: true, content: textWithLicences() });
});

it('exports the crash log to where the user says', async () => {
  expect(await exportCrashLog()).toMatchObject({ errorCode: 'DOCX_CRASH_LOG_NOT_FOUND' });
  appendCrashLog('event');
  expect(await exportCrashLog()).toMatchObject({ errorCode: 'DOCX_CRASH_LOG_EXPORT_CANCELED' });
  desktop.savePath = join(folder, 'log.txt');
  expect(await exportCrashLog()).toMatchObject({ ok: true, filePath: desktop.savePath });
  desktop.savePath = join(folder, 'gone', 'log.txt');
  expect(await exportCrashLog()).toMatchObject({ errorCode: 'DOCX_CRASH_LOG_EXPORT_FAILED' });
});

it('puts a PDF that the page has finished among the masked documents', async () => {
  registerAppChannels();
  const save = handlers.get('host:save-pdf-to-desensitized')!;
  const pdf = new TextEncoder().encode('%PDF').buffer;
  const path = join(folder, '已脱敏', 'a.pdf');
  expect(await save({}, pdf, 'a.pdf', folder)).toEqual({ success: true, path, outputDir: folder });
  expect(readFileSync(path, 'latin1')).toBe('%PDF');
});

it('opens links to the web and to mail programs only', () => {
  const addresses = [
    'https://example.com',
    'HTTP://example.com',
    'mailto:a@example.com?subject=x',
    'mailto:a@example.com?Attach=/etc/passwd',
    'https://www.court.gov.cn@a.example',
    'file:///etc/passwd',
    'javascript:1',
    'x',
    null,
  ];
  expect(addresses.map(isOutsideLink)).toEqual([true, true, true, ...Array(6).fill(false)]);
});

it('finds the workspace on a command line, relative to the folder it was typed in', () => {
  mkdirSync(join(folder, 'cases'));
  writeFileSync(join(folder, 'cases', 'A.QAV'), '');
  expect(findQavArgument(['tavrin', 'gone.qav', 'cases/A.QAV'], folder)).toBe(join(folder, 'cases', 'A.QAV'));
  expect(findQavArgument(['tavrin', '--x'], folder)).toBeUndefined();
});
