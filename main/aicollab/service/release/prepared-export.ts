// Where the page writes the masked copies that it then asks to be released.
import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { AiCollabJob } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { AI_COLLAB_VISUAL_EXTENSIONS } from '#main/aicollab/jobs/job-views.ts';
import type { AiCollabPreparedExport } from '#shared/aicollab/job-view.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { factsOf, type JobDesk } from '../job-desk.ts';
import { makeExchangeFolder } from './exchange-area.ts';

/** A document may be released again until a result for it was accepted, and for a next round once that is restored. */
export const RELEASABLE_STATES = [
  'waiting_for_human_review',
  'sanitized_artifact_ready',
  'analyzing_by_ai',
  'ai_result_rejected',
  'round_completed',
] as const;

export async function releasableJob(desk: JobDesk, jobId: string): Promise<AiCollabJob> {
  const job = await desk.store.get(jobId);
  if (!job) throw new AiCollabError('JOB_NOT_AVAILABLE', '任务不存在');
  if (!isOneOf(job.state, RELEASABLE_STATES)) {
    throw new AiCollabError('INVALID_STATE', '任务不在可交付的脱敏审查阶段');
  }
  return job;
}

export async function preparedExport(desk: JobDesk, job: AiCollabJob): Promise<AiCollabPreparedExport> {
  const sourceFormat = job.sourceFormat ?? '.docx';
  const formats = job.redactionOptions?.outputFormats;
  const wantsOriginal = formats?.includes('original') ?? true;
  const wantsMarkdown = formats?.includes('md') ?? false;
  const isTable = isOneOf(sourceFormat, ['.xlsx', '.csv']);

  const baseName = `待审查文档_${job.jobId.slice(-8)}_v${(job.artifactVersion ?? 0) + 1}`;
  const keepsFormat = sourceFormat === '.docx' || (isTable && wantsOriginal);
  const safeName = baseName + (keepsFormat ? sourceFormat : '.md');
  const isForUser =
    sourceFormat === '.docx'
      ? wantsOriginal
      : wantsMarkdown || (wantsOriginal && (isTable || sourceFormat === '.md'));

  const outputDir = (await desk.outputDirectoriesOf(job)).sanitizedOutputDir;
  const buildFolder = desk.exchangeFolder(job.jobId, 'build');
  const originalOutputPath = wantsOriginal ? join(outputDir, baseName + sourceFormat) : undefined;
  return {
    outputDir,
    outputPath: join(isForUser ? outputDir : buildFolder, safeName),
    safeName,
    reviewOutputPath: desk.reviewFile(job),
    ...(wantsMarkdown && { markdownOutputPath: join(outputDir, `${baseName}.md`) }),
    ...(originalOutputPath && { originalOutputPath }),
    ...(mayFallBackToPicture(job) && {
      visualFallbackOutputPath: originalOutputPath ?? join(buildFolder, baseName + sourceFormat),
    }),
  };
}

/** A picture can stand in for text only when it shows pseudonyms and the assistant is to work on it. */
function mayFallBackToPicture({ sourceFormat, redactionOptions }: AiCollabJob): boolean {
  return (
    isOneOf(sourceFormat, AI_COLLAB_VISUAL_EXTENSIONS) &&
    redactionOptions?.maskingMode === 'pseudonym' &&
    redactionOptions.taskMode !== 'redact_only' &&
    isOneOf(redactionOptions.advanced?.exportMode, [undefined, 'default_pseudonym', 'custom_pseudonym'])
  );
}

export async function prepareExportOnce(desk: JobDesk, jobId: string): Promise<AiCollabPreparedExport> {
  const job = await releasableJob(desk, jobId);
  desk.record({ stage: 'export', outcome: 'started', ...factsOf(job) });
  const places = await preparedExport(desk, job);
  const { outputDir, reviewOutputPath } = places;
  await makeExchangeFolder(desk, jobId, 'build');
  await mkdir(outputDir, { recursive: true });
  await mkdir(dirname(reviewOutputPath), { recursive: true });
  // What an earlier try left there must not pass for this one's result.
  await removeCopies(places);
  return places;
}

/** What was written but not released may still hold names, and lies where assistants read. */
export async function withdrawExport(desk: JobDesk, job: AiCollabJob): Promise<void> {
  await removeCopies(await preparedExport(desk, job));
}

async function removeCopies(places: AiCollabPreparedExport): Promise<void> {
  const { outputPath, originalOutputPath, markdownOutputPath, visualFallbackOutputPath } = places;
  for (const path of [outputPath, originalOutputPath, markdownOutputPath, visualFallbackOutputPath]) {
    if (path) await rm(path, { force: true }).catch(() => undefined);
  }
}
