// What the assistant should do where the application's own answer leaves it open.
import { STATES_WITH_RESULT } from '#shared/aicollab/job-states.ts';
import { type Fields, fieldsOf, isOneOf, textOf } from '#shared/unknown-values.ts';

/**
 * Turns refusal codes, next actions and job statuses into Chinese instructions for the assistant.
 * Two tables are looked up directly by the code in the application's answer, while three functions
 * pick a text from the fields of a job view. In a restore check stepBeforeRestore runs first and
 * tells whether waiting is pointless, stepWhileWaiting words a wait that must be repeated, and
 * stepAfterRestore words one that has ended. Nothing here asks the application or keeps state;
 * undefined means that there is no advice to add.
 */
const RETRY = '请稍后用相同的参数重试；如仍失败，请提示用户在Tavrin中查看该任务。';
const COPY_SETUP = '请提示用户在Tavrin AI 协作设置中重新复制当前客户端的配置。';

/** By the code of a refusal. */
export const AFTER_REFUSAL: Record<string, string> = {
  JOB_NOT_AVAILABLE:
    '请核对 jobId。任务只属于建立它的对话；在新的对话中，请先调用 resume_morvek_task，由用户授权接续。',
  ARTIFACT_NOT_AVAILABLE:
    '批量任务请从 check_document_delivery 返回的 documents 中逐份领取；尚未交付的，请先调用 check_document_delivery 等待；上一轮成果已提交时，请改用 continue_current_document_review。task_mode 为 redact_only 的任务只保存到用户本机，不交付。',
  SLOT_NOT_AVAILABLE: '请先调用 receive_sanitized_document，并使用它返回的 roundId 和 slotId。',
  SOURCE_NOT_FOUND:
    '用户尚未看到本次请求。请核对路径后重新调用；不确定时请询问用户，或省略 source_path，由用户在Tavrin中选择文件。',
  MANUAL_REVIEW_REQUIRED:
    '请改用 start_morvek_redaction_for_user_manual_review，由用户先在Tavrin中复核；用户没有要求时，请去掉该项设置后重新调用。',
  UNSUPPORTED_FORMAT: '请告知用户该文件的格式不受支持，或换用支持的格式后重新调用。',
  IRREVERSIBLE_MASK:
    '请去掉 masking_mode 后重新调用；用户明确要求星号或遮罩时，请将 task_mode 设为 ai_process 或 redact_only。',
  RESUME_NOT_AVAILABLE: '没有可接续的任务时，请调用 start_morvek_redaction 新建任务。',
  RESULT_MISSING: '请先写好成果文件再提交；无法写入 slotPath 时，请改用 submit_workspace_result。',
  RESULT_NOT_VALID: '请核对 roundId；尚未提交成果时，请先提交。',
  RESTORE_NOT_APPROVED:
    '只有最新一轮可以还原，请核对 roundId；未获授权时，请提示用户在Tavrin的任务列表中还原。',
  NO_RESTORABLE_MAPPING: '该成果不含可还原的假名，请告知用户直接使用已保存的文件。',
  INVALID_STATE: '请调用 check_document_delivery 查看任务现在的状态，并按其提示继续。',
  INTERNAL_ERROR: RETRY,
  TOOL_FAILED: RETRY,
  UNAUTHORIZED: COPY_SETUP,
  INVALID_CALLER: COPY_SETUP,
  METHOD_NOT_ALLOWED: COPY_SETUP,
};

const OPEN_RESTORE =
  '成果已通过校验，尚未还原。用户需要还原时，请用 jobId 和 roundId 调用 open_morvek_restore。';

/** By the `nextAction` of an accepted result. */
export const AFTER_SUBMISSION: Record<string, string> = {
  report_saved_result: '请告知用户成果已保存。',
  open_morvek_restore: OPEN_RESTORE,
  retry_locally_in_morvek: '成果已保存，但本机还原失败。请提示用户在Tavrin中重试，不要重复提交。',
};

/**
 * Ends the sentence that stepWhileWaiting builds, so a fragment put before it has to stop on an
 * open "并" or "请".
 */
const CALL_AGAIN = '用相同的参数再次调用本工具。';

/** By the status of a job that goes on only when the user does something. */
const BY_USER: Record<string, string> = {
  waiting_for_session_authorization: '请提示用户在Tavrin中查看并授权本次任务，并',
  waiting_for_user_file_selection: '用户尚未选择文档时，请提示用户在Tavrin中选择，并',
  waiting_for_restore_approval: '请提示用户在Tavrin中完成还原，并',
  restoring: '正在本机还原；Tavrin弹出密码框时，请提示用户在本机输入，并',
};

export function stepWhileWaiting({ status, nextAction }: Fields): string {
  // The next action is looked at before the status: a job that waits for the user's review gets
  // the review text whatever its status says.
  const ofUser =
    nextAction === 'wait_for_user_review_in_morvek'
      ? '请提示用户在Tavrin中完成复核并导出，并'
      : BY_USER[textOf(status)];
  // A status without an entry in BY_USER gets the general opening: "validating_ai_result" gives
  // "任务仍在进行，请用相同的参数再次调用本工具。"
  return (ofUser ?? '任务仍在进行，请') + CALL_AGAIN;
}

/** When there is nothing to wait for any more. */
export function stepAfterRestore({
  workflow,
  documents,
  status,
  validation,
  completion,
}: Fields): string | undefined {
  if (status === 'failed') return '任务已停止，没有还原。请告知用户，不要继续等待。';
  if (status === 'cancelled_by_user') {
    return '用户已在Tavrin中拒绝或取消。请不要继续轮询或自行重新发起；仅在用户再次要求时新建任务。';
  }
  if (status === 'completed') {
    // A validation without documents marks a single job whose result is saved but not restored. A
    // batch, or a job with no validation, has no restore to offer here.
    return validation && !documents
      ? '成果已保存，尚未还原。用户需要还原时，请用 jobId 和 roundId 调用 open_morvek_restore。'
      : '任务已完成，没有等待中的还原。请告知用户。';
  }
  // For any other status the caller keeps the text that whileWaiting may already have set.
  if (status !== 'round_completed') return undefined;
  const { residualTokenCount, isUnchecked } = fieldsOf(completion);
  // A count above zero wins over isUnchecked: 3 gives "其中有 3 处…". With 0 or no count isUnchecked
  // decides, and if that is unset too, nothing is added.
  const left = residualTokenCount
    ? `其中有 ${residualTokenCount} 处假名未能还原，请提示用户在文件中核对。`
    : isUnchecked
      ? '软件未能检查其中是否还有假名，请提示用户在文件中核对。'
      : '';
  const saved = `还原后的文件已保存在用户本机，请告知用户，不要读取该文件。${left}`;
  return workflow === 'secure_review'
    ? `${saved}用户需要继续修改时，请调用 continue_current_document_review。`
    : saved;
}

/**
 * In these states no result has been handed in, so waiting for a restore would only use up time.
 * "validating_ai_result" is absent because it is answered before this list is consulted.
 */
const WITHOUT_RESULT = [
  'waiting_for_session_authorization',
  'waiting_for_user_file_selection',
  'waiting_for_human_review',
  'building_sanitized_artifact',
  'waiting_for_task_selection',
  'sanitized_artifact_ready',
  'analyzing_by_ai',
] as const;

/** None when a restore is under way or over, in a batch that of any document. */
export function stepBeforeRestore({ workflow, documents, status }: Fields): string | undefined {
  if (workflow !== 'secure_review') return undefined;
  const ofBatch = Array.isArray(documents) ? documents.map(fieldsOf) : [];
  // One document with a result is enough to let the whole batch go on to the wait; the batch's own
  // status is then not consulted.
  if (ofBatch.some((document) => isOneOf(document.status, STATES_WITH_RESULT))) return undefined;
  if (status === 'validating_ai_result') return OPEN_RESTORE;
  // A status that is neither here nor handled above yields undefined, and the caller starts the
  // real wait.
  if (!isOneOf(status, WITHOUT_RESULT)) return undefined;
  return documents
    ? '批量任务逐份还原：请用已提交成果的那份文件自己的 jobId 调用本工具。尚未提交成果的，请先从 check_document_delivery 返回的 documents 中领取并完成。'
    : '本任务尚未提交成果，没有可等待的还原。请先完成并提交成果；尚未领取脱敏稿时，请调用 check_document_delivery。';
}
