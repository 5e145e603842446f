// A thread for Markdown exports that does what the name of its document says.
import { spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { getSafeTempDir } from '#main/base/paths.ts';
import { OWN_GROUP } from '#main/base/process-tree.ts';
import { taskPowerState } from '#main/base/task-power-state.ts';
import { serveRequests } from '#main/base/worker-protocol.ts';
import type { MaskedWordFile } from '#main/markdown/copy/records/export-request.ts';
import type { MarkdownExportCalls } from '#main/markdown/copy/worker/markdown-export-worker.ts';

const report = { status: 'success', diagnosticId: '', title: '', message: '' } as const;
const resultWith = (markdown: string) => ({
  success: true,
  report,
  markdown,
  candidateFailures: [],
  durationMs: 0,
});

let receiveFile: (file: MaskedWordFile | undefined) => void;
const maskedFile = new Promise<MaskedWordFile | undefined>((resolve) => {
  receiveFile = resolve;
});

serveRequests<MarkdownExportCalls>({
  maskedFile(file) {
    receiveFile(file);
    return undefined;
  },
  power: ({ suspended }) => (suspended ? taskPowerState.suspend() : taskPowerState.resume()),
  async export({ fileName }, { report: tell, signal }) {
    const folder = getSafeTempDir();
    writeFileSync(join(folder, 'page.png'), '');
    tell({ type: 'stage', stage: 'anchor' });
    if (fileName === 'refuse') throw new Error('张三');
    if (fileName === 'exit') process.exit(0);
    if (fileName === 'crash') setImmediate(() => Promise.reject(new Error('张三')));
    if (fileName === 'masked') return resultWith(String((await maskedFile)?.converted?.markdown));
    if (fileName === 'hang') {
      const { pid } = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { detached: OWN_GROUP });
      tell({ type: 'bridge', pid: pid!, active: true });
      writeFileSync(join(folder, '..', 'converter.pid'), String(pid));
      tell({ type: 'stage', stage: 'render' });
      await sleep(50);
      for (;;);
    }
    while (fileName === 'sleep' && !taskPowerState.snapshot().suspended) await sleep(20);
    while ((fileName === 'wait' || fileName === 'crash') && !signal.aborted) await sleep(20);
    return resultWith(folder);
  },
});
