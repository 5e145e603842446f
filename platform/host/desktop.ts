// Brings up what every window needs, once: the server of the page and the browser.
import { join } from 'node:path';
import { openWindows } from '../open-windows.ts';
import { browserSwitches, getPath, hasDisplay, pageFolder } from '../settings.ts';
import { getTestControl } from '../test-control.ts';
import type { ProcessGone } from '../types.ts';
import { Browser, type BrowserHooks, type BrowserOptions } from './browser.ts';
import { findBrowsers } from './find-browser.ts';
import { FIRST_ADDRESS, PageServer } from './page-server.ts';
import { prepareProfile } from './profile.ts';

export interface Desktop {
  server: PageServer;
  /** Missing when the machine has no display: then the user opens the page in a browser of his own. */
  browser: Browser | undefined;
}

export interface DesktopHooks {
  onProcessGone(details: ProcessGone): void;
  onBrowserEnd(): void;
  /** The user chose the browser's icon while no window was open (macOS). */
  onActivate(): void;
}

let desktop: Promise<Desktop> | undefined;
let hooks: DesktopHooks | undefined;

export function setDesktopHooks(next: DesktopHooks): void {
  hooks = next;
}

export function startDesktop(): Promise<Desktop> {
  desktop ??= start();
  return desktop;
}

export async function stopDesktop(): Promise<void> {
  const { browser } = (await desktop) ?? {};
  await browser?.close();
}

async function start(): Promise<Desktop> {
  const server = new PageServer(pageFolder());
  await server.listen();
  const isHeadless = getTestControl()?.isHeadless ?? false;
  if (!hasDisplay() && !isHeadless) return { server, browser: undefined };
  const programs = findBrowsers();
  if (programs.length === 0) {
    throw new Error(
      '没有找到可用的浏览器。请安装 Google Chrome、Microsoft Edge 或 Chromium，然后重新启动软件。',
    );
  }
  const starting = startFirstOf(programs, {
    firstAddress: FIRST_ADDRESS,
    hostRules: server.hostRules(),
    cookies: server.cookies(),
    switches: [...browserSwitches(), ...(getTestControl()?.browserSwitches ?? [])],
    isHeadless,
  });
  server.prepareLines();
  return { server, browser: await starting };
}

/** An administrator may have closed one browser to us and left another open. */
async function startFirstOf(
  programs: readonly string[],
  options: Omit<BrowserOptions, 'program' | 'profile'>,
): Promise<Browser> {
  const failures: unknown[] = [];
  for (const program of programs) {
    // A browser may not read what a newer one of another maker has left.
    const name = failures.length === 0 ? 'browser' : `browser-${failures.length + 1}`;
    const profile = join(getPath('userData'), name);
    prepareProfile(profile);
    try {
      return await Browser.start({ ...options, program, profile }, browserHooks);
    } catch (error) {
      failures.push(error);
    }
  }
  throw failures[0];
}

const browserHooks: BrowserHooks = {
  onStrayPage: (address, openerId) => {
    const opener = openWindows.find((window) => openerId !== undefined && window.targetId === openerId);
    if (opener) opener.openElsewhere(address);
    else if (openWindows.length === 0) hooks?.onActivate();
  },
  onGpuGone: (exitCode) => hooks?.onProcessGone({ type: 'GPU', reason: 'crashed', exitCode }),
  onEnd: (exitCode) => {
    const reason = exitCode === 0 ? 'clean-exit' : 'abnormal-exit';
    hooks?.onProcessGone({ type: 'Browser', reason, exitCode });
    hooks?.onBrowserEnd();
  },
};
