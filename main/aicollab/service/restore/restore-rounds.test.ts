import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { printOfMasked } from '#shared/aicollab/review-print.ts';
import { CALLER, GRANTED } from '#tests/helpers/ai-jobs.ts';
import { createReview, fileOf } from '#tests/helpers/ai-reviews.ts';
import { filesBelow } from '#tests/helpers/files-below.ts';
import { authorizeOnce } from '../access/authorise.ts';
import { cancelOnce, failOnce } from '../page-updates.ts';
import { listPendingForRenderer } from '../pending-tasks.ts';
import { withdrawCopiesOnce } from '../release/withdraw-copies.ts';
import { submitResultOnce } from '../results/submit-result.ts';
import { startLocalRestore } from '../start/start-restore.ts';
import { continueReviewOnce } from './continue-review.ts';
import { restartPreparationOnce } from './restart-preparation.ts';
import {
  markRestoreCompletedOnce,
  markRestoreFailedOnce,
  markStandaloneRestoreCompletedOnce,
} from './restore-outcome.ts';
import {
  changeRestoreDirectoryOnce,
  restoreSavedTaskOnce,
  resumeLocalRestoreOnce,
  retryRestoreConfirmation,
  retryRestoreOnce,
} from './restore-recovery.ts';
import { requestRestoreOnce } from './restore-request.ts';
import { waitForRestoreCompletion } from './wait-for-restore.ts';

const ROUND = 'mvr_0001';

/** A job whose first result was accepted. */
async function answeredReview(options?: Parameters<typeof createReview>[0]) {
  const review = await createReview(options);
  await review.release();
  const { sanitizedResult } = await review.submit();
  return { ...review, archivedPath: sanitizedResult!.outputPath };
}

test('a restored round leaves the pseudonymised result for the next one', async () => {
  const { desk, jobId, job, submit, announced } = await answeredReview();
  const pending = announced.at(-1)?.pendingRestore;
  expect(pending).toMatchObject({
    roundId: ROUND,
    inputPath: expect.stringContaining('private-restore-input'),
  });
  const waited = waitForRestoreCompletion(desk, CALLER, { jobId, roundId: ROUND, waitSeconds: 45 });
  const counts = { replacementCount: -3, residualTokenCount: 13 };
  const completed = await markRestoreCompletedOnce(desk, jobId, ROUND, counts);
  expect(completed).toMatchObject({
    status: 'round_completed',
    completion: { replacementCount: 0, residualTokenCount: 13 },
    message: '已生成文件，本次未找到可替换的内容',
  });
  expect(await waited).toMatchObject({ status: 'round_completed' });
  expect(await markRestoreCompletedOnce(desk, jobId, ROUND, { replacementCount: 5 })).toEqual(completed);

  const { exchangePath } = await continueReviewOnce(desk, CALLER, { jobId });
  expect(await readFile(exchangePath!)).toEqual(await readFile(pending!.inputPath!));
  expect(await submit()).toMatchObject({ roundId: 'mvr_0002', status: 'restoring' });
  expect((await job()).rounds).toHaveLength(2);
  await expect(requestRestoreOnce(desk, CALLER, { jobId, roundId: ROUND })).rejects.toMatchObject({
    code: 'RESTORE_NOT_APPROVED',
  });
  await expect(waitForRestoreCompletion(desk, CALLER, { jobId, roundId: ROUND })).rejects.toMatchObject({
    code: 'SLOT_NOT_AVAILABLE',
  });
});

test('a report on one document may name everybody of its batch', async () => {
  const { desk, jobId, release, answer, announced } = await createReview();
  await release();
  const report = await answer(jobId, undefined, { resultKind: 'derived_report' });
  await submitResultOnce(desk, CALLER, report);
  expect(announced.at(-1)?.pendingRestore).toMatchObject({ isReport: true });
});

/** All that the assistant can read of the job. */
const inExchange = ({ desk, jobId }: Awaited<ReturnType<typeof createReview>>) =>
  filesBelow(desk.exchangeFolder(jobId)).map(({ path }) => basename(path));

test('a document that was corrected after its restore goes into the next round as it is now', async () => {
  const review = await answeredReview();
  const { desk, jobId, release, archivedPath, submit } = review;
  await markRestoreCompletedOnce(desk, jobId, ROUND, {});
  const { formerCopies } = await release(jobId, '甲方【姓名002】');
  expect(formerCopies?.filter(({ fate }) => fate === 'kept')).toEqual([{ path: archivedPath, fate: 'kept' }]);
  const { exchangePath } = await continueReviewOnce(desk, CALLER, { jobId });
  expect(inExchange(review)).toEqual([basename(exchangePath!)]);
  expect(await readFile(exchangePath!)).toEqual(fileOf('a.docx', '甲方【姓名002】'));
  expect(await submit()).toMatchObject({ roundId: 'mvr_0002', status: 'restoring' });
});

test('what was answered while its document was written anew stays the beginning of the next round', async () => {
  const { desk, jobId, job, release, submit } = await createReview();
  const masked = { reviewPrint: printOfMasked(['张三丰']) };
  await release(jobId, undefined, masked);
  await submit();
  await markRestoreCompletedOnce(desk, jobId, ROUND, {});
  const { artifact } = await job();
  await expect(release(jobId, undefined, masked)).rejects.toMatchObject({ code: 'INVALID_STATE' });
  expect((await job()).artifact).toEqual(artifact);
  const corrected = { reviewPrint: printOfMasked(['张三丰', '李四']) };
  expect(await release(jobId, undefined, corrected)).toMatchObject({ status: 'sanitized_artifact_ready' });
});

test('a copy that was withdrawn doesn’t come back with the result that was made of it', async () => {
  const review = await answeredReview();
  const { desk, jobId, archivedPath } = review;
  await markRestoreFailedOnce(desk, jobId, ROUND);
  const { formerCopies } = await withdrawCopiesOnce(desk, jobId);
  expect(formerCopies).toContainEqual({ path: archivedPath, fate: 'kept' });
  expect(inExchange(review)).toEqual([]);

  expect(await resumeLocalRestoreOnce(desk, jobId)).toMatchObject({ status: 'restoring' });
  const completed = await markRestoreCompletedOnce(desk, jobId, ROUND, { replacementCount: 1 });
  expect(completed).toMatchObject({ status: 'round_completed', completion: { replacementCount: 1 } });
  expect(inExchange(review)).toEqual([]);
  await expect(continueReviewOnce(desk, CALLER, { jobId })).rejects.toMatchObject({
    code: 'ARTIFACT_NOT_AVAILABLE',
  });
});

test('whoever calls off a batch learns of its copies, and leaves what has come back as it is', async () => {
  const { desk, jobId, job, release, submit } = await createReview({ files: ['甲.docx', '乙.docx'] });
  const [restored, other] = (await job()).childJobIds as [string, string];
  for (const id of [restored, other]) await release(id);
  await submit(restored);
  await markRestoreCompletedOnce(desk, restored, ROUND, { replacementCount: 1 });
  const before = await job(restored);
  const { documents } = await cancelOnce(desk, jobId);
  expect(await job(restored)).toEqual(before);
  expect((await job(other)).state).toBe('cancelled_by_user');
  expect(existsSync(before.artifact!.exchangePath)).toBe(true);
  expect(filesBelow(desk.exchangeFolder(other))).toEqual([]);
  const { originalOutputPath: path } = (await job(other)).sanitizedExports!;
  expect(documents?.[1]?.formerCopies).toContainEqual({ path, fate: 'kept' });
});

test('once a restored file exists, it can only be confirmed', async () => {
  const { desk, jobId, job } = await answeredReview();
  const inputPath = (await job()).rounds[0]!.restoreInputPath!;
  const input = await readFile(inputPath);
  await writeFile(inputPath, 'changed');
  await expect(markRestoreCompletedOnce(desk, jobId, ROUND, { replacementCount: 7 })).rejects.toMatchObject({
    code: 'RESTORE_CONFIRMATION_PENDING',
  });
  expect(await waitForRestoreCompletion(desk, CALLER, { jobId })).toMatchObject({
    status: 'restore_failed',
    retry: false,
    nextAction: 'retry_confirmation_locally_in_morvek',
  });
  for (const again of [
    retryRestoreOnce(desk, jobId, ROUND),
    requestRestoreOnce(desk, CALLER, { jobId, roundId: ROUND }),
  ]) {
    await expect(again).rejects.toMatchObject({ code: 'RESTORE_CONFIRMATION_PENDING' });
  }
  await expect(changeRestoreDirectoryOnce(desk, jobId, '/新目录')).rejects.toMatchObject({
    code: 'INVALID_STATE',
  });
  await writeFile(inputPath, input);
  expect(await retryRestoreConfirmation(desk, jobId)).toMatchObject({
    status: 'round_completed',
    completion: { replacementCount: 7 },
  });
});

test('a failed restore can be tried again, with what was accepted and in another folder', async () => {
  const { desk, folder, jobId, job, announced, archivedPath } = await answeredReview();
  await expect(markRestoreFailedOnce(desk, jobId)).rejects.toMatchObject({ code: 'RESTORE_NOT_APPROVED' });
  expect(await markRestoreFailedOnce(desk, jobId, ROUND)).toMatchObject({ status: 'restore_failed' });
  expect(await waitForRestoreCompletion(desk, CALLER, { jobId })).toMatchObject({
    nextAction: 'retry_locally_in_morvek',
  });
  for (const open of ['成果', join(folder, '脱敏文件', '成果'), desk.exchangeFolder(jobId)]) {
    await expect(changeRestoreDirectoryOnce(desk, jobId, open)).rejects.toMatchObject({
      code: 'INVALID_OUTPUT_DIRECTORY',
    });
  }
  const chosen = join(folder, '另选');
  await changeRestoreDirectoryOnce(desk, jobId, chosen);
  expect(await resumeLocalRestoreOnce(desk, jobId)).toMatchObject({
    status: 'restoring',
    pendingRestore: { restoredOutputDir: chosen },
  });
  expect(announced.at(-1)?.status).toBe('restoring');

  await markRestoreFailedOnce(desk, jobId, ROUND);
  // Also by the assistant, when the user tells it to.
  expect(await requestRestoreOnce(desk, CALLER, { jobId, roundId: ROUND })).toMatchObject({
    status: 'restoring',
  });
  await markRestoreFailedOnce(desk, jobId, ROUND);
  const again = await startLocalRestore(desk, CALLER, { sourcePath: archivedPath });
  expect(again).toMatchObject({ jobId, status: 'restoring' });
  await markRestoreFailedOnce(desk, jobId, ROUND);
  await writeFile((await job()).rounds[0]!.restoreInputPath!, 'changed');
  await expect(retryRestoreOnce(desk, jobId, ROUND)).rejects.toMatchObject({ code: 'HASH_MISMATCH' });
});

test('an assistant can have its saved result restored later, but only that', async () => {
  const { desk, folder, jobId, archivedPath, write } = await answeredReview({ taskMode: 'ai_process' });
  const restore = (args: object) => startLocalRestore(desk, CALLER, args);
  const other = await write('别的.docx', 'other');
  // Whether the file exists or not.
  for (const sourcePath of [other, join(folder, '无.docx')])
    await expect(restore({ jobId, sourcePath })).rejects.toMatchObject({ code: 'HASH_MISMATCH' });
  await expect(restore({ jobId, roundId: 'mvr_0002' })).rejects.toMatchObject({ code: 'RESULT_NOT_VALID' });
  await expect(restore({ restoredOutputDir: join(folder, '交给助手') })).rejects.toMatchObject({
    code: 'OUTPUT_DIRECTORY_OVERRIDE_NOT_AUTHORIZED',
  });
  expect(await restore({ sourcePath: other })).toMatchObject({ workflow: 'standalone_restore' });
  expect(await restore({ sourcePath: archivedPath })).toMatchObject({ jobId, status: 'restoring' });
  expect(await requestRestoreOnce(desk, CALLER, { jobId, roundId: ROUND })).not.toHaveProperty('message');
});

test('without the consent of the user nothing is restored', async () => {
  const flags = { allowRestorePath: false, autoRestoreAfterValidation: false };
  const { desk, jobId, job } = await answeredReview({ flags });
  await expect(requestRestoreOnce(desk, CALLER, { jobId, roundId: ROUND })).rejects.toMatchObject({
    code: 'RESTORE_NOT_APPROVED',
  });
  expect((await job()).state).toBe('validating_ai_result');
  expect(await restoreSavedTaskOnce(desk, jobId)).toMatchObject({ status: 'restoring' });
});

test('a document without a review before it is restored and confirmed on its own', async () => {
  const { desk, write } = await createReview();
  const sourcePath = await write('还原稿.docx', 'a');
  const { jobId } = await startLocalRestore(desk, CALLER, { sourcePath });
  await authorizeOnce(desk, jobId, GRANTED, true);
  await markRestoreFailedOnce(desk, jobId);
  expect(await resumeLocalRestoreOnce(desk, jobId)).toMatchObject({ status: 'waiting_for_restore_approval' });
  const view = await markStandaloneRestoreCompletedOnce(desk, jobId, { replacementCount: 2 });
  expect(view).toMatchObject({ status: 'round_completed', completion: { replacementCount: 2 } });
  expect(JSON.stringify(view)).not.toContain(sourcePath);
});

test('a failed batch starts again with the documents that failed', async () => {
  const files = ['甲.docx', '乙.docx'];
  const { desk, jobId, job, release, sourcePaths } = await createReview({ files });
  const [first, second] = (await job()).childJobIds!;
  await release(first);
  await failOnce(desk, second!, 'EXPORT_FAILED');
  const listed = (await listPendingForRenderer(desk)).map((view) => view.jobId);
  expect(listed).toEqual([second, jobId]);
  await failOnce(desk, jobId, 'EXPORT_FAILED');
  const view = await restartPreparationOnce(desk, jobId);
  expect(view).toMatchObject({
    status: 'waiting_for_session_authorization',
    sourceRequest: { paths: [sourcePaths[1]] },
    redactionOptions: { useProfileModeDefault: true },
  });
  // The assistant goes on with the id that it has, also after the next failure.
  await failOnce(desk, view.jobId, 'IMPORT_FAILED');
  const last = await restartPreparationOnce(desk, view.jobId);
  expect((await desk.owned(CALLER, jobId)).jobId).toBe(last.jobId);
});
