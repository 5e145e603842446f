import { expect, test } from 'vitest';
import {
  listSystemProcesses,
  type SweepInputs,
  selectPackagedProcesses,
  sweepPackagedProcesses,
} from './process-sweep.ts';

const INSTALLED = 'C:\\Program Files\\Tavrin';
const INPUTS: SweepInputs = {
  installDir: INSTALLED,
  mainExeName: 'Tavrin.exe',
  adapterEntryPath: `${INSTALLED}\\resources\\morvek-mcp`,
  updateQuit: false,
};
const PROCESSES = [
  { ProcessId: 1, Name: 'tavrin.exe', ExecutablePath: `${INSTALLED}\\Tavrin.exe` },
  { ProcessId: 2, Name: 'python.exe', ExecutablePath: 'c:/program files/tavrin/resources/python.exe' },
  { ProcessId: 3, Name: 'node.exe', CommandLine: `node "${INSTALLED}\\resources\\morvek-mcp\\index.js"` },
  {
    ProcessId: 4,
    Name: 'cmd.exe',
    ExecutablePath: 'C:\\Windows\\cmd.exe',
    CommandLine: `cmd /c "${INSTALLED}\\x"`,
  },
  { ProcessId: 5, Name: 'other.exe', ExecutablePath: `${INSTALLED} Other\\other.exe`, CommandLine: null },
  {
    ProcessId: 6,
    Name: 'tavrin.exe',
    CommandLine: `tavrin "${INSTALLED}\\resources\\morvek-mcp\\server.js"`,
  },
  { ProcessId: 0, Name: 'Idle' },
  null,
];

test('ends what runs from the installation, and spares who may still need it', () => {
  const selected = (changes: Partial<SweepInputs>) =>
    selectPackagedProcesses(
      listSystemProcesses(() => `\uFEFF${JSON.stringify(PROCESSES)}\r\n`),
      { ...INPUTS, ...changes },
    ).map(({ pid }) => pid);
  expect(selected({})).toEqual([2, 4]);
  expect(selected({ updateQuit: true })).toEqual([2, 3, 4, 6]);
  expect(selected({ installDir: '' })).toEqual([]);
});

test('runs one command for all of them, and none for nobody', () => {
  const commands: [string, number][] = [];
  const sweepAmong = (processes: unknown) =>
    sweepPackagedProcesses(INPUTS, (command, timeout) => {
      commands.push([command, timeout]);
      return commands.length === 1 ? JSON.stringify(processes) : '';
    });
  sweepAmong(PROCESSES[1]);
  expect(commands[1][0]).toMatch(/^2 \| .*taskkill \/F \/T/);
  expect(commands[1][1]).toBeGreaterThan(19_000);
  commands.length = 0;
  sweepAmong([]);
  expect(commands).toHaveLength(1);
  expect(() => sweepPackagedProcesses(INPUTS, () => 'no JSON')).toThrow();
});
