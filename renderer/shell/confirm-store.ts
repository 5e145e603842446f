import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import type { ButtonVariant } from '#renderer/design/button-variant.ts';
import { pageId } from './page-id.ts';

export interface ConfirmDetail {
  label: string;
  value: string;
  kind?: 'text' | 'box' | 'danger' | 'entityType' | 'fileTransition';
  /** The dot of an "entityType" row. */
  color?: string;
}

export interface ConfirmRequest {
  title: string;
  description?: string;
  details?: ConfirmDetail[];
  icon?: 'plus' | 'warning';
  variant?: 'danger' | 'warning' | 'default';
  confirmText?: string;
  cancelText?: string;
  /** Label of a third button; without it there are two. */
  extraText?: string;
  extraVariant?: ButtonVariant;
  /** To go on risks a disclosure: the way back is the main button, which Enter presses. */
  prefersCancel?: boolean;
}

/** Only `true` is consent. */
export type ConfirmAnswer = boolean | 'extra';

export const useConfirmStore = defineStore('confirm', () => {
  const active = shallowRef<(ConfirmRequest & { id: string }) | null>(null);
  let answerCaller: ((answer: ConfirmAnswer) => void) | null = null;

  /** Asks one question at a time: a newer one answers the shown one with false. */
  function open(request: ConfirmRequest): Promise<ConfirmAnswer> {
    cancel();
    active.value = { ...request, id: pageId('confirm', 8) };
    return new Promise((resolve) => {
      answerCaller = resolve;
    });
  }

  // Emptied before the caller goes on, so that it can ask a follow-up question at once.
  function answer(value: ConfirmAnswer): void {
    const resolve = answerCaller;
    answerCaller = null;
    active.value = null;
    resolve?.(value);
  }

  const confirm = () => answer(true);
  const cancel = () => answer(false);
  const extra = () => answer('extra');

  return { active, open, confirm, cancel, extra };
});
