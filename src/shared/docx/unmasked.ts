// Confirmed findings that can still be read in a written file.
import type { UnmaskedFinding } from './masking-run.ts';

export const UNMASKED_PLACE_NAMES: Record<UnmaskedFinding['place'], string> = {
  body: '正文',
  header_footer: '页眉页脚',
  footnote: '脚注',
  endnote: '尾注',
  comment: '批注',
  drawing: '图表',
  hidden: '隐藏内容',
  picture: '图片',
  page: '页面',
};

export function countUnmasked({ unmaskedFindings = [] }: { unmaskedFindings?: UnmaskedFinding[] }): number {
  return unmaskedFindings.reduce((sum, { count }) => sum + count, 0);
}
