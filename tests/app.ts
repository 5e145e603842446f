// Starts the real application for a test, as a development run, and stands in for its user.
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { DEVELOPMENT_SWITCH } from '#platform/run-mode.ts';
import { sleep } from '#shared/sleep.ts';
import { openDisplay } from './helpers/display.ts';
import { isAlive } from './helpers/is-alive.ts';
import { markTextChanges, PATIENCE_MS } from './helpers/patient-browser.ts';

const PAGE_ADDRESS = 'http://page.localhost/';

export interface TestAppOptions {
  /** Arguments of the command line, the path of a workspace file for example. */
  args?: string[];
  env?: Record<string, string>;
  /** Answers for dialogs that the start itself shows; see `Dialogs.answer`. */
  answers?: unknown[];
  /** A folder to go on with, from an earlier `startTestApp`; it is kept when that one stops with `keepData`. */
  userData?: string;
  /** true: no display, and the page draws its own title bar. */
  headless?: boolean;
  /** How long the start is left alone before the test looks in, which slows it. */
  lookAfterMs?: number;
}

interface AskedDialog {
  /** "open-dialog", "save-dialog", "message-box", "open-link", "open-path" or "reveal-file". */
  kind: string;
  title?: string;
  message?: string;
  detail?: string;
  buttons?: string[];
  defaultPath?: string;
  target?: string;
}

interface Dialogs {
  /**
   * Puts the answer to a coming dialog into the queue: the list of paths for an open or save dialog (empty when
   * cancelled), the index of the button for a message box.
   */
  answer(value: string[] | number): void;
  /** Everything that the user would have seen so far, in order. */
  asked(): AskedDialog[];
}

export interface TestApp {
  page: Page;
  browser: Browser;
  dialogs: Dialogs;
  userData: string;
  /** When its process was started, by the clock. */
  startedAt: number;
  process: ChildProcess;
  browserPid: number;
  /** What the back end has written to its output so far. */
  output(): string;
  /** Resolves to the exit code when the application has ended by itself. */
  ended: Promise<number | null>;
  /** Starts the application a second time with the same user data and waits for its end. */
  startAgain(...args: string[]): Promise<{ exitCode: number | null }>;
  stop(options?: { keepData?: boolean }): Promise<void>;
}

export async function startTestApp(options: TestAppOptions = {}): Promise<TestApp> {
  const userData = options.userData ?? mkdtempSync(join(tmpdir(), 'tavrin-test-'));
  const control = join(userData, 'test-control');
  const portFile = join(userData, 'browser', 'DevToolsActivePort');
  const entry = join(process.env.MORVEK_DIST!, 'main', 'shell', 'entry.js');
  const display = options.headless ? undefined : await openDisplay();
  rmSync(control, { recursive: true, force: true });
  rmSync(portFile, { force: true });
  mkdirSync(join(control, 'answers'), { recursive: true });
  if (display?.name) writeFileSync(join(control, 'show-windows'), '');
  const dialogs = createDialogs(control);
  for (const answer of options.answers ?? []) dialogs.answer(answer as number);

  const env: NodeJS.ProcessEnv = {
    ...process.env,
    DISPLAY: display?.name ?? '',
    WAYLAND_DISPLAY: '',
    MORVEK_DEV_USER_DATA_PATH: userData,
    MORVEK_TEST_CONTROL: control,
    // Where a machine sets it, Node.js reads hundreds of certificates before the application's first line runs.
    NODE_EXTRA_CA_CERTS: '',
    ...options.env,
  };
  const start = (args: string[]) =>
    spawn(process.execPath, [entry, DEVELOPMENT_SWITCH, ...args], { env, stdio: ['ignore', 'pipe', 'pipe'] });
  const startedAt = Date.now();
  const child = start(options.args ?? []);
  const output = collectOutput(child);
  const ended = once(child, 'exit').then(([code]) => code as number | null);
  let browserPid: number | undefined;
  // It writes its profile away before it ends. Looked for at once: later its number may belong to another process.
  const browserEnded = ended.then(async () => {
    while (browserPid !== undefined && isAlive(browserPid)) await sleep(20);
  });
  const stop = async ({ keepData = false } = {}) => {
    child.kill();
    const limit = setTimeout(() => child.kill('SIGKILL'), PATIENCE_MS);
    await ended;
    clearTimeout(limit);
    await browserEnded;
    display?.close();
    if (!keepData) rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
  };

  try {
    await sleep(options.lookAfterMs ?? 0);
    const { browser, page } = await connect(portFile, child, output);
    const pid = await pidOf(browser);
    browserPid = pid;
    return {
      page,
      browser,
      dialogs,
      userData,
      startedAt,
      process: child,
      browserPid: pid,
      output,
      ended,
      startAgain: async (...args) => {
        const [exitCode] = await once(start(args), 'exit');
        return { exitCode: exitCode as number | null };
      },
      stop: async (stopOptions) => {
        await browser.disconnect();
        await stop(stopOptions);
      },
    };
  } catch (error) {
    await stop();
    throw new Error(`The application did not start.\n${output()}`, { cause: error });
  }
}

async function connect(
  portFile: string,
  child: ChildProcess,
  output: () => string,
): Promise<{ browser: Browser; page: Page }> {
  const end = Date.now() + PATIENCE_MS;
  const isReady = () => existsSync(portFile) && readFileSync(portFile, 'utf8').includes('\n');
  while (!isReady()) {
    if (child.exitCode !== null || Date.now() > end) throw new Error(`No browser appeared.\n${output()}`);
    await sleep(20);
  }
  const port = readFileSync(portFile, 'utf8').split('\n')[0];
  const browser = await puppeteer.connect({
    browserURL: `http://127.0.0.1:${port}`,
    defaultViewport: null,
    // The test has a limit. What the page is asked for may take the back end minutes.
    protocolTimeout: 0,
  });
  const target = await browser.waitForTarget((item) => item.url().startsWith(PAGE_ADDRESS), {
    timeout: end - Date.now(),
  });
  const page = await target.page();
  if (!page) throw new Error('The window has no page.');
  page.setDefaultTimeout(PATIENCE_MS);
  await page.waitForFunction(
    (address) =>
      location.href.startsWith(address) &&
      !location.pathname.startsWith('/window/') &&
      document.readyState === 'complete',
    {},
    PAGE_ADDRESS,
  );
  await markTextChanges(page);
  return { browser, page };
}

async function pidOf(browser: Browser): Promise<number> {
  const session = await browser.target().createCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  await session.detach();
  return processInfo.find(({ type }) => type === 'browser')!.id;
}

function createDialogs(control: string): Dialogs {
  let lastAnswer = 0;
  return {
    answer(value) {
      const name = String(++lastAnswer).padStart(6, '0');
      // Under another name first: the application may look while we write.
      const draft = join(control, 'answers', `${name}.draft`);
      writeFileSync(draft, JSON.stringify(value));
      renameSync(draft, join(control, 'answers', `${name}.json`));
    },
    asked() {
      const file = join(control, 'asked');
      const lines = existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
      return lines.map((line) => JSON.parse(line) as AskedDialog);
    },
  };
}

function collectOutput(child: ChildProcess): () => string {
  let text = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream?.on('data', (data: Buffer) => {
      text += data;
    });
  }
  return () => text;
}
