/*
 * Plays a password reset through from both sides, the app and the signing page. The page first
 * makes a key pair and exports the public key, which the app is given through its environment at
 * the start, so the page has to come first. The app then writes a request to a file, the page
 * signs it into a recovery file, and the app imports that and accepts a new password. Refusals are
 * checked at the steps where they arise, and a restart in between shows that the open request
 * outlives the process.
 */
import { readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from './app.ts';
import { openSigningPage } from './helpers/signing-page.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';

/**
 * Exactly 12 characters, the shortest length the page accepts; the one tried first has 11.
 */
const OPERATOR_PASSWORD = 'twelve-chars';

test('a forgotten password is reset with a file from the signing page', async () => {
  const folder = await temporaryFolder();
  const desk = await openSigningPage(folder);
  const shows = (text: string) => expect.poll(desk.text).toContain(text);

  await desk.fill('专用密码', 'eleven-char');
  await desk.press('建立新密钥');
  await shows('两次输入的专用密码不一致');
  await desk.fill('再次输入专用密码', 'eleven-char');
  await desk.press('从备份恢复');
  await shows('请先在上方输入备份原来使用的至少 12 位专用密码');
  // Both presses were refused by the page itself, so no call may have been recorded.
  expect(desk.calls).toEqual([]);
  await desk.fill('专用密码', OPERATOR_PASSWORD);
  await desk.fill('再次输入专用密码', OPERATOR_PASSWORD);
  await desk.press('建立新密钥');
  await desk.press('导出公钥');
  await shows('公钥配置已导出：');

  const env = { MORVEK_DEV_RECOVERY_PUBLIC_KEY_PATH: desk.files.publicKey };
  let app = await startTestApp({ env });
  // Reads the variable only when the test ends, and so stops the app that was started last.
  onTestFinished(() => app.stop());
  const create = () => app.page.evaluate(() => window.pelno!.auth.createRecoveryRequest());
  const save = () => app.page.evaluate(() => window.pelno!.auth.saveRecoveryRequest());
  // Without paths no dialog answer is prepared, for calls that must be refused before a file is
  // chosen. An empty list stands for a cancelled dialog.
  const importFile = (paths?: string[]) => {
    if (paths) app.dialogs.answer(paths);
    return app.page.evaluate(() => window.pelno!.auth.importRecoveryFile());
  };
  const complete = () =>
    app.page.evaluate(() => window.pelno!.auth.completeRecovery({ nextPassword: 'new-one' }));
  const check = (password: string) =>
    app.page.evaluate((text) => window.pelno!.auth.checkPassword(text), password);

  expect(await create()).toMatchObject({ code: 'KEY_HIERARCHY_NOT_CONFIGURED' });
  expect(await app.page.evaluate(() => window.pelno!.auth.setPassword('forgotten'))).toEqual({
    success: true,
  });
  // Two requests at the same moment must share one result, or the exported file could belong to a
  // request that was already replaced.
  const [first, second] = await Promise.all([create(), create()]);
  expect(second).toEqual(first);
  expect(await importFile()).toMatchObject({ error: '请先导出密码恢复申请文件' });
  app.dialogs.answer([]);
  expect(await save()).toEqual({ success: false, canceled: true });
  app.dialogs.answer([desk.files.request]);
  expect(await save()).toEqual({ success: true, filePath: desk.files.request });
  expect(first).toEqual({
    success: true,
    exported: false,
    request: JSON.parse(await readFile(desk.files.request, 'utf8')),
  });
  // The mask leaves only the permission bits: the owner may read and write, nobody else. Windows
  // has no such bits to compare.
  if (process.platform !== 'win32') expect((await stat(desk.files.request)).mode & 0o777).toBe(0o600);

  await desk.press('导入恢复申请');
  await shows('恢复申请格式与有效期检查通过');
  // Signing stays disabled until the box is ticked, even though the request has passed its checks.
  expect(await desk.page.$eval('button:disabled', (button) => button.textContent)).toBe('签发恢复文件');
  await desk.page.click('input[type=checkbox]');
  await desk.press('签发恢复文件');
  await shows('（签发后 48 小时）');
  await desk.press('锁定');
  await shows('已锁定');
  await desk.fill('专用密码', OPERATOR_PASSWORD);
  await desk.press('解锁');
  // Locking also drops the imported request; unlocking does not bring it back.
  await shows('尚未导入申请');

  await app.stop({ keepData: true });
  app = await startTestApp({ env, userData: app.userData });
  // The same request comes back after the restart, now marked as exported.
  expect(await create()).toEqual({ ...first, exported: true });
  expect(await complete()).toMatchObject({ code: 'RECOVERY_TOKEN_REQUIRED' });
  const huge = join(folder, 'huge.mvr');
  // One byte more than 64 KiB (65,536).
  await writeFile(huge, ' '.repeat(65_537));
  expect(await importFile([huge])).toMatchObject({ error: '恢复文件大小或类型无效' });
  expect(await importFile([])).toEqual({ success: false, canceled: true, error: '用户取消' });
  expect(await importFile([desk.files.recovery])).toMatchObject({ success: true });
  // The first call uses up the recovery session, so the second finds none.
  expect(await Promise.all([complete(), complete()])).toMatchObject([
    { success: true },
    { code: 'RECOVERY_SESSION_REQUIRED' },
  ]);
  expect(await check('forgotten')).toMatchObject({ success: false });
  expect(await check('new-one')).toEqual({ success: true });
});
