// Entries on their way into a rule set: from a workbook, or from the corrections made in one review.
import { normalizeRuleMatchText } from './rule-match-text.ts';
import type { RuleEntryV1, RuleKind } from './rule-set.ts';

const BETWEEN_TEXTS = /[\t\r\n\v\u2028\u2029]+/;
/** A spreadsheet program copies a cell of several lines with quotes around it. */
const HALF_QUOTES = /^"(?=[^"]*$)|(?<=^[^"]*)"$/g;

/** A column that was pasted, or the lines of one cell: each is a text of its own. */
export function listedTexts(written: string): string[] {
  const texts = written.split(BETWEEN_TEXTS);
  const parts = texts.length > 1 ? texts.map((text) => text.trim().replace(HALF_QUOTES, '')) : texts;
  return parts.map((text) => text.trim()).filter(normalizeRuleMatchText);
}

/** The other way round: a text that was found across a line end is one. */
export const asOneText = (text: string): string => text.split(BETWEEN_TEXTS).join(' ');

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
