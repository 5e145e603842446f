/*
 * Runs `Browser` against small Node scripts that pose as the browser. Each test writes one into a
 * fresh folder, which is also the profile and holds the process ids that the script notes. The
 * scripts answer commands on descriptors 3 and 4, with a zero byte after each message. Where a
 * limit has to expire, faked timers are moved past it, while the processes run in real time.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isAlive } from '#tests/helpers/is-alive.ts';
import { Browser } from './browser.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'browser-'));
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

const NO_REMOTE_CONTROL = "console.error('DevTools remote debugging is disallowed by the system admin.');";
/**
 * Lists an unattached page but never announces it, so `#reachFirstPage` asks to attach, and the
 * refusal makes it give up.
 */
const NO_PAGES = `
  const { createReadStream, createWriteStream } = require('node:fs');
  const answers = createWriteStream('', { fd: 4 });
  const page = { targetId: 'p', type: 'page', url: 'http://first/', attached: false };
  createReadStream('', { fd: 3 }).on('data', (data) => {
    for (const text of data.toString().split('\\0').slice(0, -1)) {
      const { id, method } = JSON.parse(text);
      const answer =
        method === 'Target.attachToTarget'
          ? { error: { message: 'Not allowed' } }
          : { result: { product: 'Chrome/1', targetInfos: [page] } };
      answers.write(JSON.stringify({ id, ...answer }) + '\\0');
    }
  });`;

test.skipIf(process.platform === 'win32').each([
  ['refuses to be steered', NO_REMOTE_CONTROL, 'RemoteDebuggingAllowed 不允许'],
  ['keeps its pages to itself', NO_PAGES, 'DeveloperToolsAvailability 不允许'],
  ['never answers', '', '没有响应'],
])('a browser that %s is closed, and the user reads whom to ask', async (_name, behaviour, text) => {
  const program = join(folder, 'browser');
  const note = join(folder, 'pid');
  // The interval keeps the script alive, so that it ends only when it is killed.
  const script = `require('node:fs').writeFileSync('${note}', String(process.pid)); setInterval(() => {}, 1000);`;
  writeFileSync(program, `#!${process.execPath}\n${script}${behaviour}`);
  chmodSync(program, 0o755);
  // Must come before `Browser.start`, which sets the start limit at once.
  if (!behaviour) vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const options = { hostRules: '', cookies: [], switches: [], isHeadless: true };
  const hooks = { onStrayPage: vi.fn(), onEnd: vi.fn(), onGpuGone: vi.fn() };
  const start = Browser.start({ ...options, program, profile: folder, firstAddress: 'http://first/' }, hooks);
  // Attached before the time moves, so that the rejection already has a handler.
  const failure = expect(start).rejects.toThrow(text);
  // "a+" creates a missing file: an early read gives '', thus 0, and the waiting goes on.
  const pid = () => Number(readFileSync(note, { encoding: 'utf8', flag: 'a+' }));
  await vi.waitUntil(pid, { timeout: 60_000 });
  if (!behaviour) vi.advanceTimersByTime(600_000);
  await failure;
  // Holds without waiting, because `#stand` awaits the exit before it throws again.
  expect(isAlive(pid())).toBe(false);
});

/** Shows its first page, and takes no further window: whoever brings one waits. */
const BUSY = `
  const { appendFileSync, createReadStream, createWriteStream } = require('node:fs');
  if (process.argv.includes('--remote-debugging-pipe')) {
    const answers = createWriteStream('', { fd: 4 });
    const say = (answer) => answers.write(JSON.stringify(answer) + '\\0');
    const page = { targetId: 'p', type: 'page', url: 'http://first/' };
    createReadStream('', { fd: 3 }).on('data', (data) => {
      for (const text of data.toString().split('\\0').slice(0, -1)) {
        const { id, method } = JSON.parse(text);
        if (method === 'Browser.close') process.exit();
        say({ id, result: { product: 'Chrome/1', targetInfos: [] } });
      }
      say({ method: 'Target.attachedToTarget', params: { sessionId: 's', targetInfo: page } });
    });
  } else appendFileSync(NOTE, process.pid + ' ');`;

test.skipIf(process.platform === 'win32')(
  'a process that brings a busy browser a further window goes before it would take its place',
  async () => {
    const program = join(folder, 'browser');
    const note = join(folder, 'pids');
    const script = `const NOTE = '${note}'; setInterval(() => {}, 1000);`;
    writeFileSync(program, `#!${process.execPath}\n${script}${BUSY}`);
    chmodSync(program, 0o755);
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const options = { hostRules: '', cookies: [], switches: [], isHeadless: false };
    const hooks = { onStrayPage: vi.fn(), onEnd: vi.fn(), onGpuGone: vi.fn() };
    const browser = await Browser.start(
      { ...options, program, profile: folder, firstAddress: 'http://first/' },
      hooks,
    );
    // Takes the window that came with the start; no second process is launched.
    await browser.openWindow('http://first/');
    // Not awaited: the script never announces this address, so the promise stays open.
    void browser.openWindow('http://second/');
    const pids = () => readFileSync(note, { encoding: 'utf8', flag: 'a+' }).trim().split(' ').map(Number);
    await vi.waitUntil(() => pids()[0], { timeout: 60_000 });
    // Past the 18 seconds of `HAND_OVER_LIMIT_MS`, short of the 20 at which a real second process
    // would act. The killed one exits with code null, so `#handOver` loops and launches another.
    vi.advanceTimersByTime(19_000);
    // It is tried again, until the browser ends.
    await vi.waitUntil(() => pids().length === 2, { timeout: 60_000 });
    expect(isAlive(pids()[0])).toBe(false);
    await browser.close();
    // The end of the browser kills the second helper too, a moment later.
    await vi.waitUntil(() => !isAlive(pids()[1]), { timeout: 60_000 });
  },
);
