import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { replaceFileAtomicallySync } from '#main/base/atomic-file.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { OcrResourceService } from './resource-service.ts';

vi.mock('#main/base/atomic-file.ts', { spy: true });

const DEFAULTS = {
  tier: 'auto',
  tierResolvedFrom: null,
  extensionPackages: {},
  installed: {},
  engine: 'cpu_paddle',
};
const wrap = (ocr: object) => ({ schemaVersion: 1, machine: { application: { ocr } } });

async function serviceWith(text: string) {
  const folder = await temporaryFolder();
  const file = join(folder, 'machine-app-settings.json');
  writeFileSync(file, text);
  return {
    folder,
    service: new OcrResourceService(folder),
    stored: () => JSON.parse(readFileSync(file, 'utf8')),
  };
}

test.each(['[]', 'null', '{"machine":'])('%s reads as the defaults', async (text) => {
  expect((await serviceWith(text)).service.readSettings()).toEqual(wrap(DEFAULTS));
});

test('keeps the valid fields of a damaged file, and writes only those back', async () => {
  const resolution = { tier: 'low', basis: 'manual', at: 'then' };
  const damaged = {
    tier: 'medium',
    engine: 'other',
    engineOverride: 'rapidocr_torch',
    componentRoot: ' D:\\ocr ',
    mineruExePath: 'mineru.exe',
    tierResolvedFrom: { ...resolution, envVar: 'OTHER' },
    extensionPackages: { a: { state: 'downloading' }, b: { state: 'failed' } },
    installed: { a: { version: '1.0.0', sha256: 'ab' } },
    foreign: 1,
  };
  const { service, stored } = await serviceWith(JSON.stringify(wrap(damaged)));
  service.persistQualityTierSetting('high');
  expect(stored()).toEqual(
    wrap({
      ...DEFAULTS,
      qualityTier: 'high',
      componentRoot: 'D:\\ocr',
      tierResolvedFrom: { ...resolution, facts: { totalMemBytes: 0, cores: 0 } },
      extensionPackages: { b: { state: 'failed', updatedAt: '' } },
    }),
  );
});

test('a full disk is named in words that the user understands', async () => {
  const { service } = await serviceWith('');
  vi.mocked(replaceFileAtomicallySync).mockImplementationOnce(() => {
    throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
  });
  expect(() => service.setTierSetting('high')).toThrow('磁盘空间不足');
});

test('a package moves only along its state machine', async () => {
  const { service } = await serviceWith('');
  const id = 'high-accuracy-ocr';
  const fire = (event: string, to = id) => {
    const answer = service.transitionExtensionPackage(to, event);
    return answer.ok ? answer.state : answer.errorCode;
  };
  const REFUSED = 'OCR_PKG_ILLEGAL_TRANSITION';
  for (const [event, outcome] of [
    ['install-succeeded', REFUSED],
    ['start-install', 'installing'],
    ['uninstall', REFUSED],
    ['install-failed', 'failed'],
    ['start-install', 'installing'],
    ['install-succeeded', 'installed'],
    ['start-install', REFUSED],
  ]) {
    expect(fire(event)).toBe(outcome);
  }
  expect(fire('start-install', 'paddle-ocr-onnx-cpu')).toBe('OCR_PKG_NOT_EXTENSION');
  expect(fire('start-install', 'other')).toBe('OCR_PKG_UNKNOWN');
  expect(service.setTierSetting('high')).toMatchObject({ status: { params: { highAccuracyModel: true } } });
  expect(service.setTierSetting('medium')).toMatchObject({ errorCode: 'OCR_TIER_INVALID' });

  const record = { version: '1.3.0', sha256: 'ab', installedAt: 'now' };
  service.recordInstalledComponent(id, record);
  expect(service.getInstalledComponents()).toEqual({ [id]: record });
  service.reconcileUninstalledExtensionPackage(id);
  expect(service.getInstalledComponents()).toEqual({});
  expect(service.getStatus()).toMatchObject({ setting: 'high', params: { highAccuracyModel: false } });
});

test('a component root must be absolute, writable and large enough', async () => {
  const { service, folder } = await serviceWith('');
  const root = join(folder, 'new', 'root');
  const check = (path: string, platform = 'linux') =>
    service.validateComponentRootCandidate(path, { platform, arch: 'x64', freeSpace: () => 5 * 2 ** 30 });
  expect(check('C:')).toMatchObject({ errorCode: 'OCR_COMPONENT_ROOT_NOT_ABSOLUTE' });
  expect(check(join(folder, 'machine-app-settings.json', 'x'))).toMatchObject({
    errorCode: 'OCR_COMPONENT_ROOT_NOT_WRITABLE',
  });
  expect(check(root, 'win32')).toMatchObject({ message: expect.stringContaining('约需 8.4GB') });
  expect(check(root)).toMatchObject({ ok: true, requiredBytes: 0 });
  expect(readdirSync(root)).toEqual([]);

  service.persistComponentRootSetting(root);
  const rootWith = (value: string) =>
    service.getComponentRootView('/d', { MVK_OCR_COMPONENT_ROOT: value }).root;
  expect([rootWith('forced'), rootWith(' ')]).toEqual(['forced', root]);
  service.persistComponentRootSetting(null);
  expect(rootWith('')).toBe('/d');
});
