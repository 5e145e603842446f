import { demand } from '#shared/demand.ts';
import { isOneOf, isRecord } from '#shared/unknown-values.ts';
import {
  APPLICABILITY_MODES,
  ENTRY_KINDS,
  ENTRY_SOURCES,
  MATCH_MODES,
  MATERIAL_ROUTE_KEYS,
  RULE_SET_SOURCES,
  type RuleSetV1,
} from '#shared/user-rules/rule-set.ts';

function assertRuleEntryV1(entry: unknown): void {
  if (!isRecord(entry)) throw new Error('RuleEntryV1 must be an object');
  for (const field of ['id', 'pattern', 'normalizedPattern', 'entityType', 'createdAt', 'updatedAt']) {
    const value = entry[field];
    demand(typeof value === 'string' && value !== '', `RuleEntryV1.${field} must be a non-empty string`);
  }
  demand(isOneOf(entry.kind, ENTRY_KINDS), 'RuleEntryV1.kind is invalid');
  demand(isOneOf(entry.matchMode, MATCH_MODES), 'RuleEntryV1.matchMode is invalid');
  demand(typeof entry.enabled === 'boolean', 'RuleEntryV1.enabled must be boolean');
  demand(isOneOf(entry.source, ENTRY_SOURCES), 'RuleEntryV1.source is invalid');
  const origin = entry.originWorkspaceId;
  demand(
    origin === undefined || typeof origin === 'string',
    'RuleEntryV1.originWorkspaceId must be a string',
  );
}

/** Throws on the first thing that is wrong with the record. Whether entries contradict each other, the store asks. */
export function assertRuleSetV1(value: unknown): asserts value is RuleSetV1 {
  if (!isRecord(value) || value.schemaVersion !== 1) throw new Error('RuleSetV1.schemaVersion must be 1');
  for (const field of ['id', 'name', 'description', 'createdAt', 'updatedAt']) {
    demand(typeof value[field] === 'string', `RuleSetV1.${field} must be a string`);
  }
  demand(isOneOf(value.source, RULE_SET_SOURCES), 'RuleSetV1.source is invalid');
  demand(typeof value.readonly === 'boolean', 'RuleSetV1.readonly must be boolean');

  const { applicability, entries } = value;
  if (!isRecord(applicability)) throw new Error('RuleSetV1.applicability is required');
  const { mode, materialRouteKeys: routes } = applicability;
  demand(isOneOf(mode, APPLICABILITY_MODES), 'RuleSetV1 applicability mode is invalid');
  if (!Array.isArray(routes) || !routes.every((route) => isOneOf(route, MATERIAL_ROUTE_KEYS))) {
    throw new Error('RuleSetV1 materialRouteKeys are invalid');
  }
  demand(mode !== 'all' || routes.length === 0, 'RuleSetV1 all applicability must use an empty route list');
  demand(
    mode !== 'materialTypes' || routes.length > 0,
    'RuleSetV1 materialTypes applicability requires routes',
  );

  if (!Array.isArray(entries)) throw new Error('RuleSetV1.entries must be an array');
  for (const entry of entries) assertRuleEntryV1(entry);
}

export function isRuleSetApplicable({ applicability }: RuleSetV1, routeKey: string): boolean {
  return applicability.mode === 'all' || (applicability.materialRouteKeys as string[]).includes(routeKey);
}
