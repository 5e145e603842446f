import { defineStore } from 'pinia';
import { ref } from 'vue';
import { createAbortError } from '#shared/abort-error.ts';

export type WaitLevel = 'normal' | 'slow' | 'stalled';

const SLOW_MS = 30_000;
const STALLED_MS = 120_000;

/** Runs one stage. It fails as a cancellation when the preparation was ended meanwhile. */
export type Stage = <Result>(
  text: string,
  waitsFor: 'work' | 'user',
  step: () => Result | Promise<Result>,
) => Promise<Result>;

/** The stages between the user's confirmation and the first write. One that was ended never goes on. */
export const useExportPreparation = defineStore('export-preparation', () => {
  /** Empty while nothing is prepared. */
  const stageText = ref('');
  const waitLevel = ref<WaitLevel>('normal');
  let run = 0;
  let timers: ReturnType<typeof setTimeout>[] = [];

  function show(text: string, isTimed: boolean): void {
    for (const timer of timers) clearTimeout(timer);
    stageText.value = text;
    waitLevel.value = 'normal';
    const after = (delay: number, level: WaitLevel) => setTimeout(() => (waitLevel.value = level), delay);
    timers = isTimed ? [after(SLOW_MS, 'slow'), after(STALLED_MS, 'stalled')] : [];
  }

  function endExportPreparation(): void {
    run++;
    show('', false);
  }

  async function prepare<Result>(steps: (stage: Stage) => Promise<Result>): Promise<Result> {
    const own = ++run;
    show('整理审查结果', true);
    try {
      return await steps(async (text, waitsFor, step) => {
        show(text, waitsFor === 'work');
        const result = await step();
        if (own !== run) throw createAbortError('批量导出准备已取消');
        return result;
      });
    } finally {
      if (own === run) endExportPreparation();
    }
  }

  return { stageText, waitLevel, prepare, endExportPreparation };
});
