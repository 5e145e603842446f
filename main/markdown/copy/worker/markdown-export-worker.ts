// The thread's side of a Markdown export.

import { taskPowerState } from '#main/base/task-power-state.ts';
import { type RequestHandlers, serveRequests } from '#main/base/worker-protocol.ts';
import { MarkdownExporter } from '../exporter/markdown-exporter.ts';
import type {
  MarkdownExportRequest,
  MarkdownExportResult,
  MarkdownExportStage,
  MaskedWordFile,
} from '../records/export-request.ts';
import { announceMarkitdownProcesses } from '../renderers/converted/markitdown-bridge.ts';
import { MarkitdownRenderer } from '../renderers/converted/markitdown-renderer.ts';

/** What the thread says while it works. */
export type MarkdownWorkerMessage =
  | { type: 'stage'; stage: MarkdownExportStage }
  /** A converter was started, or has ended. */
  | { type: 'bridge'; pid: number; active: boolean };

export interface MarkdownExportCalls {
  export: {
    input: Omit<MarkdownExportRequest, 'signal' | 'onStage' | 'maskedFile'>;
    result: MarkdownExportResult;
    progress: MarkdownWorkerMessage;
  };
  /** Comes while the export runs, or before it. */
  maskedFile: { input: MaskedWordFile | undefined; result: undefined };
  /** The time limits of a thread stand still with those of the application. */
  power: { input: { suspended: boolean }; result: boolean };
}

/** A thread makes one copy. */
let receiveFile: (masked: MaskedWordFile) => void;
const maskedFile = new Promise<MaskedWordFile>((resolve) => {
  receiveFile = resolve;
});

const handlers: RequestHandlers<MarkdownExportCalls> = {
  export(request, { signal, report }) {
    announceMarkitdownProcesses((pid, active) => report({ type: 'bridge', pid, active }));
    const exporter = new MarkdownExporter({ additionalRenderers: [new MarkitdownRenderer()] });
    return exporter.export({
      ...request,
      maskedFile,
      signal,
      onStage: (stage) => report({ type: 'stage', stage }),
    });
  },
  maskedFile(masked = {}) {
    receiveFile(masked);
    return undefined;
  },
  power: ({ suspended }) => (suspended ? taskPowerState.suspend() : taskPowerState.resume()),
};

export function runMarkdownExportWorker(): void {
  serveRequests<MarkdownExportCalls>(handlers);
}
