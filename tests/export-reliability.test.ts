// An export ends in a whole file or in none, whatever happens to the application meanwhile.

import { once } from 'node:events';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  watch,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { GenericInvoke } from '#bridge/bridge-object.ts';
import type { ApplyAnswer, DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import { startTestApp, type TestApp } from './app.ts';
import { makeDocx, readDocx } from './helpers/documents/docx-fixtures.ts';
import { fillDisk, mountSmallDisk, unmountDisk } from './helpers/small-disk.ts';

const KILLS = 4;
const PARAGRAPHS = 400;

interface PageBridge {
  ipc: { invoke: GenericInvoke };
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
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

async function registerSource({ page }: TestApp): Promise<DesensitizationApplyRequest> {
  const answer = await page.evaluate(
    (filePath) =>
      (globalThis as unknown as PageBridge).ipc.invoke('desensitization:register-source', { filePath }),
    source,
  );
  if (!answer.success) throw new Error(answer.error);
  const position = { start: 6, end: 8 };
  const match = { type: 'name_cn', original: '张三', masked: '张*', position, confidence: 1, meta: {} };
  return { requestId: 'export-1', sourceRef: answer.sourceRef, matches: [match], outputPath };
}

function exportIn({ page }: TestApp, request: DesensitizationApplyRequest): Promise<ApplyAnswer> {
  return page.evaluate(
    (payload) => (globalThis as unknown as PageBridge).ipc.invoke('desensitization:apply', payload),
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
      // Tells how long an export lasts.
      const startedAt = Date.now();
      expect(await exportIn(app, request)).toMatchObject({ success: true, outputPath });
      exportMs = Date.now() - startedAt;
    }
    // Else a file that is whole before the kill would take the next free name.
    rmSync(outputPath, { force: true });
    const delay = round % 2 === 0 ? undefined : (exportMs * round) / KILLS;
    const killed = waitForKill(delay);
    const lost = exportIn(app, { ...request, requestId: 'export-2' }).catch(() => undefined);
    await killed;
    app.process.kill('SIGKILL');
    await app.ended;
    // By itself it takes longer to notice.
    await app.browser.close();
    await lost;
    await app.stop({ keepData: true });

    const moment = delay === undefined ? 'killed while writing' : `killed after ${delay} of ${exportMs} ms`;
    expect(readFileSync(source).equals(original), moment).toBe(true);
    const outputs = visibleOutputs();
    expect([[], [basename(outputPath)]], moment).toContainEqual(outputs);
    if (outputs.length > 0) expect(readOutput(), moment).toEqual(WHOLE);
  }
  // What it was writing when it was killed goes with a later export.
  const names = readdirSync(join(folder, '输出')).filter((name) => name.startsWith('.'));
  for (const name of names) utimesSync(join(folder, '输出', name), 0, 0);
  // The last one may have been killed too late.
  rmSync(outputPath, { force: true });
  app = await startTestApp({ userData });
  expect(await exportIn(app, await registerSource(app))).toMatchObject({ success: true });
  expect(readOutput()).toEqual(WHOLE);
  expect(readdirSync(join(folder, '输出'))).toEqual([basename(outputPath)]);
});

/** Runs an export and cancels it when it reports for the given time; answers how it ended. */
function cancelAt({ page }: TestApp, request: DesensitizationApplyRequest, report: number) {
  return page.evaluate(
    async (payload, last) => {
      const { desensitization } = window.pelno!;
      const requestId = payload.requestId!;
      let reports = 0;
      const stop = desensitization.onProgress((_event, event) => {
        if (event.requestId !== requestId || event.type === 'heartbeat' || ++reports !== last) return;
        void desensitization.cancel({ requestId });
      });
      const answer = await desensitization.apply(payload);
      stop();
      return { answer, reports };
    },
    request,
    report,
  );
}

test.each(['合同.docx', '合同.md'])(
  '%s: an export ends whole or without a trace, whenever it is cancelled',
  async (name) => {
    app = await startTestApp();
    const isWord = name.endsWith('.docx');
    if (!isWord) {
      source = join(folder, name);
      writeFileSync(source, '第1条 甲方张三应当付款。\n\n'.repeat(PARAGRAPHS));
    }
    outputPath = join(folder, '输出', name);
    const request = await registerSource(app);
    for (let report = 1, wasReached = true; wasReached; report += 1) {
      const { answer, reports }: { answer: ApplyAnswer; reports: number } = await cancelAt(
        app,
        { ...request, requestId: `cancel-${report}`, outputPath },
        report,
      );
      wasReached = reports >= report;
      if (!answer.success) expect(answer, `report ${report}`).toMatchObject({ canceled: true });
      expect(readdirSync(join(folder, '输出')), `report ${report}`).toEqual(answer.success ? [name] : []);
      rmSync(outputPath, { force: true });
    }
  },
);

test('copies of files with the same name stand beside each other', async () => {
  app = await startTestApp();
  const sources = ['一审', '二审'].flatMap((part) => {
    mkdirSync(join(folder, part));
    const files = [join(folder, part, '合同.docx'), join(folder, part, '合同.md')];
    writeFileSync(files[0], makeDocx({ body: [`第一条 甲方张三${part}`] }));
    writeFileSync(files[1], `第一条 甲方张三${part}`);
    return files;
  });
  const outputDir = join(folder, '输出');
  const run = async (path: string, index: number) => {
    source = path;
    const { outputPath: _, ...request } = await registerSource(app!);
    return { ...request, requestId: `same-${index}`, outputDir, _nonInteractiveSave: true };
  };
  const requests = [];
  for (const [index, path] of sources.entries()) requests.push(await run(path, index));
  const answers = await Promise.all(requests.map((request) => exportIn(app!, request)));
  expect(answers.map(({ success }) => success)).toEqual([true, true, true, true]);
  expect(readdirSync(join(outputDir, '已脱敏')).sort()).toEqual(
    ['合同_已脱敏 (2).docx', '合同_已脱敏 (2).md', '合同_已脱敏.docx', '合同_已脱敏.md'].sort(),
  );
  // Nobody can know that the earlier copy of the same document isn't needed.
  const again = await exportIn(app, { ...requests[2], requestId: 'again' });
  expect(again).toMatchObject({ outputPath: join(outputDir, '已脱敏', '合同_已脱敏 (3).docx') });
});

test('a full disk keeps what was there, and the user learns what to do', async ({ skip }) => {
  const disk = join(folder, 'disk');
  if (!mountSmallDisk(disk)) return skip('Only an administrator can make a small disk.');
  try {
    app = await startTestApp();
    const markdown = join(folder, '合同.md');
    writeFileSync(markdown, '第1条 甲方张三应当付款。');
    writeFileSync(join(disk, '合同.docx'), 'old');
    fillDisk(disk);
    const places = [
      [source, '合同.docx'],
      [markdown, '新合同.md'],
    ] as const;
    for (const [file, name] of places) {
      source = file;
      const request = { ...(await registerSource(app)), requestId: name, outputPath: join(disk, name) };
      const answer = await exportIn(app, { ...request, _nonInteractiveSave: true });
      expect(answer).toMatchObject({ success: false, errorCode: 'ENOSPC' });
      expect(answer).toHaveProperty('error', expect.stringMatching(/磁盘空间不足.*重试/));
    }
    expect(readFileSync(join(disk, '合同.docx'), 'utf8')).toBe('old');
    expect(readdirSync(disk).sort()).toEqual(['others', '合同.docx']);
  } finally {
    unmountDisk(disk);
  }
});

test('a page that was reloaded fetches the answer that it missed, and nothing is written twice', async () => {
  app = await startTestApp();
  const { page } = app;
  const request = await registerSource(app);
  await page.evaluate(async (payload) => {
    const bridge = globalThis as unknown as PageBridge;
    bridge.pendingExport = bridge.ipc.invoke('desensitization:apply', payload);
    // What was asked before an answered question has left the page.
    await bridge.ipc.invoke('desensitization:get-apply-result', { requestId: payload.requestId! });
  }, request);
  await page.reload();
  await page.waitForFunction(
    async (requestId) => {
      const { ipc } = globalThis as unknown as PageBridge;
      const answer = await ipc.invoke('desensitization:get-apply-result', { requestId });
      return answer.state === 'completed';
    },
    { polling: 50 },
    request.requestId as string,
  );
  expect(readOutput()).toEqual(WHOLE);
  rmSync(outputPath);
  expect(await exportIn(app, request)).toMatchObject({ success: true, outputPath });
  expect(visibleOutputs()).toEqual([]);
});
