// Ends a program together with all that it started.
import { execFile, spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { environment } from '#platform/environment.ts';

/** A program leads a process group, which one signal reaches. Windows has none, and follows the parents instead. */
export const OWN_GROUP = process.platform !== 'win32';

const TASKKILL = join(environment.SystemRoot ?? 'C:\\Windows', 'System32', 'taskkill.exe');
const TASKKILL_OPTIONS = { windowsHide: true, timeout: 5000 };

const running = new Set<number>();

/** For a program that `startProcess` started. Windows can't ask one without a window to end, so it always kills. */
export function endProcessTree(pid: number, signal: 'SIGTERM' | 'SIGKILL' = 'SIGKILL'): void {
  if (OWN_GROUP) {
    send(-pid, signal);
    return;
  }
  execFile(TASKKILL, taskkillArguments(pid), TASKKILL_OPTIONS, (error) => {
    if (error && running.has(pid)) send(pid, 'SIGKILL');
  });
}

/** Until the returned function is called, the tree ends when we do. */
export function endTreeAtExit(pid: number): () => void {
  // Before the other listeners: one of them starts the installer, which needs the helpers' files free.
  if (running.size === 0) process.prependListener('exit', endAll);
  running.add(pid);
  return () => {
    running.delete(pid);
    if (running.size === 0) process.off('exit', endAll);
  };
}

function endAll(): void {
  for (const pid of running) {
    if (OWN_GROUP) send(-pid, 'SIGKILL');
    else spawnSync(TASKKILL, taskkillArguments(pid), TASKKILL_OPTIONS);
  }
}

function taskkillArguments(pid: number): string[] {
  return ['/F', '/T', '/PID', String(pid)];
}

function send(target: number, signal: NodeJS.Signals): void {
  try {
    process.kill(target, signal);
  } catch {
    // It has ended already.
  }
}
