// Entries on their way into a rule set: typed, read from a workbook, or taken over from a review.
import { pageId } from '#renderer/shell/page-id.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import type { RuleEntryV1, RuleKind } from '#shared/user-rules/rule-set.ts';
import type { ImportError, ImportPreview, ImportRow } from '#shared/user-rules/rule-transfer.ts';
import type { StoredCorrection, WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';

/**
 * `enabled` may be left out and then counts as true.
 */
type EntrySeed = Pick<RuleEntryV1, 'kind' | 'pattern' | 'entityType'> & { enabled?: boolean };

export const KIND_LABELS: Record<RuleKind, string> = {
  forceDetect: '黑名单（强制脱敏）',
  forceSkip: '白名单（强制跳过）',
};

/** Two entries with one key are refused by the back end. */
export function ruleKeyOf({ entityType, pattern }: Pick<RuleEntryV1, 'entityType' | 'pattern'>): string {
  // The kind is not part of the key, so one pattern can't stand on both lists. The null character
  // keeps type and pattern apart, so that two different pairs don't run together into one text.
  return `${normalizeEntityType(entityType)}\0${normalizeRuleMatchText(pattern)}`;
}

export function createEntries(
  seeds: readonly EntrySeed[],
  origin: Pick<RuleEntryV1, 'source' | 'originWorkspaceId'>,
): RuleEntryV1[] {
  // One time for the whole batch, so entries made together carry equal stamps.
  const now = new Date().toISOString();
  return seeds.map(({ kind, pattern, entityType, enabled = true }, index) => ({
    id: `${pageId('rule', 8)}_${index}`,
    kind,
    pattern: pattern.trim(),
    normalizedPattern: normalizeRuleMatchText(pattern),
    entityType,
    matchMode: 'exact',
    enabled,
    ...origin,
    createdAt: now,
    updatedAt: now,
  }));
}

export type ClassifiedRows = Omit<ImportPreview, 'filePath'>;

/** The rows of a workbook, judged against the entries of another target. */
export function reclassifyImportRows(
  rows: readonly ImportRow[],
  baseErrors: readonly ImportError[],
  entries: readonly RuleEntryV1[],
): ClassifiedRows {
  // The map holds the whole entry, since a conflict has to show what it collides with.
  const existingByKey = new Map(entries.map((entry) => [ruleKeyOf(entry), entry]));
  const earlierKinds = new Map<string, RuleKind>();
  // The base errors are copied; the caller's array doesn't grow when a target is judged again.
  const result: ClassifiedRows = { cleanEntries: [], conflicts: [], errors: [...baseErrors] };
  for (const row of rows) {
    const key = ruleKeyOf(row);
    const existing = existingByKey.get(key);
    const earlierKind = earlierKinds.get(key);
    // The target comes before the file. With 'acme ltd' in row 2 and 'ACME LTD' in row 4, a target
    // that has the pattern yields two conflicts; an empty one accepts row 2 and reports row 4 as a
    // repetition.
    if (existing) {
      result.conflicts.push({
        imported: row,
        existing,
        kind: existing.kind === row.kind ? 'duplicate' : 'opposite',
      });
    } else if (earlierKind) {
      result.errors.push({
        row: row.row,
        message: earlierKind === row.kind ? '文件内规则重复' : '文件内规则冲突',
      });
    } else result.cleanEntries.push(row);
    // Recorded for rejected rows as well, so a row is compared with the nearest earlier one of its
    // key. Kinds black, white, white give: accepted, contradiction, repetition.
    earlierKinds.set(key, row.kind);
  }
  return result;
}

/** @param shownId Whoever only looks at another document changes no snapshot. */
export function activeDocumentCorrections(
  snapshot: WorkspaceSnapshotV2 | null,
  shownId: string | null,
): StoredCorrection[] {
  // The document on screen takes precedence; the snapshot's own active document is the fallback.
  const documentId = shownId ?? snapshot?.activeDocumentId;
  if (!snapshot || !documentId) return [];
  const decisions = new Set(
    snapshot.reviewDecisionEvents.filter((event) => event.documentId === documentId).map(({ id }) => id),
  );
  // A correction belongs to the document if at least one of its decisions does, either through a
  // recorded event or because the id contains the document's id between colons, as 'x:a:1' does
  // for 'a'. Disabled corrections are left out.
  return snapshot.workspaceCorrections.filter(
    ({ enabled, sourceDecisionIds }) =>
      enabled && sourceDecisionIds.some((id) => decisions.has(id) || id.includes(`:${documentId}:`)),
  );
}
