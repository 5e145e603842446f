// Programs of the system that do what a browser can't: dialogs, secrets, power. What the user or the page
// wrote reaches them as an argument or as input, never as part of a script.
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';
import { environment } from '../environment.ts';

export interface SystemCommand {
  file: string;
  args: string[];
  input?: string;
  /** Beside what this process has. */
  env?: Record<string, string>;
  /** Where it starts; default: as this process. */
  cwd?: string;
}

export interface CommandResult {
  output: string;
  errors: string;
  exitCode: number;
}

/** Reads its request as `$request`. */
export function powerShell(script: string, request: object): SystemCommand {
  const lines = [
    "$ErrorActionPreference = 'Stop'",
    '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
    '$request = [Console]::In.ReadLine() | ConvertFrom-Json',
    script,
  ];
  const encoded = Buffer.from(lines.join('\n'), 'utf16le').toString('base64');
  // Plain ASCII, because the input's encoding depends on the machine.
  const input = JSON.stringify(request).replace(
    /[^\x20-\x7e]/g,
    (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
  return {
    file: 'powershell.exe',
    args: ['-NoProfile', '-NonInteractive', '-Sta', '-EncodedCommand', encoded],
    input: `${input}\n`,
  };
}

/** A JavaScript for Automation whose `run` receives the request as JSON. */
export function macScript(script: string, request: object): SystemCommand {
  return { file: '/usr/bin/osascript', args: ['-l', 'JavaScript', '-e', script, JSON.stringify(request)] };
}

/** Where the system looks for programs. */
export function programFolders(): string[] {
  return (environment.PATH ?? '').split(delimiter).filter((folder) => folder !== '');
}

export function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

export function isInstalled(program: string): boolean {
  return programFolders().some((folder) => isProgram(join(folder, program)));
}

/** Starts a program that goes on by itself; its lines of output are handed on as they come. */
export function startCommand(command: SystemCommand, onLine: (line: string) => void): ChildProcess {
  const child = spawn(command.file, command.args, { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true });
  child.on('error', () => undefined);
  child.stdin.on('error', () => undefined);
  if (command.input !== undefined) child.stdin.write(command.input);
  let rest = '';
  child.stdout.setEncoding('utf8');
  child.stdout.on('data', (text: string) => {
    const lines = (rest + text).split('\n');
    rest = lines.pop() ?? '';
    for (const line of lines) onLine(line.trim());
  });
  return child;
}

/** As a shell reports a program that a signal has ended. */
const ENDED_BY_SIGNAL = 128;

export function runCommand({ file, args, input, env, cwd }: SystemCommand): Promise<CommandResult> {
  return new Promise((resolve, reject) => {
    const child = spawn(file, args, {
      stdio: 'pipe',
      windowsHide: true,
      cwd,
      env: { ...environment, ...env },
    });
    let output = '';
    let errors = '';
    child.on('error', reject);
    child.stdin.on('error', () => undefined);
    child.stdin.end(input ?? '');
    child.stdout.setEncoding('utf8');
    child.stdout.on('data', (text: string) => {
      output += text;
    });
    child.stderr.on('data', (data: Buffer) => {
      errors += data;
    });
    child.on('close', (exitCode) => resolve({ output, errors, exitCode: exitCode ?? ENDED_BY_SIGNAL }));
  });
}

/** The same, while the whole process waits. */
export function runBlocking({ file, args, input, env }: SystemCommand): CommandResult {
  const options = { encoding: 'utf8', windowsHide: true, env: { ...environment, ...env } } as const;
  const result = spawnSync(file, args, { ...options, input: input ?? '' });
  if (result.error) throw result.error;
  return { output: result.stdout, errors: result.stderr, exitCode: result.status ?? ENDED_BY_SIGNAL };
}
