// Holds the user's choice of engine and quality against what this machine can run, and keeps the log of fallbacks.
import { existsSync } from 'node:fs';
import type {
  OcrAnswer,
  OcrEngineFallback,
  OcrEngineStatus,
  OcrQualityTierStatus,
} from '#bridge/contract/ocr.ts';
import type { Environment } from '#platform/environment.ts';
import type { Size } from '#shared/geometry/boxes.ts';
import {
  buildOcrQualityPlan,
  DEFAULT_OCR_ENGINE,
  DEFAULT_OCR_QUALITY_TIER,
  describeInvalidEngine,
  describeQualityTierUnavailable,
  evaluateSelectability,
  isOcrEngineId,
  OCR_ENGINE_OVERRIDES,
  OCR_QUALITY_TIERS,
  resolveOcrEngine,
} from '#shared/ocr/engine-choice.ts';
import type {
  MineruCapability,
  OcrEngineCapabilities,
  OcrEngineId,
  OcrEngineOverride,
  OcrEngineResolution,
  OcrQualityPlan,
  OcrQualityTier,
  OcrQualityTierBasis,
} from '#shared/ocr/engines.ts';
import { isOneOf, trimmedTextOf } from '#shared/unknown-values.ts';
import type { OcrResourceService } from '../components/resource-service.ts';
import type { OcrImageResult } from '../ocr-result.ts';
import { type Detection, detectCapabilities } from './capability-detection.ts';
import { createDefaultOcrCommandRunner, type OcrCommandRunner } from './command-runner.ts';
import { pageHasInk, readImagePixelSize } from './image-facts.ts';
import { buildMinerUPageResult, MineruChannel } from './mineru/channel.ts';
import { MINERU_COMMAND } from './mineru/discovery.ts';
import { DefaultMineruParseServerManager, type MineruParseServerManager } from './mineru/parse-server.ts';
import type { MineruPage } from './mineru/protocol.ts';
import { isAbsoluteSettingPath } from './resource-tiers.ts';
import { runGlmOcrChannel, runRapidOcrChannel } from './torch/channel.ts';

/**
 * Counted from the start of a detection, not its end. Within this minute a component that was
 * added or removed goes unnoticed unless detection is forced.
 */
const OCR_ENGINE_DETECT_TTL_MS = 60_000;
/**
 * Used when no scope can be resolved. It equals no regular suffix such as 'cpu_paddle:builtin', so
 * results kept under it stay apart from those of a known engine.
 */
const DEFAULT_OCR_CACHE_SCOPE = 'paddle:default';
const QUALITY_VARIABLE = 'MVK_OCR_QUALITY_TIER';
const KEPT_FALLBACKS = 20;

/** Part of every cache key, so that the results of two engines or versions never mix. */
export interface OcrCacheScope {
  engine: OcrEngineId;
  version: string;
  /**
   * Engine and version joined, such as 'rapidocr_torch:1.10.0'; the version is 'unknown' when
   * detection found none.
   */
  keySuffix: string;
}

export interface OcrEngineServiceOptions {
  /**
   * A function, asked again at each detection that really runs, so a changed folder is picked up
   * without a new service.
   */
  componentRoot: () => string;
  settingsStore: OcrResourceService;
  runner?: OcrCommandRunner;
  env?: Environment;
  cpuEngineVersion?: () => string;
  existsFn?: (path: string) => boolean;
  mineruParseServer?: MineruParseServerManager;
}

type Outcome = OcrAnswer<object>;

export class OcrEngineService {
  readonly #componentRoot: () => string;
  readonly #settings: OcrResourceService;
  readonly #runner: OcrCommandRunner;
  readonly #env: Environment;
  readonly #cpuEngineVersion: () => string;
  readonly #exists: (path: string) => boolean;
  readonly #parseServer: MineruParseServerManager;
  readonly #mineru: MineruChannel;
  /**
   * What the channels run with. They don't detect for themselves, so a detection must have
   * finished before one is started; resolveDispatchEngine sees to that for the dispatch.
   */
  #last: (Detection & { beganAt: number }) | undefined;
  /**
   * Replaced on each entry and never changed in place, so a list that was handed out earlier stays
   * as it was.
   */
  #fallbacks: OcrEngineFallback[] = [];

  constructor(options: OcrEngineServiceOptions) {
    const { runner = createDefaultOcrCommandRunner(), env = {}, existsFn: exists = existsSync } = options;
    this.#componentRoot = options.componentRoot;
    this.#settings = options.settingsStore;
    this.#runner = runner;
    this.#env = env;
    this.#cpuEngineVersion = options.cpuEngineVersion ?? (() => 'builtin');
    this.#exists = exists;
    this.#parseServer =
      options.mineruParseServer ?? new DefaultMineruParseServerManager({ runner, env, exists });
    // The channel gets the very server manager that stopMineruParseServer stops; a second instance
    // would keep running after the stop.
    this.#mineru = new MineruChannel(runner, env, this.#parseServer);
  }

  /**
   * Answers from the cache while it is younger than the limit, unless forced. If detection throws,
   * the previous findings stay in place. The caller gets what its own run found, even when a newer
   * run keeps that from being stored: one begun at 100 that ends after one begun at 200 is
   * returned, but not kept.
   */
  async detect(force = false): Promise<OcrEngineCapabilities> {
    const beganAt = Date.now();
    if (!force && this.#last && beganAt - this.#last.beganAt < OCR_ENGINE_DETECT_TTL_MS) {
      return this.#last.capabilities;
    }
    const detection = await detectCapabilities(this.#runner, this.#componentRoot(), {
      env: this.#env,
      exists: this.#exists,
      specifiedExePath: this.#settings.getMineruExePathSetting(),
    });
    // A slow one that began before a change of the settings must not undo the one that followed the change.
    if (!this.#last || this.#last.beganAt <= beganAt) this.#last = { ...detection, beganAt };
    return detection.capabilities;
  }

  /**
   * Looks at the stored engine and the environment but not at the override, so the effective
   * engine here can differ from the one that resolveDispatchEngine answers.
   */
  async getEngineStatus(): Promise<OcrEngineStatus> {
    const capabilities = await this.detect();
    const setting = this.#settings.getEngineSetting();
    const resolution = resolveOcrEngine(setting, capabilities, this.#env);
    return { setting, effective: resolution.engine, resolution, capabilities };
  }

  /**
   * A refused engine also resets the stored one to the default, so a failed choice does not leave
   * the earlier choice in force. The status is read after storing and shows the outcome.
   */
  async setEngine(engine: unknown): Promise<Outcome & { status: OcrEngineStatus }> {
    const outcome = this.#storeEngine(engine, await this.detect());
    if (!outcome.ok) this.#settings.persistEngineSetting(DEFAULT_OCR_ENGINE);
    return { ...outcome, status: await this.getEngineStatus() };
  }

  #storeEngine(engine: unknown, capabilities: OcrEngineCapabilities): Outcome {
    if (!isOcrEngineId(engine)) {
      return failure('OCR_ENGINE_INVALID', `${describeInvalidEngine(engine)}，已回退 CPU 内置引擎`);
    }
    // Selectability is judged before storing, so an engine that this machine can't run never
    // reaches the settings from here.
    const verdict = evaluateSelectability(engine, capabilities);
    if (!verdict.selectable) return failure('OCR_ENGINE_UNAVAILABLE', verdict.message);
    this.#settings.persistEngineSetting(engine);
    return { ok: true };
  }

  /**
   * The variable goes first, then the stored tier, then one derived from the stored engine. The
   * stored tier is handed back even when the variable wins, so that a status can show both: stored
   * 'fast' with the variable at 'HIGH' gives tier 'high' and persistedSetting 'fast'.
   */
  resolveQualityTierSetting(): {
    tier: OcrQualityTier;
    basis: OcrQualityTierBasis;
    persistedSetting?: OcrQualityTier;
  } {
    const persistedSetting = this.#settings.getQualityTierSetting();
    const forced = trimmedTextOf(this.#env[QUALITY_VARIABLE]).toLowerCase();
    if (isOneOf(forced, OCR_QUALITY_TIERS)) return { tier: forced, basis: 'env-override', persistedSetting };
    if (persistedSetting) return { tier: persistedSetting, basis: 'persisted', persistedSetting };
    // Someone who had chosen one of these two engines but never a tier gets the high one. This is
    // worked out at each read and not stored, so it follows a change of the engine until a tier is
    // stored.
    return ['mineru', 'glm_ocr'].includes(this.#settings.getEngineSetting())
      ? { tier: 'high', basis: 'migrated-from-engine' }
      : { tier: DEFAULT_OCR_QUALITY_TIER, basis: 'default' };
  }

  async resolveActiveQualityPlan(): Promise<OcrQualityPlan> {
    return (await this.getQualityTierStatus()).plan;
  }

  async getQualityTierStatus(): Promise<OcrQualityTierStatus> {
    const capabilities = await this.detect();
    // Read after the detection has been awaited, so a tier that was stored meanwhile is already
    // reported. The plan below is built for the effective tier, not for the stored one.
    const { tier, basis, persistedSetting } = this.resolveQualityTierSetting();
    return {
      setting: persistedSetting ?? 'invalid',
      effective: tier,
      ...(basis === 'env-override' && { envVar: QUALITY_VARIABLE }),
      basis,
      plan: buildOcrQualityPlan(tier, capabilities),
      capabilities,
    };
  }

  async setQualityTier(tier: unknown): Promise<Outcome & { status: OcrQualityTierStatus }> {
    const outcome = this.#storeQualityTier(tier, await this.detect());
    return { ...outcome, status: await this.getQualityTierStatus() };
  }

  #storeQualityTier(tier: unknown, capabilities: OcrEngineCapabilities): Outcome {
    if (!isOneOf(tier, OCR_QUALITY_TIERS)) {
      // Only a value that is no tier resets the setting. A valid tier that can't be run now leaves
      // the earlier one as it was.
      this.#settings.persistQualityTierSetting(DEFAULT_OCR_QUALITY_TIER);
      const message = `非法质量档设置：${JSON.stringify(tier)}（合法值 fast/high），已回退默认快速档`;
      return failure('OCR_QUALITY_TIER_INVALID', message);
    }
    // A plan without an engine means that no candidate for this tier can run here; the reasons of
    // each go into the message.
    const { engine, unavailableReasons } = buildOcrQualityPlan(tier, capabilities);
    if (!engine)
      return failure('OCR_QUALITY_TIER_UNAVAILABLE', describeQualityTierUnavailable(unavailableReasons));
    this.#settings.persistQualityTierSetting(tier);
    return { ok: true };
  }

  getEngineOverrideSettingValue(): OcrEngineOverride {
    // Nothing stored means the same as 'auto': the stored engine decides.
    return this.#settings.getEngineOverrideSetting() ?? 'auto';
  }

  async setEngineOverride(value: unknown): Promise<Outcome> {
    const capabilities = await this.detect();
    if (!isOneOf(value, OCR_ENGINE_OVERRIDES)) {
      return failure('OCR_ENGINE_OVERRIDE_INVALID', `非法引擎设置：${JSON.stringify(value)}`);
    }
    // 'auto' is no engine and can't be judged, so the default engine is judged in its place. A
    // refusal here stores nothing and passes on the precise reason code, where setEngine gives a
    // general one.
    const verdict = evaluateSelectability(value === 'auto' ? DEFAULT_OCR_ENGINE : value, capabilities);
    if (!verdict.selectable) return failure(verdict.reasonCode, verdict.message);
    this.#settings.persistEngineOverrideSetting(value);
    return { ok: true };
  }

  getMineruExePathSettingValue(): string | undefined {
    return this.#settings.getMineruExePathSetting();
  }

  /**
   * Null, undefined and blank text clear the path; other values must be absolute paths. A refused
   * value leaves the stored path untouched.
   */
  async setMineruExePath(path: unknown): Promise<OcrAnswer<{ exePath?: string; mineru: MineruCapability }>> {
    const exePath = trimmedTextOf(path);
    // Null and undefined are turned into '' and pass the type check, while a number such as 7
    // fails it.
    if (typeof (path ?? '') !== 'string' || (exePath && !isAbsoluteSettingPath(exePath))) {
      const message = `MinerU 可执行文件必须是绝对路径（请通过「选择 mineru.exe」选取），收到：${JSON.stringify(path)}`;
      return failure('OCR_MINERU_EXE_PATH_INVALID', message);
    }
    // Has to come before the detection, which takes the path from the settings. That detection is
    // forced, since a cached one would still describe the old path.
    this.#settings.persistMineruExePathSetting(exePath);
    const { mineru } = await this.detect(true);
    return { ok: true, ...(exePath && { exePath }), mineru };
  }

  /**
   * Never fails because of detection: if that throws, the built-in engine is the answer. The
   * environment is handed on to the resolver, where a valid engine in the variable goes before
   * both settings.
   */
  async resolveDispatchEngine(): Promise<OcrEngineResolution> {
    const override = this.getEngineOverrideSettingValue();
    const asked = override === 'auto' ? this.#settings.getEngineSetting() : override;
    try {
      return resolveOcrEngine(asked, await this.detect(), this.#env);
    } catch {
      // correctedFrom is what makes the dispatch record a fallback. With 'glm_ocr' asked for, the
      // failure is logged and shown on the results; with the built-in engine asked for, nothing
      // was replaced and the batch simply runs.
      return {
        engine: DEFAULT_OCR_ENGINE,
        ...(asked !== DEFAULT_OCR_ENGINE && { correctedFrom: asked }),
        reasonCode: 'OCR_ENGINE_DETECT_FAILED',
        message: '引擎能力探测异常，保守回退 CPU 内置引擎',
      };
    }
  }

  async resolveOcrCacheScope(): Promise<OcrCacheScope> {
    // Must come before the version is looked up, because its detection fills the findings that
    // #versionOf reads.
    const { engine } = await this.resolveDispatchEngine();
    const version = this.#versionOf(engine) ?? 'unknown';
    return { engine, version, keySuffix: `${engine}:${version}` };
  }

  #versionOf(engine: OcrEngineId): string | undefined {
    const found = this.#last?.capabilities;
    if (engine === 'rapidocr_torch') return found?.rapidocr.componentVersion;
    if (engine === 'glm_ocr') return found?.glm.componentVersion;
    return engine === 'mineru' ? found?.mineru.version : this.#cpuEngineVersion();
  }

  /**
   * Returns the logged entry itself, which the dispatch attaches to every result of the batch. A
   * batch of fifty images therefore adds one entry, not fifty.
   */
  recordEngineFallback(from: OcrEngineId, reason: string): OcrEngineFallback {
    const fallback = { from, to: DEFAULT_OCR_ENGINE, reason, at: new Date().toISOString() };
    // The newest stay at the end: with twenty kept, the 21st entry pushes out the first.
    this.#fallbacks = [...this.#fallbacks, fallback].slice(-KEPT_FALLBACKS);
    return fallback;
  }

  /** Oldest first. */
  recentEngineFallbacks(): readonly OcrEngineFallback[] {
    return this.#fallbacks;
  }

  /**
   * A file that can't be read counts as having ink, so this does not reject for it.
   */
  pageHasInk(imagePath: string): Promise<boolean> {
    return pageHasInk(imagePath);
  }

  /**
   * Rejects when the header gives no usable size; the check for sparse text then treats the result
   * as too little.
   */
  imagePixelSize(imagePath: string): Promise<Size> {
    return readImagePixelSize(imagePath);
  }

  runRapidOcrChannel(
    imagePaths: string[],
    timeoutMs: number,
    signal?: AbortSignal,
  ): Promise<OcrImageResult[]> {
    // Runs the component that the last detection found, or passes undefined when there has been
    // none. The same holds for GLM-OCR below.
    return runRapidOcrChannel(this.#runner, this.#last?.rapidocr, imagePaths, { timeoutMs, signal });
  }

  runGlmOcrChannel(imagePaths: string[], timeoutMs: number, signal?: AbortSignal): Promise<OcrImageResult[]> {
    return runGlmOcrChannel(this.#runner, this.#last?.glm, imagePaths, { timeoutMs, signal });
  }

  runMinerUChannel(imagePaths: string[], timeoutMs: number, signal?: AbortSignal): Promise<OcrImageResult[]> {
    return this.#mineru.run(this.#mineruExe(), imagePaths, { timeoutMs, signal });
  }

  runMineruParseFile(
    imagePath: string,
    timeoutMs: number,
    signal?: AbortSignal,
  ): Promise<{ pages: MineruPage[]; tier: string }> {
    return this.#mineru.runMineruParseFile(this.#mineruExe(), imagePath, { timeoutMs, signal });
  }

  buildMinerUPageResult(page: MineruPage, imagePath: string, tier: string): Promise<OcrImageResult> {
    return buildMinerUPageResult(page, imagePath, tier);
  }

  #mineruExe(): string {
    // Without a detected program the plain command name is passed on.
    return this.#last?.mineruExe ?? MINERU_COMMAND;
  }

  stopMineruParseServer(): void {
    this.#parseServer.stop();
  }
}

function failure(errorCode: string, message: string) {
  // The literal false lets callers tell a failure from a success by ok alone, and read errorCode
  // only where it exists.
  return { ok: false as const, errorCode, message };
}

/** The three below are for callers that go on without an answer. */
export function resolveActiveOcrQualityPlan(
  service: Pick<OcrEngineService, 'resolveActiveQualityPlan'>,
): Promise<OcrQualityPlan | null> {
  // Null makes the dispatch leave the quality fields out of the results, and the reading itself
  // goes on.
  return service.resolveActiveQualityPlan().catch(() => null);
}

export function resolveActiveOcrCacheScope(
  service: Pick<OcrEngineService, 'resolveOcrCacheScope'>,
): Promise<OcrCacheScope | null> {
  return service.resolveOcrCacheScope().catch(() => null);
}

export async function resolveOcrCacheScopeSuffix(
  service: Pick<OcrEngineService, 'resolveOcrCacheScope'>,
): Promise<string> {
  // Callers always get a usable suffix: that of the resolved engine, or the default when resolving
  // failed.
  return (await resolveActiveOcrCacheScope(service))?.keySuffix ?? DEFAULT_OCR_CACHE_SCOPE;
}
