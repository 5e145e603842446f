import { execFileSync } from 'node:child_process';

/** As a task manager does it: the process and all that it has started, without a word. */
export function killTree(pid: number): void {
  const rows = execFileSync('ps', ['-A', '-o', 'pid=,ppid=']).toString().trim().split('\n');
  const processes = rows.map((row) => row.trim().split(/\s+/).map(Number));
  const tree = new Set([pid]);
  // A set hands out what is added to it while it is gone through.
  for (const parent of tree) for (const [child, of] of processes) if (of === parent) tree.add(child);
  for (const member of tree) {
    try {
      process.kill(member, 'SIGKILL');
    } catch {
      // It has ended with the one before it.
    }
  }
}
