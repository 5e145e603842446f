// An outside assistant works on the documents of this machine, and never learns whom they are about.
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { extractDocxText } from '#main/aicollab/jobs/docx-text.ts';
import type { Fields } from '#shared/unknown-values.ts';
import { startTestApp, type TestApp } from './app.ts';
import { type Assistant, connectAssistant, copiedSetup, recordGateway } from './helpers/assistant.ts';
import { makeDocx } from './helpers/docx-fixtures.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { type User, userOf } from './helpers/user.ts';

const PASSWORD = '口令 2026';
const LINES = [
  '民事起诉状',
  '原告：欧阳建国，男，汉族。',
  '联系电话：13766554433。',
  '被告：覃玉梅，女，汉族。',
];
const SECRETS = /欧阳建国|13766554433|覃玉梅|口令/;

let app: TestApp;
let user: User;
let assistant: Assistant;
let outputs: string;

const waitUntilReady = () =>
  app.page.waitForFunction(
    async () => (await window.pelno!.mcpConnectors.getStatus())?.runtimeState === 'ready',
    { polling: 100 },
  );

beforeAll(async () => {
  app = await startTestApp();
  user = userOf(app);
  outputs = mkdtempSync(join(tmpdir(), 'tavrin-test-'));
  await waitUntilReady();
  await app.page.evaluate(
    async (password, folders) => {
      await window.pelno!.auth.setPassword(password);
      await window.pelno!.mcpConnectors.updateAutomation(folders);
    },
    PASSWORD,
    { sanitizedOutputDir: join(outputs, '脱敏'), restoredOutputDir: join(outputs, '还原') },
  );
  assistant = await connectAssistant(await copiedSetup(app));
});
afterAll(async () => {
  await assistant?.close();
  await app?.stop();
  rmSync(outputs, { recursive: true, force: true });
});

const paragraphsOf = (document: Buffer) => extractDocxText(document).trim().split('\n');
const revise = (remark: string) => (document: Buffer) =>
  makeDocx({ body: [...paragraphsOf(document), remark] });
const restored = (name: string) => paragraphsOf(readFileSync(join(outputs, '还原', name)));
const ofJob = ({ jobId }: Fields) => ({ job_id: jobId });

test('a reviewed document goes out masked, and each revision comes home with the names', async () => {
  const gateway = await recordGateway(app.userData);
  const source = join(await temporaryFolder(), '欧阳建国起诉状.docx');
  writeFileSync(source, makeDocx({ body: LINES }));
  const job = await assistant.ask('start_morvek_redaction_for_user_manual_review', { source_path: source });
  await user.sees('允许Tavrin与 WorkBuddy 协作');
  // Nothing is read, let alone handed out, before the user agrees.
  expect(await assistant.ask('receive_sanitized_document', ofJob(job))).toMatchObject({ isError: true });
  await user.presses('允许本次协作');
  await user.waitsForReview();
  await user.presses('完成人工复核');
  expect(await assistant.waitFor('check_document_delivery', ofJob(job))).toMatchObject({
    status: 'sanitized_artifact_ready',
    statistics: { humanReviewed: true },
  });

  const received = await assistant.ask('receive_sanitized_document', ofJob(job));
  const remark = '审查意见：【欧阳某】的请求可以支持。';
  expect(await assistant.answers(received, revise(remark))).toMatchObject({ status: 'restoring' });
  const done = await assistant.waitFor('check_restore_completion', ofJob(job));
  expect(done).toMatchObject({ status: 'round_completed', completion: { replacementCount: 4 } });
  expect(restored('待审查合同_修订稿_已回填.docx')).toEqual([
    ...LINES,
    remark.replace('【欧阳某】', '欧阳建国'),
  ]);

  // In another run of the application, which asks for the password again.
  const next = await assistant.ask('continue_current_document_review', ofJob(job));
  await app.stop({ keepData: true });
  app = await startTestApp({ userData: app.userData });
  user = userOf(app);
  await waitUntilReady();
  expect(await assistant.answers(next, revise('第二轮。'))).toMatchObject({ status: 'restoring' });
  await user.fills('加密密码', PASSWORD);
  await user.presses('确认');
  expect(await assistant.waitFor('check_restore_completion', ofJob(job))).toMatchObject({
    status: 'round_completed',
    completion: { roundId: 'mvr_0002' },
  });
  expect(restored('待审查合同_修订稿_已回填_2.docx').slice(0, LINES.length)).toEqual(LINES);

  // The path that was asked for is all that names anybody on the way between the two programs.
  expect(gateway.text().replaceAll(source, '')).not.toMatch(SECRETS);
  expect(assistant.heard()).not.toMatch(SECRETS);
  gateway.close();
});

test('a folder goes out by itself under common pseudonyms, as one text to report on', async () => {
  const folder = join(await temporaryFolder(), '卷宗');
  mkdirSync(folder);
  writeFileSync(join(folder, '1 起诉状.docx'), makeDocx({ body: LINES }));
  writeFileSync(join(folder, '2 笔录.md'), ['# 笔录', '欧阳建国：是的。', '覃玉梅：不同意。'].join('\n\n'));
  const job = await assistant.ask('start_morvek_redaction', {
    source_path: folder,
    batch_result_mode: 'combined',
    task_mode: 'ai_process',
  });
  await user.presses('允许本次协作');
  expect(await assistant.waitFor('check_document_delivery', ofJob(job))).toMatchObject({
    status: 'sanitized_artifact_ready',
    deliveredDocumentCount: 2,
    statistics: { humanReviewed: false },
  });
  const received = await assistant.ask('receive_sanitized_document', {
    ...ofJob(job),
    result_kind: 'derived_report',
    output_format: 'md',
  });
  let plaintiff = '';
  const report = await assistant.answers(received, (document) => {
    const text = document.toString();
    expect(text).not.toMatch(SECRETS);
    plaintiff = /原告：(【.+?】)/.exec(text)?.[1] ?? '';
    expect(text).toContain(`${plaintiff}：是的。`);
    return `结论：${plaintiff}胜诉。`;
  });
  expect(report).toMatchObject({ status: 'completed', restorationAvailable: true });

  // Later the user wants the names in it after all.
  await assistant.ask('start_morvek_restoration', { ...ofJob(job), round_id: report.roundId });
  expect(await assistant.waitFor('check_restore_completion', ofJob(job))).toMatchObject({
    status: 'round_completed',
  });
  const [name] = readdirSync(join(outputs, '还原')).filter((file) => file.endsWith('.md'));
  expect(readFileSync(join(outputs, '还原', name!), 'utf8')).toBe('结论：欧阳建国胜诉。');
});
