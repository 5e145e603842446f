import { spawnSync } from 'node:child_process';
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { buildProgram } from '#tests/helpers/build-program.ts';
import { isAlive } from '#tests/helpers/is-alive.ts';
import { runProcess, startProcess, WaitingProcess } from './child-process.ts';
import { taskPowerState } from './task-power-state.ts';

const runner = pathToFileURL(await buildProgram('main/base/child-process.ts')).href;
const run = (code: string, options?: Parameters<typeof runProcess>[2]) =>
  runProcess(process.execPath, ['-e', code], options);

const HANG = `process.on('SIGTERM', () => {}); setInterval(() => {}, 1000);`;
/** Starts a grandchild that prints its process id once it is deaf to requests to end. */
const PARENT = `require('node:child_process').spawn(
  process.execPath, ['-e', ${JSON.stringify(`${HANG} console.log(String(process.pid));`)}], { stdio: 'inherit' });`;

async function expectEnded(printedPid: Buffer): Promise<void> {
  const pid = Number(printedPid.toString());
  expect(pid).toBeGreaterThan(0);
  await expect.poll(() => isAlive(pid)).toBe(false);
}

test('input goes in; output, whole lines and the exit code come out', async () => {
  const lines: string[] = [];
  const code = `
    process.stdin.pipe(process.stdout);
    const log = Buffer.from('一\\r\\n二\\r' + process.env.LAST);
    process.stderr.write(log.subarray(0, 1));
    setTimeout(() => process.stderr.write(log.subarray(1)), 50);
    process.exitCode = 3;`;
  const input = Buffer.alloc(300_000, 0xfe);
  const stderr = { keepLastBytes: 3, onLine: (line: string) => lines.push(line) };
  const result = await run(code, { input, env: { LAST: '三' }, stderr });
  expect(result).toMatchObject({ ending: 'exited', exitCode: 3, stderr: Buffer.from('三') });
  expect(result.stdout.equals(input)).toBe(true);
  expect(lines).toEqual(['一', '二', '三']);
});

test('a program can be talked to', async () => {
  const { stdin, finished } = startProcess(process.execPath, ['-e', 'process.stdin.pipe(process.stdout)'], {
    stdout: { onLine: (line) => (line === 'one' ? stdin?.write('two\n') : stdin?.end()) },
  });
  stdin?.write('one\n');
  expect((await finished).stdout.toString()).toBe('one\ntwo\n');
});

test('the result tells why a run ended', async () => {
  const chatter = `setInterval(() => process.stdout.write('x'.repeat(100)), 10);`;
  // The limits wait for the first line: a busy machine needs longer than them to start a program.
  taskPowerState.suspend();
  onTestFinished(() => void taskPowerState.resume());
  const stdout = { onLine: () => void taskPowerState.resume() };
  const results = await Promise.all([
    runProcess('no-such-program', []),
    runProcess('bad\0name', []),
    run(HANG, { signal: AbortSignal.abort() }),
    run(HANG, { idleLimitMs: 300 }),
    run(`console.log('started'); ${chatter}`, { limitMs: 4000, idleLimitMs: 3000, stdout }),
    run(chatter, { stdout: { maxBytes: 250 } }),
    run(chatter, { stdout: { maxBytes: 250, keepLastBytes: 0, onLine: () => {} } }),
    run('', { input: Buffer.alloc(1_000_000) }),
  ]);
  expect(results.map(({ ending }) => ending)).toEqual([
    'not-started',
    'not-started',
    'cancelled',
    'idle-limit',
    'time-limit',
    'output-limit',
    'output-limit',
    'exited',
  ]);
  expect(results[0].startError?.code).toBe('ENOENT');
});

test('sleep does not count against the limits', async () => {
  taskPowerState.suspend();
  onTestFinished(() => void taskPowerState.resume());
  const result = run(HANG, { limitMs: 10, idleLimitMs: 10 });
  expect(await Promise.race([result, delay(300, 'running')])).toBe('running');
  taskPowerState.resume();
  expect((await result).ending).toBe('time-limit');
});

test.each([
  ['is killed', PARENT, undefined],
  ['ends when asked', PARENT, 60_000],
  ['does not end when asked', HANG + PARENT, 100],
])('the grandchild dies with a child that %s', async (_, code, graceMs) => {
  const user = new AbortController();
  const result = await run(code, { graceMs, signal: user.signal, stdout: { onLine: () => user.abort() } });
  expect(result).toMatchObject({ ending: 'cancelled', exitCode: null });
  await expectEnded(result.stdout);
});

test('what a child leaves running holds up nobody', async () => {
  const code = `${PARENT} process.stdin.on('data', () => process.exit(0));`;
  const { stdin, finished } = startProcess(process.execPath, ['-e', code], {
    stdout: { onLine: () => stdin?.write('go') },
  });
  const result = await finished;
  expect(result).toMatchObject({ ending: 'exited', exitCode: 0 });
  await expectEnded(result.stdout);
});

test('a program can wait for its work, whose limits count only from then on', async () => {
  const echo = new WaitingProcess(process.execPath, ['-e', 'process.stdin.pipe(process.stdout)'], {});
  const broken = new WaitingProcess(process.execPath, ['-e', 'process.exit(1)'], {});
  const missing = new WaitingProcess('no-such-program', [], {});
  await expect.poll(() => broken.isThere()).toBe(false);
  expect([echo.isThere(), missing.isThere()]).toEqual([true, false]);
  const { ending, stdout } = await echo.run(['甲', Buffer.from('乙')], { idleLimitMs: 60_000 });
  expect([ending, stdout.toString()]).toEqual(['exited', '甲乙']);
  const unneeded = new WaitingProcess(process.execPath, ['-e', HANG], {});
  unneeded.end();
  await expect.poll(() => unneeded.isThere()).toBe(false);
});

test('the tree ends with the application', async () => {
  const application = `
    const { runProcess } = await import(${JSON.stringify(runner)});
    const onLine = (pid) => process.stdout.write(pid, () => process.exit());
    runProcess(process.execPath, ['-e', ${JSON.stringify(PARENT)}], { stdout: { onLine } });`;
  await expectEnded(spawnSync(process.execPath, ['--input-type=module', '-e', application]).stdout);
});
