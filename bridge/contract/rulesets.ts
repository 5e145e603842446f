import type { Envelope } from './envelope.ts';

export type RuleKind = 'forceDetect' | 'forceSkip';

export interface RuleEntryRecord {
  id: string;
  kind: RuleKind;
  pattern: string;
  normalizedPattern: string;
  entityType: string;
  matchMode: 'exact' | 'contains';
  enabled: boolean;
  source: 'manual' | 'reviewSuggestion' | 'promotedFromWorkspace' | 'excelImport' | 'migration';
  originWorkspaceId?: string;
  createdAt: string;
  updatedAt: string;
}

export interface RuleSetApplicability {
  mode: 'all' | 'materialTypes';
  materialRouteKeys: string[];
}

export interface RuleSetRecord {
  id: string;
  schemaVersion: 1;
  name: string;
  description: string;
  source: 'system' | 'user' | 'migrated';
  readonly: boolean;
  applicability: RuleSetApplicability;
  createdAt: string;
  updatedAt: string;
  entries: RuleEntryRecord[];
}

export interface StoredRuleSet {
  ruleSet: RuleSetRecord;
  revision: number;
}

export interface RuleSetSummary {
  id: string;
  name: string;
  description: string;
  source: RuleSetRecord['source'];
  readonly: boolean;
  applicability: RuleSetApplicability;
  enabledForceDetectCount: number;
  enabledForceSkipCount: number;
  totalCount: number;
  updatedAt: string;
  revision: number;
}

export interface ImportedRuleRow {
  row: number;
  pattern: string;
  entityType: string;
  kind: RuleKind;
  matchMode: 'exact';
  enabled: boolean;
}

export interface RuleImportPreview {
  filePath: string;
  cleanEntries: ImportedRuleRow[];
  conflicts: { imported: ImportedRuleRow; existing: RuleEntryRecord; kind: 'duplicate' | 'opposite' }[];
  errors: { row: number; message: string }[];
}

export interface PromotionCandidate {
  id: string;
  action: RuleKind;
  pattern: string;
  normalizedPattern: string;
  entityType: string;
  riskLevel: string;
}

export interface PromotionPreview {
  accepted: PromotionCandidate[];
  duplicates: PromotionCandidate[];
  conflicts: { candidate: PromotionCandidate; existing: RuleEntryRecord }[];
}

export interface RuleSetRequests {
  'ruleset:list'(): Envelope<{ items: RuleSetSummary[]; activeRuleSetId: string | null }>;
  'ruleset:get'(request: { id: string }): Envelope<StoredRuleSet>;
  'ruleset:create'(request: {
    name: string;
    description?: string;
    applicability?: RuleSetApplicability;
  }): Envelope<StoredRuleSet>;
  /** The revision is the one that the caller last read; another one on disk refuses the write. */
  'ruleset:update'(request: StoredRuleSet): Envelope<StoredRuleSet>;
  'ruleset:delete'(request: { id: string }): Envelope<null>;
  'ruleset:set-active'(request: { id: string | null }): Envelope<{ activeRuleSetId: string | null }>;
  'ruleset:import-excel'(request: { id: string }): Envelope<RuleImportPreview | null>;
  'ruleset:export-excel'(request: { id: string }): Envelope<{ filePath: string } | null>;
  'ruleset:download-excel-template'(): Envelope<{ filePath: string } | null>;
  'ruleset:preview-workspace-promotion'(request: {
    id: string;
    corrections: PromotionCandidate[];
  }): Envelope<PromotionPreview>;
}
