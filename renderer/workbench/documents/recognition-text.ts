import type { ExcelReviewDraft } from '#shared/workspace/drafts.ts';

const STATE_TEXTS = { running: '正在自动识别', canceled: '识别已停止', failed: '识别未完成' };

export function formatExcelRecognitionProgress({
  recognitionProgress: progress,
  automaticDetectionIncomplete,
}: ExcelReviewDraft): string {
  if (!progress) return automaticDetectionIncomplete ? '未自动识别，请人工审查并补录' : '';
  const counts = `${[progress.processedCells, progress.totalCells].map((count) => count.toLocaleString('zh-CN')).join('/')} 格`;
  return progress.status === 'complete'
    ? `自动识别完成 · ${counts}，请人工复核`
    : `${STATE_TEXTS[progress.status]} · ${counts}，可先人工审查`;
}
