// An export ends in a whole file or in none, whatever happens to the application meanwhile.
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, watch, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ApplyAnswer, DesensitizationApplyRequest } from '../bridge/contract/export.ts';
import type { RegisterSourceAnswer } from '../bridge/contract/sources.ts';
import { isRunning, startTestApp, type TestApp } from './app.ts';
import { makeDocx, readDocx } from './docx-fixtures.ts';

const KILLS = 4;
const PARAGRAPHS = 400;

interface PageBridge {
  ipc: { invoke<Answer>(channel: string, request: object): Promise<Answer> };
  pendingExport?: Promise<ApplyAnswer>;
}

let folder: string;
let source: string;
let outputPath: string;
let app: TestApp | undefined;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'export-reliability-'));
  source = join(folder, '合同.docx');
  outputPath = join(folder, '输出', '合同_已脱敏.docx');
  mkdirSync(join(folder, '输出'));
  const body = Array.from({ length: PARAGRAPHS }, (_, index) => `第${index}条 甲方张三应当付款。`);
  writeFileSync(source, makeDocx({ body }));
});

afterEach(async () => {
  await app?.stop();
  app = undefined;
  rmSync(folder, { recursive: true, force: true });
});

async function registerSource({ page }: TestApp): Promise<DesensitizationApplyRequest> {
  const answer = await page.evaluate(
    (filePath) =>
      (globalThis as unknown as PageBridge).ipc.invoke<RegisterSourceAnswer>(
        'desensitization:register-source',
        { filePath },
      ),
    source,
  );
  if (!answer.success) throw new Error(answer.error);
  const position = { start: 6, end: 8 };
  const match = { type: 'name_cn', original: '张三', masked: '张*', position, confidence: 1, meta: {} };
  return { requestId: 'export-1', sourceRef: answer.sourceRef, matches: [match], outputPath };
}

function exportIn({ page }: TestApp, request: DesensitizationApplyRequest): Promise<ApplyAnswer> {
  return page.evaluate(
    (payload) =>
      (globalThis as unknown as PageBridge).ipc.invoke<ApplyAnswer>('desensitization:apply', payload),
    request,
  );
}

/** The names that the output still shows; throws for a file that is no whole document. */
function readOutput(): { masked: number; unmasked: number } {
  const text = readDocx(readFileSync(outputPath)).text('word/document.xml');
  return { masked: text.split('张*').length - 1, unmasked: text.split('张三').length - 1 };
}

const WHOLE = { masked: PARAGRAPHS, unmasked: 0 };

function visibleOutputs(): string[] {
  return readdirSync(join(folder, '输出')).filter((name) => !name.startsWith('.'));
}

/** Lets the export go on for a while, or up to the moment in which its file comes into being. */
async function waitForKill(delay: number | undefined): Promise<void> {
  if (delay !== undefined) return new Promise((resolve) => setTimeout(resolve, delay));
  const watcher = watch(join(folder, '输出'));
  await once(watcher, 'change');
  watcher.close();
}

test('a killed application leaves whole files only, and exports again after its restart', async () => {
  const original = readFileSync(source);
  let userData: string | undefined;
  let exportMs = 0;
  for (let round = 0; round < KILLS; round += 1) {
    app = await startTestApp({ userData });
    userData = app.userData;
    const request = await registerSource(app);
    if (round === 0) {
      // Tells how long an export lasts; its file is the first one to be replaced.
      const startedAt = Date.now();
      expect(await exportIn(app, request)).toMatchObject({ success: true, outputPath });
      exportMs = Date.now() - startedAt;
    } else if (round >= KILLS / 2) {
      rmSync(outputPath, { force: true });
    }
    const earlier = visibleOutputs();
    const delay = round % 2 === 0 ? undefined : randomInt(exportMs);
    const killed = waitForKill(delay);
    const lost = exportIn(app, { ...request, requestId: 'export-2' }).catch(() => undefined);
    await killed;
    app.process.kill('SIGKILL');
    await app.ended;
    if (isRunning(app.browserPid)) process.kill(app.browserPid);
    await lost;
    await app.stop({ keepData: true });

    const moment = delay === undefined ? 'killed while writing' : `killed after ${delay} of ${exportMs} ms`;
    expect(readFileSync(source).equals(original), moment).toBe(true);
    const outputs = visibleOutputs();
    expect([earlier, [basename(outputPath)]], moment).toContainEqual(outputs);
    if (outputs.length > 0) expect(readOutput(), moment).toEqual(WHOLE);
  }
  app = await startTestApp({ userData });
  expect(await exportIn(app, await registerSource(app))).toMatchObject({ success: true });
  expect(readOutput()).toEqual(WHOLE);
}, 180_000);

test('a page that was reloaded fetches the answer that it missed, and nothing is written twice', async () => {
  app = await startTestApp();
  const { page } = app;
  const request = await registerSource(app);
  await page.evaluate((payload) => {
    const bridge = globalThis as unknown as PageBridge;
    bridge.pendingExport = bridge.ipc.invoke('desensitization:apply', payload);
  }, request);
  await page.reload();
  await page.waitForFunction(
    async (requestId) => {
      const { ipc } = globalThis as unknown as PageBridge;
      const answer = await ipc.invoke<{ state: string }>('desensitization:get-apply-result', { requestId });
      return answer.state === 'completed';
    },
    { polling: 50 },
    request.requestId,
  );
  expect(readOutput()).toEqual(WHOLE);
  rmSync(outputPath);
  expect(await exportIn(app, request)).toMatchObject({ success: true, outputPath });
  expect(visibleOutputs()).toEqual([]);
});
