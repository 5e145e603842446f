/*
 * Runs a real child process from a script written to a temporary folder, and follows it from a
 * message with bytes through its output to an exit with code 3. A second child, ended by `kill`,
 * shows that an end of our own making is not reported.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { app } from './app.ts';
import type { ProcessGone, UtilityProcess } from './types.ts';
import { startUtilityProcess } from './utility-process.ts';

const folder = mkdtempSync(join(tmpdir(), 'utility-process-'));
const entry = join(folder, 'entry.mjs');
writeFileSync(
  entry,
  `process.on('message', (message) => {
    if (message === 'fail') process.exit(3);
    console.log(process.argv[2]);
    process.send({ doubled: message.bytes.map((byte) => byte * 2) });
  });`,
);
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Listens from the moment of the call, so call it in the same turn as the action that causes the
 * event, or the event may be missed.
 */
const next = <Name extends 'message' | 'exit'>(child: UtilityProcess, name: Name) =>
  new Promise<unknown>((resolve) => child.once(name, resolve));

test('messages carry bytes, the output can be read, and an unexpected end is reported', async () => {
  const gone: ProcessGone[] = [];
  const stop = app.on('child-process-gone', (details) => gone.push(details));
  const child = startUtilityProcess(entry, { args: ['参数'], output: 'pipe', serviceName: 'test' });
  let output = '';
  child.stdout!.on('data', (data) => {
    output += data;
  });
  child.postMessage({ bytes: new Uint8Array([1, 2]) });
  expect(await next(child, 'message')).toEqual({ doubled: new Uint8Array([2, 4]) });
  child.postMessage('fail');
  expect(await next(child, 'exit')).toBe(3);
  // It may still lie in the pipe when the process has ended.
  await expect.poll(() => output).toBe('参数\n');
  expect(gone).toEqual([{ type: 'Utility', reason: 'abnormal-exit', exitCode: 3, name: 'test' }]);
  // Its exit code is already 3, so no signal is sent.
  expect(child.kill()).toBe(false);

  const ended = startUtilityProcess(entry);
  ended.kill();
  await next(ended, 'exit');
  expect(gone).toHaveLength(1);
  stop();
});
