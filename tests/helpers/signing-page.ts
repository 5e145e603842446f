// The built signing page in a browser, with a stand-in for its host that really signs.
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { preview } from 'vite';
import { onTestFinished } from 'vitest';
import { validatePasswordRecoveryRequest } from '#main/storage/keys/recovery/request.ts';
import type { RecoveryOperator } from '#renderer/recovery-operator/operator-host.ts';
import { openBrowser, openPage } from './patient-browser.ts';
import { createSigner } from './recovery-signer.ts';

/**
 * Needs a running test, which closes the server and the browser when it ends. The request has to
 * lie at `files.request` before the page imports it; the answer and the public key appear in the
 * same folder.
 */
export async function openSigningPage(folder: string) {
  const signer = createSigner();
  const files = {
    request: join(folder, 'request.mvrq'),
    recovery: join(folder, 'answer.mvr'),
    publicKey: join(folder, 'public-key.json'),
  };
  // The host's methods share this state. `calls` is handed out as the same array, so a test sees
  // it grow.
  const state = { password: '', unlocked: false, calls: [] as string[] };
  const host: RecoveryOperator = {
    status: async () => ({
      configured: !!state.password,
      unlocked: state.unlocked,
      keyId: signer.bundle.keyId,
    }),
    async setup(password) {
      Object.assign(state, { password, unlocked: true });
      return { success: true };
    },
    // A wrong password also locks a host that was unlocked before.
    async unlock(password) {
      state.unlocked = password === state.password;
      return { success: state.unlocked };
    },
    async lock() {
      state.unlocked = false;
    },
    // Reads the file anew each time and checks it against the current time. A missing or invalid
    // file rejects instead of giving `success: false`.
    async importRequest() {
      const stored = JSON.parse(await readFile(files.request, 'utf8'));
      return { success: true, request: validatePasswordRecoveryRequest(stored, Date.now()) };
    },
    async signRequest(request, { boundEmailControlVerified }) {
      // Both conditions are checked before signing, so a refusal leaves no answer file behind.
      if (!state.unlocked || !boundEmailControlVerified) return { success: false };
      const token = signer.sign(request);
      await writeFile(files.recovery, JSON.stringify(token));
      return { success: true, filePath: files.recovery, expiresAt: token.payload.expiresAt };
    },
    async exportPublicKey() {
      await writeFile(files.publicKey, JSON.stringify(signer.bundle));
      return { success: true, filePath: files.publicKey };
    },
    showFile: async () => undefined,
    restoreBackup: async () => ({ success: false, canceled: true }),
    exportBackup: async () => ({ success: false, canceled: true }),
  };

  // Port 0 lets the system choose a free one, so the address is known only from `resolvedUrls`.
  // The page must have been built into the folder under `MORVEK_DIST`.
  const server = await preview({
    configFile: false,
    logLevel: 'warn',
    build: { outDir: join(process.env.MORVEK_DIST!, 'recovery-operator') },
    preview: { host: '127.0.0.1', port: 0 },
  });
  onTestFinished(() => server.close());
  const browser = await openBrowser({ width: 1100, height: 700 });
  onTestFinished(() => browser.close());
  const page = await openPage(browser);
  // `status` is left out, so that `calls` lists only the operations that do something.
  await page.exposeFunction('askHost', (name: keyof RecoveryOperator, args: unknown[]) => {
    if (name !== 'status') state.calls.push(name);
    return Reflect.apply(host[name], host, args);
  });
  // This has to be registered before `goto`, because it runs ahead of the page's own scripts. The
  // proxy turns any property into a call of `askHost`, so new host methods need no change here.
  await page.evaluateOnNewDocument(
    'window.recoveryOperator = new Proxy({}, { get: (_, name) => (...args) => askHost(name, args) })',
  );
  await page.goto(server.resolvedUrls!.local[0]);
  // Waits until the page is no longer busy, so that a press doesn't fall into an operation that is
  // still running.
  const press = async (label: string) => {
    await page.waitForSelector('main[aria-busy="false"]');
    await page.locator(`::-p-aria(${label}[role="button"])`).click();
  };
  return {
    page,
    files,
    calls: state.calls,
    press,
    fill: (label: string, text: string) => page.locator(`::-p-aria(${label}[role="textbox"])`).fill(text),
    // Reads what is there at once, without waiting; a test that expects a later text has to poll.
    text: () => page.$eval('main', (main) => main.textContent),
  };
}
