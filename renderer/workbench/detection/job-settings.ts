// An outside assistant says under what its documents are to be recognised, and may say so for each of them.

import {
  EXEMPTIBLE_ORG_CATEGORIES,
  type ExemptibleOrgCategory,
  emptyOrgExemptionOverrides,
  exemptedCategoryLabels,
} from '#renderer/review/model/org-exemption.ts';
import { dataOf, pelno } from '#renderer/shell/back-end.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { useRulesetsStore } from '#renderer/shell/rule-sets/rulesets-store.ts';
import type { AiCollabRedactionOptions } from '#shared/aicollab/redaction-options.ts';
import { fileKindOf } from '#shared/file-kinds.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import type { BatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { CHOICE_IDS, knownChoiceIds } from '../documents/entity-choices.ts';
import { type AiDetectionSettings, useAiJob } from '../job/ai-job.ts';
import { kindOf } from '../kinds/document-kinds.ts';
import {
  nameWithExempted,
  scopeSummary,
  typesInForce,
  typesOfProfile,
  useEntityScope,
} from './entity-scope.ts';

/** Documents whose type was set: from then on it is the user's to change. */
const routed = new WeakSet<BatchItem>();

const comparable = (text: string) => text.trim().toLowerCase();

/** An assistant gives the name as the user said it, or the id. */
function named<Item extends { id: string; name: string }>(
  items: readonly Item[],
  wanted: string,
): Item | null {
  const asked = comparable(wanted);
  return items.find(({ id, name }) => [id, name].map(comparable).includes(asked)) ?? null;
}

async function namedProfile(name: string): Promise<AiDetectionSettings['profile']> {
  const profiles = useProfilesStore();
  await profiles.refresh();
  const found = named(profiles.items, name);
  if (!found) throw new Error(`未找到脱敏方案“${name}”`);
  return dataOf(pelno().profiles.get({ id: found.id }));
}

async function namedRuleSet(name: string): Promise<AiDetectionSettings['ruleSet']> {
  const ruleSets = useRulesetsStore();
  // The list that was read earlier may well name it.
  await ruleSets.refresh().catch(() => {});
  const found = named(ruleSets.items, name);
  if (!found) throw new Error(`未找到黑白名单规则“${name}”`);
  return (await dataOf(pelno().rulesets.get({ id: found.id }))).ruleSet;
}

/** Nobody looks at what an automatic run found, so the assistant can add to the user's own choice, never take away. */
function typesFor(
  { executionMode, advanced }: AiCollabRedactionOptions,
  profile: AiDetectionSettings['profile'],
): AiDetectionSettings['typeIds'] {
  const asked = advanced?.entityTypes && knownChoiceIds(advanced.entityTypes);
  const wanted = asked ?? (profile && typesOfProfile(profile));
  if (!wanted || executionMode !== 'automatic') return wanted;
  return knownChoiceIds([...wanted, ...typesInForce(useProfilesStore().inUse)]);
}

/** The same for the organisations that a profile leaves readable. */
function withoutFurtherExemptions(profile: DesensitizationProfileV1): DesensitizationProfileV1 {
  const own = useProfilesStore().inUse?.orgExemption;
  const isExempted = (category: ExemptibleOrgCategory) =>
    own?.[category] === true && profile.orgExemption?.[category] === true;
  const orgExemption = Object.fromEntries(
    EXEMPTIBLE_ORG_CATEGORIES.map((category) => [category, isExempted(category)]),
  );
  return { ...profile, orgExemption };
}

/** What the user's own white list leaves readable. */
function whiteListed(): string {
  const ruleSet = useRulesetsStore().activeRuleSetSnapshot;
  const count = ruleSet?.entries.filter(({ kind, enabled }) => kind === 'forceSkip' && enabled).length;
  return count ? `白名单：${ruleSet?.name}（${count} 项保留原文）` : '';
}

/**
 * What an automatic run leaves readable at most, whatever the assistant names, in the words of the export. Nobody sees
 * that one, so the question for consent says it; empty when all is masked.
 */
export function readableInAutomaticRun(
  profile: DesensitizationProfileV1 | null,
  paths: readonly string[],
): string {
  if (!profile) return '';
  const { selectedTypeIds, excelRecognizeAmounts } = useEntityScope();
  const isOwnChoice = useDocuments().isNextReview(paths);
  const ids = isOwnChoice ? selectedTypeIds : typesInForce(profile);
  const masksTableAmounts = isOwnChoice ? excelRecognizeAmounts : profile.excel?.recognizeAmounts;
  const exempted = exemptedCategoryLabels(profile, emptyOrgExemptionOverrides());
  const mayHoldTables = paths.some((path) => ['excel', 'unsupported'].includes(fileKindOf(path)));
  const keepsTableAmounts = mayHoldTables && ids.includes('contract_amount') && !masksTableAmounts;
  const isLimited = ids.length < CHOICE_IDS.length || exempted.length > 0 || keepsTableAmounts;
  const scope = scopeSummary(ids, { listed: CHOICE_IDS, keepsTableAmounts });
  return [
    isLimited && `脱敏方案：${nameWithExempted(profile.name, exempted)}；识别范围：${scope}`,
    whiteListed(),
  ]
    .filter(Boolean)
    .join('；');
}

export async function settingsFor(options: AiCollabRedactionOptions): Promise<AiDetectionSettings> {
  const { advanced, ruleSet, executionMode } = options;
  const { aiCollabProfile, aiCollabRuleSetSnapshot } = useAiJob();
  const profile = advanced?.profile ? await namedProfile(advanced.profile) : aiCollabProfile;
  return {
    profile: profile && executionMode === 'automatic' ? withoutFurtherExemptions(profile) : profile,
    typeIds: typesFor(options, profile),
    ruleSet: ruleSet ? await namedRuleSet(ruleSet) : aiCollabRuleSetSnapshot,
  };
}

/** Nothing for a document of the user's own work. */
export async function prepareJobSettings(item: BatchItem): Promise<void> {
  const { findAiJobDocument, aiJobDetectionSettings } = useAiJob();
  const job = findAiJobDocument(item);
  const options = job?.redactionOptions;
  if (!job || !options) return;
  if (!routed.has(item) && options.documentType !== 'auto' && kindOf(item).usualRoute)
    item.selectedRouteKey = options.documentType;
  routed.add(item);
  if (!aiJobDetectionSettings.has(job.jobId))
    aiJobDetectionSettings.set(job.jobId, await settingsFor(options));
}
