import type { Envelope } from './envelope.ts';

export type ExportMode =
  'default_star' | 'full_star' | 'default_pseudonym' | 'custom_pseudonym' | 'selective_pseudonym';
export type VisualExportMode = Exclude<ExportMode, 'full_star'>;
export type MaskStyle = 'black' | 'white' | 'purple' | 'lightGray';
export type PseudonymTypeAction =
  'mask' | 'pseudonym' | 'partial_star' | 'full_star' | 'amount_range' | 'amount_fuzz' | 'amount_fuzz_fine';

export interface AmountDisplayRecord {
  starChar?: '*' | '#' | '●' | '■';
  starLength?: number;
  rangeSeparator?: '～' | '~' | '至' | '—' | '-';
  rangeMarker?: string;
  approxPrefix?: string;
  significantDigits?: 1 | 2;
  thousandsGroup?: boolean;
}

export interface ProfilePseudonymSettings {
  amountDisplay?: AmountDisplayRecord;
  roleAlias?: {
    enabled: boolean;
    defaultStyle?: 'role_token' | 'de_surname' | 'keep_surname';
    numbering?: 'cn' | 'heavenly' | 'digit';
    tokenMode?: 'role_pseudonym' | 'plain_code';
  };
  amountTier?: { mode: 'code' | 'semantic' };
}

export interface DesensitizationProfileRecord {
  schemaVersion: 1;
  id: string;
  name: string;
  description: string;
  source: 'system' | 'user';
  readonly: boolean;
  createdAt: string;
  updatedAt: string;
  enabledEntityTypeIds: string[];
  certNoPreferenceRecorded?: boolean;
  pseudonymTypeActions?: Record<string, PseudonymTypeAction>;
  pseudonym?: ProfilePseudonymSettings;
  orgExemption?: { judicial?: boolean; government?: boolean; financial?: boolean; institution?: boolean };
  taskScenario?: { scenario: 'general' | 'civil_lawsuit' | 'economic_criminal'; defaultTemplate: string };
  visual?: { detectQrCode: boolean };
  docx: {
    defaultMode: ExportMode;
    removeHeaderFooter: boolean;
    removeImages: boolean;
    commentHandlingMode: 'remove' | 'anonymize' | 'keep';
    exportMarkdown: boolean;
  };
  pdf: {
    defaultMode: VisualExportMode;
    maskStyle: MaskStyle;
    exportPdfAsDocx: boolean;
    exportMarkdown: boolean;
  };
  image: { defaultMode: VisualExportMode; maskStyle: MaskStyle; exportMarkdown: boolean };
  markdown?: { defaultMode: ExportMode };
  excel?: {
    defaultMode: ExportMode;
    outputFormat: 'xlsx' | 'md' | 'both' | 'values';
    recognizeAmounts: boolean;
  };
  pseudonymTemplate?: { kind: 'standard' } | { kind: 'party_slots'; slots: { id: string; label: string }[] };
  batch: {
    docxDefaultMode: ExportMode;
    markdownDefaultMode?: ExportMode;
    pdfDefaultMode: VisualExportMode;
    imageDefaultMode: VisualExportMode;
    exportMarkdownByKind: { docx: boolean; pdf: boolean; image: boolean };
    pseudonymTableNameTemplates: { singleDocument: string; unifiedBatch: string; independentBatch: string };
  };
}

export interface ProfileSummary {
  id: string;
  name: string;
  description: string;
  source: DesensitizationProfileRecord['source'];
  readonly: boolean;
  enabledEntityTypeCount: number;
  docxDefaultMode: ExportMode;
  pdfDefaultMode: VisualExportMode;
  imageDefaultMode: VisualExportMode;
  templateKind: 'standard';
  updatedAt: string;
}

export interface ProfilePreferences {
  schemaVersion: 1;
  defaultProfileId: string;
  /** The page's export state by document kind; the store keeps it as it comes. */
  lastSuccessfulExportByKind: Record<string, unknown>;
  updatedAt: string;
}

export interface ProfileRequests {
  'profile:list'(): Envelope<{ items: ProfileSummary[]; preferences: ProfilePreferences }>;
  'profile:get'(request: { id: string }): Envelope<DesensitizationProfileRecord>;
  'profile:create'(request: {
    name: string;
    description?: string;
    baseProfileId?: string;
    profile?: Partial<DesensitizationProfileRecord>;
  }): Envelope<DesensitizationProfileRecord>;
  'profile:update'(request: {
    profile: DesensitizationProfileRecord;
  }): Envelope<DesensitizationProfileRecord>;
  'profile:duplicate'(request: { id: string; name?: string }): Envelope<DesensitizationProfileRecord>;
  'profile:delete'(request: { id: string }): Envelope<null>;
  'preference:set-default-profile'(request: { id: string }): Envelope<ProfilePreferences>;
  'preference:record-successful-export'(request: {
    kind: string;
    state: unknown;
  }): Envelope<ProfilePreferences>;
}
