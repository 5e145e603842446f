/** Why a job failed, as the page reports it; the assistant passes the text on to the user. */
export const AI_COLLAB_FAILURE_MESSAGES = {
  RECOGNITION_INCOMPLETE: '文档识别或视觉检查未完成，本文件未交付给 AI；请在Tavrin中人工核查失败项',
  RECOGNITION_BACKEND_NOT_READY:
    '文档识别引擎尚未就绪（常见于应用冷启动后立即提交），本文件未交付给 AI；请稍后重试，任务会在引擎就绪后自动继续',
  UNVERIFIED_EXPORT: '脱敏文件缺少本轮成功导出凭据，未交付给 AI；请在Tavrin中重新导出',
  SANITIZED_EXPORT_INCOMPLETE: '本次要求的脱敏文件尚未全部保存，未交付给 AI',
  TEXT_LEFT_READABLE:
    '脱敏文件中仍有已确认的内容可读（如表格的定义名称），未交付给 AI；请在原文件中修改后重新发起，或只要求 Markdown',
  INVALID_MAPPING: '受保护假名表未通过校验，未交付给 AI',
  NO_PSEUDONYM_TOKENS: '脱敏稿中没有可校验的假名，请在Tavrin中检查假名化设置',
  UNSAFE_NAME: '脱敏文件名未通过安全校验，请改用不含敏感信息的名称',
  UNCONTROLLED_EXPORT_PATH: '脱敏中间稿未写入受控交换区，未交付给 AI',
  SETTINGS_NOT_AVAILABLE: '无法应用任务指定的脱敏方案或黑白名单，文档未处理，也未交付给 AI',
  IMPORT_FAILED: '文档未能接入脱敏审查，AI 已停止等待；请在协作任务中重新接入',
  EXPORT_FAILED: '脱敏导出或审查工程保存失败，AI 已停止等待；请检查保存位置并重试失败文件',
} as const;

export type AiCollabFailureCode = keyof typeof AI_COLLAB_FAILURE_MESSAGES;
