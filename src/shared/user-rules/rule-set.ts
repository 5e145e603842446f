/** The routes of documents that a rule set can be limited to. */
export const MATERIAL_ROUTE_KEYS = [
  'judgment',
  'pleading',
  'contract',
  'disclosure',
  'official_letter',
  'screenshot',
  'general',
] as const;
export type MaterialRouteKey = (typeof MATERIAL_ROUTE_KEYS)[number];

export const RULE_SET_SOURCES = ['system', 'user', 'migrated'] as const;
export const APPLICABILITY_MODES = ['all', 'materialTypes'] as const;
export const ENTRY_KINDS = ['forceDetect', 'forceSkip'] as const;
export const MATCH_MODES = ['exact', 'contains'] as const;
export const ENTRY_SOURCES = [
  'manual',
  'reviewSuggestion',
  'promotedFromWorkspace',
  'excelImport',
  'migration',
] as const;

export type RuleKind = (typeof ENTRY_KINDS)[number];

export interface RuleEntryV1 {
  id: string;
  /** forceDetect: always mask the text; forceSkip: never mask it. */
  kind: RuleKind;
  /** As the user typed it. */
  pattern: string;
  /** `normalizeRuleMatchText` of the pattern. */
  normalizedPattern: string;
  entityType: string;
  matchMode: (typeof MATCH_MODES)[number];
  enabled: boolean;
  source: (typeof ENTRY_SOURCES)[number];
  originWorkspaceId?: string;
  createdAt: string;
  updatedAt: string;
}

/** A named black and white list. */
export interface RuleSetV1 {
  id: string;
  schemaVersion: 1;
  name: string;
  description: string;
  source: (typeof RULE_SET_SOURCES)[number];
  readonly: boolean;
  applicability: { mode: (typeof APPLICABILITY_MODES)[number]; materialRouteKeys: MaterialRouteKey[] };
  createdAt: string;
  updatedAt: string;
  entries: RuleEntryV1[];
}

export interface StoredRuleSet {
  ruleSet: RuleSetV1;
  /** Raised by every write. */
  revision: number;
}

export interface RuleSetSummary
  extends Pick<
    RuleSetV1,
    'id' | 'name' | 'description' | 'source' | 'readonly' | 'applicability' | 'updatedAt'
  > {
  enabledForceDetectCount: number;
  enabledForceSkipCount: number;
  totalCount: number;
  revision: number;
}

export interface RuleSetList {
  items: RuleSetSummary[];
  activeRuleSetId: string | null;
  /** Of the list that should be active and can't be read. Empty when not even its name is known. */
  unreadableActiveName?: string;
}

/** What the user decided about one text while reviewing one document. */
export interface WorkspaceCorrection {
  id?: string | number;
  kind: RuleKind;
  pattern: string;
  entityType: string;
  matchMode: string;
  enabled?: boolean;
}
