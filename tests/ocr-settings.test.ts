// The text recognition as the settings page meets it, in the real application.
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { componentPackage } from './helpers/ocr-components.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp();
});
afterAll(() => app?.stop());

test('the built-in engine is ready, and support can read so', async () => {
  const answers = await app.page.evaluate(async () => {
    const { ocr } = window.pelno!;
    return [await ocr.warmupDaemon(), await ocr.healthCheck(), await ocr.engineGet()];
  });
  expect(answers).toMatchObject([
    { state: 'ready' },
    { available: true },
    { status: { effective: 'cpu_paddle' } },
  ]);
  expect(await app.page.evaluate(() => window.pelno!.ocr.collectDiagnostic(''))).toMatchObject({
    success: true,
  });
  const report = join(app.userData, 'diagnostics.log');
  await expect
    .poll(() => existsSync(report) && readFileSync(report, 'utf8'), { timeout: 30_000 })
    .toMatch(/OCR资源档: .*OCR脚本\(ocr_onnx\.js\): ✅/s);
});

test('a component is imported, listed and uninstalled', async () => {
  const packagePath = join(app.userData, '离线包.zip');
  writeFileSync(packagePath, componentPackage());
  const imported = await app.page.evaluate(
    (path) => window.pelno!.ocr.componentImportOffline(path),
    packagePath,
  );
  expect(imported).toMatchObject({ ok: true, id: 'high-accuracy-ocr' });
  const folder = join(app.userData, 'ocr-components', 'high-accuracy-ocr');
  expect(readFileSync(join(folder, '1.3.0', 'run.py'), 'utf8')).toBe('print()');
  expect(await app.page.evaluate(() => window.pelno!.ocr.componentList())).toMatchObject({
    components: expect.arrayContaining([expect.objectContaining({ state: 'installed', entryPending: true })]),
  });
  await app.page.evaluate(() => window.pelno!.ocr.componentUninstall('high-accuracy-ocr'));
  expect(existsSync(folder)).toBe(false);
});
