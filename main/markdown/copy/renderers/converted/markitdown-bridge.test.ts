/*
 * Tests the bridge with small Node programs that are written to a temporary folder in the
 * converter's place. Before each test the folder is created anew, MORVEK_DIST is pointed at it and
 * a listener starts to record the announced processes. The tests then compare the answer or error
 * with that record and check that no process is left running. The last test only parses text and
 * starts nothing.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isAlive } from '#tests/helpers/is-alive.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import {
  announceMarkitdownProcesses,
  type MarkitdownCall,
  runMarkitdownBridge,
} from './markitdown-bridge.ts';
import { parseTasklistMemory } from './process-memory.ts';

const MIB = 1024 * 1024;
const LIMITS = {
  inputPath: 'source.docx',
  timeoutMs: 60_000,
  memoryLimitBytes: 250 * MIB,
  outputLimitBytes: 1000,
};

let announced: [pid: number, active: boolean][];
let build: string;

beforeEach(async () => {
  // Emptied for each test, since the expectations compare the whole list.
  announced = [];
  announceMarkitdownProcesses((...change) => announced.push(change));
  build = await temporaryFolder();
  vi.stubEnv('MORVEK_DIST', build);
});

afterEach(() => vi.unstubAllEnvs());

/** Runs a program of our own in place of the converter. */
function runProgram(program: string, limits: Partial<MarkitdownCall> = {}) {
  const folder = join(build, 'scripts/markdown');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'convert_markitdown.js'), program);
  return runMarkitdownBridge({ ...LIMITS, ...limits });
}

test('hands on the answer and the limits', async () => {
  // The program answers with its own arguments, so the Markdown shows which limits reached it: 250
  // MiB arrive as 262144000 bytes. The peak it reports is far above that limit and is handed on
  // all the same.
  const answer = await runProgram(
    'console.log(JSON.stringify({ markdown: process.argv.slice(2).join(" "), durationMs: 5, peakRssBytes: 1e12 }))',
  );
  expect(answer).toEqual({
    markdown: '--input source.docx --max-output-bytes 1000 --max-memory-bytes 262144000',
    durationMs: 5,
    peakRssBytes: 1e12,
  });
  // Both announcements must carry the same process id, first as active and then as ended.
  const [[pid]] = announced;
  expect(announced).toEqual([
    [pid, true],
    [pid, false],
  ]);
});

/**
 * The timer keeps the process alive until it is stopped from outside.
 */
const HANGS = 'setInterval(() => {}, 1000);';
// The memory case takes 20 MiB every 20 ms and fills each block so that the memory is really used;
// the eighth block passes 150 MiB. Exit code 137 is reported as the memory limit too. The output
// case writes one byte more than 1 MiB above the limit of 1000. Line breaks in the error output
// come back as spaces.
test.each<[string, string, Partial<MarkitdownCall>?]>([
  ['markitdown_conversion_timeout', HANGS, { timeoutMs: 300 }],
  [
    'markitdown_memory_limit_exceeded',
    `const taken = []; setInterval(() => taken.push(Buffer.alloc(${20 * MIB}, 1)), 20);`,
    { memoryLimitBytes: 150 * MIB },
  ],
  ['markitdown_memory_limit_exceeded', 'process.exit(137)'],
  ['markitdown_stdout_limit_exceeded', `process.stdout.write("x".repeat(${MIB + 1001}))`],
  ['markitdown_conversion_failed: one two three', 'console.error("one\\ntwo\\r\\nthree"); process.exit(1)'],
  ['markitdown_conversion_failed: SIGKILL', 'process.kill(process.pid, "SIGKILL")'],
  ['markitdown_invalid_response: ', 'console.log("{")'],
])('%s, and no program stays behind', async (message, program, limits) => {
  await expect(runProgram(program, limits)).rejects.toThrow(message);
  // Whether a process lives is asked only after the rejection, so both entries must say false,
  // even the one that announced the start.
  expect(announced.map(([pid, active]) => [isAlive(pid), active])).toEqual([
    [false, true],
    [false, false],
  ]);
});

test('a cancelled conversion ends at once', async () => {
  const controller = new AbortController();
  // Takes the place of the listener set up before the test and aborts as soon as the process is
  // announced. The abort at the second announcement has no further effect.
  announceMarkitdownProcesses((pid, active) => {
    announced.push([pid, active]);
    controller.abort();
  });
  const { signal } = controller;
  // Both rounds share one signal. In the second it is already aborted, so nothing is started and
  // the list still holds only the two entries of the first.
  for (const _ of ['while it runs', 'before it starts']) {
    await expect(runProgram(HANGS, { signal })).rejects.toThrow('markitdown_conversion_aborted');
  }
  expect(announced.map(([pid, active]) => [isAlive(pid), active])).toEqual([
    [false, true],
    [false, false],
  ]);
});

test('starts nothing without a converter', async () => {
  // The temporary folder is still empty here, as no program was written to it.
  await expect(runMarkitdownBridge(LIMITS)).rejects.toThrow('markitdown_bridge_missing');
});

test('reads the memory figure of Windows', () => {
  // 312,456 K times 1024 makes 319,954,944 bytes. The digits may be grouped by a comma or a space,
  // and a message without a process counts as 0.
  expect(parseTasklistMemory('"node.exe","4711","Console","1","312,456 K"\r\n')).toBe(319_954_944);
  expect(parseTasklistMemory('"node.exe","4711","Console","1","312 456 K"')).toBe(319_954_944);
  expect(parseTasklistMemory('INFO: No tasks are running')).toBe(0);
});
