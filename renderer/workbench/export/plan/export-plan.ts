// Everything that the export of one document will write, fixed at the moment at which the user confirms it.
import type { DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { isLiveReviewEntity } from '#renderer/review/model/decisions/review-status.ts';
import { ENTITY_TYPE_LABELS, normalizeComparableText } from '#renderer/review/model/entity-keys.ts';
import {
  buildOrgExemptionLedger,
  type OrgExemptionOverrides,
  orgExemptionContext,
  partyOrgNames,
} from '#renderer/review/model/org-exemption.ts';
import { policyTypeLabel } from '#renderer/review/policy/mask-actions.ts';
import { getRenderableEntities } from '#renderer/views/document-review/findings/renderable.ts';
import { type BatchItem, defaultPseudonymTableName } from '#renderer/workbench/documents/batch-item.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { leavesAsPseudonym } from '#shared/entities/pseudonym-marks.ts';
import { buildReviewedPseudonymPlan } from '#shared/entities/reviewed-plan.ts';
import { codedError } from '#shared/errors.ts';
import { groupBy } from '#shared/group-by.ts';
import type { DesensitizationProfileV1, ExportMode } from '#shared/profiles/desensitization-profile.ts';
import { exportModeFlags, exportModeFromDraft } from '../export-modes.ts';
import type { EntityStat } from '../result/export-result.ts';
import { type ExportMatch, reviewedMatches } from './reviewed-matches.ts';
import type { KindExport } from './text-kinds.ts';

export interface TokenCollision {
  token: string;
  originals: string[];
}

export interface ExportPlan {
  mode: ExportMode;
  matches: ExportMatch[];
  /** The request, less what is only known when its turn comes: the source's reference and the output's place. */
  request: Omit<DesensitizationApplyRequest, 'sourceRef'>;
  /** `findingsSignature` of the document that the plan was made from. */
  signature: string;
}

export interface PlanSettings {
  profile: DesensitizationProfileV1 | null;
  orgOverrides: OrgExemptionOverrides;
}

export function buildExportPlan(
  item: BatchItem,
  kind: KindExport,
  { profile, orgOverrides }: PlanSettings,
): ExportPlan {
  const draft = item.reviewDraft;
  if (!draft) throw new Error('文档仍在识别中，请稍后再导出');
  const mode = exportModeFromDraft(draft);
  const reviewed = kind.reviewedText(item);
  const entities = kind.findings(draft);
  const exemption = buildOrgExemptionLedger(
    entities.filter(isLiveReviewEntity),
    orgExemptionContext(profile, orgOverrides, partyOrgNames(reviewed.text)),
  );
  const masked = getRenderableEntities(exemption.entities, reviewed).entities;
  if (masked.length === 0 && exemption.entities.length > 0) {
    throw codedError('EXPORT_WOULD_MASK_NOTHING', '审查实体未形成可安全写回的导出操作，请返回审查后重试');
  }
  const amountDisplay = amountDisplayOf(profile);
  const matches = reviewedMatches(
    masked.toSorted((a, b) => a.startOffset - b.startOffset),
    { draft, documentText: reviewed.text, replacesByText: !reviewed.markdown, entities, amountDisplay },
  );
  const request: ExportPlan['request'] = {
    fileName: item.file.name,
    matches,
    reviewedPseudonymPlan: buildReviewedPseudonymPlan(matches, mode === 'custom_pseudonym'),
    pseudonymExportMode: mode,
    maskStyle: draft.maskStyle,
    orgExemptionLedger: exemption.ledger.map((row) => ({ ...row })),
    amountTierDisplay: amountDisplay,
    reviewDocumentText: item.documentText,
    ...(exportModeFlags(mode).pseudonym
      ? {
          pseudonymTableName: item.pseudonymTableName.trim() || defaultPseudonymTableName(item.file.name),
          pseudonymTableScope: 'single',
        }
      : { skipInternalPseudonymMappingSave: true }),
    ...kind.requestFields(item, draft),
  };
  return { mode, matches, request, signature: findingsSignature(item) };
}

/** Changes when what is to be masked changes; not with the order of the list or the place on screen. */
export function findingsSignature({ detectStatus, reviewDraft }: BatchItem): string {
  const live = reviewDraft?.entities.filter(isLiveReviewEntity) ?? [];
  const places = live.map(
    ({ type, text, startOffset, endOffset }) => `${startOffset} ${endOffset} ${type} ${text}`,
  );
  return [detectStatus, ...places.sort()].join('\n');
}

/** Tokens that stand for several people: a restore gives all of them the same name. */
export function tokenCollisionsOf(matches: readonly PIIMatch[]): TokenCollision[] {
  const names = matches.filter(
    (match) => normalizeEntityType(match.type) === 'name_cn' && leavesAsPseudonym(match),
  );
  return [...groupBy(names, ({ masked }) => masked)].flatMap(([token, named]) => {
    const originals = [...new Set(named.map(({ original }) => normalizeComparableText(original)))];
    return originals.length > 1 ? { token, originals } : [];
  });
}

export function nonCoveredMaskNotice(matches: readonly PIIMatch[]): string | undefined {
  const starred = matches.filter(({ meta }) => meta.pseudonymCoverage === 'star-fallback');
  if (starred.length === 0) return undefined;
  const byLabel = groupBy(starred, ({ type }) => policyTypeLabel(type));
  return `非假名覆盖类型已按星号遮罩（${[...byLabel].map(([label, { length }]) => `${label} ${length}`).join(' / ')}）`;
}

/** The most frequent type first. */
export function entityStatsOf(matches: readonly PIIMatch[]): EntityStat[] {
  return [...groupBy(matches, ({ type }) => normalizeEntityType(type))]
    .map(([type, found]) => ({
      type,
      typeLabel: ENTITY_TYPE_LABELS[type],
      uniqueCount: new Set(found.map(({ original }) => original.trim())).size,
      occurrenceCount: found.length,
    }))
    .sort((a, b) => b.occurrenceCount - a.occurrenceCount);
}
