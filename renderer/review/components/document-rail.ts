import type { UiIconName } from './ui-icons.ts';

export type RailPhase = 'queued' | 'detecting' | 'ready' | 'error' | 'partial';

export interface ReviewRailDocument {
  id: string;
  name: string;
  kind: string;
  icon?: UiIconName;
  ready?: boolean;
  /** A partial result, or one that must be reviewed by hand. */
  warning?: boolean;
  error?: boolean;
  /** Why the user may not switch to it now. */
  blockedBy?: string;
  /** Number of findings. */
  count?: number;
  phase?: RailPhase | null;
  status?: string;
  statusDetail?: string;
}

const PHASE_OF_STATUS: ReadonlyMap<string, RailPhase> = new Map([
  ['queued', 'queued'],
  ['detecting', 'detecting'],
  ['streaming', 'detecting'],
  ['ready', 'ready'],
  ['error', 'error'],
  ['partial', 'partial'],
]);

const DOT_OF_PHASE: Readonly<Record<RailPhase, string>> = {
  queued: 'queue',
  detecting: 'warn',
  ready: 'ok',
  error: 'error',
  partial: 'partial',
};

export function documentRailStatus(status: string): RailPhase | null {
  return PHASE_OF_STATUS.get(status) ?? null;
}

export function railPhaseDotClass(phase?: RailPhase | null): string | null {
  return phase ? DOT_OF_PHASE[phase] : null;
}
