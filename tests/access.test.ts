// The page's server listens where every program of this machine can knock. Each case below is right in all but
// one respect, so that each lock is tried alone.
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { request } from 'node:http';
import { connect } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { filesBelow } from './helpers/files-below.ts';

/**
 * Filled once before the tests and shared by all of them, so a test must leave this application
 * usable for the next.
 */
let app: TestApp;
let port: number;
let cookie: string;
let key: string;
let commandLine: string;

beforeAll(async () => {
  app = await startTestApp();
  // A session on the browser itself and not on a page, because the command line and the cookies of
  // the whole browser are asked for.
  const session = await app.browser.target().createCDPSession();
  ({ commandLine } = await session.send('SystemInfo.getInfo'));
  // The browser was started with the address of the server, so its command line tells the port.
  // Without a match this is NaN.
  port = Number(/127\.0\.0\.1:(\d+)/.exec(commandLine)?.[1]);
  const { cookies } = await session.send('Storage.getCookies');
  cookie = cookies.map(({ name, value }) => `${name}=${value}`)[0];
  // The page keeps its key under a registered symbol. Symbol.for gives the same symbol to any
  // script in the page, so the evaluated function finds it.
  key = await app.page.evaluate(
    () => (globalThis as unknown as Record<symbol, { key: string }>)[Symbol.for('desktop-line')].key,
  );
});

// The application is undefined if the start failed, and the first error should not be covered by a
// second one.
afterAll(() => app?.stop());

/** Answers the status: 200 or 101 for who gets in. */
function knock(path: string, headers: Record<string, string>): Promise<number> {
  return new Promise((resolve, reject) => {
    // With setHost off Node adds no Host header, so the server sees just what the case gives.
    const attempt = request({ host: '127.0.0.1', port, path, headers, setHost: false });
    attempt.on('response', (response) => {
      // The body is thrown away, but it has to be read for the connection to finish.
      response.resume();
      resolve(response.statusCode!);
    });
    // Node reports an accepted upgrade by this event and not as a response. The socket then
    // belongs to the caller, who has to close it.
    attempt.on('upgrade', (_response, socket) => {
      socket.destroy();
      resolve(101);
    });
    attempt.on('error', reject);
    attempt.end();
  });
}

/** On a busy machine it also says that the page seemed to hang. */
function crashLog(): string {
  // No log counts as an empty one, so the tests that look for bad words in it pass when nothing
  // was written.
  const log = join(app.userData, 'crash.log');
  return existsSync(log) ? readFileSync(log, 'utf8') : '';
}

/**
 * A function, because the cookie is known only after beforeAll, while the tables below are built
 * before it.
 */
const own = () => ({ Host: 'page.localhost', Cookie: cookie, Origin: 'http://page.localhost' });

// The third column is laid over the right headers, so each row differs from the page itself in one
// header only.
test.each([
  ['the page itself', 200, {}],
  ['another program', 403, { Cookie: '' }],
  ['another program that guesses', 403, { Cookie: `window=${'0'.repeat(64)}` }],
  ['a page of another origin', 403, { Origin: 'http://127.0.0.1:8000' }],
  ['a link on another site', 403, { 'Sec-Fetch-Site': 'cross-site' }],
  ['a name that was turned to this machine', 403, { Host: 'attacker.example' }],
])('the page is served to %s: %i', async (_who, status, change) => {
  expect(await knock('/index.html', { ...own(), ...change })).toBe(status);
});

// An empty last column means the real key. Only the other tab has a wrong one, with all its
// headers right, and the other program has the key but no cookie.
test.each([
  ['the page itself', 101, {}, ''],
  ['another tab of the same browser', 403, {}, 'none'],
  ['another program that has seen the key', 403, { Cookie: '' }, ''],
  ['a page of another origin', 403, { Origin: 'http://document.localhost' }, ''],
])('the line to the back end is open to %s: %i', async (_who, status, change, otherKey) => {
  // Without these headers the request would be an ordinary one and could never be answered with
  // 101.
  const upgrade = {
    Connection: 'Upgrade',
    Upgrade: 'websocket',
    'Sec-WebSocket-Version': '13',
    'Sec-WebSocket-Key': 'MDEyMzQ1Njc4OWFiY2RlZg==',
  };
  expect(await knock(`/line?key=${otherKey || key}`, { ...own(), ...upgrade, ...change })).toBe(status);
});

test('the address that the browser came up with, before it had its cookie, is closed once the page stands', async () => {
  // Neither a cookie nor an origin is sent, so the query is all that could open the door. The
  // application has finished its start by now.
  expect(await knock('/index.html?window=first', { Host: 'page.localhost' })).toBe(403);
});

// The headers are right, so that a 404 speaks about the path and not about who asks. Node sends
// the path as written, where a browser would resolve the dots first. The three forms are plain
// dots, encoded dots and encoded slashes.
test('nothing outside the page folder is served', async () => {
  for (const path of [
    '/../main/shell/entry.js',
    '/%2e%2e/main/shell/entry.js',
    '/assets/..%2f..%2f..%2fpackage.json',
  ]) {
    expect(await knock(path, own())).toBe(404);
  }
});

test('a program that knocks and hangs up disturbs nobody', async () => {
  const upgrade = 'HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n';
  // The second path is a reference with an empty host, which a URL parser refuses by throwing.
  for (const path of ['/line', '//']) {
    await new Promise<void>((resolve) => {
      const socket = connect(port, '127.0.0.1', () => {
        // Resets the connection as soon as the request is written, so the server may find the
        // socket gone while it is still answering.
        socket.write(`GET ${path} ${upgrade}`, () => socket.resetAndDestroy());
      });
      socket.on('close', () => resolve());
    });
  }
  // The server has to be alive afterwards, and the log must not tell of an error that nobody
  // caught.
  expect(await knock('/index.html', own())).toBe(200);
  expect(crashLog()).not.toMatch(/uncaught|unhandled/);
});

test('a page that writes nonsense on its line loses the line, and nothing else happens', async () => {
  const closed = await app.page.evaluate(
    () =>
      new Promise((resolve) => {
        // This function runs in the page and cannot see the variables of the test, so it reads the
        // key there again.
        const { key, address } = (globalThis as unknown as Record<symbol, { key: string; address: string }>)[
          Symbol.for('desktop-line')
        ];
        const line = new WebSocket(`${address}?key=${key}`);
        // This is valid JSON but no object, so it passes a parser and fails only where fields are
        // read from it.
        line.onopen = () => line.send('null');
        line.onclose = () => resolve(true);
      }),
  );
  expect(closed).toBe(true);
  expect(crashLog()).not.toMatch(/uncaught|unhandled/);
});

test('no secret stands on a command line, and a tab that somebody opens is closed', async () => {
  // Only the value after the equals sign counts, since the name of the cookie is no secret.
  expect(commandLine).not.toContain(cookie.split('=')[1]);
  expect(commandLine).not.toContain(key);
  // The tab may be closed while it is still opening, and then this call fails. What counts is that
  // one page is left in the end.
  await app.browser.newPage().catch(() => undefined);
  await expect.poll(async () => (await app.browser.pages()).length).toBe(1);
});

test('the browser remembers nothing that was typed, and keeps no dump of a crashed page', async () => {
  // An application of its own, because this test crashes the page and searches the profile after
  // the stop.
  const other = await startTestApp({ answers: [0] });
  const profile = join(other.userData, 'browser');
  const crashes = join(profile, 'crashes');
  try {
    await other.page.evaluate(() => {
      document.body.innerHTML =
        '<form><input name="search"><input name="password" type="password"><button>OK</button></form>';
      const form = document.querySelector('form')!;
      // How a page without reloads lets a form go; the browser takes it for a successful sign-in.
      form.onsubmit = (event) => {
        event.preventDefault();
        // The form disappears only after a request has succeeded, so its absence also shows that
        // the request was answered.
        void fetch('/index.html').then(() => form.remove());
      };
    });
    await other.page.type('[name=search]', 'TypedClientName');
    await other.page.type('[name=password]', 'TypedPassword');
    await other.page.keyboard.press('Enter');
    const isSent = () => other.page.evaluate(() => !document.querySelector('form'));
    await expect.poll(isSent).toBe(true);
    // It would be written there.
    expect(existsSync(crashes)).toBe(true);
    const session = await other.page.createCDPSession();
    // Not awaited, because a crashed page may never answer. A late failure is swallowed, so that
    // it does not fail the run.
    session.send('Page.crash').catch(() => undefined);
    await expect.poll(() => existsSync(crashes)).toBe(false);
  } finally {
    // The data must outlive the application, since the files are read after the browser has let go
    // of them.
    await other.stop({ keepData: true });
  }
  try {
    const files = filesBelow(join(profile, 'Default'));
    // In latin1 every byte becomes one character, so binary files can be searched too. The pattern
    // matches the beginnings of both typed texts.
    const knowing = files.filter(({ bytes }) => /Typed(?:Client|Pass)/.test(bytes.toString('latin1')));
    expect(knowing.map(({ path }) => path)).toEqual([]);
  } finally {
    // Removed by hand, as the stop has left it. Windows may hold files for a moment longer, hence
    // the retries.
    rmSync(other.userData, { recursive: true, force: true, maxRetries: 10 });
  }
});
