// The page's server listens where every program of this machine can knock. Each case below is right in all but
// one respect, so that each lock is tried alone.
import { request } from 'node:http';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';

let app: TestApp;
let port: number;
let cookie: string;
let key: string;
let commandLine: string;

beforeAll(async () => {
  app = await startTestApp();
  const session = await app.browser.target().createCDPSession();
  ({ commandLine } = await session.send('SystemInfo.getInfo'));
  port = Number(/127\.0\.0\.1:(\d+)/.exec(commandLine)?.[1]);
  const { cookies } = await session.send('Storage.getCookies');
  cookie = cookies.map(({ name, value }) => `${name}=${value}`)[0]!;
  key = await app.page.evaluate(
    () => (globalThis as unknown as Record<symbol, { key: string }>)[Symbol.for('desktop-line')]!.key,
  );
});

afterAll(() => app?.stop());

/** Answers the status: 200 or 101 for who gets in. */
function knock(path: string, headers: Record<string, string>): Promise<number> {
  return new Promise((resolve, reject) => {
    const attempt = request({ host: '127.0.0.1', port, path, headers, setHost: false });
    attempt.on('response', (response) => {
      response.resume();
      resolve(response.statusCode!);
    });
    attempt.on('upgrade', (_response, socket) => {
      socket.destroy();
      resolve(101);
    });
    attempt.on('error', reject);
    attempt.end();
  });
}

const own = () => ({ Host: 'page.localhost', Cookie: cookie, Origin: 'http://page.localhost' });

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

test.each([
  ['the page itself', 101, {}, ''],
  ['another tab of the same browser', 403, {}, 'none'],
  ['another program that has seen the key', 403, { Cookie: '' }, ''],
  ['a page of another origin', 403, { Origin: 'http://document.localhost' }, ''],
])('the line to the back end is open to %s: %i', async (_who, status, change, otherKey) => {
  const upgrade = {
    Connection: 'Upgrade',
    Upgrade: 'websocket',
    'Sec-WebSocket-Version': '13',
    'Sec-WebSocket-Key': 'MDEyMzQ1Njc4OWFiY2RlZg==',
  };
  expect(await knock(`/line?key=${otherKey || key}`, { ...own(), ...upgrade, ...change })).toBe(status);
});

test('nothing outside the page folder is served', async () => {
  for (const path of [
    '/../main/shell/entry.js',
    '/%2e%2e/main/shell/entry.js',
    '/assets/..%2f..%2f..%2fpackage.json',
  ]) {
    expect(await knock(path, own())).toBe(404);
  }
});

test('no secret stands on a command line, and a tab that somebody opens is closed', async () => {
  expect(commandLine).not.toContain(cookie.split('=')[1]);
  expect(commandLine).not.toContain(key);
  await app.browser.newPage().catch(() => undefined);
  await expect.poll(async () => (await app.browser.pages()).length).toBe(1);
});
