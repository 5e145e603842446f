// What the settings of the text recognition show: the engines that this machine can run, and its resources.

export type OcrEngineId = 'cpu_paddle' | 'gpu_paddle' | 'mineru' | 'rapidocr_torch' | 'glm_ocr';
export type OcrEngineOverride = 'auto' | 'cpu_paddle' | 'mineru' | 'glm_ocr';
export type OcrQualityTier = 'fast' | 'high';
export type OcrQualityTierBasis = 'env-override' | 'persisted' | 'migrated-from-engine' | 'default';

export interface CudaSnapshot {
  present: boolean;
  driverVersion?: string;
  cudaVersion?: string;
  vramBytes?: number;
  gpuCount?: number;
  /** Counted from 1. */
  selectedGpuIndex?: number;
  error?: string;
}

interface GpuComponentCapability {
  installed: boolean;
  version?: string;
  sha256Verified?: boolean;
  minCudaVersion?: string;
  error?: string;
}

export interface MineruCapability {
  present: boolean;
  version?: string;
  source?: 'env' | 'setting' | 'cli' | 'path';
  error?: string;
  specifiedPathInvalid?: true;
}

export interface TorchProbe {
  available: boolean;
  version?: string;
  cudaAvailable?: boolean;
  gpuName?: string;
  error?: string;
}

export interface TorchComponentCapability {
  componentInstalled: boolean;
  componentVersion?: string;
  torchBuild?: string;
  torch?: TorchProbe;
  error?: string;
}

export interface OcrEngineCapabilities {
  detectedAt: string;
  cpu: { available: true };
  gpu: { cuda: CudaSnapshot; component: GpuComponentCapability };
  mineru: MineruCapability;
  rapidocr: TorchComponentCapability;
  glm: TorchComponentCapability;
}

export interface OcrEngineResolution {
  /** The one that will run. */
  engine: OcrEngineId;
  requested?: OcrEngineId;
  /** The one that was asked for, when the built-in engine runs in its place. */
  correctedFrom?: OcrEngineId;
  reasonCode?: string;
  message?: string;
}

export interface OcrUnavailableReason {
  engine: OcrEngineId;
  reasonCode?: string;
  message?: string;
}

export interface OcrQualityPlan {
  tier: OcrQualityTier;
  /** In order of preference. */
  engineChain: OcrEngineId[];
  engine: OcrEngineId | null;
  /** At which pages are rendered for recognition. */
  dpi: number;
  layout: boolean;
  tableUpscale: boolean;
  unavailableReasons: OcrUnavailableReason[];
}

export type OcrPackageState = 'not_installed' | 'installing' | 'installed' | 'failed';

export interface OcrCatalogEntry {
  id: string;
  displayName: string;
  kind: 'builtin' | 'extension';
  /** On the disk, once installed. */
  sizeBytes: number;
  platforms: readonly string[];
  applicableTiers: readonly ('low' | 'standard' | 'high')[];
  description: string;
}

export interface OcrPackageView extends OcrCatalogEntry {
  state: OcrPackageState;
  updatedAt: string | null;
  error?: string;
}

export interface OcrInstalledComponent {
  version: string;
  /** Of the package, or of the written manifest after an online install. */
  sha256: string;
  installedAt: string;
}
