import { writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import type { AiCollabJob } from '#main/aicollab/jobs/job.ts';
import { sha256 } from '#main/base/sha256.ts';
import type { AiCollabRedactionOptions } from '#shared/aicollab/redaction-options.ts';
import { CALLER, createTestDesk, GRANTED } from '#tests/helpers/ai-jobs.ts';
import { authorizeOnce } from './authorise.ts';
import { requestSessionResumeOnce } from './resume.ts';

const LATER = { ...CALLER, sessionId: '9'.repeat(32) };

async function deliveredJob(changes: Partial<AiCollabJob> = {}) {
  const bench = await createTestDesk();
  const exchangePath = await bench.write('ai-collab/exchange/稿.md', '【姓名001】');
  const job: AiCollabJob = {
    schemaVersion: 1,
    jobId: `mvj_${'a'.repeat(32)}`,
    purpose: 'contract_review',
    workflow: 'secure_review',
    scope: 'single',
    state: 'analyzing_by_ai',
    caller: CALLER,
    origin: CALLER.adapterId,
    rounds: [
      { roundId: 'mvr_0001', slotId: 's', slotPath: '', sourceArtifactId: 'a', suggestedName: 'a.md' },
    ],
    artifact: {
      artifactId: `mva_${'b'.repeat(32)}`,
      safeDisplayName: '稿.md',
      format: 'md',
      mimeType: 'text/markdown',
      sha256: sha256('【姓名001】'),
      sizeBytes: 1,
      exchangePath,
      restorable: true,
    },
    createdAt: '2026-01-01T00:00:00.000Z',
    updatedAt: '2026-01-01T00:00:00.000Z',
    ...changes,
  };
  await bench.desk.add([job]);
  return { ...bench, job, exchangePath };
}

test('after the consent the job belongs to the new conversation alone', async () => {
  const { desk, job, announced } = await deliveredJob({
    documentNames: ['合同.docx'],
    redactionOptions: { ruleSet: '张建国案', outputFormats: ['md'] } as AiCollabRedactionOptions,
  });
  const request = await requestSessionResumeOnce(desk, LATER, {});
  expect(announced.at(-1)).toMatchObject({ resumeRequested: true, documentNames: ['合同.docx'] });
  expect(JSON.stringify(request)).not.toMatch(/合同|张建国/);
  expect(await requestSessionResumeOnce(desk, LATER, { jobId: job.jobId })).toEqual(request);
  // Asking alone opens nothing.
  expect((await desk.owned(LATER, request.jobId)).artifact).toBeUndefined();

  const waiting = desk.waitForStates(LATER, request.jobId, 45, ['sanitized_artifact_ready']);
  const view = await authorizeOnce(desk, request.jobId, GRANTED, false);
  expect(view).toMatchObject({ jobId: job.jobId, status: 'sanitized_artifact_ready' });
  expect(await waiting).toMatchObject({ jobId: job.jobId });
  expect((await desk.owned(LATER, request.jobId)).jobId).toBe(job.jobId);
  await expect(desk.owned(CALLER, job.jobId)).rejects.toMatchObject({ code: 'JOB_NOT_AVAILABLE' });
  // The slot that nobody filled goes with the earlier conversation.
  expect((await desk.store.get(job.jobId))?.rounds).toEqual([]);
});

test('a delivered file that changed, or a running restore, changes nothing', async () => {
  const { desk, job, exchangePath } = await deliveredJob();
  const { jobId } = await requestSessionResumeOnce(desk, LATER, {});
  await expect(
    authorizeOnce(desk, jobId, { ...GRANTED, allowRestorePath: false }, false),
  ).rejects.toMatchObject({
    code: 'PATH_PERMISSION_REQUIRED',
  });
  await writeFile(exchangePath, '张三');
  await expect(authorizeOnce(desk, jobId, GRANTED, false)).rejects.toMatchObject({ code: 'HASH_MISMATCH' });
  expect((await desk.store.get(job.jobId))?.caller).toEqual(CALLER);
  await desk.save({ ...job, state: 'restoring' });
  await expect(authorizeOnce(desk, jobId, GRANTED, false)).rejects.toMatchObject({
    code: 'RESUME_NOT_AVAILABLE',
  });
});
