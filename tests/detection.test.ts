import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import type { SourceRef } from '#bridge/contract/sources.ts';
import { startTestApp, type TestApp } from './app.ts';
import { makeDocx, paragraph, table } from './helpers/documents/docx-fixtures.ts';
import { recordEvents, registerFile } from './helpers/page-calls.ts';

const PARTY = '原告：张建国，男，1985年3月12日出生，身份证号110105198503121234，电话13812345678。';
const CLAIM = '被告北京星河科技有限公司应于2024年5月1日前支付货款。';
/** So long that the recognition is still under way when the user cancels it. */
const LONG = Array.from(
  { length: 400 },
  (_, index) => `第${index + 1}条 双方应当按照约定履行各自的义务，并就履行情况及时通知对方。`,
);

let app: TestApp;
let folder: string;
let eventsOf: Awaited<ReturnType<typeof recordEvents>>;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-detection-'));
  app = await startTestApp();
  eventsOf = await recordEvents(app.page);
});

afterAll(async () => {
  await app?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

async function register(fileName: string, content: string | Uint8Array): Promise<SourceRef> {
  const filePath = join(folder, fileName);
  writeFileSync(filePath, content);
  return registerFile(app.page, filePath);
}

const detect = (sourceRef: SourceRef, requestId: string) =>
  app.page.evaluate(
    (request) => window.pelno!.desensitization.detectOnly(request) as Promise<DetectOnlyResult>,
    { sourceRef, requestId, enabledRules: [] },
  );

/** Every finding says exactly what stands at its place. */
function expectFindings({ matches, originalText = '' }: DetectOnlyResult, expected: string[]): void {
  const texts = matches.map(({ original }) => original);
  expect(texts).toEqual(expect.arrayContaining(expected));
  for (const { original, position } of matches) {
    expect(originalText.slice(position.start, position.end)).toBe(original);
  }
}

const FINDINGS = ['张建国', '110105198503121234', '13812345678', '北京星河科技有限公司'];

test.each([
  [
    '起诉状.docx',
    () => makeDocx({ body: [paragraph(PARTY), paragraph(CLAIM), ...LONG.map((text) => paragraph(text))] }),
  ],
  ['起诉状.md', () => [`# 民事起诉状`, PARTY, `**${CLAIM}**`, ...LONG].join('\n\n')],
])('%s is routed, detected, cancelled half-way and detected again', async (fileName, content) => {
  const sourceRef = await register(fileName, content());
  const route = await app.page.evaluate(
    (ref) => window.pelno!.desensitization.detectRouteOnly({ sourceRef: ref }),
    sourceRef,
  );
  expect(route).toMatchObject({ success: true, route: { type: 'complaint' } });

  const requestId = `cancel ${fileName}`;
  // The page hears of the progress at once; before a test has looked, a fast machine may be done.
  const answers = await app.page.evaluate(
    async (request) => {
      const { desensitization } = window.pelno!;
      let reports = 0;
      const isUnderWay = new Promise<void>((resolve) => {
        desensitization.onProgress((_event, { requestId }) => {
          if (requestId === request.requestId && ++reports === 3) resolve();
        });
      });
      const cancelling = isUnderWay.then(() => desensitization.cancel(request));
      return [await desensitization.detectOnly(request), await cancelling];
    },
    { sourceRef, requestId, enabledRules: [] },
  );
  expect(answers).toEqual([
    { success: false, canceled: true, error: '已取消当前任务' },
    { success: true, canceled: true, requestId },
  ]);

  const result = await detect(sourceRef, fileName);
  expect(result).toMatchObject({ success: true, fileName, route: { type: 'complaint' } });
  expectFindings(result, FINDINGS);
  expect(result.canonicalDocument?.reviewSource?.sourceSha256).toMatch(/^[0-9a-f]{64}$/);

  const { progress, pages } = await eventsOf(fileName);
  expect(progress[0]).toMatchObject({ type: 'start', fileName });
  expect(progress.at(-1)).toMatchObject({ type: 'done', percent: 100 });
  const streamed = [...pages, ...progress].flatMap(({ matches = [] }) => matches);
  expect(streamed.map(({ original }) => original)).toContain('张建国');
});

test('a table in Markdown gives findings that lie in their cells', async () => {
  const source = ['| 姓名 | 电话 |', '| --- | --- |', '| 李小明 | 13912345678 |'].join('\n');
  const result = await detect(await register('名单.md', source), 'table');
  expectFindings(result, ['李小明', '13912345678']);
  expect(result.markdownSource).toBe(source);
});

test('a document that can not be read is answered in plain words', async () => {
  const answer = await detect(await register('扫描件.pdf', '%PDF-1.4'), 'pdf');
  expect(answer).toMatchObject({ success: false, error: expect.stringMatching(/PDF/) });
  const workbook = await detect(await register('账目.csv', 'a'), 'csv');
  expect(workbook).toMatchObject({ success: false, error: expect.stringContaining('不支持该文件格式') });
});

test('what a released document left is gone', async () => {
  const body = [table([['姓名', '王小红']])];
  const sourceRef = await register('释放.docx', makeDocx({ body }));
  await detect(sourceRef, 'release');
  const count = () =>
    app.page.evaluate(async () => {
      const { sourceRefs, canonicalDocuments } = await window.pelno!.desensitization.getResourceDiagnostics();
      return { sourceRefs, canonicalDocuments };
    });
  const before = await count();
  await app.page.evaluate(
    (id) => window.pelno!.desensitization.releaseSources({ sourceIds: [id] }),
    sourceRef.id,
  );
  expect(await count()).toEqual({
    sourceRefs: before.sourceRefs - 1,
    canonicalDocuments: before.canonicalDocuments - 1,
  });
});
