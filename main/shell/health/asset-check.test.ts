import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { packagedOcrModelFolder } from '#main/base/ocr-models.ts';
import { collectAssetAlert, type PackagedAsset, runPackagedAssetSelfCheck } from './asset-check.ts';

let folder: string;
const sha256Of = { abc: 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad' };

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'assets-'));
  writeFileSync(join(folder, 'abc'), 'abc');
  writeFileSync(join(folder, 'empty'), '');
  mkdirSync(join(folder, 'folder'));
  const models = {
    'a.onnx': { fileSizeBytes: 3, sha256: ` ${sha256Of.abc.toUpperCase()} ` },
    'b.onnx': { fileSizeBytes: 3 },
  };
  writeFileSync(join(folder, 'metadata.json'), JSON.stringify({ models }));
});

afterEach(() => rmSync(folder, { recursive: true, force: true }));

const fileAt = (path: string) => ({ location: 'resources', path });

function check(assets: Partial<PackagedAsset>[]) {
  const manifest = join(folder, 'manifest.json');
  const complete = assets.map((asset, index) => ({
    id: `a${index}`,
    platforms: ['win'],
    severity: 'blocker',
    ...asset,
  }));
  writeFileSync(manifest, JSON.stringify({ schemaVersion: 1, name: 'packaged-assets', assets: complete }));
  return runPackagedAssetSelfCheck(manifest, 'win', () => folder);
}

it.each<[string, PackagedAsset['contract'], string]>([
  ['abc', { type: 'exact', sizeBytes: 3, sha256: sha256Of.abc }, 'ok'],
  ['abc', { type: 'exact', sizeBytes: 3, sha256: 'f'.repeat(64) }, 'sha256'],
  ['abc', { type: 'exact', sizeBytes: 4, sha256: sha256Of.abc }, 'size'],
  ['abc', { type: 'min', minBytes: 4 }, 'size'],
  ['folder', { type: 'min' }, 'missing'],
  ['folder', { type: 'present' }, 'ok'],
  ['empty', { type: 'present' }, 'missing'],
  ['gone', { type: 'present' }, 'missing'],
  ['abc', { type: 'metadata-ref', metadataPath: 'metadata.json', entryKey: 'models/a.onnx' }, 'ok'],
  [
    'abc',
    { type: 'metadata-ref', metadataPath: 'metadata.json', entryKey: 'models/b.onnx' },
    'invalid-contract',
  ],
  ['abc', { type: 'metadata-ref', metadataPath: 'gone.json', entryKey: 'a' }, 'invalid-contract'],
])('%s under %j is %s', async (path, contract, status) => {
  const { checked, failures } = await check([{ package: fileAt(path), contract }]);
  expect(failures[0]?.status ?? 'ok').toBe(status);
  expect(checked).toBe(status === 'ok' ? 1 : 0);
});

it('warns about what the user has to reinstall, the text recognition first', async () => {
  const contract = { type: 'present' } as const;
  const result = await check([
    { id: 'model', package: fileAt('gone'), contract },
    { id: 'ocr-det', package: fileAt('gone'), contract, groupId: 'ocr' },
    { id: 'icon', package: fileAt('gone'), contract, severity: 'warn' },
    { id: 'mac-only', platforms: ['mac-x64'], package: fileAt('gone'), contract },
    { id: 'build-only', contract },
  ]);
  expect(result.skipped).toEqual([{ id: 'mac-only', platforms: ['mac-x64'] }]);
  expect(collectAssetAlert(result)).toEqual({
    title: '应用组件完整性检查未通过',
    body: [
      'OCR 组件未就绪（环境未就绪，可重试）。缺失项：',
      '  - ocr-det (missing)',
      '以下应用组件缺失或不完整：',
      '  - model (missing)',
      '请重新安装本软件；若问题持续，请联系技术支持并提供以上清单。',
    ].join('\n'),
    ocrNotReady: true,
  });
  const harmless = await check([{ package: fileAt('gone'), contract, severity: 'warn' }]);
  expect(collectAssetAlert(harmless)).toBeUndefined();
});

it.each(['win', 'mac-arm64', 'linux'])('fits the files that this copy would ship (%s)', async (platform) => {
  const manifest = join(process.cwd(), 'config', 'packaged-assets.manifest.json');
  const folders = { 'app-root': process.env.MORVEK_DIST, 'ocr-models': packagedOcrModelFolder() };
  const folderOf = (location: string) => folders[location as keyof typeof folders] ?? process.cwd();
  const result = await runPackagedAssetSelfCheck(manifest, platform, folderOf);
  expect(result.failures).toEqual([]);
  expect(result.checked).toBeGreaterThan(9);
  // Text recognition with models from elsewhere doesn't miss the packaged ones.
  const withOthers = await runPackagedAssetSelfCheck(manifest, platform, (location) =>
    location === 'ocr-models' ? undefined : folderOf(location),
  );
  expect([withOthers.failures, withOthers.checked]).toEqual([[], result.checked - 4]);
});
