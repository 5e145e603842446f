// Where a detection run stands, as the toolbar shows it.
import { recognitionStepOfStage } from '#renderer/review/policy/recognition-progress.ts';
import { normalizePageNumberList } from '#shared/geometry/mask-geometry.ts';

export const RECOGNITION_STEP_LABELS = { 1: '文档准备', 2: '自动识别', 3: '高亮核对' } as const;

export type RecognitionRunState = 'running' | 'complete' | 'page-failed' | 'failed';
export type RecognitionUnit = 'page' | 'image' | 'none';
export type RecognitionRetryScope = 'failed-pages' | 'all';
/** 4: all steps are done. */
export type RecognitionSegment = 1 | 2 | 3 | 4;

export interface RecognitionFailure {
  failedPages: number[];
  completedPages: number;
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
  stage?: string;
  processedPages?: number;
  totalPages?: number;
  completedPages?: Iterable<number>;
  targetPages?: Iterable<number>;
  retryCount?: number;
  retryingScope?: RecognitionRetryScope | null;
  unit?: RecognitionUnit;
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

function segmentOf({ runState, stage }: RecognitionRun): RecognitionSegment {
  if (runState === 'running') return recognitionStepOfStage(stage);
  return runState === 'complete' ? 4 : 2;
}

function failureOf(run: RecognitionRun, totalPages: number): RecognitionFailure {
  const completed = new Set(normalizePageNumberList([...(run.completedPages ?? [])]));
  const targets = normalizePageNumberList([...(run.targetPages ?? [])]);
  const pages = targets.length > 0 ? targets : Array.from({ length: totalPages }, (_, index) => index + 1);
  return {
    failedPages: pages.filter((page) => !completed.has(page)),
    completedPages: completed.size,
  };
}
