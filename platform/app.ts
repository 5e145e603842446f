import { spawn } from 'node:child_process';
import { version } from '../package.json';
import { Emitter, PreventableEvent } from './emitter.ts';
import { openWindows, watchLastWindow } from './open-windows.ts';
import { addBrowserSwitch, getPath, resourcesPath, setUserDataPath } from './settings.ts';
import { claimInstance, releaseInstance } from './single-instance.ts';
import type { AppEvents, FolderName } from './types.ts';

class Application extends Emitter<AppEvents> {
  readonly version: string = version;
  /** Version of the browser behind the windows; empty until it stands. */
  browserVersion = '';
  #ready: Promise<void> | undefined;
  #isQuitting = false;

  constructor() {
    super();
    watchLastWindow(() => {
      if (this.#isQuitting) return;
      // After everybody else who listens to the closing of that window.
      queueMicrotask(() => {
        if (this.hasListeners('window-all-closed')) this.emit('window-all-closed');
        else this.quit();
      });
    });
  }

  /** Whether this is the user's run, which behaves as an installed application; false in a development run. */
  get isPackaged(): boolean {
    return resourcesPath() !== undefined;
  }

  /** Where the user's run has its resources; none in a development run. */
  get resourcesPath(): string | undefined {
    return resourcesPath();
  }

  /** Resolves once windows can be opened. The browser starts meanwhile; windows wait for it by themselves. */
  whenReady(): Promise<void> {
    this.#ready ??= this.#prepare();
    return this.#ready;
  }

  /** true: this is the first start. false: an earlier one runs and has received our command line. */
  requestSingleInstanceLock(): Promise<boolean> {
    return claimInstance((commandLine, folder) => this.emit('second-instance', commandLine, folder));
  }

  getPath(name: FolderName): string {
    return getPath(name);
  }

  setUserDataPath(folder: string): void {
    setUserDataPath(folder);
  }

  /** Adds a switch to the browser's command line; before `whenReady` only. */
  addBrowserSwitch(name: string, value?: string): void {
    addBrowserSwitch(name, value);
  }

  disableHardwareAcceleration(): void {
    addBrowserSwitch('disable-gpu');
  }

  /** Asks every window to close, then ends. A window that refuses, or a held `will-quit`, stops the quit. */
  quit(): void {
    this.#quit((window) => window.close());
  }

  /** Starts the application anew once this process has ended. */
  relaunch(): void {
    process.once('exit', () => {
      const child = spawn(process.execPath, [...process.execArgv, ...process.argv.slice(1)], {
        detached: true,
        stdio: 'ignore',
      });
      child.unref();
    });
  }

  /** Ends at once. The browser follows, because its line to us closes. */
  exit(code = 0): void {
    releaseInstance();
    process.exit(code);
  }

  async #stopBrowser(): Promise<void> {
    if (!this.#ready) return;
    const { stopDesktop } = await import('./host/desktop.ts');
    await stopDesktop();
  }

  async #prepare(): Promise<void> {
    // Loaded late: helper processes ask this file for paths, and must not pay for a browser.
    const { setDesktopHooks, startDesktop } = await import('./host/desktop.ts');
    setDesktopHooks({
      onProcessGone: (details) => this.emit('child-process-gone', details),
      onBrowserEnd: () => this.#endWithBrowser(),
      onActivate: () => this.emit('activate', false),
    });
    void startDesktop().then(
      ({ browser }) => {
        this.browserVersion = browser?.version ?? '';
      },
      async (error: Error) => {
        console.error(error.message);
        const { showBlockingMessageBox } = await import('./dialogs.ts');
        try {
          showBlockingMessageBox({
            type: 'error',
            title: 'Tavrin',
            message: error.message,
            buttons: ['确定'],
          });
        } finally {
          this.exit(1);
        }
      },
    );
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
      process.on(signal, () => {
        // Whoever sends a signal expects an end, not a question; a second one doesn't wait for it.
        if (this.#isQuitting) this.exit(1);
        this.#quit((window) => window.destroy());
      });
    }
  }

  #quit(closeWindow: (window: (typeof openWindows)[number]) => void): void {
    if (this.#isQuitting) return;
    this.#isQuitting = true;
    const beforeQuit = new PreventableEvent();
    this.emit('before-quit', beforeQuit);
    if (!beforeQuit.defaultPrevented) {
      for (const window of [...openWindows]) closeWindow(window);
      if (openWindows.length === 0) {
        const willQuit = new PreventableEvent();
        this.emit('will-quit', willQuit);
        if (!willQuit.defaultPrevented) {
          void this.#stopBrowser().finally(() => this.exit());
          return;
        }
      }
    }
    this.#isQuitting = false;
  }

  #endWithBrowser(): void {
    for (const window of [...openWindows]) window.abandon();
    this.quit();
  }
}

/** The application's life cycle. */
export const app = new Application();
