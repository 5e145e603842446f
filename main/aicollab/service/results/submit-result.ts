// The assistant returns its work on a masked document. It is taken from the slot once: what was checked is what is
// kept for the user and what a restore will read.
import { dirname } from 'node:path';
import type { AiCollabJob, AiCollabRound } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { resultFormatFor, sanitizedResultOf } from '#main/aicollab/jobs/job-views.ts';
import { safeResultName } from '#main/aicollab/jobs/result-names.ts';
import { countTokensIn, sumOf } from '#main/aicollab/jobs/token-counts.ts';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { sha256 } from '#main/base/sha256.ts';
import { hasImportedFile } from '#main/office/reading/main-part.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import { type AiCollabJobState, STATES_WITH_RESULT } from '#shared/aicollab/job-states.ts';
import type { AiCollabJobView, AiResultFormat, AiResultValidation } from '#shared/aicollab/job-view.ts';
import { codeOf } from '#shared/errors.ts';
import { type Fields, fieldsOf, isOneOf } from '#shared/unknown-values.ts';
import type { JobDesk } from '../job-desk.ts';
import { assertNotLinked } from '../release/exchange-area.ts';
import { tokensOfTable } from '../release/table-tokens.ts';
import { verifyArtifact } from '../release/write-artifact.ts';
import { freezeRestoreInput, readResult } from '../restore/restore-input.ts';
import { archiveSanitizedResult } from './archive-result.ts';
import { checkSubmittedMatter } from './own-matter.ts';
import { readWorkspaceResult } from './workspace-result.ts';

/**
 * Takes in the file an assistant returns for the latest round of a job. A first submission passes
 * the check of ids, artifact and state, settles its bytes in the slot, and is then hashed,
 * counted, archived and, where there is a mapping, frozen for a restore. The results are written
 * onto the shared job and round records, and the save comes after all of these steps. A repeat
 * after acceptance branches off early and is answered from the stored round. Both ways end in one
 * response, built from job and round alone.
 */
export interface ResultSubmission extends AiResultValidation {
  jobId: string;
  roundId: string;
  suggestedName: string;
  status: AiCollabJobState;
  restorationStarted: boolean;
  nextAction?: string;
  userConfirmationRequired: false;
  saveLocationPromptRequired: false;
  sanitizedResult?: AiCollabJobView['sanitizedResult'];
  restorationAvailable?: true;
  instructions?: string;
}

const TEXT_ELSEWHERE =
  '结果文件嵌有尚未并入正文的外部内容（altChunk），无法检查和还原。请把全部内容直接写入正文，重新生成 DOCX 后提交';
/**
 * States of a report's source job in which its document no longer counts as input, even if its
 * artifact id still matches.
 */
const WITHDRAWN_STATES = ['waiting_for_human_review', 'failed', 'cancelled_by_user'] as const;

/** What is to be done once a result was accepted. */
export const NEXT_ACTIONS: Partial<Record<AiCollabJobState, string>> = {
  round_completed: 'report_saved_result',
  completed: 'report_saved_result',
  restore_failed: 'retry_locally_in_morvek',
  restoring: 'check_restore_completion',
  validating_ai_result: 'open_morvek_restore',
  waiting_for_restore_approval: 'open_morvek_restore',
};

export async function submitResultOnce(
  desk: JobDesk,
  caller: AiCollabCaller,
  params: unknown,
): Promise<ResultSubmission> {
  const fields = fieldsOf(params);
  // The mere presence of the key is refused, even with an undefined value, and before any job is
  // looked up.
  if (Object.hasOwn(fields, 'restorePassword')) {
    throw new AiCollabError('INVALID_ARGUMENTS', '还原密码只可在Tavrin本机输入');
  }
  const job = await desk.owned(caller, fields.jobId);
  // Only the newest round takes results. A job without rounds gives undefined here and fails with
  // the same error as a wrong round or slot id.
  const round = job.rounds.at(-1);
  if (!round || round.roundId !== fields.roundId || round.slotId !== fields.slotId) {
    throw new AiCollabError('SLOT_NOT_AVAILABLE', '结果槽不匹配');
  }
  // This has to come before assertCurrent: an accepted job has left the two states that
  // assertCurrent allows, so a repeated call would end in INVALID_STATE instead of getting its
  // answer again.
  if (wasAccepted(job, round)) {
    const again = () => readSlot(desk, round, round.outputFormat ?? 'docx', '重复交稿');
    // A hash sent by the caller is compared as it is, without reading a file. Otherwise the
    // workspace file is hashed, and the slot is read only if no workspace file was named.
    const hash =
      fields.sha256 ?? sha256((await workspaceResult(desk, job, round, fields)) ?? (await again()));
    // The same content gets the same answer, with nothing archived or saved a second time.
    // Different content needs a new round, because the accepted version stays.
    if (hash === round.submittedSha256) return submissionResponse(job, round);
    throw new AiCollabError('HASH_MISMATCH', '本轮已接收其他版本；请开始下一轮审查后提交新稿');
  }
  await assertCurrent(desk, caller, job, round);

  const format = round.outputFormat ?? resultFormatFor(job.artifact);
  const label = `${caller.displayName} 结果文件`;
  // A file from the workspace is first copied into the slot, so that the steps below have one
  // place to read from, whichever way the result came.
  const delivered = await workspaceResult(desk, job, round, fields);
  if (delivered) {
    // Checked before writing, since a linked folder would send the write somewhere else. readSlot
    // checks again before it reads.
    await assertNotLinked(desk, dirname(round.slotPath));
    await replaceFileAtomically(round.slotPath, delivered);
  }
  // Hash, token count, archive and restore input all use this one buffer, so a later write to the
  // slot can't make them differ. Only the missing file is renamed to RESULT_MISSING; other errors
  // pass unchanged.
  const bytes = await readSlot(desk, round, format, label).catch((error) => {
    if (codeOf(error) !== 'SOURCE_NOT_FOUND') throw error;
    throw new AiCollabError('RESULT_MISSING', '结果槽中没有 DOCX');
  });
  const hash = sha256(bytes);
  // The hash is optional, but only undefined skips the comparison.
  if (fields.sha256 !== undefined && fields.sha256 !== hash) {
    throw new AiCollabError('HASH_MISMATCH', '结果文件哈希不匹配');
  }
  if (format === 'docx' && hasImportedFile(bytes))
    throw new AiCollabError('UNSUPPORTED_FORMAT', TEXT_ELSEWHERE);
  const tokens = await tokensOf(desk, job, round);
  // From here the round is changed in memory while later steps can still throw. wasAccepted
  // therefore asks for the archive path and a fitting job state too, not just for hash and
  // validation.
  round.submittedSha256 = hash;
  round.suggestedName = nameFor(fields.suggestedName, format);
  // A failure while counting tokens is reported as an unreadable file, with the first error kept
  // as its cause.
  round.validation = await validationOf(job, format, bytes, tokens).catch((cause) => {
    throw new AiCollabError('UNSUPPORTED_FORMAT', `${label}无法读取，请重新生成后提交`, { cause });
  });
  // Stands before the archive, so that a file refused here is not archived.
  await checkSubmittedMatter(desk, job, round.slotPath);
  // Errors that already carry a code of their own go through; anything else, such as a failing
  // disk, becomes SANITIZED_ARCHIVE_FAILED.
  const archived = await archiveSanitizedResult(desk, job, round, bytes).catch((cause) => {
    if (cause instanceof AiCollabError) throw cause;
    throw new AiCollabError(
      'SANITIZED_ARCHIVE_FAILED',
      '假名结果未能保存到脱敏目录；请检查目录权限后重新提交，当前结果槽仍保留',
      { cause },
    );
  });
  Object.assign(round, archived);
  // Depends on the mapping and not on the task mode: a job that ends without restoring can still
  // be restored later and needs this input then.
  if (job.mappingPath) await freezeRestoreInput(desk, job, round, bytes);
  job.restoredOutputDir = (await desk.outputDirectoriesOf(job)).restoredOutputDir;
  // Set after the steps that can fail. If one of them throws, the state has not been moved on
  // here, so the assistant can submit again.
  job.state = stateAfter(job);
  await desk.save(job);
  return submissionResponse(job, round);
}

function wasAccepted(job: AiCollabJob, round: AiCollabRound): boolean {
  const { validation, submittedSha256, sanitizedOutputPath } = round;
  return Boolean(
    validation?.valid && submittedSha256 && sanitizedOutputPath && isOneOf(job.state, STATES_WITH_RESULT),
  );
}

/** Nothing when the result lies in its slot. */
async function workspaceResult(
  desk: JobDesk,
  job: AiCollabJob,
  round: AiCollabRound,
  { resultPath, receivedAt }: Fields,
): Promise<Buffer | undefined> {
  // Anything but a string counts as no path given, and the caller falls back to the slot.
  if (typeof resultPath !== 'string') return undefined;
  const tokens = await tokensOf(desk, job, round);
  return readWorkspaceResult(desk, job, round, { resultPath, receivedAt }, tokens);
}

async function readSlot(
  desk: JobDesk,
  { slotPath }: AiCollabRound,
  format: string,
  label: string,
): Promise<Buffer> {
  // Repeated for each read, because the folder may have been replaced by a link since the last
  // one.
  await assertNotLinked(desk, dirname(slotPath));
  return readResult(slotPath, format, label);
}

/** The result must answer what is delivered now, not what the user has taken back or changed since. */
async function assertCurrent(
  desk: JobDesk,
  caller: AiCollabCaller,
  job: AiCollabJob,
  round: AiCollabRound,
): Promise<void> {
  if (!job.artifact || round.sourceArtifactId !== job.artifact.artifactId) {
    throw new AiCollabError(
      'STALE_ARTIFACT',
      '审查文档已由用户修改并重新交付；停止提交当前旧稿，重新检查交付并领取最新版',
    );
  }
  // A rejected result may be followed by another in the same round, hence the second state.
  if (!isOneOf(job.state, ['analyzing_by_ai', 'ai_result_rejected'] as const)) {
    throw new AiCollabError('INVALID_STATE', '当前任务不接受结果提交');
  }
  // Each source is loaded afresh, as it may have been delivered again or withdrawn since the
  // report began. The first one that no longer fits stops the submission.
  for (const { jobId, artifactId } of job.reportSources ?? []) {
    const source = await desk.owned(caller, jobId);
    if (source.artifact?.artifactId !== artifactId || isOneOf(source.state, WITHDRAWN_STATES)) {
      throw new AiCollabError('STALE_ARTIFACT', '综合报告输入已重新交付或撤回，请重新领取原批次');
    }
  }
  await verifyArtifact(job.artifact);
}

/** A report may name anybody of the whole batch, a reviewed document only whom it named before. */
async function tokensOf(desk: JobDesk, job: AiCollabJob, round: AiCollabRound): Promise<string[]> {
  // Without a mapping there is no table to read, so even a report falls back to the approved
  // tokens, or to an empty list.
  if (round.resultKind !== 'derived_report' || !job.mappingPath) return job.approvedTokens ?? [];
  return tokensOfTable(desk, job.mappingPath, {
    unreadable: '本轮项目假名表无法读取 Token 索引',
    tooMany: '本轮项目假名表的 Token 数量超出上限',
  });
}

/**
 * The default name applies only to null or undefined. For docx, a name ending in .DOCX passes,
 * while one ending in .pdf is refused and not renamed.
 */
function nameFor(suggestedName: unknown, format: AiResultFormat): string {
  const name = safeResultName(suggestedName ?? `待审查合同_修订稿.${format}`);
  if (name.toLowerCase().endsWith(`.${format}`)) return name;
  throw new AiCollabError('UNSUPPORTED_FORMAT', '返回稿格式必须与本轮结果槽一致');
}

async function validationOf(
  job: AiCollabJob,
  format: AiResultFormat,
  bytes: Uint8Array,
  tokens: string[],
): Promise<AiResultValidation> {
  // The source counts as well as the result: sourceFormat '.csv' becomes 'csv', so an md result
  // from a csv source is still treated as a table.
  const isTable = [format, job.sourceFormat?.slice(1)].some((one) => one === 'xlsx' || one === 'csv');
  // Tables count the tokens passed in; other documents use the keys of the approved counts when
  // the job has them.
  const counted = isTable || !job.approvedTokenCounts ? tokens : Object.keys(job.approvedTokenCounts);
  return {
    valid: true,
    knownTokenCount: sumOf(await countTokensIn(format, bytes, counted)),
    missingTokenCount: 0,
    unknownTokenCount: 0,
    malformedTokenCount: 0,
    ...(!isTable && { declaredChangeCount: 0 }),
    message: isTable ? '表格已接收；仅回填可匹配假名，不检查其他内容变化。' : '返回稿已接收',
  };
}

function stateAfter({ mappingPath, redactionOptions, authorization }: AiCollabJob): AiCollabJobState {
  // With a mapping and a task that restores, automatic restoring gives 'restoring' and the next
  // action check_restore_completion; without it the state is 'validating_ai_result' and the action
  // open_morvek_restore.
  if (!mappingPath || redactionOptions?.taskMode === 'ai_process') return 'completed';
  return authorization?.autoRestoreAfterValidation ? 'restoring' : 'validating_ai_result';
}

/**
 * Needs round.validation to be set: wasAccepted has tested it on a repeat, and submitResultOnce
 * has just assigned it on a first submission.
 */
function submissionResponse(job: AiCollabJob, round: AiCollabRound): ResultSubmission {
  const { jobId, state, mappingPath, redactionOptions } = job;
  const { roundId, suggestedName } = round;
  const sanitizedResult = sanitizedResultOf(round);
  // Completed without a restore, yet the mapping exists, so the user can still ask for one.
  const isRestorableLater =
    state === 'completed' && mappingPath && redactionOptions?.taskMode === 'ai_process';
  // The two instruction texts can't meet, as one needs 'completed' and the other 'restoring'.
  // restorationStarted stays false while restoreCompletionPending is set, even though the status
  // already says 'restoring'.
  return {
    jobId,
    roundId,
    suggestedName,
    ...round.validation!,
    status: state,
    restorationStarted: state === 'restoring' && !round.restoreCompletionPending,
    nextAction: NEXT_ACTIONS[state],
    userConfirmationRequired: false,
    saveLocationPromptRequired: false,
    ...(sanitizedResult && { sanitizedResult }),
    ...(isRestorableLater && {
      restorationAvailable: true,
      instructions:
        '仅审查结果已保存，当前不还原。只有用户之后明确要求还原时，才使用原 jobId 和 roundId 调用 start_morvek_restoration；无需重新脱敏或重新生成报告。',
    }),
    ...(state === 'restoring' && {
      instructions:
        '本任务已自动开始本机还原，请立即用当前 jobId 和 roundId 调用 check_restore_completion 并持续等待。不要调用 start_morvek_restoration 新建任务，不要要求用户确认还原或选择保存地址。仅在Tavrin弹出密码框时提示用户在本机输入密码。',
    }),
  };
}
