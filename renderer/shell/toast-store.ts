import { defineStore } from 'pinia';
import { computed, ref } from 'vue';
import { pageId } from './page-id.ts';

export type ToastType = 'success' | 'warning' | 'error' | 'info';

export interface ToastItem {
  id: string;
  type: ToastType;
  title: string;
  description?: string;
  code?: string;
  createdAt: number;
  timeoutMs: number;
  waitsForUser?: boolean;
}

export interface ToastOptions {
  description?: string;
  code?: string;
  timeoutMs?: number;
  /** What is told at the end of long work: its time runs only once somebody moves the pointer. */
  waitsForUser?: boolean;
}

const ERROR_TIMEOUT_MS = 6000;
const TIMEOUT_MS = 3000;
/** Enough to read a line. Good news that was in sight for so long doesn't come back from behind another message. */
const LEAST_MS = 1500;

export const useToastStore = defineStore('toast', () => {
  const items = ref<ToastItem[]>([]);
  /** Only the first is in sight, so that only its time runs: no warning passes unseen behind another message. */
  let running: { item: ToastItem; since: number; timer?: ReturnType<typeof setTimeout> } | undefined;

  /** Sorting is stable: toasts of the same millisecond keep the order in which they were shown. */
  const newestFirst = computed(() => items.value.toSorted((a, b) => b.createdAt - a.createdAt));

  function show(options: ToastOptions & { type: ToastType; title: string }): string {
    const createdAt = Date.now();
    const item: ToastItem = {
      ...options,
      id: pageId('toast', 8, createdAt),
      createdAt,
      timeoutMs: options.timeoutMs ?? (options.type === 'error' ? ERROR_TIMEOUT_MS : TIMEOUT_MS),
    };
    items.value.push(item);
    if (item.waitsForUser) window.addEventListener('pointermove', () => startTimeOf(item.id), { once: true });
    followFirst();
    return item.id;
  }

  function startTimeOf(id: string): void {
    const waiting = items.value.find((item) => item.id === id);
    if (!waiting) return;
    waiting.waitsForUser = false;
    if (running?.item.id === id) running = undefined;
    followFirst();
  }

  function followFirst(): void {
    const first = newestFirst.value.at(0);
    if (first?.id === running?.item.id) return;
    if (running) {
      clearTimeout(running.timer);
      const { item, since } = running;
      const seenMs = Date.now() - since;
      const isWarning = item.type === 'error' || item.type === 'warning';
      if (seenMs >= LEAST_MS && !isWarning) items.value = items.value.filter(({ id }) => id !== item.id);
      else if (!item.waitsForUser) item.timeoutMs = Math.max(LEAST_MS, item.timeoutMs - seenMs);
    }
    running = first && {
      item: first,
      since: Date.now(),
      timer: first.waitsForUser ? undefined : setTimeout(() => remove(first.id), first.timeoutMs),
    };
  }

  const shortcut = (type: ToastType) => (title: string, options?: ToastOptions) =>
    show({ ...options, type, title });

  function remove(id: string): void {
    items.value = items.value.filter((item) => item.id !== id);
    followFirst();
  }

  function clear(): void {
    items.value = [];
    followFirst();
  }

  return {
    items,
    newestFirst,
    show,
    success: shortcut('success'),
    warning: shortcut('warning'),
    error: shortcut('error'),
    info: shortcut('info'),
    remove,
    clear,
  };
});
