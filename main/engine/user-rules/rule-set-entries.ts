// What the entries of a rule set may be, and how entries from elsewhere compare with them.

import { assertRuleSetV1 } from '#main/entities/user-rules/rule-set-record.ts';
import { type CodedError, codedError } from '#shared/errors.ts';
import type { Fields } from '#shared/unknown-values.ts';
import { normalizeRuleEntityType } from '#shared/user-rules/rule-entity-type.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import type { RuleEntryV1, RuleKind, RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import type {
  ImportError,
  ImportPreview,
  ImportRow,
  PromotionCandidate,
  PromotionPreview,
} from '#shared/user-rules/rule-transfer.ts';
import type { MemoryRecord } from './feedback-store.ts';

const MESSAGES = {
  RULESET_ID_INVALID: '黑白名单 ID 无效',
  RULESET_NOT_FOUND: '黑白名单不存在',
  RULESET_DATA_INVALID: '黑白名单版本无效',
  RULESET_ACTIVE_LOST: '无法确认正在使用的黑白名单，请打开黑白名单重新选择后再试',
  RULESET_NAME_REQUIRED: '请输入黑白名单名称',
  RULESET_PATTERN_REQUIRED: '规则文本不能为空',
  RULESET_DUPLICATE_ENTRY: '规则已存在',
  RULESET_ENTRY_CONFLICT: '同一文本、实体类型和匹配方式不能同时强制脱敏与强制跳过',
  RULESET_NAME_CONFLICT: '已有同名黑白名单',
  RULESET_READONLY: '系统预置黑白名单不可编辑',
  RULESET_REVISION_CONFLICT: '黑白名单已被更新，请重新载入或另存副本',
  RULESET_NOT_ACTIVATABLE: '系统预置黑白名单已停用',
};

export function ruleSetError(
  code: keyof typeof MESSAGES,
  details?: Fields,
  message = MESSAGES[code],
): CodedError {
  return codedError(code, message, { details });
}

/** Two entries with the same key speak about the same text: they repeat or contradict each other. */
function ruleEntryIdentityKey({
  entityType,
  pattern,
  matchMode,
}: Pick<RuleEntryV1, 'entityType' | 'pattern' | 'matchMode'>): string {
  return [normalizeRuleEntityType(entityType), normalizeRuleMatchText(pattern), matchMode].join('\0');
}

function exactTextKey(entityType: string, text: string): string {
  return ruleEntryIdentityKey({ entityType, pattern: text, matchMode: 'exact' });
}

/**
 * Rule sets can say more than this version supports: it applies every set to all documents and compares whole
 * texts. The record is changed to that form, then checked.
 */
export function validateRuleSet(ruleSet: RuleSetV1): void {
  const entries = Array.isArray(ruleSet.entries) ? ruleSet.entries.filter(Boolean) : [];
  ruleSet.description = '';
  ruleSet.applicability = { mode: 'all', materialRouteKeys: [] };
  for (const entry of entries) {
    entry.matchMode = 'exact';
    entry.entityType = normalizeRuleEntityType(entry.entityType);
  }
  assertRuleSetV1(ruleSet);
  if (!ruleSet.name.trim()) throw ruleSetError('RULESET_NAME_REQUIRED', { field: 'name' });

  const kinds = new Map<string, RuleKind>();
  for (const entry of ruleSet.entries) {
    const { id: entryId, kind } = entry;
    entry.pattern = entry.pattern.trim();
    entry.normalizedPattern = normalizeRuleMatchText(entry.pattern);
    if (!entry.normalizedPattern)
      throw ruleSetError('RULESET_PATTERN_REQUIRED', { entryId, field: 'pattern' });
    const key = ruleEntryIdentityKey(entry);
    const earlier = kinds.get(key);
    if (earlier) {
      throw ruleSetError(earlier === kind ? 'RULESET_DUPLICATE_ENTRY' : 'RULESET_ENTRY_CONFLICT', {
        entryId,
      });
    }
    kinds.set(key, kind);
  }
}

function isSupportedForm({ applicability, entries }: RuleSetV1): boolean {
  return (
    applicability.mode === 'all' &&
    entries.every(
      ({ matchMode, entityType, pattern, normalizedPattern }) =>
        matchMode === 'exact' &&
        entityType === normalizeRuleEntityType(entityType) &&
        normalizedPattern === normalizeRuleMatchText(pattern),
    )
  );
}

/** A set of an earlier version in the form of this one, or nothing when it has that form already. */
export function upgradeRuleSet(ruleSet: RuleSetV1, now: string): RuleSetV1 | undefined {
  if (isSupportedForm(ruleSet)) return undefined;
  const entries = new Map<string, RuleEntryV1>();
  for (const entry of ruleSet.entries) {
    const key = exactTextKey(entry.entityType, entry.pattern);
    const earlier = entries.get(key);
    // Entries that now speak about the same text can't both stay. Better a text too many is masked than one too few.
    if (!earlier || (earlier.kind === 'forceSkip' && entry.kind === 'forceDetect')) entries.set(key, entry);
  }
  const upgraded = { ...ruleSet, updatedAt: now, entries: [...entries.values()] };
  validateRuleSet(upgraded);
  return upgraded;
}

// The dictionary of earlier versions

export interface DictionaryConflict {
  entityType: string;
  normalizedPattern: string;
  keptKind: 'forceSkip';
  legacyIds: [string, string];
}

export function convertDictionary(
  dictionary: readonly MemoryRecord[],
  now: string,
): { entries: RuleEntryV1[]; conflicts: DictionaryConflict[] } {
  const entries = new Map<string, { entry: RuleEntryV1; dictionaryId: string }>();
  const conflicts: DictionaryConflict[] = [];
  for (const { id: dictionaryId, rule_type, entity_type, pattern, created_at } of dictionary) {
    const entityType = normalizeRuleEntityType(entity_type);
    const normalizedPattern = normalizeRuleMatchText(String(pattern ?? ''));
    // Such an entry never had an effect, and would make the whole set invalid.
    if (!entityType || !normalizedPattern) continue;
    const kind = rule_type === 'whitelist' ? 'forceDetect' : 'forceSkip';
    const id = `migration_${dictionaryId}`;
    const key = exactTextKey(entityType, pattern);
    const earlier = entries.get(key);
    if (!earlier) {
      const entry: RuleEntryV1 = {
        id,
        kind,
        pattern,
        normalizedPattern,
        entityType,
        matchMode: 'exact',
        enabled: true,
        source: 'migration',
        createdAt: created_at || now,
        updatedAt: now,
      };
      entries.set(key, { entry, dictionaryId });
    } else if (earlier.entry.kind !== kind) {
      const legacyIds: [string, string] = [earlier.dictionaryId, dictionaryId];
      conflicts.push({ entityType, normalizedPattern, keptKind: 'forceSkip', legacyIds });
      if (kind === 'forceSkip') {
        Object.assign(earlier.entry, { id, kind, pattern, updatedAt: now });
        earlier.dictionaryId = dictionaryId;
      }
    }
  }
  return { entries: [...entries.values()].map(({ entry }) => entry), conflicts };
}

// Entries that the user is about to take over from a workbook or from the corrections of a review

type ExistingEntries = Pick<RuleSetV1, 'entries'>;

function entriesByKey({ entries }: ExistingEntries): Map<string, RuleEntryV1> {
  return new Map(entries.map((entry) => [ruleEntryIdentityKey(entry), entry]));
}

/** Appends to the caller's list of errors. */
export function previewImport(
  ruleSet: ExistingEntries,
  filePath: string,
  rows: readonly ImportRow[],
  errors: ImportError[],
): ImportPreview {
  const present = entriesByKey(ruleSet);
  const kindsInFile = new Map<string, RuleKind>();
  const preview: ImportPreview = { filePath, cleanEntries: [], conflicts: [], errors };
  for (const imported of rows) {
    const { row, kind } = imported;
    const key = exactTextKey(imported.entityType, imported.pattern);
    const existing = present.get(key);
    const earlierKind = kindsInFile.get(key);
    if (existing) {
      preview.conflicts.push({
        imported,
        existing,
        kind: existing.kind === kind ? 'duplicate' : 'opposite',
      });
    } else if (earlierKind) {
      errors.push({ row, message: earlierKind === kind ? '文件内规则重复' : '文件内规则冲突' });
    } else preview.cleanEntries.push(imported);
    kindsInFile.set(key, kind);
  }
  return preview;
}

export function previewPromotion(
  ruleSet: ExistingEntries,
  candidates: readonly PromotionCandidate[],
): PromotionPreview {
  const present = entriesByKey(ruleSet);
  const preview: PromotionPreview = { accepted: [], duplicates: [], conflicts: [] };
  for (const candidate of candidates) {
    const text = candidate.normalizedPattern || candidate.pattern;
    const existing = present.get(exactTextKey(candidate.entityType, text));
    if (!existing) preview.accepted.push(candidate);
    else if (existing.kind === candidate.action) preview.duplicates.push(candidate);
    else preview.conflicts.push({ candidate, existing });
  }
  return preview;
}
