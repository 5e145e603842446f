/*
 * Measures how quickly the application still answers while it works on a long Markdown file. A
 * sample text is repeated up to the wanted size, then registered, searched and masked from within
 * the page, while a loop beside it keeps sending a small question. For each stage the duration and
 * the slowest answer are logged and printed at the end. Nothing is compared with a limit: only an
 * error or the timeout fails it.
 */
import { mkdtempSync, readFileSync, writeFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { startTestApp } from './app.ts';
test('long', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zz-'));
  const app = await startTestApp({ env: process.env.PROF ? { NODE_OPTIONS: '--require /tmp/mdroad/prof.cjs' } : {} });
  // Placeholders such as {{name:text}} shrink to their text.
  const unit = readFileSync('tests/documents/markdown/review-report.md', 'utf8').replace(/\{\{[a-z_]+:([^{}]+)\}\}/g, '$1').replace('[^1]:', '').replace('[^1]', '');
  const size = Number(process.env.SIZE ?? 1e6);
  const path = join(folder, 'a.md');
  // Rounded up: a unit of 3,000 bytes is repeated 334 times for the default million.
  writeFileSync(path, unit.repeat(Math.ceil(size / Buffer.byteLength(unit))));
  const out = await app.page.evaluate(async (path, outputPath) => {
    const { desensitization } = window.pelno!;
    const log: string[] = [];
    let worst = 0; let running = true; let stage = 'register'; const start = Date.now();
    let from = Date.now();
    // Closes the stage that was running, then starts the named one with fresh figures.
    const next = (name: string) => { log.push(`${stage}: ${Date.now() - from} ms, worst answer ${worst} ms`); worst = 0; from = Date.now(); stage = name; };
    desensitization.onProgress((_e, p) => { if (p.type !== 'heartbeat' && p.stage && p.type !== 'markdown-matches') next(`${p.type}/${p.stage}`); });
    const pings = (async () => { while (running) { const a = Date.now(); await desensitization.getApplyResult({ requestId: 'x' }); worst = Math.max(worst, Date.now() - a); await new Promise((r) => setTimeout(r, 20)); } })();
    const registered = await desensitization.registerSource({ filePath: path });
    if (!registered.success) throw new Error(registered.error);
    next('detect');
    const result = (await desensitization.detectOnly({ sourceRef: registered.sourceRef, enabledRules: [] })) as any;
    next('answered');
    log.push(`${result.matches?.length} matches ${result.error}`);
    next('apply');
    const answer = await desensitization.apply({ sourceRef: registered.sourceRef, matches: result.matches, outputPath, markdownScanTextSha256: result.markdownSourceSidecar.scanTextSha256 } as any);
    next('end');
    // The loop must end before the page's function returns.
    running = false; await pings;
    log.push(JSON.stringify(answer).slice(0, 300));
    return log;
  }, path, join(folder, 'b.md'));
  console.log(out.join('\n'));
  if (process.env.PROF) { app.process.kill('SIGUSR2'); await new Promise((r) => setTimeout(r, 3000)); }
  await app.stop();
  rmSync(folder, { recursive: true });
}, 600_000);
