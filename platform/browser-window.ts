import { randomBytes } from 'node:crypto';
import type { WebSocket } from 'ws';
import { PAGE_HOST, servePagesElsewhere } from './channels.ts';
import { Emitter, PreventableEvent } from './emitter.ts';
import type { PageSession } from './host/browser.ts';
import { type Desktop, startDesktop } from './host/desktop.ts';
import type { BrowserEvent } from './host/devtools-pipe.ts';
import { Heartbeat } from './host/heartbeat.ts';
import { LeaveGuard } from './host/leave-guard.ts';
import { evaluate, evaluateWithClipboard, PageAttention, pathOfFile } from './host/page-scripts.ts';
import { DOCUMENT_HOST, type ServedWindow } from './host/page-server.ts';
import { quietPageScript } from './host/quiet-page.ts';
import { WindowPlacement } from './host/window-placement.ts';
import { everyKeyPress } from './key-presses.ts';
import type { HostedWindow } from './open-windows.ts';
import { resourcesPath } from './settings.ts';
import { getTestControl } from './test-control.ts';
import type { KeyInput, MenuItem, WindowEvents, WindowOptions } from './types.ts';
import { WindowPage } from './window-page.ts';

/** A page in a browser of the user's own that stays away for so long has been closed, not reloaded. */
const RELOAD_TIME_MS = 5_000;
const LOAD_ABORTED = -3;
const LOAD_FAILED = -2;

let lastId = 0;

/** One window of the browser, steered over its pipe. */
export class BrowserWindow extends Emitter<WindowEvents> implements HostedWindow, ServedWindow {
  readonly id = ++lastId;
  readonly key = randomBytes(32).toString('hex');
  readonly page: WindowPage = new WindowPage(this);
  readonly isSetUp: Promise<void>;
  isClosed = false;
  isLoading = false;
  isVisible: boolean;
  isDeveloperToolsOpen = false;
  hasFocus = false;
  url = '';
  document: string | undefined;
  firstAddress = '';
  targetId: string | undefined;
  #options: WindowOptions;
  #title: string;
  #finishSetUp!: () => void;
  /** The browser's side, once the window has been opened there. None without a browser to steer. */
  #session: Promise<PageSession | undefined> | undefined;
  #heartbeat: Heartbeat;
  #placement: WindowPlacement;
  #leaveGuard: LeaveGuard;
  #attention = new PageAttention();
  #isThrottled = true;
  #isHanging = false;
  /** The development server's, when it serves the page. */
  #guestOrigin: string | undefined;
  #isErrorPage = false;
  #farewell: ReturnType<typeof setTimeout> | undefined;
  /** Dialogs that stand over the window. */
  #blockers = 0;
  #isOverParent = false;
  #openElsewhere: (url: string) => void = () => undefined;
  #blockedKeys: KeyInput[] = [];
  #editMenu: MenuItem[] | null = null;

  constructor(options: WindowOptions) {
    super();
    this.#options = options;
    this.#title = options.title;
    this.#placement = new WindowPlacement(options);
    this.#leaveGuard = new LeaveGuard({
      isOurs: (address) => this.#isOurs(address),
      mayNavigate: (address) => this.#mayNavigate(address),
      onClose: () => this.close(),
    });
    this.isVisible = options.show ?? true;
    this.isSetUp = new Promise((resolve) => {
      this.#finishSetUp = resolve;
    });
    this.#heartbeat = new Heartbeat({
      ask: () => this.evaluate('0'),
      onLate: () => this.#noticeHanging(true),
      onAnswer: () => this.#noticeHanging(false),
    });
    options.parent?.on('closed', () => this.destroy());
  }

  get icon(): string | undefined {
    return this.#options.icon;
  }

  get isMinimized(): boolean {
    return this.#placement.state === 'minimized';
  }

  get isMaximized(): boolean {
    return this.#placement.state === 'maximized';
  }

  get backgroundThrottling(): boolean {
    return this.#isThrottled;
  }

  set backgroundThrottling(isThrottled: boolean) {
    if (isThrottled === this.#isThrottled) return;
    this.#isThrottled = isThrottled;
    this.#command((session) =>
      isThrottled ? this.#attention.release(session) : this.#attention.hold(session),
    );
  }

  loadFile(file: string): Promise<void> {
    return this.#load(`http://${PAGE_HOST}/${file}`);
  }

  async loadAddress(url: string): Promise<void> {
    const { server } = await startDesktop();
    this.#guestOrigin = new URL(url).origin;
    server.guestOrigins.add(this.#guestOrigin);
    await this.#load(url);
  }

  async loadDocument(html: string): Promise<void> {
    this.document = html;
    if (this.isVisible || this.#session) {
      await this.#load(`http://${DOCUMENT_HOST}/window/${this.id}`);
      return;
    }
    // A hidden document needs no window yet: it is ready as soon as it is known.
    await Promise.resolve();
    this.emit('ready-to-show');
  }

  reload(): void {
    this.#leaveGuard.expect();
    this.#command(async (session) => {
      // Its script would never come to the point where the page is left.
      if (this.#isHanging) await session.send('Runtime.terminateExecution');
      await session.send('Page.reload');
    });
  }

  show(): void {
    if (this.isClosed) return;
    this.isVisible = true;
    if (this.#session) this.focus();
    else if (this.document)
      this.#load(`http://${DOCUMENT_HOST}/window/${this.id}`).catch(() => this.destroy());
  }

  /** A browser has no hidden windows; out of the way is the nearest that it offers. */
  hide(): void {
    this.isVisible = false;
    this.minimize();
  }

  focus(): void {
    this.#command(async (session) => {
      // A page at full speed doesn't notice that its window has been minimised.
      await this.#placement.follow(session);
      if (this.isMinimized) await this.#placement.change(session, 'normal');
      await session.send('Page.bringToFront');
    });
  }

  minimize(): void {
    this.#place('minimized');
  }

  maximize(): void {
    this.#place('maximized');
  }

  restore(): void {
    this.#place('normal');
  }

  close(): void {
    if (this.isClosed) return;
    const event = new PreventableEvent();
    this.emit('close', event);
    if (!event.defaultPrevented) this.destroy();
  }

  destroy(): void {
    const { targetId } = this;
    if (targetId && !this.isClosed) {
      void startDesktop()
        .then(({ browser }) => browser?.send('Target.closeTarget', { targetId }))
        .catch(() => undefined);
    }
    this.abandon();
  }

  abandon(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    clearTimeout(this.#farewell);
    this.#heartbeat.stop();
    this.#standOverParent(false);
    void startDesktop()
      .then(({ server }) => server.windows.delete(this.id))
      .catch(() => undefined);
    this.page.leave();
    this.emit('closed');
  }

  setTitle(title: string): void {
    this.#title = title;
    void this.evaluate(`document.title = ${JSON.stringify(title)}`);
  }

  openDeveloperTools(): void {
    if (!this.#hasDeveloperTools || this.isDeveloperToolsOpen) return;
    this.#command(async () => {
      const { browser } = await startDesktop();
      const opened = await browser?.send('Target.openDevTools', { targetId: this.targetId! });
      if (!opened) return;
      this.isDeveloperToolsOpen = true;
      // A page that is being debugged may stand still.
      this.#heartbeat.stop();
      browser?.onTargetEnd(opened.targetId, () => {
        this.isDeveloperToolsOpen = false;
        this.#heartbeat.start();
      });
    });
  }

  setNewWindowHandler(handler: (url: string) => void): void {
    this.#openElsewhere = handler;
  }

  /** The page has to decide on the spot, so the filter is asked beforehand for every key there is. */
  setKeyFilter(filter: (input: KeyInput) => boolean): void {
    this.#blockedKeys = everyKeyPress().filter(filter);
    this.#sendSettings();
  }

  setEditMenu(items: MenuItem[] | null): void {
    this.#editMenu = items;
    this.#sendSettings();
  }

  openElsewhere(address: string): void {
    this.#openElsewhere(address);
  }

  onLink(address: string): void {
    this.emit('will-navigate', new PreventableEvent(), address);
  }

  onLine(line: WebSocket): void {
    this.page.connect(line);
    this.#sendSettings();
    if (!this.targetId) this.#followVisit();
  }

  /** The page stands in a browser that we don't steer: only its line tells that it has loaded, or gone. */
  #followVisit(): void {
    clearTimeout(this.#farewell);
    this.isLoading = false;
    this.emit('load-finished', this.url);
    this.emit('ready-to-show');
    this.page.onGone(() => {
      this.#farewell = setTimeout(() => this.destroy(), RELOAD_TIME_MS);
    });
  }

  /** The user has chosen an entry of the edit menu, which the page draws. */
  chooseMenuItem(index: number): void {
    const item = this.#editMenu?.[index];
    if (!item?.role) {
      item?.click?.();
      return;
    }
    // Only the browser itself may paste; the other commands go the same way, so that undo knows them all.
    const commands = [item.role];
    this.#command((session) => session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands }));
  }

  /** Where a file lies that the page has laid out for us under this number. */
  async pathOfFile(number: number): Promise<string | null> {
    const session = await this.#session;
    return session ? pathOfFile(session, number) : null;
  }

  /** The user has resized, maximised or minimised the window. */
  refreshPlacement(): void {
    this.#command((session) => this.#placement.follow(session));
  }

  async evaluate(expression: string): Promise<unknown> {
    const session = await this.#session;
    return session && evaluate(session, expression).catch(() => undefined);
  }

  async evaluateWithClipboard(expression: string): Promise<unknown> {
    const session = await this.#session;
    if (!session) throw new Error('The clipboard needs the window of the application.');
    return evaluateWithClipboard(session, this.#attention, expression);
  }

  get #hasDeveloperTools(): boolean {
    return this.#options.developerTools ?? resourcesPath() === undefined;
  }

  /** A command whose failure only means that the page or the window has gone meanwhile. */
  #command(run: (session: PageSession) => Promise<unknown>): void {
    void this.#session?.then((session) => session && run(session)).catch(() => undefined);
  }

  #place(state: WindowPlacement['state']): void {
    this.#placement.state = state;
    this.#command((session) => this.#placement.change(session, state));
  }

  #sendSettings(): void {
    if (!this.#options.bridge) return;
    this.page.send('desktop:settings', {
      blockedKeys: this.#blockedKeys,
      editMenu: this.#editMenu?.map(({ label, separator }) => ({ label, separator })) ?? null,
      developerTools: this.#hasDeveloperTools,
    });
  }

  /** The first address opens the window; each further one replaces its page. */
  async #load(address: string): Promise<void> {
    this.isLoading = true;
    const loaded = this.#nextLoad();
    if (this.#session) {
      this.#leaveGuard.expect();
      const session = await this.#session;
      const answer = await session?.send('Page.navigate', { url: address });
      if (answer?.errorText === 'net::ERR_ABORTED') this.#failLoad(address, LOAD_ABORTED);
    } else {
      this.firstAddress = address;
      this.#session = startDesktop().then((desktop) => this.#open(desktop));
      // Without a browser the application ends, and says why.
      this.#session.catch(() => undefined);
    }
    await loaded;
  }

  #nextLoad(): Promise<void> {
    return new Promise((resolve, reject) => {
      const removers = [
        this.on('load-finished', () => finish(resolve)),
        this.on('load-failed', ({ description }) => finish(() => reject(new Error(description)))),
        this.on('closed', () =>
          finish(() => reject(new Error('The window was closed before its page stood.'))),
        ),
      ];
      const finish = (settle: () => void) => {
        for (const remove of removers) remove();
        settle();
      };
    });
  }

  async #open({ server, browser }: Desktop): Promise<PageSession | undefined> {
    server.addWindow(this.id, this);
    if (!browser) {
      this.#finishSetUp();
      if (this.#options.bridge) this.#offerPage(server.signInLink());
      return undefined;
    }
    const session = await browser.openWindow(this.#openingAddress());
    this.targetId = session.targetId;
    if (this.isClosed) {
      await browser.send('Target.closeTarget', { targetId: session.targetId });
      return undefined;
    }
    session.listen((event) => this.#handle(event, session));
    await Promise.all([this.#setUp(session), browser.hasCookies]);
    this.#finishSetUp();
    return session;
  }

  /** Each window opens with an address of its own, by which the browser's side is recognised. */
  #openingAddress(): string {
    const { hostname } = new URL(this.firstAddress);
    if (hostname === DOCUMENT_HOST) return this.firstAddress;
    // A page of the development server is reached by a redirect, once its window is set up.
    if (hostname !== PAGE_HOST) return `http://${PAGE_HOST}/window/${this.id}`;
    return `${this.firstAddress}?window=${this.id}`;
  }

  /** Without a display the user opens the page in a browser of his own. */
  #offerPage(link: string): void {
    servePagesElsewhere();
    this.firstAddress = new URL(this.firstAddress).pathname;
    console.log(`There is no display here. Open this address in a browser on this machine:\n${link}`);
  }

  /** The server holds back the window's first document until all of this is done, but for the window's place. */
  async #setUp(session: PageSession): Promise<void> {
    const { backgroundColor, bridge, modal } = this.#options;
    const frame = getTestControl()?.isHeadless ? 'page' : 'system';
    void boundsOf(this.#options.parent)
      .then((around) => this.#placement.apply(session, around))
      .catch(() => undefined);
    await Promise.all([
      session.send('Page.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: quietPageScript(this.#hasDeveloperTools),
      }),
      !bridge && watchDocuments(session),
      backgroundColor &&
        session.send('Emulation.setDefaultBackgroundColorOverride', { color: toColor(backgroundColor) }),
      bridge &&
        session.send('Page.addScriptToEvaluateOnNewDocument', {
          source: lineScript({ key: this.key, address: `ws://${PAGE_HOST}/line`, frame }),
        }),
      session.send('Runtime.runIfWaitingForDebugger'),
    ]);
    if (modal && !this.isClosed) this.#standOverParent(true);
  }

  async bounds() {
    const session = await this.#session;
    return (await session?.send('Browser.getWindowForTarget'))?.bounds;
  }

  blockInput(isBlocked: boolean): void {
    this.#blockers += isBlocked ? 1 : -1;
    const ignore = this.#blockers > 0;
    this.#command(async (session) => {
      await session.send('Input.setIgnoreInputEvents', { ignore });
      // The focus that came back with the end of a dialog was ignored as well, and the keyboard went nowhere.
      if (!ignore) await session.send('Page.bringToFront');
    });
  }

  #standOverParent(isOver: boolean): void {
    const { parent } = this.#options;
    if (isOver === this.#isOverParent || !(parent instanceof BrowserWindow)) return;
    this.#isOverParent = isOver;
    parent.blockInput(isOver);
  }

  #handle(event: BrowserEvent, session: PageSession): void {
    this.#leaveGuard.handle(event, session);
    switch (event.method) {
      case 'Page.frameNavigated':
        if (event.params.frame.parentId) break;
        this.#isErrorPage = event.params.frame.unreachableUrl !== undefined;
        if (this.#isErrorPage) this.#failLoad(event.params.frame.unreachableUrl!, LOAD_FAILED);
        else this.url = event.params.frame.url;
        break;
      case 'Page.loadEventFired':
        if (!this.#isErrorPage) this.#finishLoad();
        break;
      case 'Page.lifecycleEvent':
        if (event.params.name === 'firstPaint' && this.url) this.emit('ready-to-show');
        break;
      case 'Page.javascriptDialogOpening':
        if (event.params.type !== 'beforeunload') this.#heartbeat.stop();
        break;
      case 'Page.javascriptDialogClosed':
        if (!this.isLoading) this.#heartbeat.start();
        break;
      case 'Target.targetInfoChanged':
        this.#followTitle(event.params.targetInfo.title);
        break;
      case 'Target.targetCrashed':
        this.#heartbeat.stop();
        this.#isHanging = false;
        this.emit('page-gone', { reason: event.params.status, exitCode: event.params.errorCode });
        break;
      case 'Target.targetDestroyed':
        this.abandon();
        break;
    }
  }

  #noticeHanging(isHanging: boolean): void {
    if (isHanging === this.#isHanging) return;
    this.#isHanging = isHanging;
    this.emit(isHanging ? 'unresponsive' : 'responsive');
  }

  #finishLoad(): void {
    this.isLoading = false;
    this.#noticeHanging(false);
    // The browser lets a page object to its closing only once somebody has used it.
    void this.evaluate('0');
    // Only now, because it slows all that a page loads.
    if (this.#options.bridge) this.#command(watchDocuments);
    if (!this.isDeveloperToolsOpen) this.#heartbeat.start();
    this.emit('load-finished', this.url);
  }

  #failLoad(url: string, code: number): void {
    this.isLoading = false;
    this.#leaveGuard.expect(false);
    this.emit('load-failed', { code, url, isMainFrame: true, description: `${url} could not be loaded.` });
  }

  #isOurs(address: string): boolean {
    const { protocol, hostname, origin } = new URL(address);
    if (!protocol.startsWith('http')) return true;
    return hostname === PAGE_HOST || hostname === DOCUMENT_HOST || origin === this.#guestOrigin;
  }

  #mayNavigate(address: string): boolean {
    const event = new PreventableEvent();
    this.emit('will-navigate', event, address);
    return !event.defaultPrevented;
  }

  #followTitle(title: string): void {
    if (title === this.#title || this.isLoading) return;
    const event = new PreventableEvent();
    this.emit('title-changed', event, title);
    if (event.defaultPrevented) this.setTitle(this.#title);
    else this.#title = title;
  }
}

/** The leave guard decides about every document that the page wants to load. */
function watchDocuments(session: PageSession): Promise<unknown> {
  return session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
}

async function boundsOf(window: WindowOptions['parent']) {
  return window instanceof BrowserWindow ? window.bounds() : undefined;
}

/** "#1b0a36" as the browser wants it. */
function toColor(text: string): { r: number; g: number; b: number } {
  const value = Number.parseInt(text.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 };
}

/** Gives the page what it needs to open its line; pages in frames get nothing. */
function lineScript(line: { key: string; address: string; frame: string }): string {
  const value = `{ value: { ...${JSON.stringify(line)}, files: new Map() } }`;
  return `if (window === top) Object.defineProperty(globalThis, Symbol.for('desktop-line'), ${value})`;
}
