// A Word document on its whole way, from the file that the user chooses to the masked copy and its papers.
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import type {
  ApplyAnswer,
  ApplyResultAnswer,
  ApplySuccess,
  DesensitizationApplyRequest,
} from '#bridge/contract/export.ts';
import type { SourceRef } from '#bridge/contract/sources.ts';
import { startTestApp, type TestApp } from './app.ts';
import {
  entriesWith,
  footnoteMark,
  makeDocx,
  PICTURE,
  paragraph,
  picture,
  printDocx,
  run,
  table,
  textBox,
} from './helpers/documents/docx-fixtures.ts';
import { recordEvents, registerFile } from './helpers/page-calls.ts';

/**
 * The attributes of a tracked change. Its author is the very person to be masked, so the name also
 * stands in the markup and not only in the text.
 */
const REVISION = 'w:id="901" w:author="慕容雪燕" w:date="2024-05-01T08:00:00Z"';
/**
 * A4 upright, in twentieths of a point. The section and the record of its change carry the same
 * size.
 */
const PAGE = '<w:pgSz w:w="11906" w:h="16838"/>';

/** What word processors other than Word don't write, and what a review by several people leaves. */
const revised = (): Buffer =>
  makeDocx({
    body: [
      '技术服务合同',
      paragraph('授权代表：', run('慕容'), run('雪燕'), '，电话：', run('1376'), run('6554433')),
      `<w:p><w:del ${REVISION}>${textBox('旧联系人慕容雪燕')}</w:del>${run('双方协商一致。')}</w:p>`,
      table(['收货地址', ['浙江省宁波市鄞州区', '中河街道天童北路1539号', '联合大厦8楼']]),
      `<w:p><w:pPr><w:sectPr>${PAGE}<w:sectPrChange ${REVISION}><w:sectPr>${PAGE}</w:sectPr></w:sectPrChange></w:sectPr></w:pPr></w:p>`,
      table(['旧电话', '13766554433']).replace('<w:tr>', `<w:tr><w:trPr><w:del ${REVISION}/></w:trPr>`),
      paragraph('签字', footnoteMark(1), picture('media/慕容雪燕.png', '慕容雪燕的签名')),
    ],
    footers: { default: ['电话：13766554433'] },
    footnotes: ['慕容雪燕于2024年签字。'],
    properties: { title: '慕容雪燕的合同', creator: 'murong' },
    parts: { 'word/media/慕容雪燕.png': PICTURE },
  });

/**
 * Returns a function, so the file is read when its case runs and not while the table of cases is
 * put together. The path counts from the folder in which the tests are started.
 */
const stored = (name: string) => () => readFileSync(join(process.cwd(), 'tests', 'documents', 'word', name));

let app: TestApp;
let folder: string;
let eventsOf: Awaited<ReturnType<typeof recordEvents>>;
let output: string;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-word-'));
  // Requests name the parent folder as outputDir; the masked copies are expected in this one below
  // it.
  output = join(folder, '已脱敏');
  mkdirSync(output);
  app = await startTestApp();
  // Recording starts before the first request, since the progress of a detection is looked up only
  // after it has ended.
  eventsOf = await recordEvents(app.page);
});

afterAll(async () => {
  await app?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

async function register(fileName: string, content: Buffer): Promise<SourceRef> {
  const filePath = join(folder, fileName);
  writeFileSync(filePath, content);
  return registerFile(app.page, filePath);
}

/**
 * The request's name is made from the source's id, and eventsOf later finds the events of this
 * detection by the same name.
 */
const detect = (sourceRef: SourceRef): Promise<DetectOnlyResult> =>
  app.page.evaluate(
    (request) => window.pelno!.desensitization.detectOnly(request) as Promise<DetectOnlyResult>,
    { sourceRef, requestId: `detect ${sourceRef.id}`, enabledRules: [] },
  );

/** Takes all findings as reviewed. */
function applyRequest(sourceRef: SourceRef, { matches }: DetectOnlyResult): DesensitizationApplyRequest {
  // The matches go back unchanged, so everything found is to be masked. The requestId is also the
  // key by which getApplyResult finds the answer later.
  return { requestId: `apply ${sourceRef.id}`, sourceRef, matches, outputDir: folder };
}

// "found" lists what detection must find at least, and "pictures" what it must say about pictures
// it didn't read, with '' for none. In the third document the number is split into 1376 and
// 6554433 and the name into two runs, so they are found there only if the runs are joined.
test.each([
  {
    fileName: '租赁合同.docx',
    content: stored('租赁合同.docx'),
    type: 'contract',
    found: ['嵇明月', '司徒浩然', '0571-88216640', '91330106MA2B1C3D58', '杭州西溪云栖资产管理有限公司'],
    pictures: '',
  },
  {
    fileName: '起诉状.docx',
    content: stored('起诉状.docx'),
    type: 'complaint',
    found: ['覃玉梅', '欧阳建国', '韦江南', '18977102836', 'qinyumei@gxlaw.com.cn', '450103198805061237'],
    pictures: '',
  },
  {
    fileName: '技术合同.docx',
    content: revised,
    type: 'contract',
    found: ['慕容雪燕', '13766554433', '天童北路1539号', '联合大厦8楼'],
    pictures: '1 张图片',
  },
])('$fileName goes out without a trace of what was found', async (document) => {
  const { fileName, type, found, pictures } = document;
  const content = document.content();
  const sourceRef = await register(fileName, content);
  const route = await app.page.evaluate(
    (ref) => window.pelno!.desensitization.detectRouteOnly({ sourceRef: ref }),
    sourceRef,
  );
  expect(route).toMatchObject({ success: true, route: { type } });

  const detection = await detect(sourceRef);
  expect(detection).toMatchObject({ success: true, fileName });
  const originals = detection.matches.map(({ original }) => original);
  // A finding may be longer than the listed text: one that holds the whole line 中河街道天童北路1539号
  // would do for 天童北路1539号.
  for (const text of found) expect(originals).toContainEqual(expect.stringContaining(text));
  const detecting = await eventsOf(`detect ${sourceRef.id}`);
  expect(detecting.progress.at(-1)).toMatchObject({ type: 'done', percent: 100 });
  expect(detecting.pages[0]).toMatchObject({ phase: 'text_ready', fileName });
  const { unsupportedRegions = [] } = detection.docxStructuredInput ?? {};
  const unread = unsupportedRegions.find(({ region }) => region === 'image');
  // An entry for pictures must be there exactly when the case names some; without one, the next
  // line compares two empty strings and passes.
  expect(unread !== undefined).toBe(pictures !== '');
  expect(unread?.reason ?? '').toContain(pictures);

  const answer = await app.page.evaluate(
    (request) => window.pelno!.desensitization.apply(request),
    applyRequest(sourceRef, detection),
  );
  expect(answer).toMatchObject({
    success: true,
    outputPath: join(output, fileName.replace('.docx', '_已脱敏.docx')),
    result: { _formatPreserved: true, _formatPreserveError: null },
  });
  const { result, outputPath } = answer as ApplySuccess;
  expect(result.uncheckedImages).toBe(pictures ? 1 : undefined);

  const masked = readFileSync(outputPath);
  // Searches for the listed texts and for all that detection found beyond them. White space is
  // taken out first, so a finding that runs over a line break is sought as one piece. The text is
  // also the message of a failure, which tells what was left behind.
  for (const text of new Set([...found, ...originals])) {
    expect(entriesWith(text.replace(/\s/g, ''), masked), text).toEqual([]);
  }
  // Both versions are printed, since masking must not change the number of pages.
  expect((await printDocx(masked)).pages).toBe((await printDocx(content)).pages);
});

test('an answer that the page missed is fetched, and the reports tell what was done but not to whom', async () => {
  const fileName = '欠条.docx';
  // A kind of picture that nothing here can read.
  const body = ['欠条', '借款人：司马云飞，电话：13812345678。', paragraph(picture('media/image1.emf'))];
  const content = makeDocx({ body, parts: { 'word/media/image1.emf': PICTURE } });
  const sourceRef = await register(fileName, content);
  const detection = await detect(sourceRef);
  const request = applyRequest(sourceRef, detection);
  // The promise of apply is neither awaited nor returned, or evaluate would wait for the very
  // answer that the page is to miss. The empty catch keeps its failure from showing up as an
  // unhandled rejection.
  await app.page.evaluate(async (payload) => {
    const { apply, getApplyResult } = window.pelno!.desensitization;
    const pending: Promise<ApplyAnswer> = apply(payload);
    pending.catch(() => undefined);
    // What was asked before an answered question has left the page.
    await getApplyResult({ requestId: payload.requestId! });
  }, request);
  // The reload discards the page's script and with it the pending promise; from here on only the
  // requestId leads to the answer.
  await app.page.reload();
  const fetchAnswer = (): Promise<ApplyResultAnswer> =>
    app.page.evaluate(
      (requestId) => window.pelno!.desensitization.getApplyResult({ requestId }),
      request.requestId!,
    );
  // The work may still be going on after the reload, so the state is asked for until it is
  // completed, and only then is the receipt taken.
  await expect.poll(async () => (await fetchAnswer()).state).toBe('completed');
  const { receipt } = (await fetchAnswer()) as { receipt: ApplySuccess };
  expect(receipt).toMatchObject({ success: true, result: { uncheckedImages: 1 } });
  expect(entriesWith('司马云飞', readFileSync(receipt.outputPath))).toEqual([]);

  const { uncheckedImages } = receipt.result;
  const matches = detection.matches.map((match) => ({ ...match }));
  // The matches still hold the original texts, so the reports are given the name and the number
  // and have to leave them out themselves.
  const results = [
    { fileName, fileType: 'docx', success: true, processingTime: 10, matches, uncheckedImages },
  ];
  // A folder of their own, so that the count of three below takes in the reports and not the
  // documents beside them.
  const papers = join(folder, '报告');
  mkdirSync(papers);
  const reported = await app.page.evaluate(
    (payload) => window.pelno!.desensitization.generateReports(payload),
    { results, outputDir: papers },
  );
  expect(reported).toMatchObject({ success: true });
  const files = readdirSync(papers, { withFileTypes: true }).filter((entry) => entry.isFile());
  const texts = files.map(({ name }) => readFileSync(join(papers, name), 'utf8'));
  expect(texts).toHaveLength(3);
  for (const text of texts) expect(text).not.toMatch(/司马云飞|13812345678/);
  // Joined, because it doesn't matter which of the three reports mentions the unchecked picture.
  expect(texts.join('')).toContain('1 张图片未经检查');
});
