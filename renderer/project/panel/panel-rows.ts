// What the rows of the project come to in the panel: groups, requests, and the organisations that stay readable.

import { normalizeEntityDisplaySpacing } from '#renderer/review/components/display-spacing.ts';
import type { TypeGroup } from '#renderer/review/components/pseudonyms/type-group.ts';
import { EXEMPTIBLE_ORG_CATEGORIES } from '#renderer/review/model/org-exemption.ts';
import { type EntityType, entityTypeLabel, normalizeEntityType } from '#shared/entities/entity-type.ts';
import { groupBy } from '#shared/group-by.ts';
import { comparePinyin } from '#shared/pinyin-order.ts';
import type { DeleteRequest, ProjectPanelRow } from './panel-contract.ts';

/** The types that most matters have. The others follow by their names. */
const FIRST_TYPES: readonly EntityType[] = [
  'name_cn',
  'org_name',
  'id_card',
  'phone',
  'address',
  'email',
  'website_url',
  'bank_card',
  'case_number',
  'cert_no',
  'patent_no',
  'filing_no',
  'contract_amount',
];

export interface PanelGroup extends TypeGroup<ProjectPanelRow> {
  type: EntityType;
  /** With the organisations that stay readable, which are listed apart. */
  all: readonly ProjectPanelRow[];
}

export interface OrgCategoryChoice {
  category: string;
  label: string;
  exempted: boolean;
}

export const groupTypeOf = ({ baseType }: ProjectPanelRow): EntityType => normalizeEntityType(baseType);

export const shownTextOf = ({ displayText }: ProjectPanelRow): string =>
  normalizeEntityDisplaySpacing(displayText);

/** An amount that leaves as a range or as stars has no token to edit. */
export const hasToken = ({ amountReview }: ProjectPanelRow): boolean =>
  (amountReview?.state ?? 'pseudonym') === 'pseudonym';

export function panelGroupsOf(rows: readonly ProjectPanelRow[]): PanelGroup[] {
  const rankOf = (type: EntityType) => FIRST_TYPES.indexOf(type) + 1 || FIRST_TYPES.length + 1;
  return [...groupBy(rows, groupTypeOf)]
    .map(([type, all]) => ({
      type,
      label: entityTypeLabel(type),
      entries: all.filter(({ orgExemption }) => !orgExemption?.exempted),
      all,
      count: all.length,
    }))
    .sort((a, b) => rankOf(a.type) - rankOf(b.type) || comparePinyin(a.label, b.label));
}

/** A split row and the row that it comes from are one entity. */
export function mergeKeysOf(rows: readonly ProjectPanelRow[]): string[] {
  return [...new Set(rows.map(({ key, splitFromKey }) => splitFromKey ?? key))];
}

export function deleteRequestOf(rows: readonly ProjectPanelRow[]): DeleteRequest | null {
  const keys = rows.flatMap(({ key, splitFromKey, mergedKeys }) =>
    splitFromKey ? [splitFromKey] : [key, ...mergedKeys],
  );
  if (keys.length === 0) return null;
  const label = rows.length === 1 ? rows[0].displayText : `已选 ${rows.length} 项敏感信息`;
  return { keys: [...new Set(keys)], label, items: rows.length };
}

const rankOfCategory = (category: string) =>
  (EXEMPTIBLE_ORG_CATEGORIES as readonly string[]).indexOf(category) + 1 ||
  EXEMPTIBLE_ORG_CATEGORIES.length + 1;

export function keptOrganisationsOf(rows: readonly ProjectPanelRow[]): ProjectPanelRow[] {
  const kept = rows.filter(({ orgExemption }) => orgExemption?.exempted);
  return [...groupBy(kept, ({ orgExemption }) => orgExemption?.category ?? '')]
    .sort(([a], [b]) => rankOfCategory(a) - rankOfCategory(b))
    .flatMap(([, members]) => members.sort((a, b) => b.totalOccurrences - a.totalOccurrences));
}

export function orgCategoriesOf(rows: readonly ProjectPanelRow[]): OrgCategoryChoice[] {
  const reviews = rows.flatMap(({ orgExemption }) => orgExemption ?? []);
  return EXEMPTIBLE_ORG_CATEGORIES.flatMap((category) => {
    const members = reviews.filter((review) => review.category === category);
    if (members.length === 0) return [];
    return { category, label: members[0].categoryLabel, exempted: members.some(({ exempted }) => exempted) };
  });
}

export type TokenCommit = 'keep' | 'reset' | 'change';

/** What leaving the token's field with this text means. An empty field asks for the automatic token. */
export function tokenCommitOf(
  row: ProjectPanelRow,
  typed: string,
  defaultToken: string | undefined,
): TokenCommit {
  const token = typed.trim();
  if (token === row.token) return 'keep';
  if (row.isSplitEntry) return token ? 'change' : 'keep';
  if (token && token !== defaultToken) return 'change';
  return defaultToken && defaultToken !== row.token ? 'reset' : 'keep';
}
