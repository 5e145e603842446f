import type {
  OcrEngineCapabilities,
  OcrEngineResolution,
  OcrPackageView,
  OcrQualityPlan,
} from '#shared/ocr/engines.ts';
import type {
  OcrComponentProgress,
  OcrComponentView,
  OcrInstallAnswer,
  OcrUninstallAnswer,
} from './ocr-components.ts';

export interface OcrFailure {
  ok: false;
  errorCode: string;
  /** Chinese text for the user. */
  message?: string;
}

export type OcrAnswer<Fields> = ({ ok: true } & Fields) | OcrFailure;

export interface OcrResourceStatus {
  /** What the user chose: "auto", "low", "standard" or "high". */
  setting: string;
  /** What holds on this machine. */
  tier: string;
  resolvedFrom: {
    tier: string;
    basis: string;
    at: string;
    facts: { totalMemBytes: number; cores: number; freeDiskBytes?: number };
    demotedByDisk?: boolean;
    envVar?: string;
  };
  minimum: { ok: boolean; reasonCode?: string; message?: string };
  gate: { mode: 'full' | 'text-layer-only'; reasonCode?: string; message?: string };
  params: { processThreads: number; batchConcurrency: number; highAccuracyModel: boolean };
  extensionPackages: readonly OcrPackageView[];
}

export interface OcrEngineStatus {
  setting: string;
  effective: string;
  resolution: OcrEngineResolution;
  capabilities: OcrEngineCapabilities;
}

export interface OcrEngineFallback {
  from: string;
  to: string;
  reason: string;
  at: string;
}

export interface OcrQualityTierStatus {
  setting: string;
  effective: string;
  basis: string;
  /** The environment variable that overrides the user's choice. */
  envVar?: string;
  plan: OcrQualityPlan;
  capabilities: OcrEngineCapabilities;
}

/** Where the optional components are installed. */
export interface OcrComponentRootView {
  root: string;
  defaultRoot: string;
  isDefault: boolean;
  basis: 'env-override' | 'manual' | 'default';
  /** The environment variable that overrides the user's choice. */
  envVar?: string;
}

export interface OcrAvailability {
  available: boolean;
  diagnosticSummary?: string;
}

export interface OcrDiagnostic {
  filePath: string;
  summary: string;
}

export interface OcrDaemonStatus {
  state: 'ready' | 'initializing' | 'unavailable';
  startupElapsedMs?: number;
}

/** The arguments are what the page sends, not what it should send: the services check them. */
export interface OcrRequests {
  'ocr:health-check'(): OcrAvailability;
  'ocr:collect-diagnostic'(
    reason?: unknown,
  ): ({ success: true } & OcrDiagnostic) | { success: false; error: string };
  'ocr:daemon-status'(): OcrDaemonStatus;
  'ocr:daemon-warmup'(): OcrDaemonStatus;
  'ocr:engine:get'(): OcrAnswer<{
    status: OcrEngineStatus;
    recentEngineFallbacks: readonly OcrEngineFallback[];
  }>;
  'ocr:engine:set'(engine: unknown): OcrAnswer<{ status: OcrEngineStatus }>;
  'ocr:engine:detect'(force?: unknown): OcrAnswer<{ capabilities: OcrEngineCapabilities }>;
  'ocr:quality:get'(): OcrAnswer<{ status: OcrQualityTierStatus }>;
  'ocr:quality:set'(tier: unknown): OcrAnswer<{ status: OcrQualityTierStatus }>;
  'ocr:engine-override:get'(): OcrAnswer<{ value: string }>;
  'ocr:engine-override:set'(value: unknown): OcrAnswer<object>;
  'ocr:component:list'(): OcrAnswer<{ components: OcrComponentView[] }>;
  'ocr:component:download'(id: unknown): OcrInstallAnswer;
  'ocr:component:cancel'(id: unknown): OcrAnswer<{ id: string }>;
  'ocr:component:import-offline'(packagePath: unknown): OcrInstallAnswer;
  'ocr:component:uninstall'(id: unknown): OcrUninstallAnswer;
  'ocr:component:root:get'(): OcrAnswer<{ view: OcrComponentRootView }>;
  'ocr:component:root:choose'(): OcrAnswer<{ view: OcrComponentRootView }>;
  'ocr:component:root:reset'(): OcrAnswer<{ view: OcrComponentRootView }>;
  'ocr:resource-status'(): OcrAnswer<{ status: OcrResourceStatus }>;
  'ocr:set-resource-tier'(tier: unknown): OcrAnswer<{ status: OcrResourceStatus }>;
  'ocr:extension-package-transition'(
    packageId: unknown,
    event: unknown,
  ): OcrAnswer<{ id: string; state: string; updatedAt: string }>;
}

export interface OcrEvents {
  'ocr:component:progress': { id: string } & OcrComponentProgress;
}
