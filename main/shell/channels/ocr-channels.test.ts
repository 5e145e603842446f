import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { getOcrPerfSetup, registerOcrResourceTierSetting } from '#main/ocr/engines/resource-tiers.ts';
import { createOcrServices, type OcrServices } from '#main/ocr/ocr-services.ts';
import { resolveOcrSetup } from '#main/ocr/runner/runner-setup.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { registerOcrChannels } from './ocr-channels.ts';

const handlers = vi.hoisted(() => new Map<string, (page: unknown, ...args: unknown[]) => unknown>());
const chosen = vi.hoisted(() => ({ filePaths: [] as string[] }));
vi.mock('#main/base/channels.ts', () => ({ handle: handlers.set.bind(handlers) }));
vi.mock('#platform/windows.ts', () => ({ focusedWindow: () => undefined, allWindows: () => [] }));
vi.mock('#platform/dialogs.ts', () => ({
  showOpenDialog: async () => ({ canceled: chosen.filePaths.length === 0, ...chosen }),
}));

let folder: string;
let services: OcrServices;
const ask = async (channel: string, ...args: unknown[]) => handlers.get(`ocr:${channel}`)!({}, ...args);

beforeEach(async () => {
  folder = await temporaryFolder();
  services = createOcrServices({ userDataPath: folder, setup: resolveOcrSetup(false) });
  registerOcrChannels(services);
});

test('checks what the page sends before a service sees it', async () => {
  const message = '组件 id 必须为字符串';
  expect([
    await ask('component:download', 7),
    await ask('component:cancel', 7),
    await ask('component:import-offline', ''),
    await ask('component:uninstall'),
  ]).toMatchObject([
    { errorCode: 'OCR_COMPONENT_UNKNOWN', message },
    { errorCode: 'OCR_DOWNLOAD_NOT_RUNNING', message },
    { errorCode: 'OCR_DOWNLOAD_FAILED', message: '离线包路径必须为非空字符串' },
    { errorCode: 'OCR_COMPONENT_UNKNOWN', message },
  ]);

  const detect = vi.spyOn(services.engine, 'detect');
  await ask('engine:detect', 'true');
  await ask('engine:detect', true);
  expect(detect.mock.calls).toEqual([[false], [true]]);
});

test('a chosen folder holds the components once it has proved fit', async () => {
  const detect = vi.spyOn(services.engine, 'detect').mockRejectedValue(new Error('broken engine'));
  expect(await ask('component:root:choose')).toMatchObject({ errorCode: 'OCR_COMPONENT_ROOT_CANCELED' });
  writeFileSync(join(folder, 'file'), '');
  chosen.filePaths = [join(folder, 'file')];
  expect(await ask('component:root:choose')).toMatchObject({ errorCode: 'OCR_COMPONENT_ROOT_NOT_WRITABLE' });
  expect(await ask('component:root:get')).toMatchObject({ view: { isDefault: true } });
  chosen.filePaths = [folder];
  vi.spyOn(services.resources, 'validateComponentRootCandidate').mockReturnValue({
    ok: true,
    requiredBytes: 0,
  });
  expect(await ask('component:root:choose')).toMatchObject({ ok: true, view: { root: folder } });
  expect(await ask('component:root:reset')).toMatchObject({ view: { root: join(folder, 'ocr-components') } });
  expect(detect).toHaveBeenCalledTimes(2);
});

test('a chosen resource tier holds for the next recognition', async () => {
  onTestFinished(() => registerOcrResourceTierSetting('auto'));
  for (const tier of ['low', 'high']) {
    await ask('set-resource-tier', tier);
    expect(getOcrPerfSetup({}).tier).toBe(tier);
  }
});
