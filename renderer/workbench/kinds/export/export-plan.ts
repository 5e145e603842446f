// Everything that the export of one document will write, fixed at the moment at which the user confirms it.

import type { DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import type { UnlocatedEntity } from '#renderer/review/model/entities/pages/unlocated.ts';
import {
  distinctFindings,
  entityPseudonymKey,
  normalizeComparableText,
} from '#renderer/review/model/entity-keys.ts';
import {
  buildOrgExemptionLedger,
  type OrgExemptionOverrides,
  orgExemptionContext,
  partyOrgNames,
} from '#renderer/review/model/org-exemption.ts';
import { unmarkedPlacesOf } from '#renderer/views/document-review/findings/unmarked-places.ts';
import { excelMarkIdentityKey } from '#renderer/views/sheet-review/draft/marks.ts';
import {
  type BatchItem,
  defaultPseudonymTableName,
  findingsDraftOf,
  pageDraftOf,
  sheetDraftOf,
} from '#renderer/workbench/documents/batch-item.ts';
import { exportModeFlags, exportModeFromDraft } from '#renderer/workbench/documents/export-modes.ts';
import { entityTypeLabel, normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { NamePartTest } from '#shared/entities/name-parts.ts';
import type { MaskedMatch, PIIMatch } from '#shared/entities/pii-match.ts';
import { leavesAsPseudonym } from '#shared/entities/pseudonym-marks.ts';
import { buildReviewedPseudonymPlan } from '#shared/entities/reviewed-plan.ts';
import { spellingOfKey } from '#shared/entities/spelling.ts';
import { groupBy } from '#shared/group-by.ts';
import type { DesensitizationProfileV1, ExportMode } from '#shared/profiles/desensitization-profile.ts';
import { selectedExcelEntities } from '#shared/tables/table-entities.ts';
import { isLiveReviewEntity } from '#shared/workspace/finding-origin.ts';
import { type ExportMatch, reviewedMatches } from './reviewed-matches.ts';
import { type CopyFormat, copyRequestFields } from './text-copies.ts';
import type { KindExport } from './text-kinds.ts';

export interface TokenCollision {
  token: string;
  originals: string[];
  isName: boolean;
}

export type Review = Pick<BatchItem, 'detectStatus' | 'reviewDraft'>;

export interface ExportPlan {
  mode: ExportMode;
  paintsMasks: boolean;
  matches: ExportMatch[];
  /** Not among the matches: they stay readable. */
  unlocated: UnlocatedEntity[];
  /** The request, less what is only known when its turn comes: the source's reference and the output's place. */
  request: Omit<DesensitizationApplyRequest, 'sourceRef'>;
  /** What the plan was made from. */
  review: Review;
}

export interface PlanSettings {
  profile: DesensitizationProfileV1 | null;
  orgOverrides: OrgExemptionOverrides;
  isUnified: boolean;
  isNamePart: NamePartTest;
}

export function buildExportPlan(
  item: BatchItem,
  kind: KindExport,
  { profile, orgOverrides, isUnified, isNamePart }: PlanSettings,
  draft = findingsDraftOf(item),
  copy?: CopyFormat,
): ExportPlan {
  if (!draft) throw new Error('文档仍在识别中，请稍后再导出');
  const mode = exportModeFromDraft(draft);
  const reviewed = kind.reviewedText(item);
  const entities = kind.findings(draft);
  const exemption = buildOrgExemptionLedger(
    entities.filter(isLiveReviewEntity),
    orgExemptionContext(profile, orgOverrides, partyOrgNames(reviewed.text)),
  );
  const { masked, unlocated, approvedConflicts } = kind.select(exemption.entities, reviewed, draft);
  const { paintsMasks, replacesByText } = kind;
  const amountDisplay = amountDisplayOf(profile);
  const ordered = masked.toSorted((a, b) => a.startOffset - b.startOffset);
  const document = {
    draft,
    documentText: reviewed.text,
    replacesByText,
    paintsMasks,
    isTextOfPages: paintsMasks && copy !== undefined,
    entities,
    amountDisplay,
    isUnified,
    issued: item.issuedPseudonyms,
    isNamePart,
  };
  const matches = reviewedMatches(ordered, document).map((match, at) => ({
    ...match,
    ...kind.withPlace(match, ordered[at]),
  }));
  const live = new Set(exemption.entities.map(({ id }) => id));
  const request: ExportPlan['request'] = {
    fileName: item.file.name,
    matches,
    reviewedPseudonymPlan: buildReviewedPseudonymPlan(matches, mode === 'custom_pseudonym'),
    pseudonymExportMode: mode,
    maskStyle: draft.maskStyle,
    orgExemptionLedger: exemption.ledger.map((row) => ({ ...row })),
    amountTierDisplay: amountDisplay,
    reviewDocumentText: item.documentText,
    keptMatches: kind.keptMatches(
      entities.filter(({ id }) => !live.has(id)),
      entities,
    ),
    ...(replacesByText && { keptSpans: unmarkedPlacesOf(masked, entities, reviewed.text).kept }),
    ...(exportModeFlags(mode).pseudonym
      ? {
          pseudonymTableName: item.pseudonymTableName.trim() || defaultPseudonymTableName(item.file.name),
          pseudonymTableScope: 'single',
        }
      : { skipInternalPseudonymMappingSave: true }),
    ...kind.requestFields(item, draft),
    ...(approvedConflicts && { approvedConflicts }),
    ...(copy && copyRequestFields(item, copy)),
  };
  return {
    mode,
    paintsMasks: paintsMasks && !copy,
    matches,
    unlocated,
    request,
    review: reviewOf(item),
  };
}

export const reviewOf = ({ detectStatus, reviewDraft }: BatchItem): Review => ({ detectStatus, reviewDraft });

function pagesOf(review: Review): string {
  const { pageRotations, deletedPageNumbers } = pageDraftOf(review) ?? {};
  return JSON.stringify([pageRotations, deletedPageNumbers]);
}

function placesOf(review: Review): string {
  const live = findingsDraftOf(review)?.entities.filter(isLiveReviewEntity) ?? [];
  const places = live.map(
    ({ type, text, startOffset, endOffset }) => `${startOffset} ${endOffset} ${type} ${text}`,
  );
  for (const mark of selectedExcelEntities(sheetDraftOf(review)?.entities ?? []))
    places.push(excelMarkIdentityKey(mark));
  return places.sort().join('\n');
}

/** Whether the same is to be masked; the order of the list and the place on screen don't count. */
export const isSameReview = (a: Review, b: Review): boolean =>
  a.detectStatus === b.detectStatus &&
  pagesOf(a) === pagesOf(b) &&
  (a.reviewDraft?.entities === b.reviewDraft?.entities || placesOf(a) === placesOf(b));

/**
 * Each document counts its subjects by itself, so they are told apart by their full names. What is short for one in any
 * document is so in those that have the short name alone.
 */
function countSubjects(named: readonly PIIMatch[]): number {
  const fullKeys = new Set<string>();
  const shortKeys = new Set<string>();
  for (const mentions of groupBy(named, ({ meta, original }) => meta.subjectId ?? original).values()) {
    const keys = new Set(mentions.map((match) => spellingOfKey(entityPseudonymKey(match))));
    const [fullKey, ...others] = [...keys].sort((a, b) => b.length - a.length);
    fullKeys.add(fullKey);
    for (const key of others) shortKeys.add(key);
  }
  return [...fullKeys].filter((key) => !shortKeys.has(key)).length;
}

/**
 * Tokens that stand for several people or numbers: a restore gives all of them the same text. A short name is one with
 * its full name, so is a number that is written in two ways, and whatever the user has merged.
 */
export function tokenCollisionsOf(matches: readonly MaskedMatch[]): TokenCollision[] {
  const distinct = distinctFindings(matches.filter(leavesAsPseudonym));
  return [...groupBy(distinct, ({ masked }) => masked)].flatMap(([token, named]) => {
    const originals = [...new Set(named.map(({ original }) => normalizeComparableText(original)))];
    if (originals.length < 2) return [];
    const isName = named.every(({ type }) => normalizeEntityType(type) === 'name_cn');
    return countSubjects(named) > 1 ? { token, originals, isName } : [];
  });
}

export function nonCoveredMaskNotice(matches: readonly PIIMatch[]): string | undefined {
  const starred = matches.filter(({ meta }) => meta.pseudonymCoverage === 'star-fallback');
  if (starred.length === 0) return undefined;
  const byLabel = groupBy(starred, ({ type }) => entityTypeLabel(type));
  return `非假名覆盖类型已按星号遮罩（${[...byLabel].map(([label, { length }]) => `${label} ${length}`).join(' / ')}）`;
}

export interface EntityStat {
  type: string;
  typeLabel: string;
  uniqueCount: number;
  occurrenceCount: number;
}

/**
 * The most frequent type first. What has one row in the preview is one, also where a line ends in it; pictures have no
 * text, and a row each.
 */
export function entityStatsOf(matches: readonly PIIMatch[]): EntityStat[] {
  return [...groupBy(matches, ({ type }) => normalizeEntityType(type))]
    .map(([type, found]) => ({
      type,
      typeLabel: entityTypeLabel(type),
      uniqueCount: new Set(distinctFindings(found).map((match) => entityPseudonymKey(match) || match)).size,
      occurrenceCount: found.length,
    }))
    .sort((a, b) => b.occurrenceCount - a.occurrenceCount);
}
