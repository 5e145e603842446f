// What the buttons of the document rail do.

import { defineStore } from 'pinia';
import { computed } from 'vue';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { isViewable } from './documents/batch-item.ts';
import { useDocuments } from './documents/documents.ts';
import { confirmRemoval, showToast } from './documents/notices.ts';
import { useSession } from './documents/session.ts';
import { useActiveReview } from './hosting/active-review.ts';
import { useAiJob } from './job/ai-job.ts';
import { useMappingSync } from './unified/mapping-sync.ts';

export const useRailActions = defineStore('workbench-rail-actions', () => {
  const documents = useDocuments();
  const session = useSession();
  const activeReview = useActiveReview();
  const workspace = useWorkspaceStore();
  const mappingSync = useMappingSync();

  const previewModeActive = computed(() => activeReview.view?.isPreviewMode() ?? false);

  /** A document that failed opens too: its page says why, and offers another try. */
  async function switchActiveBatchDocument(id: string): Promise<void> {
    const item = documents.findItemById(id);
    if (item && item.detectStatus !== 'queued' && item.detectStatus !== 'idle')
      await activeReview.showDocument(item);
  }

  async function removeReviewDocument(id: string): Promise<void> {
    const item = documents.findItemById(id);
    if (!item) return;
    const isMeant = await confirmRemoval(item);
    const at = documents.batchItems.indexOf(item);
    if (!isMeant || at < 0) return;

    const others = [...documents.batchItems.slice(at + 1), ...documents.batchItems.slice(0, at)];
    if (others.length === 0) {
      const discarded = workspace.discardCurrentRecovery();
      await Promise.all([discarded, session.resetToHome()]);
      return;
    }
    const next = item === documents.activeBatchItem && (others.find(isViewable) ?? others[0]);
    void session.removeDocuments([item]);
    if (next) await switchActiveBatchDocument(next.id);
  }

  async function toggleReviewPreview(): Promise<void> {
    // Else the preview would be that of the document before.
    await activeReview.shown();
    const target = !previewModeActive.value;
    // In unified mode a finding that the project has not heard of would stand readable in the preview.
    const dirtyFileIds = documents.activeBatchItem ? [documents.activeBatchItem.id] : [];
    if (target) await mappingSync.flushUnifiedMappingSync({ dirtyFileIds });
    // What an assistant asked for is shown as it was asked for.
    const isAsked = !!documents.activeBatchItem && !!useAiJob().findAiJobDocument(documents.activeBatchItem);
    documents.unasked(() => {
      const reached = activeReview.view?.setPreviewMode(target, { applyEntryDefaults: target && !isAsked });
      if (reached !== target) showToast('文档仍在加载，请稍后再试', 'info');
      else if (documents.activeBatchItem) documents.markChanged(documents.activeBatchItem);
    });
  }

  return { previewModeActive, switchActiveBatchDocument, removeReviewDocument, toggleReviewPreview };
});
