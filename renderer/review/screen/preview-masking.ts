// The masked preview of a review, and the pseudonyms that follow its list.
import { tryOnMounted, useTimeoutFn } from '@vueuse/core';
import { computed, type Ref, ref, watch } from 'vue';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { type NamePartTest, partsOfNames } from '#shared/entities/name-parts.ts';
import { isLiveReviewEntity } from '#shared/workspace/finding-origin.ts';
import { amountDisplayOf } from '../model/amounts/render-amount.ts';
import { inheritedPseudonymRegistry } from '../model/decisions/inherited-pseudonyms.ts';
import { subjectKeyOf } from '../model/pseudonyms/entry-merge.ts';
import type { PseudonymEntryPatch } from '../model/pseudonyms/pseudonym-entry.ts';
import {
  type PreviewRuleMode,
  type PseudonymScreen,
  usePseudonymEntries,
} from '../model/pseudonyms/use-pseudonym-entries.ts';
import type { ReviewEntity } from '../model/review-entity.ts';
import { roleAliasSettingsOf } from '../policy/export-policy.ts';
import { normalizeMaterialRouteKey } from '../policy/material-routes.ts';
import type { PreviewRules } from './sidebar-contract.ts';
import type { ReviewSettingsState, StepRecorder } from './undo.ts';
import type { ReviewViewProps } from './view-contract.ts';

const RECOMPUTE_DELAY_MS = 80;

export type PreviewMaskingEmit = PseudonymScreen['emit'] &
  ((name: 'pv-merge', keys: string[], token: string) => void) &
  ((name: 'review-view-change') => void);

interface Needs extends Pick<PseudonymScreen, 'entities' | 'replacesByText' | 'paintsMasks'> {
  steps: Pick<StepRecorder, 'noteSettings'>;
  /** What else changes the export of this kind of document, by name. */
  exportSettings: Readonly<Record<string, Ref<unknown>>>;
  masked: Readonly<Ref<readonly ReviewEntity[]>>;
  notice: Ref<string>;
}

export function usePreviewMasking(
  props: ReviewViewProps & { documentText?: string },
  emit: PreviewMaskingEmit,
  { entities, masked, notice, exportSettings, steps, replacesByText, paintsMasks }: Needs,
) {
  const profiles = useProfilesStore();
  const isPreviewMode = ref(false);
  const hasVisitedPreview = ref(false);
  const enablePseudonymization = ref(false);
  const exportMaskingMode = ref<'partial' | 'full'>('partial');

  const isNamePart = computed((): NamePartTest => {
    const own = partsOfNames(entities.value.filter(isLiveReviewEntity));
    const isPartElsewhere = props.namePartsElsewhere?.();
    return (key) => own.has(key) || !!isPartElsewhere?.(key);
  });

  const pseudonyms = usePseudonymEntries({
    enablePseudonymization,
    exportMaskingMode,
    exportSettings: () => Object.values(exportSettings).map(({ value }) => value),
    entities,
    visibleEntities: () => masked.value,
    documentText: computed(() => props.documentText ?? ''),
    unifiedMode: computed(() => !!props.unifiedMode),
    confirmStore: useConfirmStore(),
    toast: useToastStore(),
    setPreviewMode,
    emit,
    session: inheritedPseudonymRegistry,
    issued: () => props.issuedPseudonyms ?? [],
    countReadable: async (text) => (await props.countReadable?.(text)) ?? 0,
    materialRoute: () => normalizeMaterialRouteKey(props.routeValue),
    roleAliasSettings: () => roleAliasSettingsOf(profiles.inForce),
    amountDisplay: () => amountDisplayOf(profiles.inForce),
    isNamePart,
    replacesByText,
    paintsMasks,
  });

  const settings: Readonly<Record<string, Ref<unknown>>> = {
    ...exportSettings,
    enablePseudonymization,
    exportMaskingMode,
    pseudonymStyle: pseudonyms.pseudonymStyle,
    pseudonymTypeActions: pseudonyms.pseudonymTypeActions,
    maskStyle: pseudonyms.reviewMaskStyle,
  };

  function settingsState(): ReviewSettingsState {
    const values = Object.fromEntries(Object.entries(settings).map(([name, { value }]) => [name, value]));
    // In unified mode the tokens are the project's.
    return { values, tokens: props.unifiedMode ? new Map() : pseudonyms.pseudonymEntries.value };
  }

  /** What the user changes in the preview he sees there at once, so the export needn't show it to him again. */
  function inSight<Input extends unknown[], Result>(change: (...input: Input) => Result) {
    return (...input: Input): Result => {
      const isSeen = isPreviewMode.value && pseudonyms.isPseudonymPreviewCurrent();
      const result = change(...input);
      const note = () => {
        if (!isSeen || !isPreviewMode.value) return;
        settle();
        pseudonyms.capturePseudonymPreview();
      };
      if (result instanceof Promise) result.then(note, () => {});
      else note();
      return result;
    };
  }

  /** For what the user does to the settings of the document. */
  function undoable<Input extends unknown[], Result>(change: (...input: Input) => Result) {
    const changeInSight = inSight(change);
    return (...input: Input): Result => {
      const before = settingsState();
      const result = changeInSight(...input);
      const note = () => steps.noteSettings(before, settingsState());
      if (result instanceof Promise) result.then(note, () => {});
      else note();
      return result;
    };
  }

  function restoreSettings({ values, tokens }: ReviewSettingsState): void {
    for (const [name, value] of Object.entries(values)) settings[name].value = value;
    if (tokens.size > 0)
      pseudonyms.pseudonymEntries.value = new Map([...pseudonyms.pseudonymEntries.value, ...tokens]);
    refreshEntries();
    emit('review-state-change');
  }

  /** The list for which the entries were last made. */
  let followedList = entities.value;

  function refreshEntries({ restoreSaved = false } = {}): void {
    followedList = entities.value;
    if (!enablePseudonymization.value) return;
    if (props.unifiedMode) pseudonyms.prunePseudonymEntriesAfterDelete();
    else pseudonyms.recomputePseudonymEntries({ restoreSaved });
  }

  /** Whoever reads the entries calls this first: they follow the list a moment later. */
  function settle(): void {
    if (followedList !== entities.value) refreshEntries();
  }

  const settleLater = useTimeoutFn(settle, RECOMPUTE_DELAY_MS, { immediate: false });
  // A finding without an entry would stand readable in the preview.
  watch(entities, () => (isPreviewMode.value ? settle() : settleLater.start()));
  watch(
    () => profiles.inForce,
    () => refreshEntries({ restoreSaved: true }),
    { deep: true },
  );

  function setPreviewMode(on: boolean, { applyEntryDefaults = false } = {}): boolean {
    // Only the first time: afterwards the mode is the user's choice.
    if (on && applyEntryDefaults && !hasVisitedPreview.value)
      pseudonyms.previewRuleMode.value = inheritedPseudonymRegistry.enabled
        ? 'custom-pseudo'
        : 'selective-pseudo';
    const isChange = on !== isPreviewMode.value;
    isPreviewMode.value = on;
    if (on) {
      hasVisitedPreview.value = true;
      settle();
      pseudonyms.capturePseudonymPreview();
    }
    if (isChange) emit('review-view-change');
    return on;
  }

  // A review that was saved in its preview opens there again.
  tryOnMounted(() => isPreviewMode.value && pseudonyms.notePseudonymPreview());

  async function editEntry(key: string, patch: PseudonymEntryPatch): Promise<void> {
    const before = pseudonyms.pseudonymEntries.value.get(key)?.currentValue;
    await pseudonyms.handlePseudonymEntryUpdate(key, patch);
    const entry = pseudonyms.pseudonymEntries.value.get(key);
    // The project asks first for which documents it is meant, and says itself what has come of it.
    if (!entry || entry.currentValue === before || props.unifiedMode) return;
    const members = pseudonyms
      .draftPseudonymEntries()
      .filter((other) => other.occurrences > 0 && subjectKeyOf(other) === subjectKeyOf(entry)).length;
    notice.value = members > 1 ? `假名已更新，已同步 ${members} 个成员` : '假名已更新';
  }

  async function mergePseudonyms(keys: string[], typed: string): Promise<void> {
    if (keys.length < 2 || !typed) return;
    // The project asks for itself.
    const token = props.unifiedMode ? typed : await pseudonyms.settleTypedToken(typed, keys);
    if (!token) return;
    pseudonyms.applyPvMerge(keys, token);
    if (props.unifiedMode) emit('pv-merge', keys, token);
    else notice.value = `已合并为「${token}」，全部成员假名同步`;
  }

  const changes = {
    setMode: undoable((mode: PreviewRuleMode) => {
      pseudonyms.previewRuleMode.value = mode;
    }),
    editEntry: undoable(editEntry),
    setTypeAction: undoable(pseudonyms.handlePseudonymTypeActionUpdate),
    resetAll: undoable(pseudonyms.handlePseudonymResetAll),
    merge: undoable(mergePseudonyms),
  };
  /** For the sidebar, once it is told how to delete. */
  const rules = computed(
    (): Omit<PreviewRules, 'deleteKeys'> => ({
      ...changes,
      mode: pseudonyms.previewRuleMode.value,
      entries: pseudonyms.pseudonymPanelEntries.value,
      isNamePart: isNamePart.value,
      allowAmountFuzz: true,
      leave: () => setPreviewMode(false),
    }),
  );

  return {
    isPreviewMode,
    hasVisitedPreview,
    enablePseudonymization,
    exportMaskingMode,
    pseudonyms,
    isNamePart,
    rules,
    inSight,
    undoable,
    isUnified: () => !!props.unifiedMode,
    settingsState,
    restoreSettings,
    refreshEntries,
    settle,
    setPreviewMode,
  };
}
