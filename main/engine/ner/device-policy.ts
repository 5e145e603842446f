// A graphics driver that fails once tends to fail again, and may take seconds or the whole process with it. This
// circuit breaker remembers the failure across runs and lets DirectML try again a day later.
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { environment } from '#platform/environment.ts';
import { isRecord } from '#shared/unknown-values.ts';
import type { NerMethod, NerProvider } from './protocol.ts';

const RECOVERY_PROBE_INTERVAL_MS = 86_400_000;

export interface NerRuntimePolicyState {
  version: 1;
  /** "cpu" and "gpu" are set by editing the file. */
  mode: 'auto' | 'cpu' | 'gpu';
  directmlCircuitOpen: boolean;
  reason?: string;
  lastFailureAt?: string;
  lastSuccessAt?: string;
  /** Still there at the next start when the application died during a DirectML request. */
  activeAttempt?: { id: string; stage: NerMethod; startedAt: string };
}

const DEFAULT_NER_RUNTIME_POLICY: Readonly<NerRuntimePolicyState> = {
  version: 1,
  mode: 'auto',
  directmlCircuitOpen: false,
};

function readState(file: string): NerRuntimePolicyState {
  try {
    const stored: unknown = JSON.parse(readFileSync(file, 'utf8'));
    if (!isRecord(stored)) {
      return { ...DEFAULT_NER_RUNTIME_POLICY };
    }
    const { mode, directmlCircuitOpen, ...rest } = stored as Partial<NerRuntimePolicyState>;
    return {
      ...rest,
      version: 1,
      mode: mode === 'cpu' || mode === 'gpu' ? mode : 'auto',
      directmlCircuitOpen: directmlCircuitOpen === true,
    };
  } catch {
    return { ...DEFAULT_NER_RUNTIME_POLICY };
  }
}

function isCpuForced(): boolean {
  return environment.ONNX_FORCE_CPU === '1';
}

export class NerRuntimePolicy {
  private readonly file: string;
  private readonly state: NerRuntimePolicyState;

  constructor(file: string) {
    this.file = file;
    this.state = readState(file);
    const interrupted = this.state.activeAttempt;
    if (interrupted && !this.state.directmlCircuitOpen) {
      this.openCircuit(`previous_directml_${interrupted.stage}_incomplete`);
    }
  }

  getState(): NerRuntimePolicyState {
    return structuredClone(this.state);
  }

  resolveProvider(): NerProvider {
    if (isCpuForced() || this.state.mode === 'cpu') return 'cpu';
    if (this.state.mode === 'gpu') return 'dml';
    return this.state.directmlCircuitOpen ? 'cpu' : 'dml';
  }

  shouldProbeRecovery(now = Date.now()): boolean {
    if (isCpuForced() || this.state.mode !== 'auto' || !this.state.directmlCircuitOpen) return false;
    const failedAt = Date.parse(this.state.lastFailureAt ?? '');
    return Number.isNaN(failedAt) || now - failedAt >= RECOVERY_PROBE_INTERVAL_MS;
  }

  beginDirectMlAttempt(id: string, stage: NerMethod): void {
    this.state.activeAttempt = { id, stage, startedAt: new Date().toISOString() };
    this.write();
  }

  completeDirectMlAttempt(): void {
    delete this.state.activeAttempt;
    this.state.lastSuccessAt = new Date().toISOString();
    if (this.state.directmlCircuitOpen) {
      this.state.directmlCircuitOpen = false;
      this.state.reason = 'recovered-by-successful-directml-response';
    }
    this.write();
  }

  clearDirectMlAttempt(): void {
    if (!this.state.activeAttempt) return;
    delete this.state.activeAttempt;
    this.write();
  }

  openCircuit(reason: string): void {
    this.state.directmlCircuitOpen = true;
    this.state.reason = reason;
    this.state.lastFailureAt = new Date().toISOString();
    delete this.state.activeAttempt;
    this.write();
  }

  /** Written before and after every DirectML request, so without waiting for the disk to flush. */
  private write(): void {
    try {
      mkdirSync(dirname(this.file), { recursive: true });
      const temporary = `${this.file}.tmp`;
      writeFileSync(temporary, `${JSON.stringify(this.state, null, 2)}\n`);
      renameSync(temporary, this.file);
    } catch {
      // The state in memory holds for this run.
    }
  }
}
