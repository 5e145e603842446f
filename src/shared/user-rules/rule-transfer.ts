// Entries on their way into a rule set: from a workbook, or from the corrections made in one review.
import type { RuleEntryV1, RuleKind } from './rule-set.ts';

export interface ImportRow {
  row: number;
  pattern: string;
  entityType: string;
  kind: RuleKind;
  matchMode: 'exact';
  enabled: boolean;
}

export interface ImportError {
  row: number;
  message: string;
}

export interface ImportPreview {
  filePath: string;
  cleanEntries: ImportRow[];
  conflicts: { imported: ImportRow; existing: RuleEntryV1; kind: 'duplicate' | 'opposite' }[];
  errors: ImportError[];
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
  conflicts: { candidate: PromotionCandidate; existing: RuleEntryV1 }[];
}
