/*
 * Follows a password through its life in the running app, calling the page's own interface instead
 * of clicking. The tests cover setting, changing and locking by hand, locking on announcements of
 * the system, and a second run that restores a document the first one pseudonymised. Each starts
 * its own app and wraps its page with the same small set of calls. Whether the keys are locked
 * shows in the session token, which is handed out while they are open and refused afterwards.
 */
import { appendFileSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import type { ApplySuccess } from '#bridge/contract/export.ts';
import { startTestApp } from './app.ts';
import { entriesWith, makeDocx } from './helpers/documents/docx-fixtures.ts';
import { exportFileWithPseudonyms } from './helpers/pseudonym-export.ts';
import { startUsersRun } from './helpers/users-run.ts';

const FIRST = 'first-密码';
const NEXT = 'next-密码';
/**
 * The token differs from run to run, so only its type is compared.
 */
const WITH_TOKEN = { success: true, authToken: expect.any(String) };
const REFUSED = { success: false, error_type: 'AUTH_REQUIRED' };
const isLinux = process.platform === 'linux';

/**
 * The functions given to evaluate run inside the page and cannot see variables of the test, which
 * is why each password is passed as an argument.
 */
function passwordsOf(page: Page) {
  return {
    status: () => page.evaluate(() => window.pelno!.auth.hasPassword()),
    set: (password: string) => page.evaluate((text) => window.pelno!.auth.setPassword(text), password),
    verify: (password: string) => page.evaluate((text) => window.pelno!.auth.verifyPassword(text), password),
    change: (currentPassword: string, nextPassword: string) =>
      page.evaluate((request) => window.pelno!.auth.changePassword(request), {
        currentPassword,
        nextPassword,
      }),
    lock: () => page.evaluate(() => window.pelno!.auth.lock()),
    token: () => page.evaluate(() => window.pelno!.auth.restoreSessionToken()),
  };
}

function makeFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-passwords-'));
  // Finish hooks run last registered first. A folder made before the app starts is therefore
  // removed after the app has stopped.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));
  return folder;
}

test('a password is set, proved, changed and locked', async () => {
  const app = await startTestApp();
  onTestFinished(() => app.stop());
  const auth = passwordsOf(app.page);
  expect(await auth.status()).toMatchObject({ hasPassword: false, initialized: false });
  expect(await auth.verify(FIRST)).toMatchObject({ error: 'NEED_SET_PASSWORD' });
  expect(await auth.set(FIRST)).toEqual({ success: true });
  // Setting works only once; from then on a change needs the current password.
  expect(await auth.set(NEXT)).toMatchObject({ code: 'AUTH_ALREADY_CONFIGURED' });
  expect(await auth.status()).not.toHaveProperty('unlockExpiresAt');

  await app.page.reload();
  // The reloaded page has lost its own state, yet gets a token without the password, because
  // reloading does not lock.
  expect(await auth.token()).toEqual(WITH_TOKEN);
  // The wrong current password is refused and changes nothing, as the next call with the right one
  // shows.
  expect(await auth.change(NEXT, NEXT)).toMatchObject({ code: 'KEY_HIERARCHY_AUTH_FAILED' });
  expect(await auth.change(FIRST, NEXT)).toEqual({ success: true });
  await auth.lock();
  // Proves that the change replaced the old password and did not just add a second one.
  expect(await auth.verify(FIRST)).toMatchObject({ error: '密码错误或密钥数据已损坏' });
  expect(await auth.token()).toEqual(REFUSED);
  expect(await auth.verify(NEXT)).toEqual(WITH_TOKEN);
});

test.skipIf(!isLinux)('the keys lock with the screen and before sleep', async () => {
  // Stands in for the program through which the system's announcements are heard.
  const folder = makeFolder();
  const signals = join(folder, 'signals');
  // The file has to exist before tail begins to follow it.
  writeFileSync(signals, '');
  // Prints the file from its first line and then whatever is appended. With exec, tail takes the
  // place of the shell, so ending the process ends tail too.
  writeFileSync(join(folder, 'gdbus'), `#!/bin/sh\nexec tail -n +1 -f "${signals}"\n`, { mode: 0o755 });
  // The folder comes first in PATH, so this script is found before an installed gdbus.
  const app = await startTestApp({ env: { PATH: folder + delimiter + process.env.PATH } });
  onTestFinished(() => app.stop());
  const auth = passwordsOf(app.page);
  await auth.set(FIRST);
  for (const signal of ['Session.Lock ()', 'Manager.PrepareForSleep (true,)']) {
    // Each round has to unlock again, since the signal before it locked the keys.
    expect(await auth.verify(FIRST)).toEqual(WITH_TOKEN);
    appendFileSync(signals, `/org/freedesktop/login1: org.freedesktop.login1.${signal}\n`);
    // The line reaches the app through another process, so the lock follows with some delay.
    await expect.poll(auth.status).toMatchObject({ hasPassword: true, unlocked: false });
    expect(await auth.token()).toEqual(REFUSED);
  }
});

test.skipIf(!isLinux)(
  "the user's run gets through a pseudonymised export and its restore without a keyring, and says that this is weaker",
  async () => {
    const home = makeFolder();
    // Both runs use the same home folder, which is how the second one finds what the first one
    // stored.
    async function start() {
      const { page, stop } = await startUsersRun(home, { TMPDIR: home });
      onTestFinished(stop);
      return { ...passwordsOf(page), page, stop };
    }

    const first = await start();
    expect(await first.status()).toMatchObject({ hasPassword: false, weakSecretStorage: true });
    expect(await first.set(FIRST)).toEqual({ success: true });
    const line = '原告：覃玉梅，女，电话：18977102836。';
    const [source, restored] = [join(home, '诉状.docx'), join(home, '完成.docx')];
    writeFileSync(source, makeDocx({ body: ['民事起诉状', line] }));
    const exported = await exportFileWithPseudonyms(first.page, source, home);
    expect(exported).toMatchObject({ success: true });
    const { outputPath, pseudonymMappingPath } = exported as ApplySuccess;
    // No part of the exported file may still hold the name.
    expect(entriesWith('覃玉梅', readFileSync(outputPath))).toEqual([]);
    await first.stop();
    // Only the owner may read or write the stored key.
    expect(statSync(join(home, '.local', 'share', 'morvek-tavrin', 'secret.key')).mode & 0o777).toBe(0o600);

    const second = await start();
    expect(await second.status()).toMatchObject({
      hasPassword: true,
      unlocked: false,
      weakSecretStorage: true,
    });
    const proof = await second.verify(FIRST);
    // Beyond making the failure readable, this narrows the type, so that the token can be used
    // below.
    if (!proof.success) throw new Error(proof.error);
    const answer = await second.page.evaluate((request) => window.pelno!.pseudonym.restoreDocx(request), {
      authToken: proof.authToken,
      mappingPath: pseudonymMappingPath!,
      inputPath: outputPath,
      outputPath: restored,
    });
    expect(answer).toMatchObject({ success: true });
    // The whole line is compared, so the name and the phone number must both be back in the body
    // of the document.
    expect(entriesWith(line, readFileSync(restored))).toContain('word/document.xml');
  },
);
