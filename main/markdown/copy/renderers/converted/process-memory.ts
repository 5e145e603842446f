// Ends a program that takes more memory than it may.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { runProcess } from '#main/base/child-process.ts';
import { endProcessTree } from '#main/base/process-tree.ts';
import { environment } from '#platform/environment.ts';
import { sleep } from '#shared/sleep.ts';

const POLL_MS = 100;
const TASKLIST = join(environment.SystemRoot ?? 'C:\\Windows', 'System32', 'tasklist.exe');
/** "node.exe","4711","Console","1","312,456 K" */
const LAST_FIELD = /"([\d,.\s]+)K"\s*$/i;
/** The most that it ever took: VmHWM:	  312456 kB */
const HIGH_WATER_MARK = /^VmHWM:\s*(\d+) kB$/m;

export interface MemoryWatch {
  /** The most that was seen. */
  peakBytes(): number;
  isExceeded(): boolean;
  stop(): void;
}

/** For a program that `startProcess` started. */
export function watchProcessMemory(pid: number, limitBytes: number): MemoryWatch {
  let peak = 0;
  let isWatching = true;
  let isExceeded = false;
  const watch = async () => {
    while (isWatching) {
      const bytes = await readProcessMemory(pid);
      if (!isWatching) return;
      peak = Math.max(peak, bytes);
      if (peak > limitBytes) {
        isExceeded = true;
        endProcessTree(pid);
        return;
      }
      await sleep(POLL_MS);
    }
  };
  void watch();
  return {
    peakBytes: () => peak,
    isExceeded: () => isExceeded,
    stop() {
      isWatching = false;
    },
  };
}

/** In bytes; 0 when the system doesn't tell. */
async function readProcessMemory(pid: number): Promise<number> {
  switch (process.platform) {
    case 'win32': {
      const args = ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH'];
      return parseTasklistMemory((await runProcess(TASKLIST, args)).stdout.toString());
    }
    case 'linux': {
      const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '');
      return Number(HIGH_WATER_MARK.exec(status)?.[1] ?? 0) * 1024;
    }
    default:
      return Number((await runProcess('ps', ['-o', 'rss=', '-p', String(pid)])).stdout) * 1024;
  }
}

/** Its thousands are parted as the user's language does it. */
export function parseTasklistMemory(output: string): number {
  return Number(LAST_FIELD.exec(output)?.[1].replace(/\D/g, '') ?? 0) * 1024;
}
