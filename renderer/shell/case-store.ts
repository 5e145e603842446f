import { defineStore } from 'pinia';
import { ref } from 'vue';
import type { AppEnvironmentInfo } from '#bridge/contract/app.ts';
import type {} from '#bridge/globals.d.ts';

type AppEnvironment = Pick<AppEnvironmentInfo, 'mode' | 'versions'> & Partial<AppEnvironmentInfo>;

/** Where the page runs. */
export const useCaseStore = defineStore('case', () => {
  const environment = ref<AppEnvironment>({ mode: 'development', versions: {} });

  /** Without an answer the page keeps the environment that it has. */
  async function fetchEnvironment(): Promise<void> {
    try {
      const answer = await window.pelno?.getEnv?.();
      if (!answer) return;
      environment.value = { ...answer, mode: answer.mode === 'production' ? 'production' : 'development' };
    } catch (error) {
      console.warn(error);
    }
  }

  return { environment, fetchEnvironment };
});
