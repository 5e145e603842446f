// A last sheet with the text that the pages don't show. It is cut from the document text, so its offsets are exact.
import { groupBy } from '#shared/group-by.ts';
import { TextRun } from '../marks/text-run.ts';
import type { TextLine } from './alignment.ts';

const HEADINGS: Readonly<Record<string, string>> = {
  正文: '页面上未能显示的正文',
  页眉: '其他页眉',
  页脚: '其他页脚',
  脚注: '其他脚注',
  尾注: '其他尾注',
  批注: '批注',
  图表: '图表、艺术字和水印中的文字',
};

export function drawOtherContent(
  text: string,
  lines: readonly TextLine[],
): { sheet: HTMLElement; runs: TextRun[] } {
  const sheet = document.createElement('aside');
  sheet.className = 'docx-other-content';
  const runs: TextRun[] = [];
  for (const [label, members] of groupBy(lines, (line) => line.label ?? '正文')) {
    const group = sheet.appendChild(document.createElement('div'));
    group.dataset.label = label;
    group.appendChild(document.createElement('h3')).textContent = HEADINGS[label];
    for (const { start, end } of members) {
      const node = group
        .appendChild(document.createElement('div'))
        .appendChild(new Text(text.slice(start, end)));
      runs.push(new TextRun(node, { start, end, story: `other:${start}` }));
    }
  }
  return { sheet, runs };
}
