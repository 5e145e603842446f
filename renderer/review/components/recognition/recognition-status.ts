// The status line of the recognition toolbar, and the one thing that it offers to do.

import { pageListLabel } from '#renderer/review/policy/recognition-progress.ts';
import type { RecognitionRetryScope, RecognitionToolbarState } from './recognition-state.ts';

const UNIT_WORDS = { page: '页', image: '张', none: '' };

export type RecognitionAction =
  | { kind: 'enter-review'; label: string; from: 'complete' | 'failed' }
  | { kind: 'retry'; label: string; scope: RecognitionRetryScope };

export function recognitionStatusLine(state: RecognitionToolbarState): string {
  if (state.runState === 'complete') return '识别并高亮完成，您可以进入人工审查。';
  if (state.runState === 'running') return state.retryingScope ? retryingLine(state) : runningLine(state);
  if (state.runState === 'page-failed') return failedPagesLine(state);
  if (state.retryCount > 0) return '识别组件异常，请人工检查';
  return `识别失败：识别组件异常，${state.unit === 'none' ? '请人工检查' : completedShare(state)}`;
}

export function recognitionAction({
  runState,
  retryCount,
}: RecognitionToolbarState): RecognitionAction | null {
  if (runState === 'running') return null;
  if (runState === 'complete' || retryCount > 0) {
    return {
      kind: 'enter-review',
      label: '进入人工审查',
      from: runState === 'complete' ? 'complete' : 'failed',
    };
  }
  return runState === 'page-failed'
    ? { kind: 'retry', label: '重试未完成页', scope: 'failed-pages' }
    : { kind: 'retry', label: '重试', scope: 'all' };
}

/** Until nothing more is found by itself, and while the user has yet to answer a failure, findings stay as they are. */
export function holdsFindings(state?: RecognitionToolbarState | null): boolean {
  return !!state && recognitionAction(state)?.kind !== 'enter-review';
}

function retryingLine(state: RecognitionToolbarState): string {
  if (state.retryingScope === 'all') return '正在重试全部识别…';
  if (state.unit === 'none') return '正在重试未完成内容…';
  return `正在重试${failedPages(state) || '未完成页'}…`;
}

function runningLine({ segment, unit, page, totalPages }: RecognitionToolbarState): string {
  if (segment === 1) return '正在准备并分析文档';
  if (segment === 3) return '正在整理并校对高亮信息位置';
  const isCounted = (unit === 'page' && totalPages > 0) || (unit === 'image' && totalPages > 1);
  if (isCounted) return `正在识别第 ${Math.min(page, totalPages) || 1}/${totalPages} ${UNIT_WORDS[unit]}`;
  return unit === 'page' ? '正在识别文档内容' : '正在识别';
}

function failedPagesLine(state: RecognitionToolbarState): string {
  const wasRetried = state.retryCount > 0;
  if (state.unit === 'none')
    return wasRetried ? '仍有内容识别失败，请人工检查' : '部分内容尚未识别，请人工检查';
  const pages = failedPages(state);
  if (!wasRetried) return pages ? `${pages}识别失败，${completedShare(state)}` : completedShare(state);
  if (pages) return `${pages}仍识别失败，请人工检查`;
  return `仍有${state.unit === 'image' ? '图片' : '页面'}识别失败，请人工检查`;
}

function failedPages({ failure, unit }: RecognitionToolbarState): string {
  const list = pageListLabel(failure?.failedPages ?? []);
  return list && `第 ${list} ${UNIT_WORDS[unit]}`;
}

function completedShare({ failure, totalPages, unit }: RecognitionToolbarState): string {
  return `已完成 ${failure?.completedPages ?? 0}/${totalPages} ${UNIT_WORDS[unit]}`;
}
