// Confirmed findings that can still be read in a written Word file.
import type { DocxPlace, UnmaskedFinding } from './masking-run.ts';

export const DOCX_PLACE_NAMES: Record<DocxPlace, string> = {
  body: '正文',
  header_footer: '页眉页脚',
  footnote: '脚注',
  endnote: '尾注',
  comment: '批注',
  drawing: '图表',
  hidden: '隐藏内容',
};

export function countUnmasked({ unmaskedFindings = [] }: { unmaskedFindings?: UnmaskedFinding[] }): number {
  return unmaskedFindings.reduce((sum, { count }) => sum + count, 0);
}
