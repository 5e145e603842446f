// How the document will leave: the export switches, the pseudonyms, and the preview that shows both.
import { useTimeoutFn } from '@vueuse/core';
import { computed, ref, watch } from 'vue';
import { withAmountFuzzContext } from '#renderer/review/model/amounts/amount-context.ts';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { inheritedPseudonymRegistry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import { subjectKeyOf } from '#renderer/review/model/pseudonyms/entry-merge.ts';
import { amountDisplayText } from '#renderer/review/model/pseudonyms/lookup.ts';
import type { PseudonymEntryPatch } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import {
  type PseudonymScreen,
  usePseudonymEntries,
} from '#renderer/review/model/pseudonyms/use-pseudonym-entries.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { roleAliasSettingsOf } from '#renderer/review/policy/export-policy.ts';
import { normalizeMaterialRouteKey } from '#renderer/review/policy/material-routes.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { DocumentReviewProps, ReviewEmit, ReviewSettings } from '../review-contract.ts';
import { maskedPreviewOf } from '../text-surface/preview-text.ts';
import type { Findings } from './findings.ts';
import type { Pane } from './pane.ts';

const RECOMPUTE_DELAY_MS = 80;

export function useMasking(
  props: DocumentReviewProps,
  emit: ReviewEmit,
  findings: Findings,
  pane: Pick<Pane, 'notice'>,
) {
  const profiles = useProfilesStore();
  const isPreviewMode = ref(false);
  const hasVisitedPreview = ref(false);
  const enablePseudonymization = ref(false);
  const exportMaskingMode = ref<'partial' | 'full'>('partial');
  const removeHeaderFooter = ref(true);
  const removeImages = ref(false);
  const commentHandlingMode = ref<'remove' | 'keep'>('remove');
  const switches = {
    enablePseudonymization,
    exportMaskingMode,
    removeHeaderFooter,
    removeImages,
    commentHandlingMode,
  };

  const pseudonyms = usePseudonymEntries({
    ...switches,
    entities: findings.entities,
    visibleEntities: () => findings.masked.value,
    documentText: computed(() => props.documentText),
    unifiedMode: computed(() => !!props.unifiedMode),
    confirmStore: useConfirmStore(),
    toast: useToastStore(),
    setPreviewMode,
    emit: emit as PseudonymScreen['emit'],
    session: inheritedPseudonymRegistry,
    materialRoute: () => normalizeMaterialRouteKey(props.routeValue),
    roleAliasSettings: () => roleAliasSettingsOf(profiles.current),
    amountDisplay: () => amountDisplayOf(profiles.current),
  });

  /** The list for which the entries were last made. */
  let followedList = findings.entities.value;

  function refreshEntries({ restoreSaved = false } = {}): void {
    followedList = findings.entities.value;
    if (!enablePseudonymization.value) return;
    if (props.unifiedMode) pseudonyms.prunePseudonymEntriesAfterDelete();
    else pseudonyms.recomputePseudonymEntries({ restoreSaved });
  }

  /** Whoever reads the entries calls this first: they follow the list a moment later. */
  function settle(): void {
    if (followedList !== findings.entities.value) refreshEntries();
  }

  const settleLater = useTimeoutFn(settle, RECOMPUTE_DELAY_MS, { immediate: false });
  // A finding without an entry would stand readable in the preview.
  watch(findings.entities, () => (isPreviewMode.value ? settle() : settleLater.start()));
  watch(
    () => profiles.current,
    () => refreshEntries({ restoreSaved: true }),
    { deep: true },
  );

  function resolveReviewAmountDisplayText(
    { meta, startOffset, endOffset }: ReviewEntity,
    text: string,
  ): string {
    const context = withAmountFuzzContext(meta, props.documentText, startOffset, endOffset);
    const actions = pseudonyms.pseudonymTypeActions.value;
    return amountDisplayText(text, context, actions, amountDisplayOf(profiles.current));
  }

  /** An amount's mask depends on the settings of the moment, so it is written when the finding is handed out. */
  function withCurrentMask(entity: ReviewEntity): ReviewEntity {
    if (normalizeEntityType(entity.type) !== 'contract_amount') return entity;
    return { ...entity, masked: resolveReviewAmountDisplayText(entity, entity.text) };
  }

  const preview = computed(() =>
    isPreviewMode.value
      ? maskedPreviewOf(findings.masked.value, {
          documentText: props.documentText,
          replacesByText: !findings.isMarkdown.value,
          enablePseudonymization: enablePseudonymization.value,
          pseudonymStyle: pseudonyms.pseudonymStyle.value,
          exportMaskingMode: exportMaskingMode.value,
          lookupPseudonym: pseudonyms.lookupPseudonym,
          resolveReviewAmountDisplayText,
        })
      : null,
  );

  function setPreviewMode(on: boolean, { applyEntryDefaults = false } = {}): boolean {
    if (on && inheritedPseudonymRegistry.enabled) {
      exportMaskingMode.value = 'partial';
      pseudonyms.previewRuleMode.value = 'custom-pseudo';
    } else if (on && applyEntryDefaults) pseudonyms.previewRuleMode.value = 'selective-pseudo';
    if (on === isPreviewMode.value) return on;
    isPreviewMode.value = on;
    if (on) {
      hasVisitedPreview.value = true;
      settle();
      pseudonyms.capturePseudonymPreview();
    }
    emit('review-state-change');
    return on;
  }

  async function handlePseudonymTokenEdit(key: string, patch: PseudonymEntryPatch): Promise<void> {
    const before = pseudonyms.pseudonymEntries.value.get(key)?.currentValue;
    await pseudonyms.handlePseudonymEntryUpdate(key, patch);
    const entry = pseudonyms.pseudonymEntries.value.get(key);
    if (!entry || entry.currentValue === before) return;
    const members = pseudonyms
      .draftPseudonymEntries()
      .filter((other) => other.occurrences > 0 && subjectKeyOf(other) === subjectKeyOf(entry)).length;
    pane.notice.value = members > 1 ? `假名已更新，已同步 ${members} 个成员` : '假名已更新';
  }

  function mergePseudonyms(keys: string[], token: string): void {
    if (keys.length < 2 || !token) return;
    pseudonyms.applyPvMerge(keys, token);
    if (props.unifiedMode) emit('pv-merge', keys, token);
    else pane.notice.value = `已合并为「${token}」，全部成员假名同步`;
  }

  function settings(): ReviewSettings {
    return {
      hasVisitedPreview: hasVisitedPreview.value,
      enablePseudonymization: enablePseudonymization.value,
      pseudonymStyle: pseudonyms.pseudonymStyle.value,
      pseudonymTypeActions: { ...pseudonyms.pseudonymTypeActions.value },
      maskStyle: pseudonyms.reviewMaskStyle.value,
      removeHeaderFooter: removeHeaderFooter.value,
      removeImages: removeImages.value,
      removeComments: commentHandlingMode.value === 'remove',
      commentHandlingMode: commentHandlingMode.value,
    };
  }

  return {
    ...switches,
    isPreviewMode,
    hasVisitedPreview,
    pseudonyms,
    preview,
    refreshEntries,
    settle,
    settings,
    withCurrentMask,
    setPreviewMode,
    handlePseudonymTokenEdit,
    mergePseudonyms,
  };
}

export type Masking = ReturnType<typeof useMasking>;
