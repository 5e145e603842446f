// Intake does one thing at a time: a second click, or a drop during an import, starts nothing.
import { defineStore } from 'pinia';
import { computed, shallowRef } from 'vue';
import { useSession } from '../documents/session.ts';

export interface IntakeTask {
  /** Fires when the user has given the work up. */
  signal: AbortSignal;
  /** Says what is going on; a task without a text is waiting for the user. */
  report(text: string, percent?: number): void;
}

export const useIntakeActivity = defineStore('workbench-intake-activity', () => {
  const running = shallowRef<AbortController | null>(null);
  const status = shallowRef<{ text: string; percent?: number } | null>(null);

  async function run(work: (task: IntakeTask) => Promise<unknown>): Promise<void> {
    if (running.value) return;
    const controller = new AbortController();
    const { signal } = controller;
    running.value = controller;
    const report = (text: string, percent?: number) => {
      if (!signal.aborted) status.value = text ? { text, percent } : null;
    };
    try {
      await work({ signal, report });
    } finally {
      if (running.value === controller) end();
    }
  }

  function end(): void {
    running.value = null;
    status.value = null;
  }

  function abandon(): void {
    running.value?.abort();
    end();
  }

  useSession().onReset(abandon);

  return { busy: computed(() => running.value !== null), status, run, abandon };
});
