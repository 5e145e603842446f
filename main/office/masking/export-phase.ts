import { isObject } from '#shared/unknown-values.ts';

/** What the masking script says about its work; its counts depend on the phase. */
interface DocxExportPhase {
  phase?: string;
  paragraphCount?: number;
  tableCount?: number;
  completed?: number;
  total?: number;
  action?: string;
}

/** A progress line for the user, or an empty text for a phase that is unknown or lacks its counts. */
export function describeDocxExportPhase(record: unknown): string {
  if (!isObject(record)) return '';
  const { phase, paragraphCount, tableCount, completed, total, action } = record as DocxExportPhase;
  switch (phase) {
    case 'word-start':
      return isCount(paragraphCount) && isCount(tableCount)
        ? `开始处理文档，共 ${paragraphCount} 个段落、${tableCount} 个表格`
        : '';
    case 'word-body':
      return isCount(completed) && isCount(total) && completed <= total
        ? `正在处理正文段落 ${completed}/${total}`
        : '';
    case 'word-body-done':
      return isCount(total) ? `正文段落处理完成，共 ${total} 个` : '';
    case 'word-tables':
      return isCount(completed) ? `已处理 ${completed} 个表格` : '';
    case 'word-tables-done':
      return isCount(total) ? `表格处理完成，共 ${total} 个` : '';
    case 'word-header-footer':
      return action === 'clear' ? '页眉页脚清除完成' : '页眉页脚处理完成';
    case 'word-text-boxes':
      return '文本框处理完成';
    case 'word-images':
      return '图片文字处理完成';
    case 'word-save':
      return '正在保存文档…';
    case 'word-done':
      return '文档脱敏完成';
    default:
      return '';
  }
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}
