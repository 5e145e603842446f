// Runs from the sources can show the page of the build tool's development server, with its developer tools open.
import { connect } from 'node:net';
import type { DesktopWindow } from '#platform/types.ts';
import { sleep } from '#shared/sleep.ts';
import { developmentServer } from '../app-identity.ts';

/**
 * Taken when the address names no port: its port is then an empty string, which Number turns into
 * 0.
 */
const DEFAULT_PORT = 5173;
const SERVER_TRIES = 30;
const LOAD_LIMIT_MS = 60_000;

/** Answers false when there is no development server, or none that serves the page. */
export async function loadFromDevelopmentServer(window: DesktopWindow): Promise<boolean> {
  const server = developmentServer();
  if (!server) return false;
  // Attached before any waiting so that the first load is covered too. It runs after later loads
  // as well, hence the check for tools that are already open.
  window.on('load-finished', () => {
    if (!window.isDeveloperToolsOpen) window.openDeveloperTools();
  });
  if (!(await waitForListener(server.hostname, Number(server.port) || DEFAULT_PORT))) return false;
  const addresses = [server.href];
  if (server.hostname === 'localhost') addresses.push(server.href.replace('localhost', '127.0.0.1'));
  for (const address of addresses) {
    if (await waitForPageLoad(window, address)) return true;
  }
  return false;
}

async function waitForListener(host: string, port: number): Promise<boolean> {
  for (let attempt = 0; attempt < SERVER_TRIES; attempt += 1) {
    if (await isListening(host, port)) return true;
    // A refused connection fails quickly, so the pauses make 30 tries last about half a minute.
    await sleep(1_000);
  }
  return false;
}

function isListening(host: string, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host, port });
    const finish = (answer: boolean) => {
      socket.destroy();
      resolve(answer);
    };
    socket.once('connect', () => finish(true));
    socket.once('error', () => finish(false));
  });
}

async function waitForPageLoad(window: DesktopWindow, address: string): Promise<boolean> {
  const wanted = new URL(address);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const limit = new Promise<false>((resolve) => {
    timer = setTimeout(() => resolve(false), LOAD_LIMIT_MS);
  });
  const load = window.loadAddress(address).then(
    () => {
      // A load can succeed and still end elsewhere, for example after a redirect. Origin and path
      // must match; query and hash don't count.
      const shown = URL.canParse(window.url) ? new URL(window.url) : undefined;
      return shown?.origin === wanted.origin && shown.pathname === wanted.pathname;
    },
    () => false,
  );
  try {
    // A failed load has already become false, so the race doesn't reject. Losing to the limit
    // doesn't stop the load itself.
    return await Promise.race([load, limit]);
  } finally {
    clearTimeout(timer);
  }
}
