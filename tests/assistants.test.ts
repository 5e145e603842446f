import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { startTestApp } from './app.ts';

test('assistants find the application while it runs, and nothing of it afterwards', async () => {
  const app = await startTestApp();
  const runtime = join(app.userData, 'ai-collab', 'runtime');
  try {
    const state = () => app.page.evaluate(() => window.pelno!.mcpConnectors.getStatus());
    await expect.poll(state).toMatchObject({ runtimeState: 'ready', allowed: true });
    const { pid, pipeName } = JSON.parse(await readFile(join(runtime, 'gateway-v1.json'), 'utf8'));
    expect(pid).toBe(app.process.pid);
    await app.stop({ keepData: true });
    expect(await readdir(runtime)).toEqual([]);
    expect(existsSync(dirname(pipeName))).toBe(false);
  } finally {
    await app.stop();
  }
});
