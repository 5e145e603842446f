// The masked preview and its panel.
import { computed, shallowRef } from 'vue';
import { inheritedPseudonymRegistry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import {
  askAboutOwner,
  askAboutWords,
  settleToken,
  type TokenSurroundings,
  typedForm,
} from '#renderer/review/model/pseudonyms/distinct-token.ts';
import {
  issuedOwnerOf,
  otherHolderOf,
  sharedTokenQuestion,
} from '#renderer/review/model/pseudonyms/entry-edits.ts';
import type {
  PseudonymEntry,
  PseudonymEntryPatch,
} from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { mayShowToken } from '#renderer/review/model/pseudonyms/readable-token.ts';
import type { PreviewRuleMode } from '#renderer/review/model/pseudonyms/use-pseudonym-entries.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import type { ExportMode, PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';
import {
  panelEntries,
  panelWork,
  withAutomaticTokens,
  withEntryPatch,
  withMergedKeys,
  withTypeAction,
} from '../draft/entry-edits.ts';
import { pseudonymKeyOf } from '../draft/marks.ts';
import { modeWork, syncingWork } from '../draft/pseudonym-sync.ts';
import { fieldsBetween } from '../draft/review-draft.ts';
import type { ExcelReviewDraft, SheetReviewEmit, SheetReviewProps } from '../sheet-review-contract.ts';
import type { Marking } from './marking.ts';
import type { SheetDraft } from './sheet-draft.ts';

const EXPORT_MODE_OF: Record<PreviewRuleMode, ExportMode> = {
  'custom-pseudo': 'custom_pseudonym',
  'selective-pseudo': 'selective_pseudonym',
  'full-star': 'full_star',
  'partial-star': 'default_star',
};
const RULE_MODES = Object.keys(EXPORT_MODE_OF) as PreviewRuleMode[];

export function useSheetPreview(
  props: SheetReviewProps,
  emit: SheetReviewEmit,
  state: SheetDraft,
  marking: Marking,
) {
  const { draft } = state;
  const confirm = useConfirmStore();
  const inMode = (before: ExcelReviewDraft, mode: ExportMode) =>
    modeWork(before, mode, state.amounts.value, true);
  const entries = computed(() => panelEntries(draft.value, state.book.value));
  /** Shown at once, while the marks are still being changed. */
  const chosenMode = shallowRef<PreviewRuleMode>();
  const mode = computed(
    () =>
      chosenMode.value ??
      RULE_MODES.find((each) => EXPORT_MODE_OF[each] === draft.value.exportMode) ??
      'custom-pseudo',
  );

  async function setMode(next: PreviewRuleMode): Promise<void> {
    const change = state.editBy((before) => inMode(before, EXPORT_MODE_OF[next]));
    chosenMode.value = next;
    await change.finally(() => {
      if (chosenMode.value === next) chosenMode.value = undefined;
    });
  }

  /** In unified mode the tokens are the project's, which remembers the change itself. */
  const changeTokens = (edited: (before: ExcelReviewDraft) => ExcelReviewDraft) =>
    state.edit(edited, !props.unifiedMode);

  /** The preview of a large table shows a moment later. */
  function setPreviewMode(on: boolean, { applyEntryDefaults = false } = {}): boolean {
    void state.change(function* (before) {
      // Only the first time: afterwards the mode and each entry's action are the user's choice.
      const startsMixed =
        on && applyEntryDefaults && !before.hasVisitedPreview && !inheritedPseudonymRegistry.enabled;
      const shown = { isPreviewMode: on, hasVisitedPreview: on || before.hasVisitedPreview };
      if (!on) return () => state.show(shown);
      const next = yield* startsMixed
        ? inMode(before, 'selective_pseudonym')
        : syncingWork(before, state.amounts.value);
      yield* panelWork(next, state.book.value);
      return () => state.show({ ...fieldsBetween(before, next), ...shown });
    });
    return on;
  }

  function surroundingsOf(keys: readonly string[]): TokenSurroundings {
    const all = new Map(entries.value.map((entry) => [entry.key, entry]));
    const own = keys.flatMap((key) => all.get(key) ?? []);
    return {
      countReadable: async (text) => (await props.countReadable?.(text)) ?? 0,
      ownerOf: (token) =>
        otherHolderOf(token, all.values(), own)?.normalized ??
        issuedOwnerOf(token, all, own, props.issuedPseudonyms ?? []),
    };
  }

  async function merge(keys: string[], typed: string): Promise<void> {
    if (keys.length < 2 || !typed) return;
    const token = props.unifiedMode ? typed : await settleToken(typed, surroundingsOf(keys), confirm);
    if (!token) return;
    await changeTokens((before) => withMergedKeys(before, keys, token));
    if (props.unifiedMode) emit('pv-merge', keys, token);
    else marking.tell(`已合并为「${token}」，全部成员假名同步`);
  }

  async function editEntry(key: string, patch: PseudonymEntryPatch): Promise<void> {
    const entry = entries.value.find((each) => each.key === key);
    const token = patch.currentValue && typedForm(patch.currentValue);
    if (!entry) return;
    const keys = entries.value.map((each) => each.key);
    if (token && !props.unifiedMode && !(await mayShowToken(token, keys, confirm))) return;
    // Two people under one token would be restored as one.
    const holder = token && !props.unifiedMode && otherHolderOf(token, entries.value, [entry]);
    if (holder) {
      if ((await confirm.open(sharedTokenQuestion(token, holder))) === true)
        await merge([holder.key, key], token);
      return;
    }
    if (token && !props.unifiedMode) return useTypedToken(entry, patch, token);
    const change = token === undefined ? state.edit : changeTokens;
    await change((before) => withEntryPatch(before, key, patch));
    if (props.unifiedMode && token !== undefined && entry.entityType !== 'image')
      emit('unified-token-update', key, token);
  }

  async function useTypedToken(entry: PseudonymEntry, patch: PseudonymEntryPatch, typed: string) {
    const use = (token: PseudonymEntryPatch) =>
      state.edit((before) => withEntryPatch(before, entry.key, { ...patch, ...token }));
    const surroundings = surroundingsOf([entry.key]);
    const token = await askAboutOwner(typed, surroundings, confirm);
    if (token === null) return;
    await use({ currentValue: token });
    const settled = await askAboutWords(token, surroundings, confirm);
    if (settled === null) await use({ currentValue: entry.currentValue, locked: entry.locked });
    else if (settled !== token) await use({ currentValue: settled });
  }

  function deleteKeys(keys: string[]): void {
    if (props.unifiedMode) emit('pv-batch-delete', keys);
    else {
      const wanted = new Set(keys);
      marking.deleteMarks(state.entities.value.filter((mark) => wanted.has(pseudonymKeyOf(mark))));
    }
  }

  function resetAll(): void {
    void changeTokens(withAutomaticTokens);
    if (props.unifiedMode) emit('unified-reset-all', entries.value);
  }

  return {
    ...{ entries, mode, setPreviewMode, setMode, merge, editEntry, deleteKeys, resetAll },
    setTypeAction: (type: string, action: PseudonymTypeAction) =>
      void state.edit((before) => withTypeAction(before, type, action)),
  };
}
