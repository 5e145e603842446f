import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { installStandIn, standInEngineService } from '#tests/helpers/ocr-stand-ins.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { createDefaultOcrCommandRunner } from './command-runner.ts';
import { detectCudaSnapshot } from './torch/probes.ts';

test('refuses what a bare machine cannot run, and stores a default only where it should', async () => {
  const { service, settings } = standInEngineService(await temporaryFolder());
  expect(await service.resolveOcrCacheScope()).toMatchObject({ keySuffix: 'cpu_paddle:builtin' });
  expect(await service.resolveActiveQualityPlan()).toMatchObject({ dpi: 150, engineChain: ['cpu_paddle'] });
  // A valid tier that nothing here can run is refused without being stored. The status therefore
  // still says 'invalid', its word for no stored tier, and the basis stays the default.
  expect(await service.setQualityTier('high')).toMatchObject({
    errorCode: 'OCR_QUALITY_TIER_UNAVAILABLE',
    message: expect.stringMatching(
      /^mineru：.*MINERU_NOT_INSTALLED）；glm_ocr：.*GLMOCR_COMPONENT_MISSING）$/,
    ),
    status: { setting: 'invalid', basis: 'default' },
  });
  expect(await service.setEngineOverride('mineru')).toMatchObject({ errorCode: 'MINERU_NOT_INSTALLED' });
  // A refused override leaves the setting alone, unlike a refused engine, which is replaced by the
  // default.
  expect(service.getEngineOverrideSettingValue()).toBe('auto');

  // Written past the service's checks, as a setting from a machine that had MinerU would be. With
  // no tier stored, this engine alone makes the tier high.
  settings.persistEngineSetting('mineru');
  expect(service.resolveQualityTierSetting()).toMatchObject({ tier: 'high', basis: 'migrated-from-engine' });
  // A value that is no tier at all does store the default, and from then on the stored 'fast' wins
  // over the tier derived from the engine.
  expect(await service.setQualityTier(7)).toMatchObject({ ok: false, status: { setting: 'fast' } });
  expect(await service.setEngine('other')).toMatchObject({
    errorCode: 'OCR_ENGINE_INVALID',
    status: { setting: 'cpu_paddle' },
  });
});

test('keeps the path of a MinerU only when it is absolute, and looks there at once', async () => {
  const folder = await temporaryFolder();
  const exePath = join(folder, 'mineru.cjs');
  await writeFile(exePath, "console.log('mineru, version 4.2.2')");
  const { service } = standInEngineService(folder);
  const mineru = { present: true, source: 'setting', version: '4.2.2' };
  // The spaces are trimmed before the path is checked and stored, and the answer already holds the
  // version that a fresh detection found.
  expect(await service.setMineruExePath(` ${exePath} `)).toEqual({ ok: true, exePath, mineru });
  // A relative path and a non-string are both refused before anything is stored, so the earlier
  // path survives. The message quotes the value as JSON.
  for (const path of ['mineru.exe', 7]) {
    expect(await service.setMineruExePath(path)).toMatchObject({
      errorCode: 'OCR_MINERU_EXE_PATH_INVALID',
      message: expect.stringContaining(`收到：${JSON.stringify(path)}`),
    });
  }
  expect(service.getMineruExePathSettingValue()).toBe(exePath);
  // Null is no error: it clears the path.
  expect(await service.setMineruExePath(null)).toEqual({ ok: true, mineru: { present: false } });
  expect(service.getMineruExePathSettingValue()).toBeUndefined();
});

test('the variable goes before the override, and that before the stored engine', async () => {
  const folder = await temporaryFolder();
  // Two versions side by side: compared as text, 1.9.0 would come after 1.10.0, but the higher
  // number has to win.
  await installStandIn(folder, 'rapidocr-torch', { version: '1.9.0' });
  await installStandIn(folder, 'rapidocr-torch', { version: '1.10.0' });
  await installStandIn(folder, 'glm-ocr');
  // An unknown engine name in the variable is passed over, so the settings decide until it is
  // changed below.
  const env: NodeJS.ProcessEnv = { MVK_OCR_ENGINE: 'other' };
  const { service } = standInEngineService(folder, { env });
  const scope = async () => (await service.resolveOcrCacheScope()).keySuffix;
  await service.setEngine('rapidocr_torch');
  // The tier's plan names an engine of its own but does not change the one that is dispatched, as
  // the next scope shows.
  expect((await service.setQualityTier('high')).status.plan).toMatchObject({ engine: 'glm_ocr', dpi: 300 });
  expect(await scope()).toBe('rapidocr_torch:1.10.0');
  await service.setEngineOverride('glm_ocr');
  expect(await scope()).toBe('glm_ocr:1.0.0');
  // Changed after the service was made: the variable is read anew at each resolution, whatever its
  // case and surrounding spaces.
  env.MVK_OCR_ENGINE = 'CPU_Paddle ';
  expect(await service.resolveDispatchEngine()).toEqual({ engine: 'cpu_paddle', requested: 'cpu_paddle' });
});

test('a component that is damaged or lacks its graphics card cannot be chosen', async () => {
  const folder = await temporaryFolder();
  const dir = await installStandIn(folder, 'glm-ocr', { cuda: false });
  const { service } = standInEngineService(folder);
  expect(await service.setEngineOverride('glm_ocr')).toMatchObject({ errorCode: 'GLMOCR_NO_CUDA' });
  await writeFile(join(dir, 'python.cjs'), `console.log('{"ok": false, "error": "ImportError"}')`);
  // Still the cached answer from before python.cjs was replaced; only the forced detection sees
  // the import error.
  expect((await service.detect()).glm.torch?.available).toBe(true);
  expect((await service.detect(true)).glm.torch).toEqual({ available: false, error: 'ImportError' });

  // The version is still reported while the manifest can be read, even though a file fails its
  // check. Once the manifest itself is broken, the version is gone too.
  const damaged = { componentInstalled: false, componentVersion: '1.0.0' };
  await writeFile(join(dir, 'glmocr_torch.py'), 'changed');
  expect((await service.detect(true)).glm).toEqual({ ...damaged, error: 'sha256-mismatch' });
  await rm(join(dir, 'glmocr_torch.py'));
  expect((await service.detect(true)).glm).toEqual({ ...damaged, error: 'file-missing' });
  await writeFile(join(dir, 'manifest.json'), '{');
  expect((await service.detect(true)).glm).toEqual({ componentInstalled: false, error: 'manifest-invalid' });
});

test('reports the graphics card with the most memory', async () => {
  // Answers both calls of the probe: the one with arguments gets the table of cards, the one
  // without gets the text that names the CUDA version.
  const run = async (_command: string, args: readonly string[]) => ({
    stdout: args.length
      ? '570.1, 8192 MiB\r\n\r\n570.2, 24576 MiB\r\n570.3, [N/A]\r\n'
      : '| CUDA Version: 12.8 |',
    stderr: '',
  });
  // 24576 MiB times 1,048,576 is 25,769,803,776 bytes, and the driver version comes from that same
  // card. The card with unreadable memory still counts towards the three, the blank row does not.
  expect(await detectCudaSnapshot({ run })).toEqual({
    present: true,
    driverVersion: '570.2',
    cudaVersion: '12.8',
    vramBytes: 25_769_803_776,
    gpuCount: 3,
    selectedGpuIndex: 2,
  });
});

test('the command runner takes no relative command, and forces UTF-8', async () => {
  const { run } = createDefaultOcrCommandRunner();
  await expect(run('node', [])).rejects.toMatchObject({ failureCode: 'COMMAND_NOT_ABSOLUTE' });
  await expect(run(`${process.execPath}-missing`, [])).rejects.toMatchObject({ failureCode: 'ENOENT' });
  // The caller's own encoding loses, so output can be decoded the same way whatever the
  // environment says.
  const env = { PYTHONIOENCODING: 'gbk' };
  expect((await run(process.execPath, ['-p', 'process.env.PYTHONIOENCODING'], { env })).stdout.trim()).toBe(
    'utf-8',
  );
});
