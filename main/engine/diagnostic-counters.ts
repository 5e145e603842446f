// Counts which ways documents take through the application and how long tasks last, in a local file that helps to
// understand a user's machine. Nothing is sent anywhere, and nothing here ever disturbs a task.
import { appendFileSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getUserDataPath } from '#main/base/paths.ts';
import { app } from '#platform/app.ts';
import { isFiniteNumber, isObject } from '#shared/unknown-values.ts';

const FILE_NAME = 'task-metrics.json';
const TRIGGER_FILE_NAME = 'valve-trigger-diagnostic.jsonl';
const WRITE_DELAY_MS = 2000;
const COUNTER_NAME = /^[a-z0-9][a-z0-9._:-]{0,63}$/;

const DURATION_BUCKETS: readonly { label: string; upTo: number }[] = [
  { label: '<=10s', upTo: 10_000 },
  { label: '10-30s', upTo: 30_000 },
  { label: '30-60s', upTo: 60_000 },
  { label: '1-5m', upTo: 300_000 },
  { label: '5-15m', upTo: 900_000 },
  { label: '15-60m', upTo: 3_600_000 },
  { label: '1-4h', upTo: 14_400_000 },
  { label: '>4h', upTo: Number.POSITIVE_INFINITY },
];

/** The ways in which normalisation can change a stretch of text. */
export const NORMALIZATION_CATEGORIES = [
  'identical',
  'r1-zero-width',
  'r2-collapse',
  'r3-cjk-space',
  'r4-newline',
  'r5-boundary-trim',
  'other',
] as const;

interface DurationRecord {
  count: number;
  buckets: Record<string, number>;
  minMs: number;
  maxMs: number;
}

interface MetricsState {
  version: 1;
  updatedAt: string;
  counters: Record<string, number>;
  durations: Record<string, DurationRecord>;
}

export interface SafetyGateStats {
  mode?: string;
  evaluations?: number;
  blocked?: number;
  blockedByCode?: Record<string, number>;
}

export interface NormalizationDualRun {
  pages: number;
  units?: number;
  unitsChanged?: number;
  assemblyDeltaPages?: number;
  canonicalDeltaPages?: number;
  canonicalFallbackPages?: number;
  conformancePassed?: boolean;
  categories?: Record<string, number>;
  format?: string;
}

export interface StructureProjectionStats {
  pages: number;
  regionsByKind?: Record<string, number>;
  repeatPatternHits?: number;
  positionBandOnlyHits?: number;
  belowThresholdDropped?: number;
}

export interface ValveTrigger {
  valve: string;
  value: string;
  [field: string]: unknown;
}

export class TaskMetrics {
  private state: MetricsState | undefined;
  private writeTimer: NodeJS.Timeout | undefined;

  recordTaskDuration(name: string, milliseconds: number): void {
    if (!Number.isFinite(milliseconds) || milliseconds < 0) return;
    this.change(({ durations }) => {
      durations[name] ??= { count: 0, buckets: {}, minMs: milliseconds, maxMs: milliseconds };
      const record = durations[name];
      const { label } = DURATION_BUCKETS.find(({ upTo }) => milliseconds <= upTo)!;
      record.count += 1;
      record.minMs = Math.min(record.minMs, milliseconds);
      record.maxMs = Math.max(record.maxMs, milliseconds);
      record.buckets[label] = (record.buckets[label] ?? 0) + 1;
    });
  }

  recordMarkdownExportTelemetry(result: { durationMs?: number; safetyGateStats?: SafetyGateStats }): void {
    this.recordTaskDuration('markdown-export', result?.durationMs ?? Number.NaN);
    this.recordMarkdownSafetyGateStats(result?.safetyGateStats);
  }

  recordMarkdownSafetyGateStats(stats: SafetyGateStats | undefined): void {
    if (!stats) return;
    const prefix = `gate.${stats.mode === 'legacy' ? 'legacy' : 'anchor-first'}`;
    this.count(`${prefix}.evaluations`, stats.evaluations ?? 0);
    this.count(`${prefix}.blocked`, stats.blocked ?? 0);
    for (const [code, count] of Object.entries(stats.blockedByCode ?? {})) {
      if (isFiniteNumber(count) && count > 0) this.count(`${prefix}.code.${code}`, count);
    }
  }

  recordNormalizationDualRun(run: NormalizationDualRun): void {
    if (!isFiniteNumber(run?.pages) || run.pages <= 0) return;
    const prefix = run.format ? `norm_dual_run.${run.format}` : 'norm_dual_run';
    this.count(`${prefix}.documents`);
    this.count(`${prefix}.pages`, run.pages);
    this.count(`${prefix}.units`, run.units ?? 0);
    this.count(`${prefix}.units_changed`, run.unitsChanged ?? 0);
    this.count(`${prefix}.assembly_delta_pages`, run.assemblyDeltaPages ?? 0);
    this.count(`${prefix}.canonical_delta_pages`, run.canonicalDeltaPages ?? 0);
    this.count(`${prefix}.canonical_fallbacks`, run.canonicalFallbackPages ?? 0);
    if (!run.conformancePassed) this.count(`${prefix}.conformance_fail`);
    for (const category of NORMALIZATION_CATEGORIES) {
      const count = run.categories?.[category];
      if (count !== undefined)
        this.count(`norm_dual_run.category.${category}`, isFiniteNumber(count) ? count : 0);
    }
  }

  recordPipelineValveUsage(usage: { legacy?: boolean; canonicalOff?: boolean; canonicalOn?: boolean }): void {
    this.count(usage?.legacy ? 'valve.pipeline.legacy' : 'valve.pipeline.structured');
    if (usage?.canonicalOff) this.count('valve.canonical.off');
    else if (usage?.canonicalOn !== false) this.count('valve.canonical.on');
  }

  recordStructureProjection(stats: StructureProjectionStats): void {
    if (!isFiniteNumber(stats?.pages) || stats.pages <= 0) return;
    this.count('projection.documents');
    this.count('projection.pages', stats.pages);
    for (const [kind, count] of Object.entries(stats.regionsByKind ?? {})) {
      if (/^[a-z-]+$/.test(kind)) this.count(`projection.region.${kind}`, isFiniteNumber(count) ? count : 0);
    }
    this.count('projection.lineage.repeat_pattern', stats.repeatPatternHits ?? 0);
    this.count('projection.lineage.position_band_only', stats.positionBandOnlyHits ?? 0);
    this.count('projection.dropped_below_threshold', stats.belowThresholdDropped ?? 0);
  }

  recordValveTriggerDiagnostic(trigger: ValveTrigger): void {
    const key = `valve_trigger.${trigger.valve}.${trigger.value}`;
    this.count(key);
    this.count('valve_trigger.total');
    try {
      mkdirSync(getUserDataPath(), { recursive: true });
      appendFileSync(join(getUserDataPath(), TRIGGER_FILE_NAME), `${JSON.stringify({ ...trigger, key })}\n`);
    } catch {
      // The counter has it.
    }
  }

  recordImageMaskEmptyIntersection(
    entityType: string,
    side: string,
    context: { route?: string; session?: string } = {},
  ): void {
    const lower = String(entityType).toLowerCase();
    const type = /^[a-z][a-z0-9_]{0,23}$/.test(lower) ? lower : 'other';
    const known = (value: string | undefined, values: string[]) =>
      value && values.includes(value) ? value : 'unknown';
    const route = known(context.route, ['single', 'batch']);
    const session = known(context.session, ['fresh_import', 'restored']);
    this.count(`imgmask.empty.${type}.${side}.${route}.${session}`);
    const version = app.version
      .toLowerCase()
      .replace(/[^a-z0-9._-]/g, '')
      .slice(0, 40);
    this.count(`imgmask.empty.version.${version || 'unknown'}`);
  }

  recordT47StartupScan({ staleDirsRemoved }: { staleDirsRemoved: number }): void {
    this.count('t47.startup_scan.runs');
    const removed = isFiniteNumber(staleDirsRemoved) ? Math.trunc(staleDirsRemoved) : 0;
    this.count('t47.startup_scan.stale_dirs_removed', Math.max(0, removed));
  }

  /** Writes what the last two seconds brought, while the process ends. */
  flush(): void {
    clearTimeout(this.writeTimer);
    this.writeTimer = undefined;
    if (!this.state) return;
    try {
      writeFileSync(join(getUserDataPath(), FILE_NAME), JSON.stringify(this.state));
    } catch {
      // Two seconds of counts are lost.
    }
  }

  private count(name: string, amount = 1): void {
    if (!COUNTER_NAME.test(name)) return;
    this.change(({ counters }) => {
      counters[name] = (counters[name] ?? 0) + amount;
    });
  }

  private change(apply: (state: MetricsState) => void): void {
    if (!this.state) {
      this.state = readState();
      process.once('exit', () => this.flush());
    }
    apply(this.state);
    this.writeTimer ??= setTimeout(() => this.write(), WRITE_DELAY_MS).unref();
  }

  private write(): void {
    this.writeTimer = undefined;
    try {
      this.state!.updatedAt = new Date().toISOString();
      const file = join(getUserDataPath(), FILE_NAME);
      mkdirSync(getUserDataPath(), { recursive: true });
      writeFileSync(`${file}.tmp`, JSON.stringify(this.state));
      renameSync(`${file}.tmp`, file);
    } catch {
      // The next write has it all again.
    }
  }
}

function readState(): MetricsState {
  try {
    const stored = JSON.parse(readFileSync(join(getUserDataPath(), FILE_NAME), 'utf8'));
    if (stored.version === 1 && isObject(stored.counters) && isObject(stored.durations)) {
      return stored as MetricsState;
    }
  } catch {
    // No counts yet.
  }
  return { version: 1, updatedAt: new Date().toISOString(), counters: {}, durations: {} };
}

export const taskMetrics = new TaskMetrics();
