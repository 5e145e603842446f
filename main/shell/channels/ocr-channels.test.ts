import { beforeEach, expect, test, vi } from 'vitest';
import { isEntryDownloadReady } from '#main/ocr/component-download.ts';
import {
  type OcrComponentDownloader,
  type OcrEngineService,
  type OcrResourceService,
  type OcrServices,
  registerOcrChannels,
  WITHOUT_OCR,
} from './ocr-channels.ts';

const handlers = vi.hoisted(() => new Map<string, (page: unknown, ...args: unknown[]) => unknown>());
const chosen = vi.hoisted(() => ({ filePaths: [] as string[] }));
vi.mock('#main/base/channels.ts', () => ({ handle: handlers.set.bind(handlers) }));
vi.mock('#platform/windows.ts', () => ({ focusedWindow: () => undefined, allWindows: () => [] }));
vi.mock('#platform/dialogs.ts', () => ({
  showOpenDialog: async () => ({ canceled: chosen.filePaths.length === 0, ...chosen }),
}));

let services: OcrServices;
const ask = async (channel: string, ...args: unknown[]) => handlers.get(`ocr:${channel}`)!({}, ...args);

beforeEach(() => {
  services = { ...WITHOUT_OCR };
  registerOcrChannels(services);
});

test('says which service isn’t ready', async () => {
  const codes = new Map<string, unknown>();
  for (const channel of handlers.keys()) {
    const answer = (await ask(channel.slice(4), 'x')) as { ok: boolean; errorCode: string };
    expect(answer.ok).toBe(false);
    codes.set(channel, answer.errorCode.replace('_SERVICE_NOT_READY', ''));
  }
  expect(codes.get('ocr:set-resource-tier')).toBe('OCR_RESOURCE');
  expect(codes.get('ocr:engine-override:set')).toBe('OCR_ENGINE');
  expect(codes.get('ocr:component:download')).toBe('OCR_COMPONENT');
  expect(await ask('component:root:choose')).toMatchObject({ message: 'OCR 组件服务尚未就绪' });
});

test('checks what the page sends before a service sees it', async () => {
  const components = { download: vi.fn(), cancel: vi.fn(), importOffline: vi.fn(), uninstall: vi.fn() };
  services.components = components as unknown as OcrComponentDownloader;
  const codes = [
    await ask('component:download', 7),
    await ask('component:cancel', 7),
    await ask('component:import-offline', ''),
    await ask('component:uninstall'),
  ].map((answer) => (answer as { errorCode: string }).errorCode);
  expect(codes).toEqual([
    'OCR_COMPONENT_UNKNOWN',
    'OCR_DOWNLOAD_NOT_RUNNING',
    'OCR_DOWNLOAD_FAILED',
    'OCR_COMPONENT_UNKNOWN',
  ]);
  for (const service of Object.values(components)) expect(service).not.toHaveBeenCalled();

  const detect = vi.fn();
  services.engine = { detect } as unknown as OcrEngineService;
  await ask('engine:detect', 'true');
  await ask('engine:detect', true);
  expect(detect.mock.calls).toEqual([[false], [true]]);
});

test('a chosen folder holds the components once it has proved fit', async () => {
  let root: string | undefined;
  const verdict = { ok: false, errorCode: 'OCR_COMPONENT_ROOT_NOT_WRITABLE' };
  const detect = vi.fn(async () => {
    throw new Error('broken engine');
  });
  services.defaultComponentRoot = '/default';
  services.engine = { detect } as unknown as OcrEngineService;
  services.resources = {
    getComponentRootView: (defaultRoot: string) => ({ root: root ?? defaultRoot }),
    validateComponentRootCandidate: (folder: string) => (folder === '/good' ? { ok: true } : verdict),
    persistComponentRootSetting: (folder?: string) => {
      root = folder;
    },
  } as unknown as OcrResourceService;
  expect(await ask('component:root:choose')).toMatchObject({ errorCode: 'OCR_COMPONENT_ROOT_CANCELED' });
  chosen.filePaths = ['/bad'];
  expect(await ask('component:root:choose')).toEqual(verdict);
  chosen.filePaths = ['/good'];
  expect(await ask('component:root:choose')).toEqual({ ok: true, view: { root: '/good' } });
  expect(await ask('component:root:reset')).toEqual({ ok: true, view: { root: '/default' } });
  expect(detect).toHaveBeenCalledTimes(2);
});

test.each([
  ['https://files.tavrin.example/a.zip', 'ab', true],
  ['https://files.tavrin.example/a.zip', '', false],
  ['https://files.INVALID/a.zip', 'ab', false],
  ['https://invalid/a.zip', 'ab', false],
  ['https://notinvalid/a.zip', 'ab', true],
  ['a.zip', 'ab', false],
])('a download from %s with digest "%s" is published: %s', (url, sha256, isReady) => {
  expect(isEntryDownloadReady({ url, sha256 })).toBe(isReady);
});
