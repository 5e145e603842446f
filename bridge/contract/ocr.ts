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
  resolvedFrom: { basis: string; demotedByDisk?: boolean };
  minimum: { ok: boolean; reasonCode?: string };
  extensionPackages: readonly unknown[];
}

export interface OcrEngineStatus {
  setting: string;
  effective: string;
  resolution: unknown;
  capabilities: unknown;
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
  plan: unknown;
  capabilities: unknown;
}

/** Where the optional components are installed. */
export interface OcrComponentRootView {
  root: string;
  defaultRoot: string;
  isDefault: boolean;
  basis: 'env-override' | 'manual' | 'default';
  /** The environment variable that overrides the user's choice. */
  envVar: string;
}

/** The arguments are what the page sends, not what it should send: the services check them. */
export interface OcrRequests {
  'ocr:health-check'(): unknown;
  'ocr:collect-diagnostic'(request: unknown): unknown;
  'ocr:daemon-status'(): unknown;
  'ocr:daemon-warmup'(): unknown;
  'ocr:engine:get'(): OcrAnswer<{
    status: OcrEngineStatus;
    recentEngineFallbacks: readonly OcrEngineFallback[];
  }>;
  'ocr:engine:set'(engine: unknown): OcrAnswer<{ status: OcrEngineStatus }>;
  'ocr:engine:detect'(force?: unknown): OcrAnswer<{ capabilities: unknown }>;
  'ocr:quality:get'(): OcrAnswer<{ status: OcrQualityTierStatus }>;
  'ocr:quality:set'(tier: unknown): OcrAnswer<{ status: OcrQualityTierStatus }>;
  'ocr:engine-override:get'(): OcrAnswer<{ value: string }>;
  'ocr:engine-override:set'(value: unknown): OcrAnswer<object>;
  'ocr:component:list'(): OcrAnswer<{ components: readonly unknown[] }>;
  'ocr:component:download'(id: unknown): OcrAnswer<object>;
  'ocr:component:cancel'(id: unknown): OcrAnswer<object>;
  'ocr:component:import-offline'(packagePath: unknown): OcrAnswer<object>;
  'ocr:component:uninstall'(id: unknown): OcrAnswer<object>;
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
  /** Beside the component's id every field of its progress record. */
  'ocr:component:progress': { id: string } & Record<string, unknown>;
}
