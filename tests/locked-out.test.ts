// Nobody is locked out of his work: not on a new computer, not with a new keyring, and not behind a locked screen.
import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { startWithAssistant } from './helpers/assistant.ts';
import { makeDocx } from './helpers/documents/docx-fixtures.ts';
import { filesBelow } from './helpers/files-below.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { type User, userOf } from './helpers/user.ts';

/**
 * Takes away the device key, locks the screen or kills the application, and checks that reviews
 * can still be opened, saved and exported. The tests share helpers that work on the current `app`,
 * `user` and `folder`; start() replaces the first two, and the folder is new for each test. The
 * key is a file in the user data, so removing or moving it plays the loss of the system's secret
 * storage.
 */
const PASSWORD = '口令 2026';
const NOTES = '# 会见记录\n\n证人王丽华，电话13712345678，邮箱 wang@example.cn。\n';
const COMPLAINT = makeDocx({ body: ['民事起诉状', '原告：张建国，电话13812345678。'] });

let app: TestApp;
let user: User;
let folder: string;
const at = (name: string) => join(folder, name);

async function start(userData?: string): Promise<void> {
  app = await startTestApp({ userData });
  // The callback stops whichever application is current when the test ends. After restarts it runs
  // several times for the newest one, so stop() has to bear being repeated.
  onTestFinished(() => app.stop());
  user = userOf(app);
}
beforeEach(async () => {
  folder = await temporaryFolder();
  writeFileSync(at('记录.md'), NOTES);
});

const lock = () => app.page.evaluate(() => window.pelno!.auth.lock());

/** What the system's secret storage knew of this user is gone, and the password hasn't been entered yet. */
async function losesDeviceKey(): Promise<void> {
  await lock();
  rmSync(join(app.userData, 'test-secret.key'));
  // It is trusted until it fails.
  await app.page.evaluate(() => window.pelno!.workspace.listRecent());
}

/**
 * A failed listing counts as 0, so a poll goes on waiting instead of breaking off.
 */
const recoveryPoints = () =>
  app.page.evaluate(async () => {
    const listed = await window.pelno!.workspace.listRecoveries();
    return listed.success ? listed.data.length : 0;
  });

test('without the key of the device, the password is asked for by whatever needs it, and the work goes on', async () => {
  await start();
  await user.reviews(at('记录.md'));
  await user.addsText('会见记录');
  await user.savesAndLeaves(at('记录.qav'), PASSWORD);
  await losesDeviceKey();
  await app.stop({ keepData: true });
  // An earlier version makes none.
  const copy = join(app.userData, 'auth', 'key-hierarchy.v1.json.copy');
  rmSync(copy);
  await start(app.userData);
  // The missing copy is written again by the start itself, before the password has been entered.
  expect(existsSync(copy)).toBe(true);

  // The list of review files.
  await user.presses('文档脱敏');
  await user.presses('审查记录');
  await user.entersPassword(PASSWORD);
  await user.presses('审查保存时间');
  await user.seesMarks('13712345678', 1);

  // A recovery point.
  await losesDeviceKey();
  // Deleting a mark changes the review, and keeping that change needs a key. The prompt therefore
  // comes from the recovery point, without the user having asked for a saving.
  await user.deletesMark('13712345678');
  await user.entersPassword(PASSWORD);
  await expect.poll(recoveryPoints).toBe(1);

  // The key is taken away again before the next step, so that this step has to ask for the
  // password itself and cannot profit from the entry before.
  await losesDeviceKey();
  await user.presses('保存进度');
  await user.presses('继续保存');
  await user.entersPassword(PASSWORD);
  await user.sees('审查进度已保存');

  // Pseudonyms leave only with a protected table.
  await user.presses('脱敏设置并预览');
  await user.presses('假名脱敏');
  await losesDeviceKey();
  await user.asksForExport();
  app.dialogs.answer([at('外发.md')]);
  await user.presses('确认导出');
  await user.entersPassword(PASSWORD);
  await user.sees('导出成功');
  expect(existsSync(at('外发.md'))).toBe(true);
});

test('a restored review is read and exported while the screen is locked', async () => {
  await start();
  // Goes beside 记录.md, so dropping the folder brings in two documents.
  writeFileSync(at('起诉状.docx'), COMPLAINT);
  await user.sees('文档脱敏');
  await dropOnPage(app.page, folder);
  await user.reviewsBatch();
  await user.noLongerSees('识别中');
  // The recovery point exists before there is a password. It is protected by one only afterwards,
  // and the restoring below has to accept that password.
  await expect.poll(recoveryPoints).toBe(1);
  await app.page.evaluate((password) => window.pelno!.auth.setPassword(password), PASSWORD);
  app.process.kill('SIGKILL');
  await app.stop({ keepData: true });
  await start(app.userData);
  await user.presses('恢复审查');
  await user.entersPassword(PASSWORD);
  await expect.poll(user.marks).not.toEqual([]);

  // Locked after the restoring: both documents must still open, and the export must work, without
  // another entry of the password.
  await lock();
  await user.presses('起诉状');
  await user.seesMarks('13812345678', 1);
  await user.presses('记录');
  await user.seesMarks('13712345678', 1);
  await user.presses('脱敏导出');
  // A folder of its own keeps the two sources out of the count of exported files.
  const output = await temporaryFolder();
  app.dialogs.answer([output]);
  await user.presses('导出这 2 份');
  await user.sees('推荐保存审查文件');
  expect(filesBelow(output).filter(({ path }) => /\.(?:docx|md)$/.test(path))).toHaveLength(2);
});

test('a review from before the first password is offered again when the keyring that protects it is back', async () => {
  await start();
  await user.reviews(at('记录.md'));
  await expect.poll(recoveryPoints).toBe(1);
  const marks = await user.marks();
  const key = join(app.userData, 'test-secret.key');
  // The key file is moved between two runs, while no process can hold it. The new run then meets
  // the changed keyring as soon as the review is to be restored.
  const diesWhile = async (from: string, to: string) => {
    app.process.kill('SIGKILL');
    await app.stop({ keepData: true });
    renameSync(from, to);
    await start(app.userData);
    await user.presses('恢复审查');
  };
  // With the key away, the review cannot be opened, but a first password can be set and the user
  // is told what is missing. The second round puts the key back, and the marks must equal those
  // from before.
  await diesWhile(key, at('keyring'));
  await user.setsPassword(PASSWORD);
  await user.sees('请恢复并解锁原来的密钥环');
  await diesWhile(at('keyring'), key);
  await user.entersPassword(PASSWORD);
  await expect.poll(user.marks).toEqual(marks);
});

test("without the key of the device, an assistant's request waits for the password", async () => {
  const stage = await startWithAssistant(PASSWORD);
  onTestFinished(stage.stop);
  const { assistant } = stage;
  const start = 'start_morvek_redaction_for_user_manual_review';
  // The job is created while the key is still there; the restart then has to pick it up without
  // the key.
  const { jobId } = await assistant.ask(start, { source_path: at('记录.md') });
  rmSync(join(stage.app.userData, 'test-secret.key'));
  await stage.restart();
  // Not awaited here, because the answer waits for the password. Awaiting it first would keep the
  // next line from entering it.
  const status = assistant.ask('check_document_delivery', { job_id: jobId, wait_seconds: 1 });
  await stage.user.entersPassword(PASSWORD);
  expect(await status).toMatchObject({ isError: false, status: 'waiting_for_session_authorization' });
});
