// An outside assistant works on the documents of this machine, and never learns whom they are about.
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { extractDocxText } from '#main/aicollab/jobs/docx-text.ts';
import { type Fields, fieldsOf, textOf } from '#shared/unknown-values.ts';
import { recordGateway, startWithAssistant } from './helpers/assistant.ts';
import { makeDocx } from './helpers/documents/docx-fixtures.ts';
import { filesBelow } from './helpers/files-below.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';

const PASSWORD = '口令 2026';
const LINES = [
  '民事起诉状',
  '原告：欧阳建国，男，汉族。',
  '联系电话：13766554433。',
  '被告：覃玉梅，女，汉族。',
];
const SECRETS = /欧阳建国|13766554433|覃玉梅|口令/;

/**
 * One application serves all tests of this file, and later tests use what earlier ones have left,
 * so they cannot be reordered or run alone.
 */
let stage: Awaited<ReturnType<typeof startWithAssistant>>;

beforeAll(async () => {
  stage = await startWithAssistant(PASSWORD);
});
afterAll(() => stage?.stop());

/**
 * One entry for each line of the extracted text, without blank ones at the beginning and the end.
 */
const paragraphsOf = (document: Buffer) => extractDocxText(document).trim().split('\n');
/**
 * Plays the assistant: it takes the copy that it was given, keeps its paragraphs and adds a remark
 * at the end. Names therefore reach the answer only if the copy contained them.
 */
const revise = (remark: string) => (document: Buffer) =>
  makeDocx({ body: [...paragraphsOf(document), remark] });
/**
 * Reads from the folder for restored documents, which is apart from the one for the masked copies.
 */
const restored = (name: string) => paragraphsOf(readFileSync(join(stage.outputs, '还原', name)));
const ofJob = ({ jobId }: Fields) => ({ job_id: jobId });

test('a reviewed document goes out masked, and each revision comes home with the names', async () => {
  // Started before the first request, so that the whole traffic of this test is recorded.
  const gateway = await recordGateway(stage.app.userData);
  // The file name holds a name on purpose. It is the reason why the path is taken out of the
  // recording at the end.
  const source = join(await temporaryFolder(), '欧阳建国起诉状.docx');
  writeFileSync(source, makeDocx({ body: LINES }));
  const job = await stage.assistant.ask('start_morvek_redaction_for_user_manual_review', {
    source_path: source,
  });
  await stage.user.sees('允许Tavrin与 WorkBuddy 协作');
  // Nothing is read, let alone handed out, before the user agrees.
  expect(await stage.assistant.ask('receive_sanitized_document', ofJob(job))).toMatchObject({
    isError: true,
  });
  await stage.user.presses('允许本次协作');
  await stage.user.waitsForReview();
  await stage.user.presses('完成人工复核');
  expect(await stage.assistant.waitFor('check_document_delivery', ofJob(job))).toMatchObject({
    status: 'sanitized_artifact_ready',
    statistics: { humanReviewed: true },
  });

  const received = await stage.assistant.ask('receive_sanitized_document', ofJob(job));
  // Written with the pseudonym, as an assistant would that knows nothing else. On the way back it
  // has to become the name, although this sentence was not in the original.
  const remark = '审查意见：【欧阳某】的请求可以支持。';
  expect(await stage.assistant.answers(received, revise(remark))).toMatchObject({ status: 'restoring' });
  const done = await stage.assistant.waitFor('check_restore_completion', ofJob(job));
  // Three of the replacements are in the original lines, the two names and the phone number, and
  // the fourth is the pseudonym in the remark.
  expect(done).toMatchObject({ status: 'round_completed', completion: { replacementCount: 4 } });
  expect(restored('欧阳建国起诉状_修订稿_已回填.docx')).toEqual([
    ...LINES,
    remark.replace('【欧阳某】', '欧阳建国'),
  ]);

  // In another run of the application, which asks for the password again.
  const next = await stage.assistant.ask('continue_current_document_review', ofJob(job));
  // The answer below belongs to a round that was opened before the restart, so the round has to be
  // found again from what was stored.
  await stage.restart();
  expect(await stage.assistant.answers(next, revise('第二轮。'))).toMatchObject({ status: 'restoring' });
  // Whoever closes the window instead of entering it is reminded at the next start.
  await stage.user.sees('加密密码');
  // The answer is in but the password is not, so the round is still waiting when the application
  // stops a second time.
  await stage.restart();
  await stage.user.sees('发现可恢复的审查记录');
  await stage.app.page.keyboard.press('Escape');
  await stage.user.presses('继续还原');
  await stage.user.fills('加密密码', PASSWORD);
  await stage.user.presses('确认');
  // The same job goes into its second round, so the number counts on across both restarts.
  expect(await stage.assistant.waitFor('check_restore_completion', ofJob(job))).toMatchObject({
    status: 'round_completed',
    completion: { roundId: 'mvr_0002' },
  });
  // The remark of this round comes after the original lines and is cut off here.
  expect(restored('待审查合同_修订稿_已回填.docx').slice(0, LINES.length)).toEqual(LINES);

  // The path that was asked for is all that names anybody on the way between the two programs.
  expect(gateway.text().replaceAll(source, '')).not.toMatch(SECRETS);
  expect(stage.assistant.heard()).not.toMatch(SECRETS);
  gateway.close();
});

test('what is restored by hand goes where the assistant does not read, unless the user insists', async () => {
  const { app, user, outputs } = stage;
  const readable = join(outputs, '脱敏');
  // These are the masked copies that the test before has left in the folder that the assistant can
  // read.
  const returned = readdirSync(readable).filter((name) => /假名稿.*docx$/.test(name));
  const asked = (kind: string) => app.dialogs.asked().filter((dialog) => dialog.kind === kind);
  // The recorded dialogs pile up over all tests, so only those after this count belong to the
  // steps below.
  const before = asked('save-dialog').length;
  await user.presses('假名回填');
  app.dialogs.answer([join(readable, returned[0]!)]);
  await user.presses('点击选择需要回填的文档');
  await user.presses('下一步');
  await user.presses('假名表名称');
  // The answers are queued for three dialogs in a row: a place in the readable folder, then the
  // button of the warning that does not insist, then a place outside. They must be ready before
  // the button is pressed.
  for (const answer of [[join(readable, '实名.docx')], 1, [join(outputs, '还原', '手工.docx')]])
    app.dialogs.answer(answer as string[]);
  await user.presses('回填');
  await user.sees('回填完成');
  await app.page.keyboard.press('Escape');

  // The save dialog came twice, and both times it proposed the folder for restored documents, even
  // after the user had chosen the readable one.
  const proposed = asked('save-dialog').slice(before);
  expect(proposed.map(({ defaultPath = '' }) => dirname(defaultPath))).toEqual(
    Array(2).fill(join(outputs, '还原')),
  );
  expect(asked('message-box').at(-1)).toMatchObject({
    detail: expect.stringContaining('AI 助手能读到还原后的文件'),
  });
  expect(restored('手工.docx').slice(0, LINES.length)).toEqual(LINES);
  // The place that was chosen first must have stayed without a file.
  expect(existsSync(join(readable, '实名.docx'))).toBe(false);
});

test('the assistant gets what the user was shown, and never half of a number that nobody was', async () => {
  const { user, assistant, app } = stage;
  const source = join(await temporaryFolder(), '起诉状.docx');
  writeFileSync(source, makeDocx({ body: LINES }));
  // Both jobs ask for the same file and the same masking, so a difference between their results
  // comes only from what the user saw.
  const asked = { source_path: source, task_mode: 'ai_process', masking_mode: 'default_mask' };
  // Waits until the job is delivered and then reads the copy that was exported, not what the
  // window shows.
  const copyOf = async (job: Fields) => {
    const { sanitizedExports } = await assistant.waitFor('check_document_delivery', ofJob(job));
    return paragraphsOf(readFileSync(textOf(fieldsOf(sanitizedExports).originalOutputPath)));
  };
  const reviewed = await assistant.ask('start_morvek_redaction_for_user_manual_review', asked);
  await user.sees('交付脱敏稿（半 * 号脱敏）');
  await user.presses('允许本次协作');
  await user.waitsForReview();
  // The second request comes while the first is still open, so it has to wait its turn.
  const unseen = await assistant.ask('start_morvek_redaction', asked);
  await user.sees('另有 1 项协作请求等待授权');
  await user.presses('脱敏设置并预览');
  // Seven of the eleven digits are still readable here. A person sees this and can decide, and in
  // this case changes to pseudonyms.
  await user.sees('联系电话：137****4433。');
  await user.presses('假名脱敏');
  await user.sees('联系电话：【联系');
  // Taken just before the user finishes, so it is the last state that was on screen.
  const shown = await app.page.$eval('[role=document]', (element) => (element as HTMLElement).innerText);
  await user.presses('完成人工复核');
  // A browser may put several line breaks between two blocks, so a run of them counts as one.
  expect(await copyOf(reviewed)).toEqual(shown.trim().split(/\n+/));

  await user.sees('交付脱敏稿（全 * 号脱敏）');
  await user.presses('允许本次协作');
  await user.presses('不保存并退出');
  // Nobody looked at this job, so half a number is not enough: the stars cover all of it, although
  // the request named the same masking.
  expect(await copyOf(unseen)).toContain('联系电话：***********。');
});

test('a folder goes out by itself under common pseudonyms, as one text to report on', async () => {
  const folder = join(await temporaryFolder(), '卷宗');
  mkdirSync(folder);
  writeFileSync(join(folder, '1 起诉状.docx'), makeDocx({ body: LINES }));
  writeFileSync(join(folder, '2 笔录.md'), ['# 笔录', '欧阳建国：是的。', '覃玉梅：不同意。'].join('\n\n'));
  // With the combined mode the two files are handed out as one text, while the count of documents
  // stays at two.
  const job = await stage.assistant.ask('start_morvek_redaction', {
    source_path: folder,
    batch_result_mode: 'combined',
    task_mode: 'ai_process',
  });
  await stage.user.presses('允许本次协作');
  expect(await stage.assistant.waitFor('check_document_delivery', ofJob(job))).toMatchObject({
    status: 'sanitized_artifact_ready',
    deliveredDocumentCount: 2,
    statistics: { humanReviewed: false },
  });
  const received = await stage.assistant.ask('receive_sanitized_document', {
    ...ofJob(job),
    result_kind: 'derived_report',
    output_format: 'md',
  });
  // Found inside the answer and used there, because the pseudonym is not known beforehand.
  let plaintiff = '';
  const report = await stage.assistant.answers(received, (document) => {
    const text = document.toString();
    expect(text).not.toMatch(SECRETS);
    plaintiff = /原告：(【.+?】)/.exec(text)?.[1] ?? '';
    // The same person speaks in the second file. One pseudonym for both files is what lets an
    // assistant connect them.
    expect(text).toContain(`${plaintiff}：是的。`);
    return `结论：${plaintiff}胜诉。`;
  });
  expect(report).toMatchObject({ status: 'completed', restorationAvailable: true });

  // Later the user wants the names in it after all.
  await stage.assistant.ask('start_morvek_restoration', { ...ofJob(job), round_id: report.roundId });
  expect(await stage.assistant.waitFor('check_restore_completion', ofJob(job))).toMatchObject({
    status: 'round_completed',
  });
  // The tests before have restored only Word files, so the Markdown file here is the report.
  const [name] = readdirSync(join(stage.outputs, '还原')).filter((file) => file.endsWith('.md'));
  // The whole text is compared, so neither the pseudonym nor its brackets may be left.
  expect(readFileSync(join(stage.outputs, '还原', name!), 'utf8')).toBe('结论：欧阳建国胜诉。');
});

test('what the user corrects in a delivered folder reaches the assistant, also when it has returned a part', async () => {
  const folder = join(await temporaryFolder(), '往来');
  mkdirSync(folder);
  for (const name of ['甲函', '乙函']) writeFileSync(join(folder, `${name}.docx`), makeDocx({ body: LINES }));
  // Here each file becomes a job of its own, with its own state, so one can be answered while the
  // other is still out.
  const job = await stage.assistant.ask('start_morvek_redaction', {
    source_path: folder,
    batch_result_mode: 'individual',
  });
  await stage.user.presses('允许本次协作');
  // For each file the job, its status and the id of the present copy. A new copy shows by a new
  // id.
  const versions = async () => {
    const { documents } = await stage.assistant.waitFor('check_document_delivery', ofJob(job));
    return (documents as Fields[]).map(
      ({ jobId, status, sanitizedArtifact }) =>
        [jobId, status, fieldsOf(sanitizedArtifact).artifactId] as const,
    );
  };
  // From the first file only the job is needed, from the second the job and the id of its copy.
  // The status between them is skipped.
  const [[returned], [kept, , before]] = await versions();
  const received = await stage.assistant.ask('receive_sanitized_document', { job_id: returned });
  await stage.assistant.answers(received, revise('意见。'));
  // The first file must have finished its round before the folder is delivered again, for this is
  // the mixed state that the test is about.
  await stage.assistant.waitFor('check_restore_completion', { job_id: returned });
  await stage.user.presses('重新交付给 WorkBuddy');
  await stage.user.sees('已交付 1 份假名化文档');
  // The answered file keeps its finished round, and the other one gets a copy with another id.
  expect(await versions()).toEqual([
    [returned, 'round_completed', expect.any(String)],
    [kept, 'sanitized_artifact_ready', expect.not.stringContaining(String(before))],
  ]);
  // Nor does the user find the old copy beside the new one.
  const names = readdirSync(join(stage.outputs, '脱敏')).join();
  // The names of the copies end in the last eight characters of the job and a version, so the
  // second version should stand there and the first be gone.
  expect(names).toContain(`${String(kept).slice(-8)}_v2`);
  expect(names).not.toContain(`${String(kept).slice(-8)}_v1`);

  // Nor is it too late after another start.
  const { slotPath } = await stage.assistant.ask('receive_sanitized_document', { job_id: kept });
  // An answer that has been written but not handed in. It contains the text that the user masks
  // further down, so it must not outlive that correction.
  writeFileSync(String(slotPath), '汉族');
  await stage.user.presses('退出批量审查');
  // Leaving has to be finished before the restart, otherwise the stop could interrupt it.
  await stage.user.noLongerSees('退出批量审查');
  await stage.restart();
  // An earlier review was closed without a file of its own.
  await stage.user.sees('发现可恢复的审查记录');
  await stage.app.page.keyboard.press('Escape');
  await stage.user.presses('文档脱敏');
  await stage.user.presses('审查记录');
  await stage.user.presses('审查保存时间');
  await stage.user.entersPassword(PASSWORD);
  await stage.user.sees('脱敏稿已交付 WorkBuddy');
  // The word stands in two lines of both files and is plain in the copies so far, so each file has
  // to be corrected.
  for (const name of ['甲函', '乙函']) {
    await stage.user.presses(name);
    await stage.user.addsText('汉族');
  }
  await stage.user.presses('重新交付给 WorkBuddy');
  await stage.user.sees('更正前的旧稿已删除');
  expect(existsSync(String(slotPath))).toBe(false);
  // Not even the copy that has been answered, or the answer itself, can still be read.
  const exchange = join(stage.app.userData, 'ai-collab', 'exchange');
  for (const jobId of [returned, kept]) {
    const copies = filesBelow(join(exchange, String(jobId)));
    // One false for each job means that exactly one readable file is left there, and that it does
    // not contain the word. An old copy or answer would add another entry.
    expect(copies.map(({ bytes }) => extractDocxText(bytes).includes('汉族'))).toEqual([false]);
  }
});

test('a name that the user has masked and saved is still masked when he opens the task again', async () => {
  // The corrected folder is still on screen.
  await stage.user.presses('我知道了');
  const folder = await temporaryFolder();
  const source = join(folder, '答辩状.docx');
  // The added line holds the word that the user masks by hand. The check at the end relies on it
  // standing nowhere else.
  writeFileSync(source, makeDocx({ body: [...LINES, '事由：黑水湾货款。'] }));
  const job = await stage.assistant.ask('start_morvek_redaction_for_user_manual_review', {
    source_path: source,
  });
  await stage.user.presses('允许本次协作');
  await stage.user.waitsForReview();
  await stage.user.addsText('货款');
  // Answered in advance, because the dialog opens as soon as saving is pressed.
  stage.app.dialogs.answer([join(folder, '进度.qav')]);
  await stage.user.presses('保存进度');
  await stage.user.presses('继续保存');
  await stage.user.sees('审查进度已保存');
  await stage.user.presses('退出审查');
  // The task is opened again from its saved state, and from here on nothing is masked by hand.
  await stage.user.presses('打开任务');
  await stage.user.waitsForReview();
  await stage.user.presses('完成人工复核');
  await stage.assistant.waitFor('check_document_delivery', ofJob(job));
  const { sanitizedArtifact } = await stage.assistant.ask('receive_sanitized_document', ofJob(job));
  const copy = readFileSync(String(fieldsOf(sanitizedArtifact).exchangePath));
  // Looked up in the file that the assistant gets, since the window alone would not show what was
  // delivered.
  expect(extractDocxText(copy)).not.toContain('货款');
});
