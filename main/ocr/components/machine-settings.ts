// The stored settings of this machine's text recognition. A damaged file is repaired field by field.

import {
  DEFAULT_OCR_ENGINE,
  isOcrEngineId,
  OCR_ENGINE_OVERRIDES,
  OCR_QUALITY_TIERS,
} from '#shared/ocr/engine-choice.ts';
import type {
  OcrEngineId,
  OcrEngineOverride,
  OcrInstalledComponent,
  OcrPackageState,
  OcrQualityTier,
} from '#shared/ocr/engines.ts';
import {
  fieldsOf,
  isFiniteNumber,
  isOneOf,
  numberOf,
  textOf,
  trimmedTextOf,
} from '#shared/unknown-values.ts';
import {
  isAbsoluteSettingPath,
  type OcrResourceTierResolution,
  RESOURCE_TIER_VARIABLE,
  RESOURCE_TIERS,
} from '../engines/resource-tiers.ts';

export const TIER_SETTINGS = ['auto', ...RESOURCE_TIERS] as const;
const TIER_BASES = ['manual', 'auto-hardware', 'env-override'] as const;
const PACKAGE_STATES = ['not_installed', 'installing', 'installed', 'failed'] as const;

export type OcrTierSetting = (typeof TIER_SETTINGS)[number];

interface OcrPackageRecord {
  state: OcrPackageState;
  updatedAt: string;
  error?: string;
}

export interface OcrSettings {
  tier: OcrTierSetting;
  tierResolvedFrom: (OcrResourceTierResolution & { at: string }) | null;
  extensionPackages: Record<string, OcrPackageRecord | undefined>;
  installed: Record<string, OcrInstalledComponent | undefined>;
  engine: OcrEngineId;
  qualityTier?: OcrQualityTier;
  engineOverride?: OcrEngineOverride;
  componentRoot?: string;
  mineruExePath?: string;
}

export interface OcrMachineSettings {
  schemaVersion: 1;
  machine: { application: { ocr: OcrSettings } };
}

export function repairMachineSettings(stored: unknown): OcrMachineSettings {
  const found = fieldsOf(fieldsOf(fieldsOf(fieldsOf(stored).machine).application).ocr);
  const { tier, engine, qualityTier, engineOverride } = found;
  const componentRoot = trimmedTextOf(found.componentRoot);
  const mineruExePath = trimmedTextOf(found.mineruExePath);
  const ocr: OcrSettings = {
    tier: isOneOf(tier, TIER_SETTINGS) ? tier : 'auto',
    tierResolvedFrom: readResolution(found.tierResolvedFrom),
    extensionPackages: readMap(found.extensionPackages, readPackageRecord),
    installed: readMap(found.installed, readInstalledRecord),
    engine: isOcrEngineId(engine) ? engine : DEFAULT_OCR_ENGINE,
    ...(isOneOf(qualityTier, OCR_QUALITY_TIERS) && { qualityTier }),
    ...(isOneOf(engineOverride, OCR_ENGINE_OVERRIDES) && { engineOverride }),
    ...(isAbsoluteSettingPath(componentRoot) && { componentRoot }),
    ...(isAbsoluteSettingPath(mineruExePath) && { mineruExePath }),
  };
  return { schemaVersion: 1, machine: { application: { ocr } } };
}

function readResolution(stored: unknown): OcrSettings['tierResolvedFrom'] {
  const { tier, basis, at, facts: storedFacts, demotedByDisk, envVar } = fieldsOf(stored);
  if (!isOneOf(tier, RESOURCE_TIERS) || !isOneOf(basis, TIER_BASES) || typeof at !== 'string') return null;
  const { totalMemBytes, cores, freeDiskBytes, isSSD } = fieldsOf(storedFacts);
  const facts = {
    totalMemBytes: numberOf(totalMemBytes),
    cores: numberOf(cores),
    ...(isFiniteNumber(freeDiskBytes) && { freeDiskBytes }),
    ...(isSSD === true && { isSSD }),
  };
  return {
    tier,
    basis,
    facts,
    at,
    ...(demotedByDisk === true && { demotedByDisk }),
    ...(envVar === RESOURCE_TIER_VARIABLE && { envVar }),
  };
}

function readMap<Item>(stored: unknown, read: (value: unknown) => Item | undefined) {
  const entries = Object.entries(fieldsOf(stored)).map(([id, value]) => [id, read(value)] as const);
  return Object.fromEntries(entries.filter(([, item]) => item));
}

function readPackageRecord(stored: unknown): OcrPackageRecord | undefined {
  const { state, updatedAt, error } = fieldsOf(stored);
  if (!isOneOf(state, PACKAGE_STATES)) return undefined;
  return { state, updatedAt: textOf(updatedAt), ...(typeof error === 'string' && { error }) };
}

function readInstalledRecord(stored: unknown): OcrInstalledComponent | undefined {
  const { version, sha256, installedAt } = fieldsOf(stored);
  const isWhole =
    typeof version === 'string' && typeof sha256 === 'string' && typeof installedAt === 'string';
  return isWhole ? { version, sha256, installedAt } : undefined;
}
