import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startTestApp } from './app.ts';
test('dev', async () => {
  const s = spawn('npx', ['vite', '--port', '5199', '--strictPort', '--config', '/tmp/lab/vite.dev.ts'], { stdio: 'ignore', detached: true });
  const app = await startTestApp({ env: { MORVEK_DEV_SERVER_URL: 'http://localhost:5199/' } }).catch((e) => (console.log(e), null));
  console.log(app?.page.url());
  if (app) {
    await new Promise((r) => setTimeout(r, 3000));
    const ps = await app.browser.pages(); console.log(ps.map((p) => p.url()));
    const p = ps.find((x) => x.url().includes('5199')) ?? ps[0]!;
    await p.reload().catch((e) => console.log(e.message)); await new Promise((r) => setTimeout(r, 1500));
    console.log(await p.evaluate(() => window.pelno?.getEnv().then((e) => e.mode)).catch((e) => e.message), await p.evaluate(() => document.body.innerText.slice(0, 60)));
    console.log(app.output(), app.dialogs.asked());
    await app.stop();
  }
  process.kill(-s.pid!);
}, 60000);
