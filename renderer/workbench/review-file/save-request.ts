// Saving without leaving: by its button or Ctrl+S, with a word beforehand on what a review file is.
import { useEventListener } from '@vueuse/core';
import { nextTick, type Ref, ref } from 'vue';
import { isDialogOpen } from '#renderer/design/open-dialogs.ts';
import { isNoticeDismissed, SAVE_GUIDANCE_KEY } from '#renderer/shell/notices/dismissed-notices.ts';
import { useSaving } from './saving.ts';

export function useSaveRequest(canSave: Readonly<Ref<boolean>>) {
  const saving = useSaving();
  const saveProgressGuideOpen = ref(false);
  let wasGuided = false;

  async function saveReviewProgress(): Promise<void> {
    // A pseudonym that is being typed counts only once its field is left.
    const field = document.activeElement;
    if (field instanceof HTMLInputElement) {
      field.blur();
      await nextTick();
      field.focus();
    }
    await saving.saveReviewFile();
  }

  function requestSave(): void {
    if (!canSave.value) return;
    if (wasGuided || isNoticeDismissed(SAVE_GUIDANCE_KEY)) void saveReviewProgress();
    else saveProgressGuideOpen.value = true;
  }

  function confirmSaveGuidance(): void {
    wasGuided = true;
    saveProgressGuideOpen.value = false;
    void saveReviewProgress();
  }

  useEventListener('keydown', (event) => {
    if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 's') return;
    event.preventDefault();
    if (!event.repeat && !isDialogOpen()) requestSave();
  });

  return { saveProgressGuideOpen, requestSave, confirmSaveGuidance };
}
