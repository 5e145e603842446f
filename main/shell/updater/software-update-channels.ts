// How the page drives the updater, and how the close of its window becomes the start of an installer.
import type { SoftwareUpdateAnswer, SoftwareUpdateError } from '#bridge/contract/software-update.ts';
import { handle } from '#main/base/channels.ts';
import type { DesktopWindow } from '#platform/types.ts';
import { sleep } from '#shared/sleep.ts';
import type { UpdateHandover } from '../window/close-confirmation.ts';
import { NOT_READY, type SoftwareUpdater } from './software-updater.ts';
import {
  closeUpdateProgressWindow,
  isUpdateProgressWindowOpen,
  showUpdateProgressWindow,
  switchUpdateProgressWindow,
} from './update-progress-window.ts';

/** So long the user can read what is about to happen. */
const READING_TIME_MS = 1_500;
const WINDOW_NOT_FOUND: SoftwareUpdateError = { code: 'WINDOW_NOT_FOUND', message: '无法取得当前窗口。' };

/**
 * restart() marks the window and closes it. The close confirmation then ends the matter through
 * install() or cancel(), depending on the page's answer. Both remove the mark.
 */
export class UpdateRestart implements UpdateHandover {
  readonly #updater: SoftwareUpdater;
  /**
   * Weak, so that a mark doesn't keep a closed window in memory.
   */
  readonly #closing = new WeakSet<DesktopWindow>();
  /**
   * Set by install() and taken back only if the installer can't be started.
   */
  #updateInstallInProgress = false;

  constructor(updater: SoftwareUpdater) {
    this.#updater = updater;
  }

  isInstalling(): boolean {
    return this.#updateInstallInProgress;
  }

  isClosingForUpdate(window: DesktopWindow): boolean {
    return this.#closing.has(window);
  }

  /**
   * The flag is set before the updater is called, so a quit that follows already sees it. The mark
   * goes now, so that after a failure the next close asks the page as usual.
   */
  install(window: DesktopWindow): void {
    this.#updateInstallInProgress = true;
    this.#closing.delete(window);
    void this.#updater.quitAndInstall().then(({ success }) => {
      if (success) return;
      this.#updateInstallInProgress = false;
      closeUpdateProgressWindow();
    });
  }

  cancel(window: DesktopWindow): void {
    this.#closing.delete(window);
    closeUpdateProgressWindow();
  }

  /** Downloads what is still missing, then asks the window to close; its page may refuse. */
  async restart(window: DesktopWindow): Promise<SoftwareUpdateAnswer> {
    if (window.isClosed) return this.#refuse(WINDOW_NOT_FOUND);
    // An open notice means that a restart is under way; a second click is accepted and changes
    // nothing.
    if (isUpdateProgressWindowOpen()) return this.#accept();
    // Without the window there is nothing to restart, and the notice must not keep the application alive.
    window.once('closed', closeUpdateProgressWindow);
    // Three cases: a ready installer goes straight to the notice, 'available' and 'downloading' go
    // through the download, and other phases are refused.
    const { phase } = this.#updater.snapshot();
    if (this.#updater.isReadyToInstall()) await showUpdateProgressWindow('installing');
    else if (phase !== 'available' && phase !== 'downloading') return this.#refuse(NOT_READY);
    else {
      await showUpdateProgressWindow('downloading');
      const answer = await this.#updater.downloadUpdate();
      if (!answer.success || !this.#updater.isReadyToInstall()) {
        closeUpdateProgressWindow();
        // A failed download returns the updater's own error; one that succeeded without a ready
        // installer becomes NOT_READY.
        return answer.success ? this.#refuse(NOT_READY) : answer;
      }
      switchUpdateProgressWindow('installing');
    }
    await sleep(READING_TIME_MS);
    // The window may have gone during the download or the wait. Its 'closed' listener has closed
    // the notice by then.
    if (window.isClosed) return this.#refuse(WINDOW_NOT_FOUND);
    if (!this.#updater.isReadyToInstall()) {
      closeUpdateProgressWindow();
      return this.#refuse(NOT_READY);
    }
    // Must come before close(), since the listeners of the close event may ask for the mark at
    // once.
    this.#closing.add(window);
    window.close();
    // Says that the close was requested, not that an installer runs: the page may still refuse.
    return this.#accept();
  }

  #accept(): SoftwareUpdateAnswer {
    return { success: true, state: this.#updater.snapshot() };
  }

  #refuse(error: SoftwareUpdateError): SoftwareUpdateAnswer {
    return { success: false, state: this.#updater.snapshot(), error };
  }
}

export function registerSoftwareUpdateIpc(updater: SoftwareUpdater, restart: UpdateRestart): void {
  handle('software-update:get-state', () => updater.snapshot());
  handle('software-update:set-preferences', (_page, preferences) => updater.setPreferences(preferences));
  handle('software-update:check', () => updater.checkForUpdates());
  handle('software-update:download', () => updater.downloadUpdate());
  handle('software-update:acknowledge-whats-new', () => updater.acknowledgeWhatsNew());
  // Restarts through the window of the page that asked.
  handle('software-update:restart-and-install', ({ window }) => restart.restart(window));
}
