import { readFile, writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { CALLER } from '#tests/helpers/ai-jobs.ts';
import { createReview, MASKED_TEXT, TABLE } from '#tests/helpers/ai-reviews.ts';
import { AiCollabService } from '../ai-collab-service.ts';
import { cancelOnce, failOnce, holdRecognitionOnce, recordStatisticsOnce } from '../page-updates.ts';
import { finishBatchExportOnce } from '../release/batch-export.ts';
import { prepareExportOnce } from '../release/prepared-export.ts';
import { releaseExportOnce } from '../release/release-export.ts';
import { allocateSlotOnce } from '../results/result-slots.ts';
import { submitResultOnce } from '../results/submit-result.ts';
import { getArtifactOnce } from './deliver-artifact.ts';
import { waitForReviewDelivery } from './wait-for-delivery.ts';

const REPORT = { resultKind: 'derived_report' };

/** Three documents delivered one by one, the last only as a picture. */
async function deliveredBatch() {
  const review = await createReview({ files: ['甲.docx', '乙.csv', '丙.pdf'] });
  const { desk, jobId, job, release, exportFile } = review;
  const [first, second, third] = (await job()).childJobIds as [string, string, string];
  await release(first);
  await recordStatisticsOnce(desk, second, { entityCount: 1 });
  await release(second, '姓名,金额\n【姓名002】,1\n');
  await recordStatisticsOnce(desk, third, { entityCount: 1 });
  const { visualFallbackOutputPath: exportPath = '' } = await prepareExportOnce(desk, third);
  await exportFile(third, exportPath, '');
  const fallback = { exportPath, safeName: '', mappingPath: TABLE, visualFallback: true };
  await releaseExportOnce(desk, third, fallback);
  await finishBatchExportOnce(desk, jobId);
  return {
    ...review,
    first,
    third,
    get: (params: object) => getArtifactOnce(desk, CALLER, { jobId, ...params }),
  };
}

test('one report answers all documents of a batch, and follows them when they are delivered again', async () => {
  const { desk, jobId, job, release, first, third, get } = await deliveredBatch();
  await expect(get({})).rejects.toMatchObject({ code: 'ARTIFACT_NOT_AVAILABLE' });

  const report = await get(REPORT);
  const picture = (await job(third)).artifact!.artifactId;
  const text = await readFile(report.exchangePath!, 'utf8');
  expect(text.split('\n\n---\n\n')).toEqual([
    expect.stringContaining(MASKED_TEXT),
    expect.stringContaining('| 【姓名002】 |'),
    `## 文档 3\n\n本文件 Markdown 未能交付，请完整审查 attachments 中的假名附件 ${picture}。`,
  ]);
  expect(report.attachments?.map(({ artifactId }) => artifactId)).toEqual([picture]);

  const { artifactId } = report;
  const slot = await allocateSlotOnce(desk, CALLER, { jobId, artifactId, ...REPORT });
  await writeFile(slot.slotPath, 'an old report');
  await release(first, '甲方【姓名002】');
  for (const path of [report.exchangePath!, slot.slotPath])
    await expect(readFile(path)).rejects.toMatchObject({ code: 'ENOENT' });
  await expect(submitResultOnce(desk, CALLER, slot)).rejects.toMatchObject({ code: 'STALE_ARTIFACT' });
  await finishBatchExportOnce(desk, jobId);
  await expect(get(REPORT)).rejects.toMatchObject({ code: 'STALE_ARTIFACT' });
  const rebuilt = await get({ ...REPORT, replaceSlotId: slot.slotId });
  expect(await readFile(rebuilt.exchangePath!, 'utf8')).toContain('甲方【姓名002】');
  await expect(get({ artifactId })).rejects.toMatchObject({ code: 'ARTIFACT_MISMATCH' });

  await writeFile(rebuilt.attachments![0]!.exchangePath!, '%PDF-changed');
  await expect(get(REPORT)).rejects.toMatchObject({ code: 'HASH_MISMATCH' });
});

test('a report is not built over documents that no common table leads back', async () => {
  const { desk, first, job, get } = await deliveredBatch();
  await desk.save({ ...(await job(first)), mappingPath: '/假名表/另一批.zir' });
  await expect(get(REPORT)).rejects.toMatchObject({ code: 'INVALID_MAPPING' });
  await desk.save({ ...(await job(first)), state: 'waiting_for_human_review' });
  await expect(get(REPORT)).rejects.toMatchObject({ code: 'BATCH_EXPORT_INCOMPLETE' });
});

test('a report that cannot be written leaves the batch as it was', async () => {
  const { desk, job, get } = await deliveredBatch();
  const { updatedAt: _, ...before } = await job();
  desk.exchangeFolder = () => '/dev/null/x';
  await expect(get(REPORT)).rejects.toMatchObject({ code: 'ENOTDIR' });
  expect(await job()).toMatchObject(before);
});

test('a waiting assistant is told what to do and what to say', async () => {
  const { desk, jobId, job, release } = await createReview({ executionMode: 'human_review' });
  const wait = (params: object = {}) => waitForReviewDelivery(desk, CALLER, { jobId, ...params });
  expect(await wait()).toMatchObject({
    nextAction: 'wait_for_user_review_in_morvek',
    wait: { timedOut: true, retry: true },
  });

  await recordStatisticsOnce(desk, jobId, {
    entityCount: 10,
    lowConfidenceCount: 4,
    unknownConfidenceCount: 1,
  });
  const news = await wait({ waitSeconds: 45 });
  expect(news).toMatchObject({ wait: { timedOut: false, retry: true }, humanReviewRecommended: true });
  expect(news.userMessage).toBe(
    'Tavrin已完成 1 份文档的软件内识别，共识别 10 处敏感实体，其中 4 处低置信实体。另有 1 处实体无法判断置信度。尚未完成人工复核，需在Tavrin内完成后才能交付。Tavrin已打开统一脱敏审查界面（QAV）。当前为人工审查模式：完成复核并导出后，AI 才会继续；退出不视为完成复核。',
  );

  await holdRecognitionOnce(desk, jobId, { reason: 'user_is_asked' });
  expect((await wait({ waitSeconds: 45 })).userMessage).toContain('弹出的提示');
  await holdRecognitionOnce(desk, jobId, { waitedMs: 1200, imageLike: true, pageCount: 3 });
  const { updatedAt } = await job();
  const held = await wait({ afterUpdatedAt: updatedAt });
  expect(held.wait).toEqual({ timedOut: true, retry: true });
  expect(held.userMessage).toContain('已等待约 2 秒，含图片型文档，共 3 页');

  const delivered = wait({ waitSeconds: 45, afterUpdatedAt: updatedAt });
  await release();
  expect(await delivered).toMatchObject({
    status: 'sanitized_artifact_ready',
    nextAction: 'receive_sanitized_document',
  });
  const openPoints = ['2 张图片未经检查', '部分必遮内容未识别'];
  await recordStatisticsOnce(desk, jobId, { entityCount: 10, openPoints, leftReadable: 3 });
  expect((await wait()).userMessage).toContain(
    '需人工核查：2 张图片未经检查；部分必遮内容未识别。另有 3 处由用户选择保留原文。',
  );
  await failOnce(desk, jobId, 'RECOGNITION_BACKEND_NOT_READY');
  expect(await wait()).toMatchObject({
    nextAction: 'report_failed_documents',
    wait: { timedOut: false, retry: false },
    failedDocumentCount: 1,
    userMessage: expect.stringContaining('识别引擎尚未就绪'),
  });
  await failOnce(desk, jobId, 'SETTINGS_NOT_AVAILABLE');
  expect(await wait()).toMatchObject({ instructions: expect.stringContaining('start_morvek_redaction') });
  // A no is no failure, which somebody would look for or try again.
  await cancelOnce(desk, jobId);
  expect(await wait()).toMatchObject({
    wait: { timedOut: false, retry: false },
    userMessage: expect.stringContaining('拒绝或取消'),
  });
});

test.each([
  ['waiting_for_human_review', 'waiting_for_human_review'],
  ['building_sanitized_artifact', 'waiting_for_human_review'],
  ['restoring', 'restore_failed'],
] as const)(
  'after a crash in %s the page learns of the job from the assistant that waits for it',
  async (state, after) => {
    const { desk, jobId, job } = await createReview();
    await desk.save({ ...(await job()), state });
    const shown: AiCollabJobView[] = [];
    const { store, root, dependencies } = desk;
    const restarted = new AiCollabService({
      store,
      root,
      dependencies,
      onJobChanged: (view) => shown.push(view),
    });
    await restarted.recoverInterruptedRestores();
    expect(shown).toEqual([]);
    for (let asked = 0; asked < 2; asked++) await restarted.waitForReviewDelivery(CALLER, { jobId });
    expect(shown).toMatchObject([{ jobId, status: after, sourceRequest: { count: 1 } }]);
  },
);
