// The keyboard of a review, the same in every view.
import { useEventListener } from '@vueuse/core';
import { nextTick, type Ref } from 'vue';
import { isDialogOpen } from '#renderer/design/open-dialogs.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { placesText } from './undo-texts.ts';
import type { TypedText } from './view-contract.ts';

export const TEXT_FIELD =
  'input:not([type="checkbox"], [type="radio"]), textarea, select, [contenteditable="true"]';
/** These have their own use for Space and Enter. */
const PRESSABLE = 'button, input, [role="button"], [role="treeitem"]';
/** Only to move on may a key be held down: what it changes, it changes once. */
const REPEATED = ['arrowdown', 'arrowup', ' '];
/** And these for the arrows. */
const ARROW_USER =
  'input, [role="menu"], [role="listbox"], [role="radiogroup"], [role="tree"], [role="combobox"]';

type Action = () => unknown;

export interface KeyedReview {
  root: Readonly<Ref<HTMLElement | null>>;
  /** Why findings can't be changed now. */
  blockedBy: Readonly<Ref<string>>;
  isSearchOpen: Ref<boolean>;
  /** The selected text, else the selected finding. */
  chosenText(): TypedText | null | undefined;
  keepForDictionary(draft: TypedText & { ruleType: 'whitelist' }): void;
  /** Whether there is a hit or a finding to go on from. Without one the arrows scroll a preview. */
  hasPlace(): boolean;
  step(direction: 'next' | 'prev'): void;
  stepThroughEntities(step: 1 | -1): void;
  leaveEverything: Action;
  deleteSelected: Action;
  /** Also in the preview, where pseudonyms are changed. */
  undo: Action;
  /** What a further key, in lower case, does while the review can be edited. */
  editActionOf(key: string): Action | undefined;
}

export function useReviewKeyboard(review: KeyedReview): void {
  const toast = useToastStore();
  const { root, blockedBy } = review;

  async function openSearch(): Promise<void> {
    review.isSearchOpen.value = true;
    await nextTick();
    const input = root.value?.querySelector<HTMLInputElement>('.canvas-toolbar .right input');
    input?.focus();
    input?.select();
  }

  /** What the browser shows as selected is copied as it stands there. */
  async function copyChosen(): Promise<void> {
    const chosen = review.chosenText();
    const copied = (getSelection()?.toString() || chosen?.text || '').trim();
    if (!copied) return void toast.error('未复制，请先选中文本或选中实体');
    if (chosen)
      review.keepForDictionary({ text: chosen.text.trim(), type: chosen.type, ruleType: 'whitelist' });
    const answer = await pelno()
      .clipboard.writeText(copied)
      .catch(() => null);
    const description = chosen && '并已填入黑白名单的新增条目，打开黑白名单即可添加。';
    if (!answer?.success) toast.error('未能复制，请重试');
    else toast.success(`已复制${placesText([{ text: copied }])}`, description ? { description } : {});
  }

  function actionOf(
    { key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent,
    target: Element,
  ): Action | undefined {
    const name = key.toLowerCase();
    if (name === 'escape') return review.leaveEverything;
    if ((ctrlKey || metaKey) && name === 'f') return openSearch;
    if (altKey || target.closest(TEXT_FIELD)) return undefined;
    if (ctrlKey || metaKey) {
      if (shiftKey) return undefined;
      return name === 'z' ? review.undo : name === 'c' ? copyChosen : undefined;
    }
    const isArrow = name === 'arrowdown' || name === 'arrowup';
    if (isArrow && (!blockedBy.value || review.hasPlace()) && !target.closest(ARROW_USER))
      return () => review.step(name === 'arrowdown' ? 'next' : 'prev');
    if (name === ' ' && !target.closest(PRESSABLE))
      return () => review.stepThroughEntities(shiftKey ? -1 : 1);
    if (name === 'enter' && target.closest(PRESSABLE)) return undefined;
    const isDeletion = ['d', 'delete', 'backspace'].includes(name);
    if (!blockedBy.value) return isDeletion ? review.deleteSelected : review.editActionOf(name);
    // The finding is framed all the same, as if it could go.
    return isDeletion && review.chosenText() ? () => toast.info(`暂不能删除：${blockedBy.value}`) : undefined;
  }

  useEventListener(document, 'keydown', (event) => {
    // Behind a dialog a stray Backspace would delete a finding unseen.
    const isCovered = !root.value?.checkVisibility() || isDialogOpen();
    if (isCovered || event.defaultPrevented || event.isComposing || !(event.target instanceof Element))
      return;
    const action = actionOf(event, event.target);
    if (!action) return;
    event.preventDefault();
    if (!event.repeat || REPEATED.includes(event.key.toLowerCase())) action();
  });
}
