// The text recognition as the settings page meets it, in the real application.
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { componentPackage } from './helpers/ocr-components.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { userOf } from './helpers/user.ts';

/**
 * The text recognition is first asked through the interface that the page calls, then operated
 * through the settings on the screen, and the results are checked on the disk as well. All tests
 * share one application and its data folder, and they depend on their order: the package written
 * for the second test is chosen again in the third.
 */
let app: TestApp;
beforeAll(async () => {
  app = await startTestApp();
});
afterAll(() => app?.stop());

test('the built-in engine is ready, and support can read so', async () => {
  const answers = await app.page.evaluate(async () => {
    const { ocr } = window.pelno!;
    // The elements are awaited one after the other, so the health check is asked only when the
    // warm-up has answered.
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
  // Until the report exists the poll yields false, which cannot match, and it tries again. The s
  // flag lets the two entries stand on different lines.
  await expect
    .poll(() => existsSync(report) && readFileSync(report, 'utf8'))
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
  // The folder of the component itself must be gone, not just that of its version 1.3.0 inside it.
  expect(existsSync(folder)).toBe(false);
});

test('the screen says what this machine can do, and where a component goes', async () => {
  const user = userOf(app);
  const document = join(app.userData, '收据.md');
  writeFileSync(document, '收到张建国货款。');
  await user.sees('文档脱敏');
  await dropOnPage(app.page, document);
  await user.presses('脱敏高级设置');
  await user.sees('未检测到本机已安装的 MinerU');
  await user.sees('当前精度档：快速');

  const folder = join(app.userData, '组件');
  mkdirSync(folder);
  // The answer is laid ready before the button is pressed, because pressing it opens the dialog
  // for the folder.
  app.dialogs.answer([folder]);
  await user.presses('更改位置…');
  await user.sees(`组件安装位置已更改为 ${folder}。`);
  // Waiting for the chooser starts before the press and is awaited only after it. The other way
  // round, the chooser could open with nobody listening.
  const chooser = app.page.waitForFileChooser();
  await user.presses('导入离线包');
  await (await chooser).accept([join(app.userData, '离线包.zip')]);
  await user.presses('信任并导入');
  await user.sees('组件安装完成（v1.3.0）');
  // Looked up below the newly chosen folder, so the changed place was really used and not merely
  // shown.
  expect(existsSync(join(folder, 'high-accuracy-ocr', '1.3.0', 'run.py'))).toBe(true);
  await user.presses('恢复默认');
  await user.sees('已恢复默认安装位置');
});
