// A result slot is a new file place for one result of the assistant, bound to the document that it answers.
import { join } from 'node:path';
import {
  AI_COLLAB_EXCHANGE_MAX_BYTES,
  type AiCollabJob,
  type AiCollabRound,
} from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { isVisualArtifact, resultFormatFor } from '#main/aicollab/jobs/job-views.ts';
import { newSlotId, nextRoundId } from '#main/aicollab/jobs/new-ids.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import type { AiResultFormat, AiResultKind } from '#shared/aicollab/job-view.ts';
import { fieldsOf, isOneOf } from '#shared/unknown-values.ts';
import type { JobDesk } from '../job-desk.ts';
import { makeExchangeFolder } from '../release/exchange-area.ts';

export interface ResultSlot {
  jobId: string;
  roundId: string;
  slotId: string;
  slotPath: string;
  resultKind: AiResultKind;
  maxSizeBytes: number;
}

type Binding = Required<Pick<AiCollabRound, 'outputFormat' | 'resultKind' | 'sourceArtifactId'>>;

export async function allocateSlotOnce(
  desk: JobDesk,
  caller: AiCollabCaller,
  params: unknown,
): Promise<ResultSlot> {
  const { jobId, artifactId, outputFormat, resultKind, replaceSlotId } = fieldsOf(params);
  const job = await desk.owned(caller, jobId);
  const wanted = wantedResult(job, outputFormat, resultKind);
  const round = job.rounds.at(-1);
  const isReplacing = replaceSlotId !== undefined;
  const currentId = job.artifact?.artifactId;

  if (round && currentId !== undefined && currentId === artifactId) {
    const isOpen = isOneOf(job.state, ['analyzing_by_ai', 'ai_result_rejected'] as const);
    if (isReplacing && (isOpen || job.state === 'sanitized_artifact_ready')) {
      if (replaceSlotId !== round.slotId || round.submittedSha256 || round.validation) {
        throw new AiCollabError('SLOT_REPLACEMENT_NOT_ALLOWED', '仅可重新选择当前尚未提交的结果槽');
      }
      Object.assign(round, await newSlot(desk, job, { ...wanted, sourceArtifactId: currentId }));
      return openRound(desk, job, round);
    }
    if (isOpen && round.sourceArtifactId === currentId) {
      assertSameBinding(job, round, wanted);
      return slotAnswer(job, round);
    }
  }
  if (isReplacing) throw new AiCollabError('SLOT_REPLACEMENT_NOT_ALLOWED', '当前没有可重新选择的结果槽');
  if (job.state !== 'sanitized_artifact_ready' || currentId === undefined || currentId !== artifactId) {
    throw new AiCollabError('INVALID_ARTIFACT', '来源交换件尚未批准或编号不匹配');
  }
  const roundId = nextRoundId(job);
  const opened = { roundId, ...(await newSlot(desk, job, { ...wanted, sourceArtifactId: currentId })) };
  job.rounds.push(opened);
  return openRound(desk, job, opened);
}

function wantedResult(
  job: AiCollabJob,
  outputFormat: unknown = resultFormatFor(job.artifact),
  resultKind: unknown = isVisualArtifact(job.artifact) ? 'derived_report' : 'reviewed_document',
): Omit<Binding, 'sourceArtifactId'> {
  if (isVisualArtifact(job.artifact) && resultKind !== 'derived_report') {
    throw new AiCollabError(
      'VISUAL_REPORT_REQUIRED',
      '请基于假名视觉稿生成 DOCX 或 MD 审查成果，使用 derived_report；不直接修改或还原 PDF/图片',
    );
  }
  if (!isOneOf<AiResultFormat>(outputFormat, ['docx', 'md', 'xlsx', 'csv'])) {
    throw new AiCollabError('UNSUPPORTED_FORMAT', '返回稿支持 DOCX、Markdown、XLSX 或 CSV');
  }
  if (!isOneOf<AiResultKind>(resultKind, ['reviewed_document', 'derived_report'])) {
    throw new AiCollabError('INVALID_ARGUMENTS', '结果类型无效');
  }
  if (job.reportSources && resultKind !== 'derived_report') {
    throw new AiCollabError('INVALID_ARGUMENTS', '综合报告输入仅可提交 derived_report');
  }
  return { outputFormat, resultKind };
}

async function newSlot(
  desk: JobDesk,
  { jobId }: AiCollabJob,
  binding: Binding,
): Promise<Omit<AiCollabRound, 'roundId'>> {
  const { outputFormat, resultKind } = binding;
  const slotId = newSlotId();
  const folder = await makeExchangeFolder(desk, jobId, 'results', slotId);
  const title = resultKind === 'derived_report' ? '审查报告' : '待审查合同_修订稿';
  return {
    slotId,
    slotPath: join(folder, `result.${outputFormat}`),
    suggestedName: `${title}.${outputFormat}`,
    ...binding,
  };
}

async function openRound(desk: JobDesk, job: AiCollabJob, round: AiCollabRound): Promise<ResultSlot> {
  job.state = 'analyzing_by_ai';
  await desk.save(job);
  return slotAnswer(job, round);
}

function assertSameBinding(
  job: AiCollabJob,
  round: AiCollabRound,
  wanted: Pick<Binding, 'outputFormat' | 'resultKind'>,
): void {
  if ((round.outputFormat ?? job.artifact?.format) !== wanted.outputFormat) {
    throw new AiCollabError(
      'OUTPUT_FORMAT_ALREADY_BOUND',
      '本轮结果槽已绑定格式；尚未提交时可重新 receive_sanitized_document，传入 replace_slot_id 和所需格式',
    );
  }
  if (kindOf(round) !== wanted.resultKind) {
    throw new AiCollabError(
      'RESULT_KIND_ALREADY_BOUND',
      '本轮结果槽已绑定用途；尚未提交时可重新 receive_sanitized_document，传入 replace_slot_id 和所需用途',
    );
  }
}

function kindOf({ resultKind = 'reviewed_document' }: AiCollabRound): AiResultKind {
  return resultKind;
}

function slotAnswer({ jobId }: AiCollabJob, round: AiCollabRound): ResultSlot {
  const { roundId, slotId, slotPath } = round;
  return {
    jobId,
    roundId,
    slotId,
    slotPath,
    resultKind: kindOf(round),
    maxSizeBytes: AI_COLLAB_EXCHANGE_MAX_BYTES,
  };
}
