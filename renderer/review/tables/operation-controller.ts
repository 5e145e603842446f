// One operation at a time for one area of the spreadsheet view, with its status text, its failure and another try.
import { shallowReactive } from 'vue';
import { codedError } from '#shared/errors.ts';
import { isObject } from '#shared/unknown-values.ts';
import type { TableOperationFailure } from '../model/units/table-operation.ts';
import { classifyTableOperationFailure } from './operation-failure.ts';

const SLOW_AFTER_MS = 30_000;
const SLOW_TEXT = '本次处理耗时较长，可继续等待或停止。';

export interface ReviewOperationState {
  busy: boolean;
  /** The part of the view that started it. */
  scope: string;
  /** As the texts call it: "搜索". */
  name: string;
  text: string;
  failure: TableOperationFailure | null;
}

export function createReviewOperationController() {
  const state = shallowReactive<ReviewOperationState>({
    busy: false,
    scope: 'general',
    name: '操作',
    text: '',
    failure: null,
  });
  let running: AbortController | null = null;
  let again: () => Promise<boolean> = async () => false;
  let lastKey = '';
  let attempts = 0;

  function beginAttempt(scope: string, name: string, key: string, retry: () => unknown): void {
    attempts = lastKey === `${scope}:${key}` ? attempts + 1 : 1;
    lastKey = `${scope}:${key}`;
    Object.assign(state, { scope, name });
    again = async () => {
      await retry();
      return !state.failure;
    };
  }

  function fail(error: unknown): void {
    state.failure = classifyTableOperationFailure(error, attempts, state);
    state.text = '';
  }

  /** A run that answers `{ committed: true }` has succeeded even when it was told to stop. */
  async function execute(
    scope: string,
    name: string,
    key: string,
    run: (signal: AbortSignal) => unknown,
    retry?: () => unknown,
  ): Promise<boolean> {
    if (state.busy) return false;
    beginAttempt(scope, name, key, retry ?? (() => execute(scope, name, key, run)));
    Object.assign(state, { busy: true, failure: null, text: `正在${name}…` });
    running = new AbortController();
    const { signal } = running;
    const slow = setTimeout(() => {
      if (!signal.aborted) state.text = SLOW_TEXT;
    }, SLOW_AFTER_MS);
    try {
      const result = await run(signal);
      if (!(isObject(result) && result.committed === true)) signal.throwIfAborted();
      // A text that the run has set stays.
      if (state.text.startsWith('正在') || state.text === SLOW_TEXT) state.text = '';
      attempts = 0;
      return true;
    } catch (error) {
      // A write whose result is unknown may have happened in spite of the stop.
      const isUnconfirmed = isObject(error) && error.code === 'TABLE_RESULT_UNCONFIRMED';
      fail(signal.aborted && !isUnconfirmed ? codedError('TABLE_OPERATION_CANCELLED', '取消') : error);
      return false;
    } finally {
      clearTimeout(slow);
      running = null;
      state.busy = false;
    }
  }

  /** The failure of something that ran elsewhere. */
  function report(scope: string, name: string, key: string, error: unknown, retry: () => unknown): void {
    if (state.busy) return;
    beginAttempt(scope, name, key, retry);
    fail(error);
  }

  function cancel(): void {
    if (!running) return;
    state.text = '正在停止，请稍候…';
    running.abort();
  }

  function clear(): void {
    if (!state.busy) Object.assign(state, { failure: null, text: '' });
  }

  function progress(cells: number): void {
    if (running && !running.signal.aborted)
      state.text = `正在${state.name}，已检查 ${cells.toLocaleString('zh-CN')} 格`;
  }

  return { state, execute, report, cancel, clear, progress, retry: () => again() };
}
