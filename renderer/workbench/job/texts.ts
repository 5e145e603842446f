const AI_COLLAB_TEXTS: Record<string, string> = {
  'batch.export': '导出',
  'dashboard.aiCollabAttachFailed': '未能把文档接入 AI 协作任务',
  'dashboard.aiCollabAuthorizationFailed': '本地授权失败',
  'dashboard.aiCollabBannerCompleted': '本轮本机还原已完成',
  'dashboard.aiCollabBannerDefault': 'Tavrin与 {caller} 正在协作',
  'dashboard.aiCollabBannerNotRestored': '{caller} 的返回稿尚未还原',
  'dashboard.aiCollabBannerPrivate': '原文仅在Tavrin内处理',
  'dashboard.aiCollabBannerReady': '脱敏稿已交付 {caller}',
  'dashboard.aiCollabBannerValidated': '{caller} 返回稿已通过校验',
  'dashboard.aiCollabBannerWaiting': '{caller} 正在等待脱敏文档',
  'dashboard.aiCollabCancelFailed': '取消协作失败',
  'dashboard.aiCollabCancelledToast': '已取消与 {caller} 的协作，不再接收返回稿',
  'dashboard.aiCollabCompletedToast': '{caller} 的返回稿已完成本机还原',
  'dashboard.aiCollabCompletionFailed': '无法确认本机还原结果',
  'dashboard.aiCollabGenericCaller': 'AI 助手',
  'dashboard.aiCollabImported': '已从 {caller} 的协作请求导入文档',
  'dashboard.aiCollabRecognitionSummary':
    '识别完成：{count} 处实体，其中 {low} 处低置信。自动识别可能漏报或误报，建议人工复核。',
  'dashboard.aiCollabRejectedToast': '已拒绝本次 {caller} 协作，未交付文档',
  'dashboard.aiCollabReviewParkWarning': 'QAV 自动保存未完成，审查状态仍保留在本机。',
  'dashboard.aiCollabUnnamedDocument': '未命名文档',
  'review.completeAndHandOff': '完成复核，交给 {caller}',
  'review.confirmHumanReview': '完成人工复核',
  'review.redeliverToCaller': '重新交付给 {caller}',
};

export function aiText(key: string, params: Record<string, string | number> = {}): string {
  return (AI_COLLAB_TEXTS[key] ?? key).replace(/\{(\w+)\}/g, (_, name: string) => String(params[name] ?? ''));
}

/** Of the job at hand, which need not be the one on screen. */
export const callerOf = (job: { callerDisplayName?: string } | null): string =>
  job?.callerDisplayName || aiText('dashboard.aiCollabGenericCaller');
