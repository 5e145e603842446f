// Owns the file of this machine's OCR settings. Every operation reads it anew and without waiting, so that no two
// changes can interleave.
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { OcrAnswer, OcrComponentRootView, OcrFailure, OcrResourceStatus } from '#bridge/contract/ocr.ts';
import { replaceFileAtomicallySync } from '#main/base/atomic-file.ts';
import { asDataFolderError } from '#main/base/data-folder.ts';
import type { Environment } from '#platform/environment.ts';
import { messageOf } from '#shared/errors.ts';
import type {
  OcrEngineId,
  OcrEngineOverride,
  OcrInstalledComponent,
  OcrPackageState,
  OcrPackageView,
  OcrQualityTier,
} from '#shared/ocr/engines.ts';
import { isOneOf, trimmedTextOf } from '#shared/unknown-values.ts';
import {
  type ComponentRootCheck,
  checkOcrMinimumResources,
  collectOcrResourceFacts,
  evaluateOcrResourceGate,
  isAbsoluteSettingPath,
  measureFreeDisk,
  ocrRuntimeParamsForTier,
  resolveOcrResourceTier,
  validateComponentRootFacts,
} from '../engines/resource-tiers.ts';
import { findOcrCatalogEntry, OCR_COMPONENT_CATALOG } from './catalog.ts';
import { requiredComponentBytes } from './download-manifest.ts';
import {
  type OcrMachineSettings,
  type OcrSettings,
  type OcrTierSetting,
  repairMachineSettings,
  TIER_SETTINGS,
} from './machine-settings.ts';

const SETTINGS_FILE = 'machine-app-settings.json';
const ROOT_VARIABLE = 'MVK_OCR_COMPONENT_ROOT';
const PROBE_FILE = '.morvek-component-root-probe';

const TRANSITIONS: readonly [from: OcrPackageState, event: string, to: OcrPackageState][] = [
  ['not_installed', 'start-install', 'installing'],
  ['installing', 'install-succeeded', 'installed'],
  ['installing', 'install-failed', 'failed'],
  ['installed', 'uninstall', 'not_installed'],
  ['failed', 'start-install', 'installing'],
];

export type OcrPackageChange = OcrAnswer<{ id: string; state: OcrPackageState; updatedAt: string }>;

export interface RootCandidateOptions {
  platform?: string;
  arch?: string;
  /** Throws when the folder can't be written. */
  writeProbe?: (folder: string) => void;
  freeSpace?: (folder: string) => number | undefined;
}

export class OcrResourceService {
  readonly #file: string;

  constructor(userDataPath: string) {
    this.#file = join(userDataPath, SETTINGS_FILE);
  }

  readSettings(): OcrMachineSettings {
    try {
      return repairMachineSettings(JSON.parse(readFileSync(this.#file, 'utf8')));
    } catch {
      return repairMachineSettings(undefined);
    }
  }

  writeSettings(document: OcrMachineSettings): void {
    const folder = dirname(this.#file);
    try {
      mkdirSync(folder, { recursive: true });
      replaceFileAtomicallySync(this.#file, JSON.stringify(document, null, 2));
    } catch (error) {
      throw asDataFolderError(error, folder);
    }
  }

  getStatus(env: Environment = {}): OcrResourceStatus {
    const document = this.readSettings();
    const { tier: setting, extensionPackages } = document.machine.application.ocr;
    const resolvedFrom = resolveTierNow(setting, env);
    return {
      setting,
      tier: resolvedFrom.tier,
      resolvedFrom,
      minimum: checkOcrMinimumResources(resolvedFrom.facts),
      gate: evaluateOcrResourceGate(resolvedFrom.facts),
      params: ocrRuntimeParamsForTier(resolvedFrom.tier, extensionPackages),
      extensionPackages: this.extensionPackageViews(document),
    };
  }

  getPersistedTierSetting(): OcrTierSetting {
    return this.#read().tier;
  }

  setTierSetting(tier: unknown, env: Environment = {}): OcrAnswer<{ status: OcrResourceStatus }> {
    if (!isOneOf(tier, TIER_SETTINGS)) {
      const message = `非法资源档位设置：${JSON.stringify(tier)}（合法值 auto/low/standard/high）`;
      return { ok: false, errorCode: 'OCR_TIER_INVALID', message };
    }
    this.#store({ tier, tierResolvedFrom: resolveTierNow(tier, env) });
    return { ok: true, status: this.getStatus(env) };
  }

  getEngineSetting(): OcrEngineId {
    return this.#read().engine;
  }

  persistEngineSetting(engine: OcrEngineId): void {
    this.#store({ engine });
  }

  getQualityTierSetting(): OcrQualityTier | undefined {
    return this.#read().qualityTier;
  }

  persistQualityTierSetting(qualityTier: OcrQualityTier): void {
    this.#store({ qualityTier });
  }

  getEngineOverrideSetting(): OcrEngineOverride | undefined {
    return this.#read().engineOverride;
  }

  persistEngineOverrideSetting(engineOverride: OcrEngineOverride): void {
    this.#store({ engineOverride });
  }

  getMineruExePathSetting(): string | undefined {
    return this.#read().mineruExePath;
  }

  persistMineruExePathSetting(path?: string | null): void {
    this.#store({ mineruExePath: trimmedTextOf(path) || undefined });
  }

  extensionPackageViews(document: OcrMachineSettings): OcrPackageView[] {
    return OCR_COMPONENT_CATALOG.filter(({ kind }) => kind === 'extension').map((entry) => ({
      ...entry,
      state: 'not_installed',
      updatedAt: null,
      ...document.machine.application.ocr.extensionPackages[entry.id],
    }));
  }

  transitionExtensionPackage(id: unknown, event: unknown): OcrPackageChange {
    if (typeof id !== 'string' || typeof event !== 'string') {
      return { ok: false, errorCode: 'OCR_PKG_UNKNOWN', message: '扩展包 id 与事件必须为字符串' };
    }
    const refusal = refuseUnlessExtension(id);
    if (refusal) return refusal;
    const { extensionPackages } = this.#read();
    const { state: current = 'not_installed', error } = extensionPackages[id] ?? {};
    const state = TRANSITIONS.find(([from, on]) => from === current && on === event)?.[2];
    if (!state) {
      const message = `扩展包状态机拒绝跃迁：${current} 状态不接受事件 ${event}`;
      return { ok: false, errorCode: 'OCR_PKG_ILLEGAL_TRANSITION', message };
    }
    const updatedAt = new Date().toISOString();
    const record = { state, updatedAt, error: state === 'failed' ? error : undefined };
    this.#store({ extensionPackages: { ...extensionPackages, [id]: record } });
    return { ok: true, id, state, updatedAt };
  }

  /** Past the state machine: for a component whose folder was removed while its record said something else. */
  reconcileUninstalledExtensionPackage(id: unknown): OcrPackageChange {
    if (typeof id !== 'string') {
      return { ok: false, errorCode: 'OCR_PKG_UNKNOWN', message: '扩展包 id 必须为字符串' };
    }
    const refusal = refuseUnlessExtension(id);
    if (refusal) return refusal;
    const { extensionPackages, installed } = this.#read();
    const record = { state: 'not_installed', updatedAt: new Date().toISOString() } as const;
    this.#store({
      extensionPackages: { ...extensionPackages, [id]: record },
      installed: { ...installed, [id]: undefined },
    });
    return { ok: true, id, ...record };
  }

  /** For callers outside the application. */
  getInstalledComponents(): OcrSettings['installed'] {
    return this.#read().installed;
  }

  recordInstalledComponent(id: string, record: OcrInstalledComponent): void {
    this.#store({ installed: { ...this.#read().installed, [id]: record } });
  }

  clearInstalledComponent(id: string): void {
    this.#store({ installed: { ...this.#read().installed, [id]: undefined } });
  }

  getComponentRootView(defaultRoot: string, env: Environment = {}): OcrComponentRootView {
    const forced = trimmedTextOf(env[ROOT_VARIABLE]);
    if (forced) {
      return { root: forced, defaultRoot, isDefault: false, basis: 'env-override', envVar: ROOT_VARIABLE };
    }
    const chosen = this.getPersistedComponentRootSetting();
    if (chosen) return { root: chosen, defaultRoot, isDefault: false, basis: 'manual' };
    return { root: defaultRoot, defaultRoot, isDefault: true, basis: 'default' };
  }

  getPersistedComponentRootSetting(): string | undefined {
    return this.#read().componentRoot;
  }

  persistComponentRootSetting(path?: string | null): void {
    this.#store({ componentRoot: trimmedTextOf(path) || undefined });
  }

  validateComponentRootCandidate(path: string, options: RootCandidateOptions = {}): ComponentRootCheck {
    const { platform = process.platform, arch = process.arch } = options;
    const { writeProbe = probeWriting, freeSpace = measureFreeDisk } = options;
    const requiredBytes = requiredComponentBytes(platform, arch);
    let writeError: string | undefined;
    try {
      // A relative path is refused below, and must not make a folder first.
      if (isAbsoluteSettingPath(path)) writeProbe(path);
    } catch (error) {
      writeError = messageOf(error);
    }
    const writable = writeError === undefined;
    return validateComponentRootFacts(path, {
      writable,
      writeError,
      freeBytes: freeSpace(path),
      requiredBytes,
    });
  }

  #read(): OcrSettings {
    return this.readSettings().machine.application.ocr;
  }

  /** What is undefined leaves the file. */
  #store(changes: Partial<OcrSettings>): void {
    const document = this.readSettings();
    Object.assign(document.machine.application.ocr, changes);
    this.writeSettings(document);
  }
}

function resolveTierNow(setting: OcrTierSetting, env: Environment) {
  return { ...resolveOcrResourceTier(setting, collectOcrResourceFacts(), env), at: new Date().toISOString() };
}

function refuseUnlessExtension(id: string): OcrFailure | undefined {
  const entry = findOcrCatalogEntry(id);
  if (!entry) return { ok: false, errorCode: 'OCR_PKG_UNKNOWN', message: `扩展包不在清单内：${id}` };
  if (entry.kind === 'extension') return undefined;
  const message = `资产 ${id} 为内置（builtin），不参与安装状态机`;
  return { ok: false, errorCode: 'OCR_PKG_NOT_EXTENSION', message };
}

function probeWriting(folder: string): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, PROBE_FILE), 'probe');
  rmSync(join(folder, PROBE_FILE));
}
