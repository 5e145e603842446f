// The records and events of the desktop layer. Everything above it sees only these types and the
// functions of this folder; which browser stands behind them is the host's business.
import type {
  EventChannel,
  EventPayload,
  RequestAnswer,
  RequestArgs,
  RequestChannel,
} from '#bridge/contract.ts';

/** Removes what the call that returned it added. Calling it again does nothing. */
export type Unsubscribe = () => void;

/** Handed to listeners that may refuse what is about to happen. */
export interface Preventable {
  readonly defaultPrevented: boolean;
  preventDefault(): void;
}

/** `on` of everything that has events; `Events` maps an event's name to what its listeners receive. */
export interface EventSource<Events extends Record<keyof Events, unknown[]>> {
  on<Name extends keyof Events>(name: Name, listener: (...values: Events[Name]) => void): Unsubscribe;
  once<Name extends keyof Events>(name: Name, listener: (...values: Events[Name]) => void): Unsubscribe;
}

// ---- application ----

export interface ProcessGone {
  /** "GPU", "Utility", "Browser" and the like; the page's own process is reported by its window. */
  type: string;
  /** "clean-exit", "abnormal-exit", "crashed", "killed", "oom" or "launch-failed". */
  reason: string;
  exitCode: number;
  name?: string;
}

export interface AppEvents {
  /** A later start of the application ended and handed over its command line and working folder. */
  'second-instance': [commandLine: string[], workingFolder: string];
  /** The quit has begun; the windows are still open. */
  'before-quit': [event: Preventable];
  /** Every window is closed. Preventing it holds the quit until `quit` is called again. */
  'will-quit': [event: Preventable];
  /** Without a listener the application quits. */
  'window-all-closed': [];
  /** macOS: the user chose the application again; `hasWindows` says whether one is open. */
  activate: [hasWindows: boolean];
  'child-process-gone': [details: ProcessGone];
}

export type FolderName = 'userData' | 'documents' | 'desktop' | 'downloads' | 'home' | 'temp' | 'appData';

// ---- windows ----

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  x?: number;
  y?: number;
  /** Shown until the page has painted. */
  backgroundColor?: string;
  /** A PNG file. */
  icon?: string;
  /** false keeps the window hidden until `show` is called. Default true. */
  show?: boolean;
  /** The window that this one belongs to; it closes with it. */
  parent?: DesktopWindow;
  /** With a parent: the parent takes no input while this window is open. */
  modal?: boolean;
  resizable?: boolean;
  /** false closes the developer tools and the browser's context menu. Default: true in a development run only. */
  developerTools?: boolean;
  /** Whether the page gets the channels to the back end. Default false. */
  bridge?: boolean;
}

interface LoadFailure {
  /** The browser's error number; -3 is a load aborted by a newer one. */
  code: number;
  description: string;
  url: string;
  isMainFrame: boolean;
}

export interface KeyInput {
  type: 'keyDown';
  /** As in the page's keyboard events: "ArrowLeft", "a", "F5". */
  key: string;
  alt: boolean;
  control: boolean;
  shift: boolean;
  meta: boolean;
}

export interface WindowEvents {
  /** The user or `close` wants to close the window; preventing it keeps the window open. */
  close: [event: Preventable];
  closed: [];
  /** The page has painted for the first time. */
  'ready-to-show': [];
  'load-finished': [url: string];
  'load-failed': [failure: LoadFailure];
  /** The page's thread has stopped answering. */
  unresponsive: [];
  responsive: [];
  /** The page's process has ended. `reload` starts a new one. */
  'page-gone': [details: { reason: string; exitCode: number }];
  /** The page changed its title; preventing it keeps the window's. */
  'title-changed': [event: Preventable, title: string];
  /** A link or script of the page wants to leave the document. */
  'will-navigate': [event: Preventable, url: string];
}

export interface MenuItem {
  label?: string;
  /** What the browser or the system does itself. */
  role?:
    | 'undo'
    | 'redo'
    | 'cut'
    | 'copy'
    | 'paste'
    | 'selectAll'
    | 'hide'
    | 'hideOthers'
    | 'showAll'
    | 'quit'
    | 'minimize'
    | 'zoom'
    | 'front';
  separator?: boolean;
  submenu?: MenuItem[];
  click?: () => void;
}

export interface DesktopWindow extends EventSource<WindowEvents> {
  readonly id: number;
  /** The page's side of the channels; stays the same when the page reloads. */
  readonly page: AppPage;
  readonly isClosed: boolean;
  readonly isVisible: boolean;
  readonly isMinimized: boolean;
  readonly isMaximized: boolean;
  readonly isLoading: boolean;
  /** Default true: a page that nobody sees runs slowly. false keeps it at full speed, for a long task. */
  backgroundThrottling: boolean;
  /** The address that the window shows. */
  readonly url: string;
  /** Loads a file of the built page folder, "index.html" for example. Rejects when the load fails. */
  loadFile(file: string): Promise<void>;
  /** Loads an address (the build tool's development server). Rejects when the load fails. */
  loadAddress(url: string): Promise<void>;
  /** Shows a self-contained document without scripts. */
  loadDocument(html: string): Promise<void>;
  /** Also ends a script that has stopped the page. */
  reload(): void;
  show(): void;
  hide(): void;
  focus(): void;
  minimize(): void;
  maximize(): void;
  restore(): void;
  /** Asks the window to close: listeners of `close` may refuse. */
  close(): void;
  /** Closes it unasked. */
  destroy(): void;
  setTitle(title: string): void;
  openDeveloperTools(): void;
  readonly isDeveloperToolsOpen: boolean;
  /** Decides what becomes of an address that the page wants to open in a new window; none ever opens. */
  setNewWindowHandler(handler: (url: string) => void): void;
  /** Returns true for a key press that the page and the browser must not see. */
  setKeyFilter(filter: (input: KeyInput) => boolean): void;
  /** The menu shown over editable fields; elsewhere there is none then. null: the browser's own menu. */
  setEditMenu(items: MenuItem[] | null): void;
}

// ---- page channels ----

/** A page that calls the back end. */
export interface AppPage {
  readonly id: number;
  readonly window: DesktopWindow;
  /** True once the window is closed. */
  readonly isGone: boolean;
  /** Sends an event to this page; nothing happens when the page is gone. */
  send<Channel extends EventChannel>(channel: Channel, payload: EventPayload<Channel>): void;
  /** Called once when the page that is loaded now goes away: closed, reloaded or crashed. */
  onGone(listener: () => void): Unsubscribe;
}

/** Answers a request; what it throws rejects the page's promise with message, name and code. */
export type ChannelHandlers = {
  [Channel in RequestChannel]: (
    page: AppPage,
    ...args: RequestArgs<Channel>
  ) => RequestAnswer<Channel> | Promise<RequestAnswer<Channel>>;
};

// ---- dialogs ----

export interface FileFilter {
  name: string;
  /** Without dots; "*" for every file. */
  extensions: string[];
}

interface FileDialogOptions {
  /** What the file or folder is for. */
  title: string;
  /** Folder, file name or full path that the dialog proposes. */
  defaultPath?: string;
  filters?: FileFilter[];
  parent?: DesktopWindow;
}

export interface OpenDialogOptions extends FileDialogOptions {
  /** Default "file". */
  select?: 'file' | 'folder';
  multiple?: boolean;
}

export interface OpenDialogResult {
  canceled: boolean;
  filePaths: string[];
}

export interface SaveDialogOptions extends FileDialogOptions {
  /** Proposed in place of a name that may tell of a party, where other users of the machine could read that. */
  plainName?: string;
}

export interface SaveDialogResult {
  canceled: boolean;
  filePath?: string;
}

export interface MessageBoxOptions {
  type?: 'info' | 'warning' | 'error' | 'question';
  title?: string;
  message: string;
  detail?: string;
  buttons: string[];
  /** Index of the button that Enter presses. */
  defaultId?: number;
  /** Index answered when the box is closed without a choice. Default: the last button. */
  cancelId?: number;
  /** Its text names a document of the user. */
  namesDocument?: boolean;
  parent?: DesktopWindow;
}

// ---- requests to the web ----

export interface WebRequest {
  url: string;
  method: string;
  /** "document", "script", "image", "fetch", "websocket" and the like, in lower case. */
  resourceType: string;
}

// ---- utility processes ----

export interface UtilityProcessOptions {
  args?: string[];
  execArgv?: string[];
  env?: Record<string, string | undefined>;
  cwd?: string;
  /** Shown in "child-process-gone". */
  serviceName?: string;
  /** Default "inherit"; "pipe" offers the output as streams. */
  output?: 'inherit' | 'pipe' | 'ignore';
}

export interface UtilityProcessEvents {
  spawn: [];
  message: [message: unknown];
  error: [error: Error];
  exit: [exitCode: number];
}

export interface UtilityProcess extends EventSource<UtilityProcessEvents> {
  readonly pid: number | undefined;
  readonly stdout: NodeJS.ReadableStream | null;
  readonly stderr: NodeJS.ReadableStream | null;
  /** Structured clone: buffers, maps, dates and errors arrive as they are. */
  postMessage(message: unknown): void;
  /** Answers false when the process has ended already. */
  kill(): boolean;
}

// ---- power and secrets ----

export interface PowerEvents {
  suspend: [];
  resume: [];
  'lock-screen': [];
  'unlock-screen': [];
}

export interface SecretStorage {
  /** Whether the system keeps secrets for the user of this machine. */
  isAvailable(): Promise<boolean>;
  /** Bytes that only this user on this machine can turn back into the text. */
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): Promise<string>;
  /** There is no keyring at all, so what is encrypted now rests on a key in a file. Never asks the user. */
  lacksKeyring(): Promise<boolean>;
  /** Something was encrypted with a key in a file, and stays so when a keyring comes. */
  hasKeyFile(): Promise<boolean>;
}
