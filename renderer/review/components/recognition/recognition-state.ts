// Where a detection run stands, as the toolbar shows it.
import { recognitionStepOfStage } from '#renderer/review/policy/recognition-progress.ts';
import { normalizePageNumberList } from '#shared/geometry/mask-geometry.ts';

export const RECOGNITION_STEP_LABELS = { 1: '文档准备', 2: '自动识别', 3: '高亮核对' } as const;

const FINISHING_MESSAGE = /完成识别检查|正在核对识别结果/;
const DETECTING_MESSAGE = /识别敏感信息|检查表格|识别图片文字/;
const DETECTING_FROM_PERCENT = 28;
const FINISHING_FROM_PERCENT = 94;

export type RecognitionRunState = 'running' | 'complete' | 'page-failed' | 'failed';
export type RecognitionUnit = 'page' | 'image' | 'none';
export type RecognitionRetryScope = 'failed-pages' | 'all';
export type RecognitionStep = 1 | 2 | 3;
/** 4: all steps are done. */
export type RecognitionSegment = RecognitionStep | 4;

export interface RecognitionFailure {
  failedPages: number[];
  completedPages: number;
  allFailed: boolean;
}

export interface RecognitionToolbarState {
  segment: RecognitionSegment;
  page: number;
  /** 0: not known. */
  totalPages: number;
  runState: RecognitionRunState;
  failure: RecognitionFailure | null;
  retryCount: number;
  retryingScope: RecognitionRetryScope | null;
  unit: RecognitionUnit;
  /** Says more than the line that the other fields make. */
  statusTextOverride?: string;
}

export interface RecognitionRun {
  runState: RecognitionRunState;
  segment?: RecognitionSegment;
  stage?: string;
  processedPages?: number;
  totalPages?: number;
  completedPages?: Iterable<number>;
  targetPages?: Iterable<number>;
  retryCount?: number;
  retryingScope?: RecognitionRetryScope | null;
  unit?: RecognitionUnit;
}

export function recognitionStageIndex(progress: {
  fileKind?: string;
  stage?: string;
  message?: string;
  percent?: number;
  hasDocumentText?: boolean;
}): RecognitionStep {
  const { fileKind, message = '', percent = 0, hasDocumentText } = progress;
  const stage = progress.stage?.trim().toLowerCase();
  if (stage) return fileKind === 'image' && stage === 'mask' ? 3 : recognitionStepOfStage(stage);
  if (fileKind !== 'docx') return 2;
  if (FINISHING_MESSAGE.test(message)) return 3;
  if (DETECTING_MESSAGE.test(message)) return 2;
  if (percent >= FINISHING_FROM_PERCENT) return 3;
  return percent >= DETECTING_FROM_PERCENT || hasDocumentText ? 2 : 1;
}

export function buildRecognitionToolbarState(run: RecognitionRun): RecognitionToolbarState {
  const { runState } = run;
  const totalPages = wholeCount(run.totalPages);
  const retryingScope = (runState === 'running' && run.retryingScope) || null;
  const hasFailure = runState === 'running' ? retryingScope !== null : runState !== 'complete';
  return {
    segment: segmentOf(run),
    page: wholeCount(run.processedPages),
    totalPages,
    runState,
    failure: hasFailure ? failureOf(run, totalPages) : null,
    retryCount: wholeCount(run.retryCount),
    retryingScope,
    unit: run.unit ?? 'page',
  };
}

function wholeCount(value = 0): number {
  return Math.max(0, Math.floor(value) || 0);
}

function segmentOf({ runState, segment, stage }: RecognitionRun): RecognitionSegment {
  if (runState === 'running') return segment ?? recognitionStepOfStage(stage);
  return runState === 'complete' ? 4 : 2;
}

function failureOf(run: RecognitionRun, totalPages: number): RecognitionFailure {
  const completed = new Set(normalizePageNumberList([...(run.completedPages ?? [])]));
  const targets = normalizePageNumberList([...(run.targetPages ?? [])]);
  const pages = targets.length > 0 ? targets : Array.from({ length: totalPages }, (_, index) => index + 1);
  return {
    failedPages: pages.filter((page) => !completed.has(page)),
    completedPages: completed.size,
    allFailed: completed.size === 0,
  };
}
