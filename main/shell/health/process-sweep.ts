// Helpers that an installed copy leaves behind keep its files busy, and the next installation fails on them. So the
// quit ends whatever still runs from the installation's folder.
import { execFileSync } from 'node:child_process';

const TOTAL_MS = 20_000;
const LEAST_FOR_ENDING_MS = 5_000;
const MAX_OUTPUT_BYTES = 32 * 1024 * 1024;
const LIST_COMMAND = [
  '[Console]::OutputEncoding = [System.Text.Encoding]::UTF8; Get-CimInstance Win32_Process',
  'Where-Object { $_.ProcessId -ne $PID }',
  'Select-Object ProcessId, Name, ExecutablePath, CommandLine',
  'ConvertTo-Json -Compress',
].join(' | ');

export interface SystemProcess {
  pid: number;
  name?: string;
  executablePath?: string;
  commandLine?: string;
}

export interface SweepInputs {
  installDir: string;
  /** The application's own processes end with it. */
  mainExeName: string;
  /** Where the adapter lies through which other programs reach us; they may still need it. */
  adapterEntryPath: string;
  /** An installer is about to replace the folder, adapter included. */
  updateQuit: boolean;
}

/** Runs a PowerShell command and answers its output. */
export type CommandRunner = (command: string, timeoutMs: number) => string;

const runPowerShell: CommandRunner = (command, timeout) =>
  execFileSync('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', command], {
    timeout,
    windowsHide: true,
    encoding: 'utf8',
    maxBuffer: MAX_OUTPUT_BYTES,
    stdio: ['ignore', 'pipe', 'ignore'],
  });

export function listSystemProcesses(run: CommandRunner = runPowerShell): SystemProcess[] {
  const output = run(LIST_COMMAND, TOTAL_MS)
    .replace(/^\uFEFF/, '')
    .trim();
  if (!output) return [];
  const textOrNone = (value: unknown) => (typeof value === 'string' ? value : undefined);
  // A single process comes without a list around it.
  return [JSON.parse(output)].flat().flatMap((entry: unknown) => {
    const { ProcessId, Name, ExecutablePath, CommandLine } = Object(entry) as Record<string, unknown>;
    if (!Number.isSafeInteger(ProcessId) || Number(ProcessId) <= 0) return [];
    return {
      pid: Number(ProcessId),
      name: textOrNone(Name),
      executablePath: textOrNone(ExecutablePath),
      commandLine: textOrNone(CommandLine),
    };
  });
}

/** Windows takes both slashes, and doesn't tell upper from lower case. */
function comparable(text = ''): string {
  return text.replaceAll('/', '\\').toLowerCase();
}

export function selectPackagedProcesses(
  processes: readonly SystemProcess[],
  { installDir, mainExeName, adapterEntryPath, updateQuit }: SweepInputs,
): SystemProcess[] {
  const folder = comparable(installDir);
  if (!folder) return [];
  const inFolder = folder.endsWith('\\') ? folder : `${folder}\\`;
  return processes.filter(({ name, executablePath, commandLine }) => {
    const command = comparable(commandLine);
    if (!comparable(executablePath).startsWith(inFolder) && !command.includes(folder)) return false;
    // It may run on the same program as the application, but doesn't end with it.
    if (command.includes(comparable(adapterEntryPath))) return updateQuit;
    return comparable(name) !== comparable(mainExeName);
  });
}

/** Holds the process until the others have ended. Throws when they can't be listed or ended. */
export function sweepPackagedProcesses(inputs: SweepInputs, run: CommandRunner = runPowerShell): void {
  const start = Date.now();
  const pids = selectPackagedProcesses(listSystemProcesses(run), inputs).map(({ pid }) => pid);
  if (pids.length === 0) return;
  const left = TOTAL_MS - (Date.now() - start);
  run(
    `${pids.join(', ')} | ForEach-Object { & taskkill /F /T /PID $_ | Out-Null }`,
    Math.max(left, LEAST_FOR_ENDING_MS),
  );
}
