// The end of a batch's export: each document has been released or has failed, and the batch follows.
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import {
  AI_COLLAB_EXCHANGE_MAX_BYTES,
  type AiCollabArtifact,
  type AiCollabJob,
} from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { isVisualArtifact } from '#main/aicollab/jobs/job-views.ts';
import { countOccurrences, countTokensIn, presentTokens } from '#main/aicollab/jobs/token-counts.ts';
import { writeNewFile } from '#main/base/atomic-file.ts';
import { sha256 } from '#main/base/sha256.ts';
import type { AiCollabJobView, AiFormerCopy } from '#shared/aicollab/job-view.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import type { JobDesk } from '../job-desk.ts';
import { readRegularFile } from '../named-paths.ts';
import { attachmentNotice, combineDocuments } from './combined-text.ts';
import { findFormerCopies } from './former-copies.ts';
import { preparedExport, RELEASABLE_STATES } from './prepared-export.ts';
import { hasReceipt } from './release-export.ts';
import { protectedTablePath } from './table-tokens.ts';
import { type ReleaseBinding, releaseBuffer, verifyArtifact } from './write-artifact.ts';

type Released = AiCollabJob & { artifact: AiCollabArtifact };

/** Of the documents of a batch that is settled. */
const isReleased = (child: AiCollabJob): child is Released => child.state !== 'failed';

export async function finishBatchExportOnce(
  desk: JobDesk,
  jobId: string,
  projectMappingPath?: string,
): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  if (!job?.childJobIds?.length || !isOneOf(job.state, RELEASABLE_STATES)) {
    throw new AiCollabError('INVALID_STATE', '任务不在批量交付阶段');
  }
  const children = await desk.childrenOf(job);
  const areDone = children.every(({ state }) =>
    isOneOf(state, ['sanitized_artifact_ready', 'completed', 'failed'] as const),
  );
  if (!areDone || children.length < job.childJobIds.length) {
    throw new AiCollabError('BATCH_EXPORT_INCOMPLETE', '仍有文件未完成导出');
  }

  const delivered = children.filter(isReleased);
  const isCombined = job.redactionOptions?.batchResultMode === 'combined';
  let formerCopies: AiFormerCopy[] | undefined;
  if (isCombined && delivered.length > 0) {
    formerCopies = await releaseCombined(desk, job, children, projectMappingPath);
  } else {
    const isReady = delivered.some(({ state }) => state === 'sanitized_artifact_ready');
    job.state = isReady ? 'sanitized_artifact_ready' : delivered.length > 0 ? 'completed' : 'failed';
    // What a report over the batch told went with the copies of its documents.
    delete job.artifact;
    await desk.save(job);
    formerCopies = await findFormerCopies(desk, job);
  }
  const view = await desk.projectWithDocuments(job, { renderer: true });
  return { ...view, ...(formerCopies && { formerCopies }) };
}

async function releaseCombined(
  desk: JobDesk,
  job: AiCollabJob,
  children: readonly AiCollabJob[],
  projectMappingPath: string | undefined,
): Promise<AiFormerCopy[] | undefined> {
  const tokens = new Set<string>();
  const attachments: AiCollabArtifact[] = [];
  async function* texts(): AsyncGenerator<string | undefined> {
    for (const document of children) {
      const approved = document.approvedTokens ?? [];
      if (!isReleased(document)) yield undefined;
      else if (isVisualArtifact(document.artifact)) {
        await verifyArtifact(document.artifact);
        attachments.push(document.artifact);
        for (const token of approved) tokens.add(token);
        yield attachmentNotice(document.artifact.artifactId);
      } else {
        const text = await readMarkdownCopy(desk, document);
        const present = presentTokens(await countOccurrences(text, approved));
        for (const token of Object.keys(present)) tokens.add(token);
        yield text;
      }
    }
  }
  const bytes = await combineDocuments(texts(), '合并稿超过安全大小，请分批处理');
  // Only what the user has corrected since makes a new version.
  const { artifact } = job;
  const isThere = () => artifact && verifyArtifact(artifact).catch(() => undefined);
  if (artifact?.sha256 === sha256(bytes) && (await isThere())) return undefined;

  const binding: ReleaseBinding = { mappingPath: undefined };
  if (tokens.size > 0) {
    const tablePath = protectedTablePath(projectMappingPath, '合并还原须绑定本批受保护项目假名表');
    const known = new Set(await desk.dependencies.readApprovedTokens(tablePath));
    if (![...tokens].every((token) => known.has(token))) {
      throw new AiCollabError('INVALID_MAPPING', '项目假名表未覆盖全部合并输入 Token');
    }
    binding.mappingPath = tablePath;
  }

  job.sourceFormat = '.md';
  const { outputPath, safeName } = await preparedExport(desk, job);
  await mkdir(dirname(outputPath), { recursive: true });
  await writeNewFile(outputPath, bytes);
  binding.sanitizedExports = { markdownOutputPath: outputPath };
  binding.copyHashes = { [outputPath]: sha256(bytes) };
  if (attachments.length > 0) {
    binding.reportSources = children.filter(isReleased).map(({ jobId, artifact }) => ({
      jobId,
      artifactId: artifact.artifactId,
    }));
  }
  const extras = { attachments, fallbackReason: 'markdown_unavailable' } as const;
  const tokenCounts = await countTokensIn('md', bytes, [...tokens]);
  const attached = attachments.length > 0 ? extras : {};
  return (await releaseBuffer(desk, job, safeName, bytes, tokenCounts, attached, binding)).formerCopies;
}

async function readMarkdownCopy(desk: JobDesk, document: AiCollabJob): Promise<string> {
  const path = document.sanitizedExports?.markdownOutputPath;
  if (!path) throw new AiCollabError('COMBINED_EXPORT_INCOMPLETE', '合并前须完成每份脱敏 Markdown');
  const { bytes } = await readRegularFile(path, {
    extension: '.md',
    maxBytes: AI_COLLAB_EXCHANGE_MAX_BYTES,
    label: '合并脱敏稿',
  });
  if (!hasReceipt(desk, document, path, bytes)) {
    throw new AiCollabError('UNVERIFIED_EXPORT', '合并输入缺少成功脱敏凭据，不能合并');
  }
  return bytes.toString('utf8');
}
