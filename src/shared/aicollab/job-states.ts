/** The states of a job, each with what the user and the assistant read of it. */
export const AI_COLLAB_STATE_MESSAGES = {
  waiting_for_session_authorization: '等待用户授权Tavrin与 {caller} 建立本次对话的私密协作',
  waiting_for_user_file_selection: 'Tavrin正在接入已授权的本机文档；未提供路径的任务才需要在本机选择文档',
  waiting_for_human_review: '用户正在Tavrin中人工审查敏感信息',
  building_sanitized_artifact: '正在生成经用户批准的假名化交换件',
  waiting_for_task_selection: '脱敏文档已准备完成，请在Tavrin中选择交给 {caller} 的法律任务',
  sanitized_artifact_ready: '脱敏文档已安全交付给 {caller}，可以说明审查需求',
  analyzing_by_ai: '{caller} 正在审查假名化文档',
  validating_ai_result: '{caller} 返回稿已通过安全校验',
  ai_result_rejected: '{caller} 返回稿未通过安全校验，已阻止还原',
  waiting_for_restore_approval: 'Tavrin已准备好本机还原',
  restoring: '审查稿已通过校验，Tavrin正在本机还原并保存到已配置的还原目录',
  restore_failed: '本机还原失败，请在Tavrin中检查后重试；已校验稿仍保留',
  round_completed: '本轮实名版已保存，可继续审查当前文档',
  completed: '安全审查任务已完成',
  cancelled_by_user: '用户已取消本次安全审查',
  client_disconnected: '{caller} 会话已断开，可在Tavrin中恢复任务',
  failed: '安全审查未完成，请在Tavrin中查看详情',
} as const;

export type AiCollabJobState = keyof typeof AI_COLLAB_STATE_MESSAGES;

export const AI_COLLAB_JOB_STATES = Object.keys(AI_COLLAB_STATE_MESSAGES) as AiCollabJobState[];

/** The assistant has returned something, which is checked, waits for its restore or is restored. */
export const STATES_WITH_RESULT = [
  'validating_ai_result',
  'waiting_for_restore_approval',
  'restoring',
  'restore_failed',
  'round_completed',
  'completed',
] as const;
