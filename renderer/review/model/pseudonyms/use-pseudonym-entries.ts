// The pseudonyms of one review screen: their entries, what the preview shows, and the approval before an export.
import { computed, type Ref, ref, shallowRef } from 'vue';
import type { RoleAliasSettings } from '#renderer/review/policy/export-policy.ts';
import { type TypeActions, typeActionOf } from '#renderer/review/policy/mask-actions.ts';
import type { ConfirmAnswer, ConfirmRequest } from '#renderer/shell/confirm-store.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { NamePartTest } from '#shared/entities/name-parts.ts';
import { messageOf } from '#shared/errors.ts';
import type { MaskStyle, PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';
import type { IssuedPseudonyms, StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import { type AmountDisplay, amountActionKind, amountDisplayOf } from '../amounts/render-amount.ts';
import type { InheritedPseudonymRegistry } from '../decisions/inherited-pseudonyms.ts';
import type { ReviewEntity } from '../review-entity.ts';
import {
  askAboutOwner,
  askAboutWords,
  settleToken,
  type TokenSurroundings,
  typedForm,
} from './distinct-token.ts';
import {
  groupEntityOccurrencesByKey,
  issuedOwnerOf,
  listPseudonymEntries,
  otherHolderOf,
  patchEntry,
  resetEntries,
  sharedTokenQuestion,
} from './entry-edits.ts';
import {
  assertNoPseudonymMigrationNeeded,
  assignPseudonymSubjectIds,
  mapEntries,
  mergePseudonymEntries,
  mergePseudonymEntryKeys,
} from './entry-merge.ts';
import { createPseudonymLookup, type LookedUp } from './lookup.ts';
import { buildOrgAliasResolver } from './org-short-names.ts';
import {
  completePseudonymEntry,
  type PseudonymEntry,
  type PseudonymEntryMap,
  type PseudonymEntryPatch,
} from './pseudonym-entry.ts';
import { mayShowToken } from './readable-token.ts';
import { entryActionOf, recomputeEntries, recountEntries, withInheritedTokens } from './recompute-entries.ts';
import { reservedTokensOf } from './reserved-tokens.ts';
import { PreviewSignature, reviewedEntityState } from './review-signature.ts';

/**
 * Passed as the timeout of the notice that an export is waiting for another look, so that notice
 * stays for eight seconds.
 */
const NOTICE_MS = 8000;

/**
 * Folds three refs into one choice: whether pseudonyms are on, their style, and the masking mode.
 * The last counts here only while pseudonyms are off.
 */
export type PreviewRuleMode = 'partial-star' | 'full-star' | 'custom-pseudo' | 'selective-pseudo';

/**
 * Each event name maps to the tuple of its arguments, from which `emit` below gets its signature.
 */
interface PseudonymEvents {
  'review-state-change': [];
  'unified-token-update': [key: string, token: string];
  'unified-reset-all': [entries: { key: string; autoValue: string }[]];
  'unified-mapping-refresh-request': [];
}

/**
 * What the screen lends to the composable. Refs are shared both ways where they are writable; the
 * optional functions each have a fallback where they are read.
 */
export interface PseudonymScreen {
  /** Deleted ones included. */
  entities: Readonly<Ref<readonly ReviewEntity[]>>;
  visibleEntities(): readonly ReviewEntity[];
  documentText: Readonly<Ref<string>>;
  /** The project owns the tokens. */
  unifiedMode: Readonly<Ref<boolean>>;
  /**
   * Written from here too: setting `previewRuleMode` switches it.
   */
  enablePseudonymization: Ref<boolean>;
  /**
   * Choosing the selective style sets this to `full`, and the two star modes set it to their own
   * value.
   */
  exportMaskingMode: Ref<'partial' | 'full'>;
  /** What else changes the export of this kind of document; a change of it asks for a new look at the preview. */
  exportSettings(): unknown;
  confirmStore: { open(request: ConfirmRequest): Promise<ConfirmAnswer> };
  /**
   * `info` returns an id, which is kept so that `remove` can take the notice down once the export
   * goes through.
   */
  toast: Record<'info' | 'warning', (text: string, options?: { timeoutMs: number }) => string> & {
    remove(id: string): void;
  };
  setPreviewMode(on: boolean): unknown;
  /**
   * A union of tuples, one for each event, so the name fixes what must follow:
   * `unified-token-update` needs a key and a token, `review-state-change` takes nothing more.
   */
  emit(
    ...event: { [Name in keyof PseudonymEvents]: [Name, ...PseudonymEvents[Name]] }[keyof PseudonymEvents]
  ): void;
  session: Pick<InheritedPseudonymRegistry, 'enabled' | 'canonicalKey' | 'apply'>;
  issued?(): IssuedPseudonyms;
  /**
   * Without it the count is taken as 0.
   */
  countReadable?(text: string): Promise<number>;
  /**
   * Undefined and an empty string both fall back to `general`.
   */
  materialRoute?(): string | undefined;
  roleAliasSettings?(): RoleAliasSettings;
  amountDisplay?(): AmountDisplay;
  /**
   * A ref that holds a function: putting another function in it makes the lookup below rebuild.
   */
  isNamePart: Readonly<Ref<NamePartTest>>;
  /** One text has one replacement, wherever it stands. */
  replacesByText?(): boolean;
  /** Of pages, where a finding may also leave without any text in its place. */
  paintsMasks?: boolean;
}

/**
 * Keeps the entries in one map that is replaced as a whole and never edited in place. Findings
 * flow in through `recomputePseudonymEntries`, the user's edits through `change`, and `lookup`
 * derives what the preview shows from the result. Only the edits report `review-state-change`;
 * recomputing, pruning and loading replace the map silently, so a caller that needs the event must
 * send it.
 */
export function usePseudonymEntries(screen: PseudonymScreen) {
  const { entities, documentText, unifiedMode, enablePseudonymization, exportMaskingMode, emit, session } =
    screen;
  const reviewMaskStyle = ref<MaskStyle>('black');
  const pseudonymStyle = ref<'custom' | 'selective'>('custom');
  const pseudonymTypeActions = shallowRef<TypeActions>({});
  // Shallow, so only assigning a new map is noticed; setting a key in the present one would leave
  // the lookup and the panel stale.
  const pseudonymEntries = shallowRef<PseudonymEntryMap>(new Map());
  const reviewedPseudonymPreview = new PreviewSignature();
  /** What asks for a look at the preview. Over the dialogs of the export it would ask for what has just been done. */
  let noticeId = '';

  const isSelective = computed(() => pseudonymStyle.value === 'selective');
  const amountDisplay = computed(() => screen.amountDisplay?.() ?? amountDisplayOf());
  // Depends on the text alone, so recomputing entries for an unchanged text uses the same resolver
  // again.
  const aliasResolver = computed(() => buildOrgAliasResolver(documentText.value));
  // Holds a function built from the present state. Read `lookup.value` at each use; a copy that
  // was kept would go on answering from older entries.
  const lookup = computed(() =>
    createPseudonymLookup({
      entities: entities.value,
      entries: pseudonymEntries.value,
      documentText: documentText.value,
      isSelective: isSelective.value,
      amountDisplay: amountDisplay.value,
      isUnified: unifiedMode.value || session.enabled,
      issued: screen.issued?.(),
      isNamePart: screen.isNamePart.value,
      replacesByText: screen.replacesByText?.(),
    }),
  );

  // The callback asks for the token with the type, text and offset of the single occurrence, so
  // the panel goes through the same lookup as the preview.
  const pseudonymPanelEntries = computed(() =>
    groupEntityOccurrencesByKey(
      screen.visibleEntities(),
      pseudonymEntries.value,
      ({ text }) => text,
      documentText.value,
      (entry, { type, text, startOffset }) => lookup.value.tokenAt(entry, type, text, startOffset),
    ),
  );

  const actionOf = (entry: PseudonymEntry) =>
    entryActionOf(entry, pseudonymTypeActions.value, screen.paintsMasks);

  // All steps compare with `previous`, read once before the map is replaced: first the entries are
  // rebuilt from the findings, then the session may continue inherited tokens, and subject ids
  // come last because they are assigned to the final entries. The type actions are passed only in
  // the selective style, though the amount tier is read from them in both.
  function recomputePseudonymEntries({ restoreSaved = false } = {}): void {
    const previous = pseudonymEntries.value;
    const issued = screen.issued?.();
    const entries = recomputeEntries(entities.value, previous, {
      restoreSaved,
      typeActions: isSelective.value ? pseudonymTypeActions.value : undefined,
      paintsMasks: screen.paintsMasks,
      definedIn: aliasResolver.value,
      inheritedKeyOf: (key) => session.canonicalKey(key),
      materialRoute: screen.materialRoute?.() || 'general',
      roleAliasSettings: screen.roleAliasSettings?.(),
      documentText: documentText.value,
      amountTier: amountActionKind(typeActionOf(pseudonymTypeActions.value, 'contract_amount')),
      amountDisplay: amountDisplay.value,
      issued,
      isNamePart: screen.isNamePart.value,
    });
    // Tokens reserved by the text or already issued are handed to the session along with the
    // entries it continues.
    const reserved = reservedTokensOf(documentText.value, issued);
    const continued = withInheritedTokens(entries, (own) => session.apply(own, previous, reserved));
    pseudonymEntries.value = assignPseudonymSubjectIds(continued, previous);
  }

  // Only recounts the entries there are. An empty map is left alone, so nothing is replaced and
  // nothing is recalculated.
  function prunePseudonymEntriesAfterDelete(): void {
    if (pseudonymEntries.value.size > 0)
      pseudonymEntries.value = recountEntries(entities.value, pseudonymEntries.value);
  }

  /** Takes the entries of a draft as they are; `recomputePseudonymEntries` with `restoreSaved` follows. */
  function loadPseudonymEntries(saved: readonly StoredPseudonymEntry[]): void {
    pseudonymEntries.value = mergePseudonymEntries(saved.map(completePseudonymEntry));
  }

  /** The text itself when it has no entry; empty when it is shown as stars. */
  const lookupPseudonym = (finding: LookedUp): string => lookup.value(finding);

  // The type actions must be set before this is called, since the event goes out at once and a
  // listener may read them.
  function change(entries: PseudonymEntryMap): void {
    pseudonymEntries.value = entries;
    emit('review-state-change');
  }

  // The entries are read once, so every question asked with the result judges by the same map.
  // Entries of `keys` don't count as other holders, and a key without an entry is skipped. An
  // owner among the present entries comes before one from the issued pseudonyms.
  function surroundingsOf(keys: readonly string[]): TokenSurroundings {
    const entries = pseudonymEntries.value;
    const own = keys.flatMap((key) => entries.get(key) ?? []);
    return {
      countReadable: async (text) => (await screen.countReadable?.(text)) ?? 0,
      ownerOf: (token) =>
        otherHolderOf(token, entries.values(), own)?.normalized ??
        issuedOwnerOf(token, entries, own, screen.issued?.() ?? []),
    };
  }

  /** For a merge. Answers null when the user keeps the tokens that these keys have. */
  const settleTypedToken = (token: string, keys: readonly string[]) =>
    settleToken(token, surroundingsOf(keys), screen.confirmStore);

  // In unified mode the project decides, so the patch is applied without questions and the token
  // is reported. Otherwise a typed token must first pass `mayShowToken`, then the check for
  // another holder, then `useTypedToken`. A patch without a token, or with an empty one, skips all
  // three.
  async function handlePseudonymEntryUpdate(key: string, patch: PseudonymEntryPatch): Promise<void> {
    const entry = pseudonymEntries.value.get(key);
    if (!entry) return;
    const token = patch.currentValue && typedForm(patch.currentValue);
    const keys = pseudonymEntries.value.keys();
    if (token && !unifiedMode.value && !(await mayShowToken(token, keys, screen.confirmStore))) return;
    const holder =
      token && !unifiedMode.value && otherHolderOf(token, pseudonymEntries.value.values(), [entry]);
    // If another entry already has 【某某1】 and the user types 【某某1】 here, the two can only share it
    // by becoming one subject. Any answer but `true` drops the whole patch, including its other
    // fields.
    if (holder) {
      if ((await screen.confirmStore.open(sharedTokenQuestion(token, holder))) === true) {
        applyPvMerge([holder.key, key], token);
      }
      return;
    }
    if (token && !unifiedMode.value) return useTypedToken(entry, patch, token);
    change(patchEntry(pseudonymEntries.value, entry, patch));
    // Compared with undefined and not tested for truth, so that an emptied token is reported as
    // well.
    if (unifiedMode.value && token !== undefined) emit('unified-token-update', key, token);
  }

  // The token is written before its words are checked, and the last answer then decides: null puts
  // back the old value and lock, the same token leaves things as they are, another one replaces
  // it.
  async function useTypedToken(entry: PseudonymEntry, patch: PseudonymEntryPatch, typed: string) {
    // Starts from the entry as it was before the edit each time, so the patch has to be included
    // again in every call.
    const use = (token: PseudonymEntryPatch) =>
      change(patchEntry(pseudonymEntries.value, entry, { ...patch, ...token }));
    const surroundings = surroundingsOf([entry.key]);
    const token = await askAboutOwner(typed, surroundings, screen.confirmStore);
    if (token === null) return;
    use({ currentValue: token });
    const settled = await askAboutWords(token, surroundings, screen.confirmStore);
    if (settled === null) use({ currentValue: entry.currentValue, locked: entry.locked });
    else if (settled !== token) use({ currentValue: settled });
  }

  // The type actions are cleared first, so the reset entries don't meet the old ones.
  function handlePseudonymResetAll(): void {
    if (isSelective.value) pseudonymTypeActions.value = {};
    change(resetEntries(pseudonymEntries.value, isSelective.value));
    if (!unifiedMode.value) return;
    // Keyed again by each entry's own key: an entry that stands in the map under two keys is sent
    // once.
    const distinct = new Map(
      [...pseudonymEntries.value.values()].map(({ key, autoValue }) => [key, { key, autoValue }]),
    );
    emit('unified-reset-all', [...distinct.values()]);
  }

  // The type is normalized before it is stored and compared. An action set on a single entry of
  // that type is overwritten.
  function handlePseudonymTypeActionUpdate(type: string, action: PseudonymTypeAction): void {
    const folded = normalizeEntityType(type);
    pseudonymTypeActions.value = { ...pseudonymTypeActions.value, [folded]: action };
    change(
      mapEntries(pseudonymEntries.value, (entry) =>
        entry.entityType === folded ? { ...entry, action } : entry,
      ),
    );
  }

  // With fewer than two keys or an empty token nothing changes and no event is sent.
  function applyPvMerge(keys: readonly string[], token: string): void {
    if (keys.length >= 2 && token) change(mergePseudonymEntryKeys(pseudonymEntries.value, keys, token));
  }

  /** While pseudonyms are off the entries don't follow the findings, so they catch up here. */
  function catchUp(): void {
    // In unified mode the entries come from the project, so they are only requested, and only when
    // there are none.
    if (!unifiedMode.value) recomputePseudonymEntries({ restoreSaved: true });
    else if (pseudonymEntries.value.size === 0) emit('unified-mapping-refresh-request');
  }

  function setCustomPseudonymStyle(): void {
    pseudonymStyle.value = 'custom';
    catchUp();
    emit('review-state-change');
  }

  // The style must be set before `catchUp`, because recomputing passes the type actions only when
  // it is selective. Afterwards each entry gets its action written out. `change` sends the event,
  // so none is sent here.
  function setSelectivePseudonymStyle(): void {
    pseudonymStyle.value = 'selective';
    exportMaskingMode.value = 'full';
    catchUp();
    change(mapEntries(pseudonymEntries.value, (entry) => ({ ...entry, action: actionOf(entry) })));
  }

  const previewRuleMode = computed<PreviewRuleMode>({
    get() {
      if (enablePseudonymization.value) return isSelective.value ? 'selective-pseudo' : 'custom-pseudo';
      return exportMaskingMode.value === 'full' ? 'full-star' : 'partial-star';
    },
    // Pseudonyms are switched first, then one branch runs, and each of them sends
    // `review-state-change` once. The star modes leave the pseudonym style untouched.
    set(mode) {
      enablePseudonymization.value = mode === 'custom-pseudo' || mode === 'selective-pseudo';
      if (mode === 'custom-pseudo') return setCustomPseudonymStyle();
      if (mode === 'selective-pseudo') return setSelectivePseudonymStyle();
      exportMaskingMode.value = mode === 'full-star' ? 'full' : 'partial';
      emit('review-state-change');
    },
  });

  // Everything that counts as a change since the last look. A new setting that affects the export
  // has to appear here or in `exportSettings`, or changing it won't ask for another look.
  function pseudonymReviewState() {
    return {
      entities: reviewedEntityState(entities.value),
      entries: [...pseudonymEntries.value],
      style: pseudonymStyle.value,
      actions: pseudonymTypeActions.value,
      mask: reviewMaskStyle.value,
      masking: exportMaskingMode.value,
      settings: screen.exportSettings(),
    };
  }

  /** As it stands there. */
  const notePseudonymPreview = () => reviewedPseudonymPreview.capture(pseudonymReviewState());

  // Recomputes before noting, so that the signature belongs to the entries the preview goes on to
  // show. In unified mode they are noted as they are.
  function capturePseudonymPreview(): void {
    if (!enablePseudonymization.value) return;
    if (!unifiedMode.value) recomputePseudonymEntries();
    notePseudonymPreview();
  }

  // A function and not a computed value, to be asked anew each time. While pseudonyms are off
  // there is nothing to approve, so it answers true.
  const isPseudonymPreviewCurrent = () =>
    !enablePseudonymization.value || reviewedPseudonymPreview.matches(pseudonymReviewState());

  /** Pseudonyms are exported only as the user last saw them. */
  function ensurePseudonymReviewApproval(): boolean {
    // After an edit the first call opens the preview, notes its state and answers false; a second
    // call with nothing changed in between finds the same signature and answers true.
    if (!enablePseudonymization.value) return true;
    // Entries counted as 0 are left out, but one without a count stays in. In the selective style
    // only those that really become pseudonyms are checked.
    const written = [...pseudonymEntries.value.values()].filter(
      (entry) => entry.occurrences !== 0 && (!isSelective.value || actionOf(entry) === 'pseudonym'),
    );
    // An error thrown on the way becomes a warning and ends in false, so the export stops there
    // too.
    try {
      assertNoPseudonymMigrationNeeded(written);
      // Where nothing is masked there is nothing to look at.
      if (isPseudonymPreviewCurrent() || screen.visibleEntities().length === 0) {
        screen.toast.remove(noticeId);
        return true;
      }
      screen.setPreviewMode(true);
      capturePseudonymPreview();
      // Whoever misses it takes the preview for the end of the export.
      noticeId = screen.toast.info('假名或审查内容已更新，请核对当前预览后再次点击导出', {
        timeoutMs: NOTICE_MS,
      });
    } catch (error) {
      screen.toast.warning(messageOf(error, '请先核对假名设置'));
    }
    return false;
  }

  return {
    reviewMaskStyle,
    pseudonymStyle,
    pseudonymTypeActions,
    pseudonymEntries,
    pseudonymPanelEntries,
    previewRuleMode,
    recomputePseudonymEntries,
    prunePseudonymEntriesAfterDelete,
    loadPseudonymEntries,
    // The counterpart of `loadPseudonymEntries`: a list of the entries as they are at the moment
    // of the call.
    draftPseudonymEntries: () => listPseudonymEntries(pseudonymEntries.value),
    lookupPseudonym,
    settleTypedToken,
    handlePseudonymEntryUpdate,
    handlePseudonymResetAll,
    handlePseudonymTypeActionUpdate,
    applyPvMerge,
    notePseudonymPreview,
    capturePseudonymPreview,
    isPseudonymPreviewCurrent,
    ensurePseudonymReviewApproval,
  };
}
