import { defineStore } from 'pinia';
import { onScopeDispose, ref } from 'vue';
import { forgetPartyDirectory } from '#renderer/review/model/pseudonyms/parties/party-directory.ts';
import { useReviewHistory } from '#renderer/review/screen/review-history.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import type { BatchItem } from './batch-item.ts';
import { useDocuments } from './documents.ts';

type Handler<Args extends unknown[]> = (...args: Args) => unknown;

function createHook<Args extends unknown[]>() {
  const handlers = new Set<Handler<Args>>();
  return {
    on(handler: Handler<Args>): void {
      handlers.add(handler);
      onScopeDispose(() => handlers.delete(handler), true);
    },
    /** Every handler starts at once; one that fails keeps no other from its clean-up. */
    run: (...args: Args) => Promise.allSettled([...handlers].map(async (handler) => handler(...args))),
  };
}

/** The end of the work on documents: of some, or of all. The cells are clean when a call returns. */
export const useSession = defineStore('workbench-session', () => {
  const documents = useDocuments();
  const workspace = useWorkspaceStore();
  const history = useReviewHistory();

  const id = ref(0);
  /** From the user's confirmation to the last file. Whoever ends the session breaks that off. */
  const isExporting = ref(false);
  const removal = createHook<[items: readonly BatchItem[]]>();
  const reset = createHook<[]>();
  const home = createHook<[]>();

  /** The sources go last: a detection that is being cancelled still reads them. */
  async function removeDocuments(items: readonly BatchItem[]): Promise<void> {
    documents.unlist(items);
    history.forget(items.map((item) => item.id));
    await removal.run(items);
    forgetPartyDirectory();
    // A file that was picked again meanwhile has been given the same source.
    const inUse = new Set(documents.batchItems.map(({ file }) => file.sourceRef?.id));
    const sourceIds = items.flatMap(({ file }) => file.sourceRef?.id ?? []).filter((id) => !inUse.has(id));
    if (sourceIds.length === 0) return;
    // What is not released now is released when the application quits.
    await pelno()
      .desensitization.releaseSources({ sourceIds })
      .catch(() => {});
  }

  /** Makes room for other documents. The open review file stays, since it may be where they come from. */
  async function resetRunState(): Promise<void> {
    id.value++;
    documents.reviewing = false;
    documents.folderBatch = null;
    documents.aiJobId = null;
    await Promise.all([reset.run(), removeDocuments(documents.batchItems)]);
  }

  /** Back to the empty workbench. */
  async function resetToHome(): Promise<void> {
    const done = Promise.all([resetRunState(), home.run()]);
    workspace.clear();
    await done;
  }

  return {
    id,
    isExporting,
    removeDocuments,
    resetRunState,
    resetToHome,
    /** Documents have left the list, also in a reset. Their sources wait for the handler. */
    onRemove: removal.on,
    onReset: reset.on,
    /** For choices that outlive a replaced list of files, but not the session. */
    onHome: home.on,
  };
});
