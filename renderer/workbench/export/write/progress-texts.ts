import type { DesensitizationProgressEvent } from '#bridge/contract/detection.ts';
import { describeDocxExportPhase } from '#shared/docx/export-phase.ts';

const STAGE_TEXTS: Readonly<Record<string, string>> = {
  write: '正在写入保存…',
  'review-check': '正在核对审查结果…',
  validate: '正在核对审查结果…',
  'save-check': '正在检查保存位置…',
  ocr: '正在识别图片文字…',
  'markdown-anchor': '正在定位审查文字…',
  'markdown-render': '正在生成 Markdown…',
  'markdown-verify': '正在核对完整性和脱敏结果…',
  finalize: '正在整理导出结果…',
};
export const WORKING_TEXT = '正在生成脱敏文件…';

const CHINESE = /[\u3400-\u9fff]/;
// 鑴辨晱: "脱敏" in UTF-8, read in another code page
const GARBLED = /\ufffd|鉁\?|鑴辨晱|瀹屾垚|椤电湁|椤佃剼|鍥剧墖|淇濆瓨/;

export function exportProgressText(
  event: DesensitizationProgressEvent & { exportProgress?: unknown },
): string {
  if (event.type === 'done') return '文件内容已生成，正在核对后续结果…';
  const message = event.message?.trim() ?? '';
  const readable = CHINESE.test(message) && !GARBLED.test(message) ? message : '';
  return (
    describeDocxExportPhase(event.exportProgress) ||
    readable ||
    STAGE_TEXTS[event.stage ?? ''] ||
    WORKING_TEXT
  );
}

export function exportWaitHint(silentSeconds: number): string {
  if (silentSeconds < 15) return '';
  if (silentSeconds < 30) return '正在等待后台状态回报；长文档处理可能较慢，仍可取消并返回审查。';
  return `已有 ${silentSeconds} 秒未收到后台状态回报；可以继续等待，或取消并返回审查。`;
}
