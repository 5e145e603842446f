/*
 * Prints how many milliseconds it takes to start, stop, kill and restart the application, with
 * `headless` off and then on; `b` is killed so that `c` starts on the user data it left behind.
 */
import { expect, test } from 'vitest';
import { isRunning, startTestApp } from './app.ts';
test('t', async () => {
  let t = performance.now(); const lap = (n: string) => { console.log(n, Math.round(performance.now() - t)); t = performance.now(); };
  for (const headless of [false, true]) {
  const a = await startTestApp({ headless }); lap('start');
  await a.stop(); lap('stop');
  const b = await startTestApp({ headless }); lap('start');
  b.process.kill('SIGKILL'); await expect.poll(() => isRunning(b.browserPid), { timeout: 9000 }).toBe(false); lap('killed');
  const c = await startTestApp({ headless, userData: b.userData }); lap('restart');
  process.kill(c.browserPid, 'SIGKILL'); await c.ended; lap('ended'); await c.stop(); lap('stop');
  }
});
