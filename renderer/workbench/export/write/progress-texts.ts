import type { DesensitizationProgressEvent } from '#bridge/contract/detection.ts';

export const WORKING_TEXT = '正在生成脱敏文件…';

export function exportProgressText({ type, message }: DesensitizationProgressEvent): string {
  return type === 'done' ? '文件内容已生成，正在核对后续结果…' : message || WORKING_TEXT;
}

export function exportWaitHint(silentSeconds: number): string {
  if (silentSeconds < 15) return '';
  if (silentSeconds < 30) return '正在等待后台状态回报；长文档处理可能较慢，仍可取消并返回审查。';
  return `已有 ${silentSeconds} 秒未收到后台状态回报；可以继续等待，或取消并返回审查。`;
}
