import { useTimeoutPoll } from '@vueuse/core';
import { watch } from 'vue';
import { pelno } from '../back-end.ts';
import { useWorkspaceStore } from '../workspace-store.ts';

const LOOK_AGAIN_MS = 1500;

/** Of the recent review files one may seem to be out of reach: its drive may answer late, or come back. */
export function useRecentLooks(isListShown: () => boolean): void {
  const workspace = useWorkspaceStore();

  async function lookAgain(): Promise<void> {
    // Not by the store's own action: a failure would take the place of the one that the user is told about.
    const answer = await pelno()
      .workspace.listRecent()
      .catch(() => null);
    // A menu with these files may be open, and is drawn anew only for news.
    if (answer?.success && JSON.stringify(answer.data) !== JSON.stringify(workspace.recent))
      workspace.recent = answer.data;
  }

  const looks = useTimeoutPoll(lookAgain, LOOK_AGAIN_MS, { immediate: false });
  watch(
    () => isListShown() && workspace.recent.some(({ fileExists }) => !fileExists),
    (isAnyMissing) => (isAnyMissing ? looks.resume() : looks.pause()),
    { immediate: true },
  );
}
