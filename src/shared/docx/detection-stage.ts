/*
 * Turns a stage and its optional progress into one Chinese status line, with a percentage for text
 * and counts for tables and pictures.
 */
import { clamp } from '../numbers.ts';

/** The status line while a Word file is recognised. */
export function detectionStageMessage(stage: string, done?: number, total?: number): string {
  // Missing numbers fail `Number.isFinite`, and a total of 0 would divide by zero.
  const isCounted = Number.isFinite(done) && Number.isFinite(total) && total! > 0;
  const counts = isCounted ? ` · 已完成 ${clamp(done!, 0, total!)} / ${total}` : '';
  switch (stage) {
    case 'read':
      return '正在打开文档 · 正在读取文档内容，请稍候…';
    case 'text': {
      // Rounded down: 999 of 1000 shows 99%.
      const percent = isCounted ? ` · 已完成 ${Math.min(100, Math.floor((done! / total!) * 100))}%` : '';
      return `正在识别敏感信息${percent}；高亮仍在补充，可先核查已显示的结果。`;
    }
    case 'table':
      return `正在检查表格${counts}；正在补充表格中的敏感信息。`;
    case 'image':
      return `正在识别图片文字${counts}；完成后将补充图片中的候选敏感信息。`;
    case 'finalize':
      return '正在完成识别检查；正在核对识别结果，并保留您的审查操作。';
    default:
      return '辅助识别已完成，请继续人工核查。';
  }
}
