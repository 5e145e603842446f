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
import { preparedExport, RELEASABLE_STATES } from './prepared-export.ts';
import { hasReceipt } from './release-export.ts';
import { protectedTablePath } from './table-tokens.ts';
import { type ReleaseBinding, releaseBuffer, verifyArtifact, withdrawArtifact } from './write-artifact.ts';

type Released = AiCollabJob & { artifact: AiCollabArtifact };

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

  const delivered = children.filter((child): child is Released => child.state !== 'failed');
  const isCombined = job.redactionOptions?.batchResultMode === 'combined';
  let formerCopies: AiFormerCopy[] | undefined;
  if (isCombined && delivered.length > 0) {
    formerCopies = await releaseCombined(desk, job, delivered, projectMappingPath);
  } else if (!isCombined || !job.artifact) {
    const isReady = delivered.some(({ state }) => state === 'sanitized_artifact_ready');
    job.state = isReady ? 'sanitized_artifact_ready' : delivered.length > 0 ? 'completed' : 'failed';
    // A report over the batch tells what its documents told before they were corrected.
    const formerReport = job.artifact;
    delete job.artifact;
    await desk.save(job);
    if (formerReport) await withdrawArtifact(formerReport);
  }
  const view = await desk.projectWithDocuments(job, { renderer: true });
  return { ...view, ...(formerCopies && { formerCopies }) };
}

async function releaseCombined(
  desk: JobDesk,
  job: AiCollabJob,
  documents: readonly Released[],
  projectMappingPath: string | undefined,
): Promise<AiFormerCopy[] | undefined> {
  const tokens = new Set<string>();
  const attachments: AiCollabArtifact[] = [];
  async function* texts(): AsyncGenerator<string> {
    for (const document of documents) {
      const approved = document.approvedTokens ?? [];
      if (isVisualArtifact(document.artifact)) {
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
  if (job.artifact?.sha256 === sha256(bytes)) return undefined;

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
    binding.reportSources = documents.map(({ jobId, artifact }) => ({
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
