// Which kinds of data are looked for: the profile's, until the user chooses others. Only that choice outlives the page.

import { defineStore } from 'pinia';
import { computed, ref, shallowRef, watch } from 'vue';
import {
  DEFAULT_OFF_ENTITY_TYPES,
  ENTITY_SELECTION_STORAGE_KEY,
  migrateEntitySelection,
} from '#renderer/review/policy/entity-selection.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import { fieldsOf, isRecord } from '#shared/unknown-values.ts';
import { useAiJob } from '../ai-job/ai-job.ts';
import { type BatchItem, isSpreadsheet } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { showToast } from '../documents/notices.ts';
import { CHOICE_IDS, type ChoiceId, knownChoiceIds, VISUAL_TYPE_IDS } from './entity-choices.ts';

const TABLE_CHOICE_IDS = CHOICE_IDS.filter((id) => !VISUAL_TYPE_IDS.includes(id));

const isOnByDefault = (id: ChoiceId) => !DEFAULT_OFF_ENTITY_TYPES.has(id);

/** A choice that was made before a type existed has not turned that type down. */
function migrated(types: readonly string[], chosenAt: number): ChoiceId[] {
  const ids = new Set<string>(knownChoiceIds(types));
  migrateEntitySelection(ids, chosenAt);
  return knownChoiceIds([...ids]);
}

/** null when nothing was chosen by hand, or the record is not one of ours. */
function readStoredSelection(): ChoiceId[] | null {
  try {
    const { overridden, enabled, savedAt } = fieldsOf(
      JSON.parse(localStorage.getItem(ENTITY_SELECTION_STORAGE_KEY) ?? 'null'),
    );
    if (overridden !== true || !isRecord(enabled)) return null;
    if (CHOICE_IDS.some((id) => id in enabled && typeof enabled[id] !== 'boolean')) return null;
    const ids = CHOICE_IDS.filter((id) => enabled[id] ?? isOnByDefault(id));
    return migrated(ids, typeof savedAt === 'number' ? savedAt : Date.parse(String(savedAt)));
  } catch {
    return null;
  }
}

function storeSelection(ids: readonly ChoiceId[], overridden: boolean): void {
  const enabled = Object.fromEntries(CHOICE_IDS.map((id) => [id, ids.includes(id)]));
  const record = { overridden, enabled, savedAt: new Date().toISOString() };
  try {
    localStorage.setItem(ENTITY_SELECTION_STORAGE_KEY, JSON.stringify(record));
  } catch {
    // The choice then lasts as long as the page.
  }
}

export const typesOfProfile = ({ enabledEntityTypeIds, updatedAt }: DesensitizationProfileV1) =>
  migrated(enabledEntityTypeIds, Date.parse(updatedAt));

export const useEntityScope = defineStore('workbench-entity-scope', () => {
  const profiles = useProfilesStore();
  const documents = useDocuments();
  const aiJob = useAiJob();

  /** null: the profile's types hold. */
  const ownSelection = shallowRef<readonly ChoiceId[] | null>(readStoredSelection());

  /** As it is stored. The profile manager may show another profile, or unsaved edits, while the queue runs. */
  const profile = shallowRef<DesensitizationProfileV1 | null>(null);
  watch(
    () => profiles.saved,
    (saved) => {
      if (!saved || saved.id !== profiles.selectedProfileId) return;
      const wasEdited = saved.id === profile.value?.id && saved.updatedAt !== profile.value.updatedAt;
      profile.value = saved;
      if (wasEdited && ownSelection.value) showToast('方案已保存；本次手动调整的识别范围继续优先');
    },
    { immediate: true, flush: 'sync' },
  );

  const selectionOverridden = computed(() => ownSelection.value !== null || ownTableAmounts.value !== null);
  const selectedTypeIds = computed(
    () =>
      ownSelection.value ??
      (profile.value ? typesOfProfile(profile.value) : CHOICE_IDS.filter(isOnByDefault)),
  );

  /** Most numbers of a table look like amounts, so these have a switch of their own. null: as the profile says. */
  const ownTableAmounts = ref<boolean | null>(null);
  const excelRecognizeAmounts = computed({
    get: () => ownTableAmounts.value ?? profile.value?.excel?.recognizeAmounts === true,
    set: (on) => {
      ownTableAmounts.value = on;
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
    const asked = aiJob.aiRedactionOptionsFor(item)?.advanced?.entityTypes;
    const withAmounts = asked?.includes('contract_amount') ?? ownProfile?.excel?.recognizeAmounts === true;
    return TABLE_CHOICE_IDS.filter((id) => (id === 'contract_amount' ? withAmounts : typeIds.includes(id)));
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
  const summary = computed(() => {
    const count = tickedIds.value.length;
    if (count === 0) return '未选择类型';
    return count === listedIds.value.length ? `全部 ${count} 类` : `已选 ${count} 类`;
  });

  function select(ids: readonly string[]): void {
    ownSelection.value = knownChoiceIds(ids);
    storeSelection(ownSelection.value, true);
  }

  function setTypeEnabled(id: ChoiceId, on: boolean): void {
    const others = selectedTypeIds.value.filter((other) => other !== id);
    if (id === 'contract_amount' && spreadsheetOnlyUpload.value) ownTableAmounts.value = on;
    else select(on ? [...others, id] : others);
  }

  function setAllTypes(on: boolean): void {
    for (const id of listedIds.value) setTypeEnabled(id, on);
    if (hasSpreadsheetUpload.value) ownTableAmounts.value = on;
  }

  /** What is added to the document of a job is no choice for the user's own work. */
  function enableFor(item: BatchItem, ids: readonly ChoiceId[]): void {
    const chosen = typeIdsFor(item);
    if (ids.every((id) => chosen.includes(id))) return;
    const job = aiJob.findAiJobDocument(item);
    const settings = aiJob.aiJobDocumentSettings(item);
    if (job && settings) {
      aiJob.aiJobDetectionSettings.set(job.jobId, { ...settings, typeIds: [...chosen, ...ids] });
    } else select([...chosen, ...ids]);
  }

  /** The selection of a review file, which was last changed at `updatedAt`. */
  function restoreSelection(ids: readonly string[], updatedAt: string): void {
    select(migrated(ids, Date.parse(updatedAt)));
  }

  /** False when the user keeps the types chosen by hand, or the profile cannot be read. */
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
    ownSelection.value = null;
    ownTableAmounts.value = null;
    storeSelection(selectedTypeIds.value, false);
    return true;
  }

  return {
    selectedTypeIds,
    selectionOverridden,
    excelRecognizeAmounts,
    tableTypeIds,
    typeIdsFor,
    tableTypeIdsFor,
    hasSpreadsheetUpload,
    spreadsheetOnlyUpload,
    listedIds,
    tickedIds,
    summary,
    setAllTypes,
    select,
    setTypeEnabled,
    enableFor,
    restoreSelection,
    switchProfile,
  };
});
