// How much text recognition this machine can carry. The resource tier is what the user sees and may fix; the
// performance tier gives the recognition processes their threads, and says how many of them read one list of images.
import { statfsSync } from 'node:fs';
import { availableParallelism, tmpdir, totalmem } from 'node:os';
import { type Environment, environment } from '#platform/environment.ts';

const MIB = 1024 * 1024;
const GIB = 1024 * MIB;
/**
 * Below either minimum, heavy recognition is given up for the text layer. A value equal to the
 * minimum is enough.
 */
const MIN_MEMORY_BYTES = 4 * GIB;
const MIN_DISK_BYTES = 2 * GIB;
/** With less free room for page images an automatic tier drops one step. */
const AMPLE_DISK_BYTES = 8 * GIB;

export const RESOURCE_TIER_VARIABLE = 'MVK_OCR_RESOURCE_TIER';
/**
 * The types below are derived from these lists, and so is the check of variables and settings. A
 * new tier also needs its entry in PERF_TIER_OF.
 */
export const RESOURCE_TIERS = ['low', 'standard', 'high'] as const;
const PERF_TIERS = ['low', 'mid', 'high'] as const;
const PERF_TIER_OF = { low: 'low', standard: 'mid', high: 'high' } as const;
/**
 * Threads are for one process, so the two figures multiply: high can mean 3 processes with 6
 * threads each, 18 in all.
 */
const PERF_PARAMS: Record<OcrPerfTier, OcrPerfParams> = {
  low: { processThreads: 1, batchConcurrency: 1 },
  mid: { processThreads: 4, batchConcurrency: 2 },
  high: { processThreads: 6, batchConcurrency: 3 },
};
/**
 * The first three are read by OpenMP, MKL and OpenBLAS. All get the same number, so that no
 * library picks its own count.
 */
const THREAD_VARIABLES = [
  'OMP_NUM_THREADS',
  'MKL_NUM_THREADS',
  'OPENBLAS_NUM_THREADS',
  'MVK_OCR_CPU_THREADS',
];
/** D:\ocr, D:/ocr, \\server\ocr, /opt/ocr; on every system, since settings travel. */
const ABSOLUTE_PATH = /^(?:[A-Za-z]:[\\/]|\\\\|\/)/;

export const HIGH_ACCURACY_OCR_PACKAGE_ID = 'high-accuracy-ocr';

export type OcrResourceTier = (typeof RESOURCE_TIERS)[number];
export type OcrPerfTier = (typeof PERF_TIERS)[number];

export interface OcrPerfFacts {
  totalMemBytes: number;
  cores: number;
}

export interface OcrResourceFacts extends OcrPerfFacts {
  /** On the volume of the temporary folder; absent when it can't be measured. */
  freeDiskBytes?: number;
}

export interface OcrPerfParams {
  processThreads: number;
  batchConcurrency: number;
}

export interface OcrPerfSetup {
  tier: OcrPerfTier;
  params: OcrPerfParams;
  facts: OcrPerfFacts;
}

export interface OcrResourceTierResolution {
  tier: OcrResourceTier;
  basis: 'env-override' | 'manual' | 'auto-hardware';
  envVar?: string;
  /**
   * Present only when scarce disk lowered an automatic tier; a forced or chosen tier never carries
   * it.
   */
  demotedByDisk?: true;
  facts: OcrResourceFacts;
}

interface Shortage {
  reasonCode: 'OCR_BELOW_MIN_MEMORY' | 'OCR_INSUFFICIENT_DISK';
  message: string;
}

export type OcrMinimumCheck = { ok: true } | ({ ok: false } & Shortage);
export type OcrResourceGate = { mode: 'full' } | ({ mode: 'text-layer-only' } & Shortage);

export interface ComponentRootFacts {
  writable: boolean;
  writeError?: string;
  /**
   * Absent when unknown, and then the room isn't checked. Zero means a full volume.
   */
  freeBytes?: number;
  requiredBytes: number;
}

export type ComponentRootCheck =
  { ok: true; requiredBytes: number; freeBytes?: number } | { ok: false; errorCode: string; message: string };

/** Nothing stands for "auto". */
let registeredTier: OcrResourceTier | undefined;
/**
 * Kept until the next registration of a setting. Only the automatic answer is stored, never one
 * that a variable or setting fixed.
 */
let automaticSetup: OcrPerfSetup | undefined;

export function collectOcrPerfFacts(): OcrPerfFacts {
  return { totalMemBytes: totalmem(), cores: availableParallelism() };
}

export function collectOcrResourceFacts(): OcrResourceFacts {
  const freeDiskBytes = measureFreeDisk(tmpdir());
  // The key is left out, not set to undefined, when the volume can't be measured.
  return { ...collectOcrPerfFacts(), ...(freeDiskBytes !== undefined && { freeDiskBytes }) };
}

export function measureFreeDisk(folder: string): number | undefined {
  try {
    const { bavail, bsize } = statfsSync(folder);
    // bavail counts the blocks open to ordinary users, so space reserved for the administrator
    // isn't promised to recognition.
    const bytes = bavail * bsize;
    return Number.isFinite(bytes) && bytes >= 0 ? bytes : undefined;
  } catch {
    // A missing folder or a failed query means "unknown", which the checks in this module treat as
    // enough room.
    return undefined;
  }
}

export function resolveOcrResourceTier(
  setting: unknown,
  facts: OcrResourceFacts,
  env: Environment,
): OcrResourceTierResolution {
  // The order is variable, setting, hardware. An unknown word in the variable counts as none, so a
  // typing error falls through to the setting.
  const forced = tierInVariable(RESOURCE_TIERS, env[RESOURCE_TIER_VARIABLE]);
  if (forced) return { tier: forced, basis: 'env-override', envVar: RESOURCE_TIER_VARIABLE, facts };
  // "auto" isn't in the list, so it goes on to the hardware like any unknown value.
  const chosen = RESOURCE_TIERS.find((tier) => tier === setting);
  if (chosen) return { tier: chosen, basis: 'manual', facts };
  const tier = tierOfHardware(facts);
  // An unmeasured disk counts as endless, so it never causes a demotion.
  const { freeDiskBytes = Number.POSITIVE_INFINITY } = facts;
  if (tier === 'low' || freeDiskBytes >= AMPLE_DISK_BYTES) return { tier, basis: 'auto-hardware', facts };
  // One step at most: 32 GiB, 12 cores and 3 GiB free give standard, not low. Low has returned
  // above, since it has nowhere to drop.
  return { tier: tier === 'high' ? 'standard' : 'low', basis: 'auto-hardware', demotedByDisk: true, facts };
}

function tierOfHardware({ totalMemBytes, cores }: OcrPerfFacts): OcrResourceTier {
  // Both figures must reach the limit: 64 GiB with 11 cores is standard, and with 7 cores low.
  if (totalMemBytes >= 32 * GIB && cores >= 12) return 'high';
  return totalMemBytes >= 16 * GIB && cores >= 8 ? 'standard' : 'low';
}

function tierInVariable<Tier extends string>(tiers: readonly Tier[], value = ''): Tier | undefined {
  // Blanks and capitals are forgiven, so " HIGH " is high. An unset variable becomes empty text,
  // which matches no tier.
  return tiers.find((tier) => tier === value.trim().toLowerCase());
}

export function checkOcrMinimumResources(facts: OcrResourceFacts): OcrMinimumCheck {
  const shortage = findShortage(facts);
  return shortage ? { ok: false, ...shortage } : { ok: true };
}

export function evaluateOcrResourceGate(facts: OcrResourceFacts): OcrResourceGate {
  const shortage = findShortage(facts);
  return shortage ? { mode: 'text-layer-only', ...shortage } : { mode: 'full' };
}

function findShortage({ totalMemBytes, freeDiskBytes }: OcrResourceFacts): Shortage | undefined {
  const describe = (what: string, minimum: number, found: string) =>
    `${what}不足：OCR 最低要求 ${inGigabytes(minimum)}，本机 ${found}，已明确降级为仅文本层（跳过重 OCR）`;
  // Memory comes before disk, so a machine short of both reports only its memory.
  if (totalMemBytes < MIN_MEMORY_BYTES) {
    const message = describe('物理内存', MIN_MEMORY_BYTES, inGigabytes(totalMemBytes));
    return { reasonCode: 'OCR_BELOW_MIN_MEMORY', message };
  }
  // An unknown amount of disk must not block recognition; only a measured shortage does.
  if (freeDiskBytes === undefined || freeDiskBytes >= MIN_DISK_BYTES) return undefined;
  const free = freeDiskBytes >= MIB ? inGigabytes(freeDiskBytes) : `${Math.round(freeDiskBytes / MIB)}MB`;
  return { reasonCode: 'OCR_INSUFFICIENT_DISK', message: describe('可用磁盘', MIN_DISK_BYTES, free) };
}

export function inGigabytes(bytes: number): string {
  // Units are binary: 1.5 times 1024 cubed bytes reads 1.5GB.
  return `${(bytes / GIB).toFixed(1)}GB`;
}

export function resourceTierToPerfTier(tier: OcrResourceTier): OcrPerfTier {
  return PERF_TIER_OF[tier];
}

export function getOcrPerfParams(tier: OcrPerfTier): OcrPerfParams {
  // A copy, so that a caller who changes its parameters doesn't change the table for everybody.
  return { ...PERF_PARAMS[tier] };
}

export function ocrRuntimeParamsForTier(
  tier: OcrResourceTier,
  extensionPackages: Readonly<Record<string, { state: string } | undefined>>,
): OcrPerfParams & { highAccuracyModel: boolean } {
  // A package that is missing or still being installed leaves the accurate model off, even on the
  // high tier.
  const isInstalled = extensionPackages[HIGH_ACCURACY_OCR_PACKAGE_ID]?.state === 'installed';
  return {
    ...getOcrPerfParams(resourceTierToPerfTier(tier)),
    highAccuracyModel: tier === 'high' && isInstalled,
  };
}

export function resolveOcrPerfTier(facts: OcrPerfFacts, env: Environment): OcrPerfTier {
  // Takes no account of the registered setting or the disk; getOcrPerfSetup adds the setting.
  return tierInVariable(PERF_TIERS, env.MVK_OCR_PERF_TIER) ?? resourceTierToPerfTier(tierOfHardware(facts));
}

export function registerOcrResourceTierSetting(value: unknown): void {
  // An unknown value clears the registration, which brings back the automatic tier.
  registeredTier = RESOURCE_TIERS.find((tier) => tier === value);
  // Dropping the stored setup makes the next automatic request measure the machine again.
  automaticSetup = undefined;
}

export function getOcrPerfSetup(env: Environment = environment): OcrPerfSetup {
  // The variable beats the registered setting, and both are looked at on each call, before the
  // stored setup. A variable given later thus still takes effect.
  const fixed =
    tierInVariable(PERF_TIERS, env.MVK_OCR_PERF_TIER) ??
    (registeredTier && resourceTierToPerfTier(registeredTier));
  if (fixed) return { tier: fixed, params: getOcrPerfParams(fixed), facts: collectOcrPerfFacts() };
  if (!automaticSetup) {
    const facts = collectOcrPerfFacts();
    // No valid variable can be present at this point, so the tier rests on the hardware alone and
    // may be stored for calls with another environment.
    const tier = resolveOcrPerfTier(facts, env);
    automaticSetup = { tier, params: getOcrPerfParams(tier), facts };
  }
  // Callers share this one object until the next registration, unlike the fresh one returned for a
  // fixed tier.
  return automaticSetup;
}

export function buildOcrThreadEnv(env: Environment = environment): Record<string, string> {
  const threads = String(getOcrPerfSetup(env).params.processThreads);
  // Returns only the thread variables, as text; the caller has to merge them into the environment
  // of a process.
  return Object.fromEntries(THREAD_VARIABLES.map((name) => [name, threads]));
}

export function isAbsoluteSettingPath(text: string): boolean {
  return ABSOLUTE_PATH.test(text);
}

export function validateComponentRootFacts(
  path: string,
  { writable, writeError, freeBytes, requiredBytes }: ComponentRootFacts,
): ComponentRootCheck {
  const refuse = (errorCode: string, message: string) => ({ ok: false as const, errorCode, message });
  // The checks run from the path to its rights to its room, and the first failure is the one
  // reported.
  if (!isAbsoluteSettingPath(path)) {
    return refuse('OCR_COMPONENT_ROOT_NOT_ABSOLUTE', `组件安装位置必须是绝对路径：${path}`);
  }
  if (!writable) {
    const cause = writeError ? `（${writeError}）` : '';
    return refuse('OCR_COMPONENT_ROOT_NOT_WRITABLE', `目标目录不可写：${path}${cause}，请检查权限后重试`);
  }
  // Exactly the required room is enough.
  if (freeBytes !== undefined && freeBytes < requiredBytes) {
    return refuse(
      'OCR_COMPONENT_ROOT_INSUFFICIENT_DISK',
      `可用磁盘不足：目标卷可用 ${inGigabytes(freeBytes)}，组件全部安装约需 ${inGigabytes(requiredBytes)}，请换一个位置或清理磁盘`,
    );
  }
  return { ok: true, requiredBytes, ...(freeBytes !== undefined && { freeBytes }) };
}
