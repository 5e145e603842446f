import { expect, test } from 'vitest';
import { buildRecognitionToolbarState, type RecognitionRun } from './recognition-state.ts';
import { recognitionAction, recognitionStatusLine } from './recognition-status.ts';
import { interpretPageProgressEvent, summarizeImageOcrFailures } from './recognition-texts.ts';

const eightOfTen = { totalPages: 10, completedPages: [1, 2, 3, 4, 5, 6, 7, 8] };

test.each<[RecognitionRun, string, string?]>([
  [{ runState: 'running', stage: ' Parse ' }, '正在准备并分析文档'],
  [{ runState: 'running', totalPages: 12 }, '正在识别第 1/12 页'],
  [{ runState: 'running', totalPages: 12, processedPages: 15 }, '正在识别第 12/12 页'],
  [{ runState: 'running', totalPages: 1, unit: 'image' }, '正在识别'],
  [{ runState: 'running', retryingScope: 'failed-pages', ...eightOfTen }, '正在重试第 9、10 页…'],
  [{ runState: 'page-failed', ...eightOfTen }, '第 9、10 页识别失败，已完成 8/10 页', '重试未完成页'],
  [
    { runState: 'page-failed', ...eightOfTen, targetPages: [9], retryCount: 1 },
    '第 9 页仍识别失败，请人工检查',
    '进入人工审查',
  ],
  [{ runState: 'failed', unit: 'none' }, '识别失败：识别组件异常，请人工检查', '重试'],
  [{ runState: 'complete' }, '识别并高亮完成，您可以进入人工审查。', '进入人工审查'],
])('the toolbar of %j', (run, line, action?) => {
  const state = buildRecognitionToolbarState(run);
  expect([recognitionStatusLine(state), recognitionAction(state)?.label]).toEqual([line, action]);
});

test('a control event is no page of results', () => {
  const event = {
    fileName: 'a.pdf',
    pageNumber: 1,
    matches: [],
    ocrMode: 'required' as const,
    ocrText: '全文',
  };
  expect(interpretPageProgressEvent(event)).toMatchObject({ ocrPage: true, fullText: null });
  expect(interpretPageProgressEvent({ ...event, phase: 'text_ready' })).toMatchObject({
    ocrPage: false,
    fullText: '全文',
    stage: 'bbox',
  });
});

test('the summary names unfinished pages and only their reasons', () => {
  const failures = [
    { pageNumber: 1, reason: 'render' },
    { pageNumber: 4, reason: 'timeout' },
  ];
  expect(summarizeImageOcrFailures([1], [9, 1, 2, 4, 5, 6, 7, 8], { failures })).toContain(
    '第 2、4、5、6、7、8等 页（处理超时）。',
  );
  expect(summarizeImageOcrFailures([1], [1], { failures })).toBe('');
});
