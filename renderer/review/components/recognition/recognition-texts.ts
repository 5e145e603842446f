// The words for every moment of a detection run.

import type { PageProcessedEvent } from '#bridge/contract/detection.ts';
import { pageListLabel } from '#renderer/review/policy/recognition-progress.ts';

const DETECTION_STAGE_TEXTS: ReadonlyMap<string, string> = new Map([
  ['table', '正在检查表格中的敏感信息'],
  ['bbox', '正在整理敏感信息定位'],
  ['text-complete', '全文文字与文字表格已就绪，正在继续检查'],
  ['ocr-plan', '正在规划图片内容识别'],
  ['ocr-prepare', '正在准备图片内容识别'],
  ['finalize', '正在整理完整检测结果'],
  ['finalizing', '正在整理完整检测结果'],
  ['supplement', '正在补充图片中的敏感信息'],
  ['ocr', '正在识别图片内容'],
  ['init', '正在准备文档识别'],
  ['warmup', '正在启动识别组件'],
  ['render', '正在渲染审查内容'],
]);

const IMAGE_OCR_FAILURE_REASON_LABELS: ReadonlyMap<string, string> = new Map([
  ['render', '页面图像准备失败'],
  ['timeout', '处理超时'],
  ['unavailable', '系统图片识别未能启动'],
  ['recognition', '图片识别失败'],
]);

const STAGE_OF_CONTROL_PHASE: ReadonlyMap<string | undefined, string> = new Map([
  ['text_complete', 'text-complete'],
  ['text_ready', 'bbox'],
  ['table', 'table'],
  ['ocr_plan', 'ocr-plan'],
]);

export interface PageEventFlags {
  /** The event reports a stage, not a page of results. */
  control: boolean;
  ocrPage: boolean;
  fullText: string | null;
  stage: string;
}

export function detectionStatusText(stage: string, message = ''): string {
  return message.trim() || (DETECTION_STAGE_TEXTS.get(stage.toLowerCase()) ?? '正在继续检查文档内容');
}

export function interpretPageProgressEvent(event: PageProcessedEvent): PageEventFlags {
  const { phase, ocrMode, text, ocrText = '' } = event;
  const stage = STAGE_OF_CONTROL_PHASE.get(phase) ?? '';
  const textReady = phase === 'text_ready' || phase === 'text_complete';
  const fullText = typeof text === 'string' ? text : ocrText;
  return {
    control: stage !== '',
    ocrPage: stage === '' && (ocrMode === 'required' || ocrMode === 'supplement' || phase === 'supplement'),
    fullText: textReady ? fullText : null,
    stage,
  };
}

export function summarizeImageOcrFailures(
  completedPages: Iterable<number>,
  targetPages: Iterable<number>,
  outcome?: { failures?: readonly { pageNumber: number; reason: string }[] } | null,
): string {
  const pending = new Set(targetPages);
  for (const page of completedPages) pending.delete(page);
  if (pending.size === 0) return '';
  const reasons = (outcome?.failures ?? [])
    .filter(({ pageNumber }) => pending.has(pageNumber))
    .flatMap(({ reason }) => IMAGE_OCR_FAILURE_REASON_LABELS.get(reason) ?? []);
  const why = reasons.length > 0 ? `（${[...new Set(reasons)].join('；')}）` : '未返回完整结果';
  return `图片识别未完成：第 ${pageListLabel([...pending])} 页${why}。已完成内容已保留，可重试未完成页。`;
}
