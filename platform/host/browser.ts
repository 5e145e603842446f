// The browser process behind the windows. It starts without a window and lives until the pipe to it closes,
// so it never outlives the back end, whatever ends that.

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { Protocol } from 'devtools-protocol';
import { sleep } from '#shared/sleep.ts';
import { environment } from '../environment.ts';
import { getTestControl } from '../test-control.ts';
import { type BrowserEvent, DevToolsPipe } from './devtools-pipe.ts';
import { crashFolder, removeCrashDumps } from './profile.ts';

const UNWANTED_FEATURES = [
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'AutofillServerCommunication',
  'GlobalMediaControls',
  // It makes the browser compile the page's modules at every start, although it keeps them compiled.
  'BackgroundResourceFetch',
  // A process for a page that nobody opens would start beside that of the window.
  'SpareRendererForSitePerProcess',
];
const SWITCHES = [
  // Without it a bar across the window warns of the host rules, which keep the windows off the web.
  '--test-type',
  '--deny-permission-prompts',
  '--no-first-run',
  '--no-default-browser-check',
  '--no-proxy-server',
  '--no-pings',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-domain-reliability',
  '--disable-extensions',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  '--use-mock-keychain',
  '--lang=zh-CN',
  '--accept-lang=zh-CN',
  // All that a page loads comes from us, and the first one would have to wait for the start of one more process.
  '--enable-features=NetworkServiceInProcess2',
];

/** A browser of the last start may still be writing its profile away. */
const PROFILE_TRIES = 20;
const PROFILE_WAIT_MS = 250;
const END_LIMIT_MS = 2_000;
/** The first start on a busy old computer takes a minute, and nothing but silence tells it from one that never ends. */
const START_LIMIT_MS = 180_000;
const LOOK_EVERY_MS = 1_000;
/**
 * A second process that has no answer from a busy browser for 20 seconds kills it, with the review that it shows, and
 * takes its place. So it has to go before.
 */
const HAND_OVER_LIMIT_MS = 18_000;

const OTHER_BROWSER = '或安装另一款浏览器（Google Chrome、Microsoft Edge 或 Chromium）';
const SILENCE_TEXT =
  '浏览器一直没有响应，窗口无法显示。请重新启动电脑后再试；如仍未解决，请联系电脑管理员检查浏览器策略 ' +
  `DeveloperToolsAvailability 和 RemoteDebuggingAllowed，${OTHER_BROWSER}。`;
/** The window would stay white: we steer it by what the rule forbids. */
const forbiddenText = (rule: 'DeveloperToolsAvailability' | 'RemoteDebuggingAllowed') =>
  `管理员设置的浏览器策略 ${rule} 不允许本软件显示窗口。请联系电脑管理员放开此策略，${OTHER_BROWSER}，然后重新启动软件。`;

export interface BrowserOptions {
  program: string;
  profile: string;
  hostRules: string;
  cookies: Protocol.Network.CookieParam[];
  /** The browser comes up with its first window, which is much quicker than opening one in it. */
  firstAddress: string;
  switches: string[];
  isHeadless: boolean;
}

export interface PageSession {
  readonly targetId: string;
  send: DevToolsPipe['send'];
  /** Receives the page's events from now on. */
  listen(listener: (event: BrowserEvent) => void): void;
}

export interface BrowserHooks {
  /** A tab or window that we didn't open has been closed again; the page that asked for it, if one did. */
  onStrayPage(address: string, openerId: string | undefined): void;
  onEnd(exitCode: number): void;
  onGpuGone(exitCode: number): void;
}

export class Browser {
  version = '';
  /** Pages may be sent to our server from then on. The browser takes longer for this than to open a window. */
  hasCookies: Promise<void> | undefined;
  #options: BrowserOptions;
  #process: ChildProcess;
  #pipe: DevToolsPipe;
  /** Listeners by session; what concerns a page as a whole comes without one and finds it by its target. */
  #sessions = new Map<string, (event: BrowserEvent) => void>();
  /** Windows on their way, by the address that they open with. */
  #expected = new Map<string, (session: PageSession) => void>();
  #firstWindow: Promise<PageSession> | undefined;
  #ended: Promise<number>;
  #giveUp!: (reason: string) => void;
  #givenUp = new Promise<never>((_resolve, reject) => {
    this.#giveUp = (reason) => reject(new Error(`${reason}（${this.#options.program}）`));
  });
  #hooks: BrowserHooks | undefined;
  #lastWords = '';

  /** Resolves once the first window is in our hands. */
  static async start(options: BrowserOptions, hooks: BrowserHooks): Promise<Browser> {
    for (let attempt = 1; ; attempt++) {
      const browser = new Browser(options);
      const answer = await browser.#stand();
      if (typeof answer === 'string') {
        browser.version = answer;
        browser.#hooks = hooks;
        void browser.#ended.then((code) => browser.#hooks?.onEnd(code));
        return browser;
      }
      if (attempt === PROFILE_TRIES) {
        throw new Error(
          `浏览器无法启动，请重新安装浏览器后再试。（${options.program}：${browser.#lastWords}）`,
        );
      }
      await sleep(PROFILE_WAIT_MS);
    }
  }

  private constructor(options: BrowserOptions) {
    const child = launch(options);
    this.#options = options;
    this.#process = child;
    this.#firstWindow = this.#expectWindow(options.firstAddress);
    this.#pipe = new DevToolsPipe(child.stdio[3] as Writable, child.stdio[4] as Readable, (event) =>
      this.#handle(event),
    );
    this.#ended = once(child, 'exit').then(([code]) => {
      removeCrashDumps(options.profile);
      return (code as number | null) ?? 1;
    });
    child.stderr?.on('data', (data: Buffer) => this.#readLog(data.toString()));
  }

  /** Its version, or how it ended. What can't be steered is closed: the user would look at a white window. */
  async #stand(): Promise<string | number | undefined> {
    const limit = setTimeout(() => this.#giveUp(SILENCE_TEXT), START_LIMIT_MS);
    try {
      return await Promise.race([this.#setUp(), this.#ended, this.#givenUp]);
    } catch (error) {
      await this.#kill();
      throw error;
    } finally {
      clearTimeout(limit);
    }
  }

  async #kill(): Promise<void> {
    this.#process.kill();
    const force = setTimeout(() => this.#process.kill('SIGKILL'), END_LIMIT_MS);
    await this.#ended;
    clearTimeout(force);
  }

  /** All at once: the browser works the commands off in one go as soon as it listens. */
  async #setUp(): Promise<string | undefined> {
    this.hasCookies = this.send('Storage.setCookies', { cookies: this.#options.cookies });
    this.hasCookies.catch(() => undefined);
    const [version] = await Promise.all([
      this.send('Browser.getVersion'),
      // Files are written by the back end; a download would bring the browser's own bubble.
      this.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      this.send('Target.setDiscoverTargets', { discover: true }),
      this.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    ]).catch(() => []);
    const isReached = version && (await this.#reachFirstPage().catch(() => false));
    return isReached ? version.product.replace('/', ' ') : undefined;
  }

  /** Where pages are closed to us, none is announced, and the browser says why only when it is asked for one. */
  async #reachFirstPage(): Promise<true> {
    const isReached = this.#firstWindow!.then(() => true);
    while (!(await Promise.race([isReached, sleep(LOOK_EVERY_MS)]))) {
      const { targetInfos } = await this.send('Target.getTargets');
      const page = targetInfos.find(({ type, attached }) => type === 'page' && !attached);
      if (!page) continue;
      const request = { targetId: page.targetId, flatten: true };
      await this.send('Target.attachToTarget', request).catch(({ message }: Error) => {
        if (/not allowed/i.test(message)) this.#giveUp(forbiddenText('DeveloperToolsAvailability'));
      });
    }
    return true;
  }

  /** Lets the browser write its profile away and end; much quicker than when its line to us just breaks. */
  async close(): Promise<void> {
    this.#hooks = undefined;
    const limit = new Promise((resolve) => setTimeout(resolve, END_LIMIT_MS));
    await this.send('Browser.close').catch(() => undefined);
    await Promise.race([this.#ended, limit]);
  }

  get send(): DevToolsPipe['send'] {
    return this.#pipe.send.bind(this.#pipe);
  }

  /**
   * Opens a window without tabs and address bar. Its page waits until the session lets it run. The first call
   * gets the window that stands already, at the first address.
   */
  openWindow(address: string): Promise<PageSession> {
    const first = this.#firstWindow;
    this.#firstWindow = undefined;
    if (first) return first;
    const session = this.#expectWindow(address);
    if (this.#options.isHeadless) {
      void this.send('Target.createTarget', { url: address, newWindow: true });
    } else {
      void this.#handOver(address).catch(() => undefined);
    }
    return session;
  }

  /** Only a command line opens such a window; this second process hands it to the first and ends. */
  async #handOver(address: string): Promise<void> {
    const options = [...commonSwitches(this.#options), `--app=${address}`];
    while (this.#expected.has(address)) {
      // Answered only by a browser that could take the window now.
      await this.send('Browser.getVersion');
      const second = spawn(this.#options.program, options, {
        env: browserEnvironment(this.#options),
        stdio: 'ignore',
      });
      const kill = () => second.kill('SIGKILL');
      const limit = setTimeout(kill, HAND_OVER_LIMIT_MS);
      // Alone it would stay, with a white window.
      void this.#ended.then(kill);
      const [code] = await once(second, 'exit').finally(() => clearTimeout(limit));
      if (code !== null) return;
    }
  }

  onTargetEnd(targetId: string, listener: () => void): void {
    this.#sessions.set(targetId, ({ method }) => method === 'Target.targetDestroyed' && listener());
  }

  #expectWindow(address: string): Promise<PageSession> {
    return new Promise((resolve) => this.#expected.set(address, resolve));
  }

  #handle(event: BrowserEvent): void {
    if (event.method === 'Target.attachedToTarget') {
      const { sessionId, targetInfo } = event.params;
      const accept = this.#expected.get(targetInfo.url);
      if (accept && targetInfo.type === 'page') {
        this.#expected.delete(targetInfo.url);
        this.#sessions.set(targetInfo.targetId, () => undefined);
        accept({
          targetId: targetInfo.targetId,
          send: (method, params) => this.#pipe.send(method, params, sessionId),
          listen: (listener) => {
            this.#sessions.set(sessionId, listener);
            this.#sessions.set(targetInfo.targetId, listener);
          },
        });
        return;
      }
      void this.send('Runtime.runIfWaitingForDebugger', undefined, sessionId).catch(() => undefined);
      const isOurs =
        targetInfo.url.startsWith('devtools://') ||
        targetInfo.type !== 'page' ||
        // On a slow machine we may have asked for a page that was about to be announced.
        this.#sessions.has(targetInfo.targetId);
      if (isOurs) return;
      void this.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => undefined);
      this.#hooks?.onStrayPage(targetInfo.url, targetInfo.openerId);
    } else {
      if (event.method === 'Target.targetCrashed') removeCrashDumps(this.#options.profile);
      this.#sessions.get(event.sessionId ?? targetOf(event))?.(event);
    }
  }

  /** The browser restarts its graphics process by itself, and says so only here; so it does when it won't be steered. */
  #readLog(text: string): void {
    this.#lastWords = text.trim().split('\n').at(-1) ?? '';
    if (/remote debugging is disallowed/i.test(text)) this.#giveUp(forbiddenText('RemoteDebuggingAllowed'));
    const exitCode = /GPU process exited unexpectedly: exit_code=(-?\d+)/.exec(text)?.[1];
    if (exitCode) this.#hooks?.onGpuGone(Number(exitCode));
  }
}

function targetOf(event: BrowserEvent): string {
  if (event.method === 'Target.targetInfoChanged') return event.params.targetInfo.targetId;
  if (event.method === 'Target.targetCrashed' || event.method === 'Target.targetDestroyed') {
    return event.params.targetId;
  }
  return '';
}

function commonSwitches({ profile, hostRules, switches }: BrowserOptions): string[] {
  const isRoot = process.getuid?.() === 0;
  const features = switches.find((item) => item.startsWith('--disable-features='))?.split('=')[1];
  return [
    `--user-data-dir=${profile}`,
    `--host-resolver-rules=${hostRules}`,
    ...SWITCHES,
    ...switches.filter((item) => !item.startsWith('--disable-features=')),
    `--disable-features=${[...UNWANTED_FEATURES, features].filter((item) => !!item).join(',')}`,
    // Tests share one screen, and a window that another covers would stop drawing.
    ...(getTestControl() ? ['--disable-backgrounding-occluded-windows'] : []),
    // Chromium's sandbox can't be set up by root.
    ...(isRoot ? ['--no-sandbox'] : []),
  ];
}

/**
 * The dump of a crashed page holds what the page showed. It goes to our folder, not to those of the user's own
 * browser, and is sent to nobody: the browser takes the second variable for a machine without anyone who agreed.
 */
function browserEnvironment({ profile }: BrowserOptions): NodeJS.ProcessEnv {
  return { ...environment, BREAKPAD_DUMP_LOCATION: crashFolder(profile), CHROME_HEADLESS: '1' };
}

function launch(options: BrowserOptions): ChildProcess {
  const own = ['--remote-debugging-pipe', '--enable-logging=stderr'];
  if (options.isHeadless) own.push('--headless', options.firstAddress);
  else own.push(`--app=${options.firstAddress}`);
  return spawn(options.program, [...commonSwitches(options), ...own], {
    env: browserEnvironment(options),
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // Ctrl+C in a terminal reaches the whole group; the back end then ends the browser in good order.
    detached: process.platform !== 'win32',
  });
}
