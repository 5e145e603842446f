import { useTimeoutFn } from '@vueuse/core';
import { defineStore } from 'pinia';
import { ref } from 'vue';
import { useSession } from '../documents/session.ts';

const NOTICE_MS = 5000;

/** One line above the review: what a change to the whole project has come to. */
export const useProjectNotice = defineStore('workbench-project-notice', () => {
  const notice = ref('');

  function clear(): void {
    notice.value = '';
  }

  const clearLater = useTimeoutFn(clear, NOTICE_MS, { immediate: false });

  function show(text: string): void {
    notice.value = text;
    clearLater.start();
  }

  useSession().onReset(clear);

  return { notice, show };
});
