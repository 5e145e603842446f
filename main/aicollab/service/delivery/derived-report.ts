// One text over all delivered documents of a batch, from which an assistant writes one report. It is made on request,
// and made anew when the user has delivered a document again meanwhile.

import { extractDocxText } from '#main/aicollab/jobs/docx-text.ts';
import type { AiCollabArtifact, AiCollabJob } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { isVisualArtifact } from '#main/aicollab/jobs/job-views.ts';
import { countTokensIn } from '#main/aicollab/jobs/token-counts.ts';
import { tableMarkdown } from '#main/tables/output/markdown-table.ts';
import { openTablePackage } from '#main/tables/table-package.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import type { JobDesk } from '../job-desk.ts';
import { attachmentNotice, combineDocuments } from '../release/combined-text.ts';
import { tokensOfTable } from '../release/table-tokens.ts';
import { releaseBuffer, verifyArtifact } from '../release/write-artifact.ts';

const TOO_LARGE = '综合报告输入超过安全大小，请分批处理';
const DELIVERED_STATES = [
  'sanitized_artifact_ready',
  'analyzing_by_ai',
  'ai_result_rejected',
  'round_completed',
  'completed',
] as const;

type Delivered = AiCollabJob & { artifact: AiCollabArtifact };

function isDelivered(job: AiCollabJob): job is Delivered {
  return job.artifact !== undefined && isOneOf(job.state, DELIVERED_STATES);
}

/** Takes the report from the job when a document behind it was delivered again. The job isn't saved yet. */
export async function dropStaleReport(
  desk: JobDesk,
  caller: AiCollabCaller,
  job: AiCollabJob,
  replaceSlotId: unknown,
): Promise<void> {
  const sources = job.reportSources ?? [];
  const current = await Promise.all(sources.map(({ jobId }) => desk.owned(caller, jobId)));
  if (sources.every(({ artifactId }, index) => current[index]!.artifact?.artifactId === artifactId)) return;
  const round = job.rounds.at(-1);
  if (!round || round.slotId !== replaceSlotId || round.submittedSha256 || round.validation) {
    throw new AiCollabError(
      'STALE_ARTIFACT',
      '综合报告输入已变化；尚未提交时请传入 replace_slot_id 重新领取',
    );
  }
  await desk.clearExchange(job);
  delete job.artifact;
  job.state = 'sanitized_artifact_ready';
}

export async function buildDerivedReport(
  desk: JobDesk,
  caller: AiCollabCaller,
  job: AiCollabJob,
): Promise<void> {
  const { unifiedPseudonyms, taskMode } = job.redactionOptions ?? {};
  const isReady =
    taskMode !== 'redact_only' && isOneOf(job.state, ['sanitized_artifact_ready', 'completed'] as const);
  if (!unifiedPseudonyms || !isReady) {
    throw new AiCollabError('BATCH_REPORT_NOT_READY', '综合报告须使用已交付且统一假名的原批次');
  }
  const children = await settledDocuments(desk, caller, job);
  const documents = children.filter(isDelivered);
  const tablePath = commonTable(documents);
  const tokens = await tokensOfTable(desk, tablePath, { tooMany: '项目假名表的 Token 数量超出上限' });
  const known = new Set(tokens);
  if (!documents.every(({ approvedTokens = [] }) => approvedTokens.every((token) => known.has(token)))) {
    throw new AiCollabError('INVALID_MAPPING', '项目假名表未覆盖全部综合报告输入');
  }
  async function* texts(): AsyncGenerator<string | undefined> {
    for (const child of children) {
      if (!isDelivered(child)) {
        yield undefined;
        continue;
      }
      const { artifact } = child;
      const bytes = await verifyArtifact(artifact);
      yield isVisualArtifact(artifact)
        ? attachmentNotice(artifact.artifactId)
        : await textOf(artifact.format, bytes);
    }
  }
  const bytes = await combineDocuments(texts(), TOO_LARGE);
  const tokenCounts = await countTokensIn('md', bytes, tokens);

  const attachments = documents.map(({ artifact }) => artifact).filter(isVisualArtifact);
  const extras = { attachments, fallbackReason: 'markdown_unavailable' } as const;
  const before = await desk.store.get(job.jobId);
  const reportSources = documents.map(({ jobId, artifact }) => ({ jobId, artifactId: artifact.artifactId }));
  try {
    const name = '综合报告_假名输入.md';
    const attached = attachments.length > 0 ? extras : {};
    await releaseBuffer(desk, job, name, bytes, tokenCounts, attached, {
      mappingPath: tablePath,
      reportSources,
    });
  } catch (error) {
    // No page waits here that could report the failure, and a half-built batch could never be asked again.
    if (before) await desk.save(before).catch(() => undefined);
    throw error;
  }
}

async function settledDocuments(
  desk: JobDesk,
  caller: AiCollabCaller,
  job: AiCollabJob,
): Promise<AiCollabJob[]> {
  const children = await Promise.all((job.childJobIds ?? []).map((id) => desk.owned(caller, id)));
  const isOpen = (child: AiCollabJob) =>
    !isDelivered(child) && !isOneOf(child.state, ['failed', 'cancelled_by_user'] as const);
  if (!children.some(isDelivered) || children.some(isOpen)) {
    throw new AiCollabError('BATCH_EXPORT_INCOMPLETE', '请先等待本批文档全部交付');
  }
  return children;
}

function commonTable(documents: readonly Delivered[]): string {
  const restorable = documents.filter(({ artifact }) => artifact.restorable);
  const [path, ...others] = new Set(restorable.map(({ mappingPath }) => mappingPath));
  if (path && others.length === 0) return path;
  throw new AiCollabError('INVALID_MAPPING', '本批未绑定同一受保护项目假名表，不能合并还原');
}

async function textOf(format: AiCollabArtifact['format'], bytes: Buffer): Promise<string> {
  if (format === 'docx') return extractDocxText(bytes);
  if (format === 'md') return bytes.toString('utf8');
  try {
    return tableMarkdown((await openTablePackage(`sanitized.${format}`, bytes)).book);
  } catch (cause) {
    // The application wrote this table itself: all that can be wrong with it is its size.
    throw new AiCollabError('COMBINED_TOO_LARGE', TOO_LARGE, { cause });
  }
}
