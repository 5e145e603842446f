// Collects what has to be brought in step, and does it in one run at a time.

const DEBOUNCE_MS = 300;

export interface SyncRequest {
  fullRebuild?: boolean;
  dirtyKeys?: Iterable<string>;
  dirtyFileIds?: Iterable<string>;
}

export interface SyncWork {
  fullRebuild: boolean;
  dirtyKeys: ReadonlySet<string>;
  dirtyFileIds: ReadonlySet<string>;
}

const NO_WORK: SyncWork = { fullRebuild: false, dirtyKeys: new Set(), dirtyFileIds: new Set() };
const ALL: SyncWork = { ...NO_WORK, fullRebuild: true };

const withTexts = (known: ReadonlySet<string>, added: Iterable<string> = []): ReadonlySet<string> =>
  new Set([...known, ...[...added].map((text) => text.trim()).filter(Boolean)]);

function withRequest(work: SyncWork, request: SyncRequest = ALL): SyncWork {
  if (work.fullRebuild || request.fullRebuild) return ALL;
  return {
    fullRebuild: false,
    dirtyKeys: withTexts(work.dirtyKeys, request.dirtyKeys),
    dirtyFileIds: withTexts(work.dirtyFileIds, request.dirtyFileIds),
  };
}

export function createSyncCoordinator(
  run: (work: SyncWork) => Promise<void>,
  onBackgroundFailure: (error: unknown) => void,
) {
  let work = NO_WORK;
  let running: Promise<void> | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isDisposed = false;

  const hasPending = () => work.fullRebuild || work.dirtyKeys.size > 0 || work.dirtyFileIds.size > 0;

  function runLater(): void {
    clearTimeout(timer);
    if (isDisposed || !hasPending()) return;
    timer = setTimeout(() => startRun().catch(onBackgroundFailure), DEBOUNCE_MS);
  }

  async function runOnce(): Promise<void> {
    const taken = work;
    work = NO_WORK;
    try {
      await run(taken);
    } catch (error) {
      if (!isDisposed) work = withRequest(work, taken);
      throw error;
    } finally {
      running = null;
    }
    runLater();
  }

  function startRun(): Promise<void> {
    running ??= runOnce();
    return running;
  }

  /** Nothing given: everything. */
  function request(wanted?: SyncRequest): void {
    if (isDisposed) return;
    work = withRequest(work, wanted);
    if (!running) runLater();
  }

  /** Resolves when nothing is left to do. What a failed run left undone waits for the next one. */
  async function flush(wanted?: SyncRequest): Promise<void> {
    if (isDisposed) throw new Error('Unified mapping sync coordinator is disposed');
    work = withRequest(work, wanted);
    while (running || hasPending()) {
      clearTimeout(timer);
      await startRun();
    }
  }

  function dispose(): void {
    isDisposed = true;
    clearTimeout(timer);
    work = NO_WORK;
  }

  return { request, flush, dispose, isBusy: () => running !== null, hasPending };
}
