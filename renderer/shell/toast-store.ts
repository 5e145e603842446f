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
}

export interface ToastOptions {
  description?: string;
  code?: string;
  timeoutMs?: number;
}

const ERROR_TIMEOUT_MS = 6000;
const TIMEOUT_MS = 3000;

export const useToastStore = defineStore('toast', () => {
  const items = ref<ToastItem[]>([]);
  const timers = new Map<string, ReturnType<typeof setTimeout>>();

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
    timers.set(
      item.id,
      setTimeout(() => remove(item.id), item.timeoutMs),
    );
    return item.id;
  }

  const shortcut = (type: ToastType) => (title: string, options?: ToastOptions) =>
    show({ ...options, type, title });

  function remove(id: string): void {
    clearTimeout(timers.get(id));
    timers.delete(id);
    items.value = items.value.filter((item) => item.id !== id);
  }

  function clear(): void {
    for (const { id } of items.value) remove(id);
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
