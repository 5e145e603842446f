// Which kinds of data are looked for: the profile's, until the user chooses others. What he ticks before a review holds
// for later ones too, and the upload view names what it leaves out. The range of a review file ends with its review.

import { defineStore } from 'pinia';
import { computed, ref, shallowRef, watch } from 'vue';
import { exemptedCategoryLabels } from '#renderer/review/model/org-exemption.ts';
import {
  DEFAULT_OFF_ENTITY_TYPES,
  migrateEntitySelection,
} from '#renderer/review/policy/entity-selection.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { type BatchItem, isSpreadsheet, sheetDraftOf } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import {
  CHOICE_IDS,
  type ChoiceId,
  choiceLabels,
  knownChoiceIds,
  VISUAL_TYPE_IDS,
} from '../documents/entity-choices.ts';
import { showToast } from '../documents/notices.ts';
import { useReviewRules } from '../documents/review-rules.ts';
import { useSession } from '../documents/session.ts';
import { useAiJob } from '../job/ai-job.ts';
import { useOrgExemptions } from '../job/org-exemptions.ts';
import { forgetScope, rememberedScope, rememberScope } from './remembered-scope.ts';

const TABLE_CHOICE_IDS = CHOICE_IDS.filter((id) => !VISUAL_TYPE_IDS.includes(id));

/** More are no longer read at a glance. */
const NAMED_LEFT_OUT = 4;

const isOnByDefault = (id: ChoiceId) => !DEFAULT_OFF_ENTITY_TYPES.has(id);

/** A choice that was made before a type existed has not turned that type down. */
function migrated(types: readonly string[], chosenAt: number): ChoiceId[] {
  const ids = new Set<string>(knownChoiceIds(types));
  migrateEntitySelection(ids, chosenAt);
  return knownChoiceIds([...ids]);
}

export const typesOfProfile = ({ enabledEntityTypeIds, updatedAt }: DesensitizationProfileV1) =>
  migrated(enabledEntityTypeIds, Date.parse(updatedAt));

/** Without a profile: what is on by default. */
export const typesInForce = (profile: DesensitizationProfileV1 | null): ChoiceId[] =>
  profile ? typesOfProfile(profile) : CHOICE_IDS.filter(isOnByDefault);

interface ScopeWording {
  listed: readonly ChoiceId[];
  keepsTableAmounts: boolean;
  /** More are only counted. */
  mostNamed?: number;
}

/** It names what stays readable. */
export function scopeSummary(
  ids: readonly ChoiceId[],
  { listed, keepsTableAmounts, mostNamed = listed.length }: ScopeWording,
): string {
  if (ids.length === 0) return '未选择类型';
  const leftOut = listed.filter((id) => !ids.includes(id));
  return [
    leftOut.length === 0 ? `全部 ${ids.length} 类` : `已选 ${ids.length} 类`,
    leftOut.length > 0 && leftOut.length <= mostNamed && `不含${choiceLabels(leftOut)}`,
    keepsTableAmounts && '表格中的金额保留原文',
  ]
    .filter(Boolean)
    .join('，');
}

export const nameWithExempted = (name: string, exempted: readonly string[]) =>
  exempted.length > 0 ? `${name}（${exempted.join('、')}保留原文）` : name;

export const useEntityScope = defineStore('workbench-entity-scope', () => {
  const profiles = useProfilesStore();
  const documents = useDocuments();
  const aiJob = useAiJob();
  const orgExemptions = useOrgExemptions();
  const rules = useReviewRules();

  /** null: the profile's types hold. */
  const ownSelection = shallowRef<readonly ChoiceId[] | null>(null);
  watch(
    () => profiles.inUse,
    (profile, earlier) => {
      const wasEdited = profile?.id === earlier?.id && profile?.updatedAt !== earlier?.updatedAt;
      if (wasEdited && ownSelection.value && !documents.reviewing)
        showToast('方案已保存；本次手动调整的识别范围继续优先');
    },
    { flush: 'sync' },
  );

  const selectionOverridden = computed(() => ownSelection.value !== null || ownTableAmounts.value !== null);
  const selectedTypeIds = computed(() => ownSelection.value ?? typesInForce(profiles.chosen));

  /** Most numbers of a table look like amounts, so these have a switch of their own. null: as the profile says. */
  const ownTableAmounts = ref<boolean | null>(null);
  const excelRecognizeAmounts = computed({
    get: () => ownTableAmounts.value ?? profiles.chosen?.excel?.recognizeAmounts === true,
    set: (on) => {
      ownTableAmounts.value = on;
      remember();
    },
  });
  const tableTypeIds = computed(() =>
    TABLE_CHOICE_IDS.filter((id) =>
      id === 'contract_amount' ? excelRecognizeAmounts.value : selectedTypeIds.value.includes(id),
    ),
  );

  /** An outside assistant may ask for other types in its documents. */
  const typeIdsFor = (item: BatchItem): readonly ChoiceId[] =>
    aiJob.aiJobDocumentSettings(item)?.typeIds ?? selectedTypeIds.value;

  function tableTypeIdsFor(item: BatchItem): ChoiceId[] {
    const { typeIds, profile: ownProfile } = aiJob.aiJobDocumentSettings(item) ?? {};
    if (!typeIds) return tableTypeIds.value;
    const { executionMode, advanced } = aiJob.aiRedactionOptionsFor(item) ?? {};
    const withAmounts =
      (executionMode === 'automatic' && excelRecognizeAmounts.value) ||
      (advanced?.entityTypes?.includes('contract_amount') ?? ownProfile?.excel?.recognizeAmounts === true);
    return TABLE_CHOICE_IDS.filter((id) => (id === 'contract_amount' ? withAmounts : typeIds.includes(id)));
  }

  /** What a document was searched for; before that, what it will be. */
  function searchedTypesOf(item: BatchItem): readonly ChoiceId[] {
    if (!isSpreadsheet(item))
      return item.searchedTypes ? knownChoiceIds(item.searchedTypes) : typeIdsFor(item);
    const searched = item.detectStatus === 'ready' && sheetDraftOf(item)?.enabledTypes;
    return searched ? knownChoiceIds(searched) : tableTypeIdsFor(item);
  }

  const hasSpreadsheetUpload = computed(() => documents.batchItems.some(isSpreadsheet));
  const spreadsheetOnlyUpload = computed(
    () => hasSpreadsheetUpload.value && documents.batchItems.every(isSpreadsheet),
  );

  /** What the picker lists for the imported documents, and what it ticks. */
  const listedIds = computed(() => (spreadsheetOnlyUpload.value ? TABLE_CHOICE_IDS : CHOICE_IDS));
  const tickedIds = computed(() =>
    spreadsheetOnlyUpload.value ? tableTypeIds.value : selectedTypeIds.value,
  );
  const keepsTableAmounts = computed(
    () =>
      !spreadsheetOnlyUpload.value &&
      documents.batchItems.some(
        (item) => isSpreadsheet(item) && !searchedTypesOf(item).includes('contract_amount'),
      ),
  );

  const summaryOf = (ids: readonly ChoiceId[]) =>
    scopeSummary(ids, {
      listed: listedIds.value,
      keepsTableAmounts: keepsTableAmounts.value,
      mostNamed: NAMED_LEFT_OUT,
    });
  const summary = computed(() => summaryOf(tickedIds.value));

  /** In tables every organisation is masked. */
  function nameWithExemptions(name: string, profile: DesensitizationProfileV1 | null): string {
    const exempted = spreadsheetOnlyUpload.value ? [] : exemptedCategoryLabels(profile, orgExemptions.run);
    return nameWithExempted(name, exempted);
  }

  /** Beside other documents, the amounts of a table are named apart, and nobody expects a face in it. */
  const speaksFor = (item: BatchItem, id: ChoiceId) =>
    !isSpreadsheet(item) ||
    spreadsheetOnlyUpload.value ||
    !(id === 'contract_amount' || VISUAL_TYPE_IDS.includes(id));

  /** For the places where documents leave: their profile and list, and what not all of them were searched for. */
  const inForceText = computed(() => {
    const { inForce } = profiles;
    const profile = `脱敏方案：${nameWithExemptions(inForce?.name ?? '未能载入', inForce)}`;
    const ids = listedIds.value.filter((id) =>
      documents.batchItems.every((item) => !speaksFor(item, id) || searchedTypesOf(item).includes(id)),
    );
    const isLimited = ids.length < listedIds.value.length || keepsTableAmounts.value;
    const ruleSet = rules.inForce;
    return [profile, ruleSet && `黑白名单：${ruleSet.name}`, isLimited && `识别范围：${summaryOf(ids)}`]
      .filter(Boolean)
      .join('；');
  });

  function select(ids: readonly string[]): void {
    ownSelection.value = knownChoiceIds(ids);
  }

  /** As it is now, whatever profile the review is given. */
  function keepScope(): void {
    ownSelection.value = selectedTypeIds.value;
    ownTableAmounts.value = excelRecognizeAmounts.value;
  }

  /** The profile's types hold again. */
  function dropOwnChoice(): void {
    ownSelection.value = null;
    ownTableAmounts.value = null;
  }

  function takeRemembered(): void {
    const { types, tableAmounts, savedAt } = rememberedScope();
    ownSelection.value = types && migrated(types, savedAt);
    ownTableAmounts.value = tableAmounts;
  }
  takeRemembered();

  /** What he ticks for the documents of an assistant's job holds for these alone. */
  function remember(): void {
    if (documents.aiJobId === null)
      rememberScope({ types: ownSelection.value, tableAmounts: ownTableAmounts.value });
  }

  function tick(id: ChoiceId, on: boolean): void {
    const others = selectedTypeIds.value.filter((other) => other !== id);
    if (id === 'contract_amount' && spreadsheetOnlyUpload.value) ownTableAmounts.value = on;
    else select(on ? [...others, id] : others);
  }

  function setTypeEnabled(id: ChoiceId, on: boolean): void {
    tick(id, on);
    remember();
  }

  function setAllTypes(on: boolean): void {
    for (const id of listedIds.value) tick(id, on);
    if (hasSpreadsheetUpload.value) ownTableAmounts.value = on;
    remember();
  }

  /** The range of the review no longer tells what the documents that are there were searched for. */
  function keepSearchedTypes(): void {
    for (const item of documents.batchItems) {
      const isToCome = item.detectStatus === 'idle' || item.detectStatus === 'queued';
      if (isToCome || item.searchedTypes || aiJob.aiJobDocumentSettings(item)) continue;
      item.searchedTypes = typeIdsFor(item);
      documents.markChanged(item);
    }
  }

  /**
   * What was sought in one document belongs to the review from now on. What is added to the document of a job is no
   * choice for the user's own work.
   */
  function enableFor(item: BatchItem, ids: readonly ChoiceId[]): void {
    const searched = searchedTypesOf(item);
    if (ids.every((id) => searched.includes(id))) return;
    const typeIds = [...new Set([...searched, ...ids])];
    if (aiJob.aiJobDocumentSettings(item)) {
      aiJob.changeDocumentSettings(item, { typeIds });
      return;
    }
    keepSearchedTypes();
    item.searchedTypes = typeIds;
    select([...selectedTypeIds.value, ...ids]);
    // What was missed once is sought from the start next time.
    const { types, tableAmounts, savedAt } = rememberedScope();
    if (types) rememberScope({ types: [...migrated(types, savedAt), ...ids], tableAmounts });
  }

  /** Of a review file, and for as long as that review is open. */
  function restoreSelection(
    { entitySelection, updatedAt }: Pick<WorkspaceSnapshotV2, 'entitySelection' | 'updatedAt'>,
    withTableAmounts: boolean | null,
  ): void {
    ownSelection.value = entitySelection ? migrated(entitySelection, Date.parse(updatedAt)) : null;
    ownTableAmounts.value = withTableAmounts;
  }

  /** For this and all later reviews. False when the user keeps the types chosen by hand, or it can't be read. */
  async function switchProfile(id: string): Promise<boolean> {
    if (selectionOverridden.value) {
      const answer = await useConfirmStore().open({
        title: '按新方案重新设置实体类型？',
        description: '切换方案会覆盖你本次手动调整的敏感信息类型，其他审查内容不会改变。',
        confirmText: '切换方案',
        cancelText: '保留当前设置',
        icon: 'warning',
      });
      if (answer !== true) return false;
    }
    try {
      await profiles.select(id);
    } catch {
      showToast('脱敏方案切换结果尚未确认，请重新打开列表核对当前方案后再试。', 'error');
      return false;
    }
    dropOwnChoice();
    forgetScope();
    await profiles.setDefault(id).catch(() => {
      showToast('方案已切换，但未能记住；下次启动后请重新选择。', 'warning');
    });
    return true;
  }

  useSession().onHome(() => {
    takeRemembered();
    profiles.ofReview = null;
  });

  return {
    selectedTypeIds,
    selectionOverridden,
    excelRecognizeAmounts,
    tableTypeIds,
    typeIdsFor,
    searchedTypesOf,
    tableTypeIdsFor,
    hasSpreadsheetUpload,
    spreadsheetOnlyUpload,
    listedIds,
    tickedIds,
    summary,
    nameWithExemptions,
    inForceText,
    setAllTypes,
    select,
    keepScope,
    dropOwnChoice,
    setTypeEnabled,
    enableFor,
    restoreSelection,
    switchProfile,
  };
});
