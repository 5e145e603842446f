// Changes that the export dialogs make to a document. They go into its draft, so the preview shows them too.

import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { isAmountFigure } from '#renderer/project/pseudonyms/project-pseudonyms.ts';
import {
  type AmountDisplay,
  amountActionKind,
  amountDisplayOf,
} from '#renderer/review/model/amounts/render-amount.ts';
import { inheritedPseudonymRegistry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import { entityPseudonymKey, normalizeEntityKey } from '#renderer/review/model/entity-keys.ts';
import {
  buildPseudonymEntries,
  isOfOtherTier,
  showsNamePart,
} from '#renderer/review/model/pseudonyms/build-entries.ts';
import { takesPseudonym } from '#renderer/review/model/pseudonyms/key-groups.ts';
import {
  completePseudonymEntry,
  type PseudonymEntry,
} from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { entryActionOf, withInheritedTokens } from '#renderer/review/model/pseudonyms/recompute-entries.ts';
import { reservedTokensOf } from '#renderer/review/model/pseudonyms/reserved-tokens.ts';
import {
  createPseudonymBatchState,
  type PseudonymBatchState,
  seedSurnameTokenCounters,
} from '#renderer/review/model/pseudonyms/token-generator.ts';
import { roleAliasSettingsOf } from '#renderer/review/policy/export-policy.ts';
import { typeActionOf } from '#renderer/review/policy/mask-actions.ts';
import { syncExcelPseudonymEntries } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import {
  type BatchItem,
  type FindingsDraft,
  findingsDraftOf,
  type ReviewDraft,
} from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { resolveItemProfile } from '#renderer/workbench/job/profile-in-force.ts';
import { DOCUMENT_KINDS, textKindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import type { NamePartTest } from '#shared/entities/name-parts.ts';
import type { ExportMode } from '#shared/profiles/desensitization-profile.ts';
import type { StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import { exportModeFromDraft, modeSettingsOf } from '../documents/export-modes.ts';
import { useNameParts } from '../documents/name-parts.ts';
import { useMappingSync } from './mapping-sync.ts';

/**
 * When two entries share a key, the last one wins but keeps the position of the first, because a
 * Map overwrites in place.
 */
const byKey = (entries: readonly PseudonymEntry[]) => new Map(entries.map((entry) => [entry.key, entry]));

/**
 * The current mode is worked out from the draft itself, so choosing the mode already in force ends
 * before any edit. A table draft gets the mode through its own kind, which needs the resolved
 * profile. A findings draft only has the mode's settings spread over it, and its other fields
 * stay.
 */
export function setItemExportMode(item: BatchItem, mode: ExportMode): void {
  if (exportModeFromDraft(item.reviewDraft) === mode) return;
  const activeReview = useActiveReview();
  activeReview.editSheet(item, (draft) =>
    DOCUMENT_KINDS.excel.withExportMode(draft, { profile: resolveItemProfile(item), mode }),
  );
  activeReview.editFindings(item, (draft) => ({ ...draft, ...modeSettingsOf(mode) }));
  activeReview.syncActiveReviewIntoItem();
}

/** For what the user names in a dialog. As after a choice in the preview, that opens with it from then on. */
export function chooseExportMode(item: BatchItem, mode: ExportMode): void {
  setItemExportMode(item, mode);
  // A separate edit, because the call above returns early when the mode doesn't change, and the
  // flag has to be set even then. A draft that already has it is handed back as the same object.
  useDocuments().unasked(() =>
    useActiveReview().editReview(item, (draft) =>
      draft.hasVisitedPreview ? draft : { ...draft, hasVisitedPreview: true },
    ),
  );
}

/**
 * The name sits on the item and not in its draft, so no draft edit reports it, and the change has
 * to be marked by hand. An equal name marks nothing.
 */
export function setPseudonymTableName(item: BatchItem, name: string): void {
  if (item.pseudonymTableName === name) return;
  item.pseudonymTableName = name;
  useDocuments().markChanged(item);
}

/**
 * Tells whether a document has to be built again. One finding is enough: it has no entry, its
 * entry is of another tier than the amounts call for, or the style is selective and the entry has
 * no action. In any other style a missing action is no reason.
 */
function lacksEntries(
  { entities, pseudonymEntries, pseudonymStyle }: FindingsDraft,
  amounts: AmountDisplay,
): boolean {
  const entries = byKey(pseudonymEntries);
  return entities.filter(takesPseudonym).some((entity) => {
    const key = entityPseudonymKey(entity);
    const entry = entries.get(key);
    // A finding with an empty key can't be matched to an entry, so it never counts as lacking one.
    if (key === '') return false;
    return !entry || isOfOtherTier(entry, amounts) || (pseudonymStyle === 'selective' && !entry.action);
  });
}

/**
 * The batch state carries numbering from one call to the next. Whoever passes the same one for
 * several documents has them numbered together, and a fresh one starts over.
 */
interface Surroundings {
  batchState: PseudonymBatchState;
  isNamePart: NamePartTest;
}

/**
 * Builds the entries from the findings of the given draft, but reads the text and the issued
 * pseudonyms from the item. What the caller leaves out of the earlier entries is unknown to both
 * the builder and the inheritance, and that is how numbering anew drops old tokens.
 */
function ownEntriesOf(
  item: BatchItem,
  draft: FindingsDraft,
  earlier: readonly PseudonymEntry[],
  surroundings: Surroundings,
): PseudonymEntry[] {
  const { pseudonymTypeActions: actions } = draft;
  const profile = resolveItemProfile(item);
  const kind = textKindOf(item).export;
  const documentText = kind.reviewedText(item).text;
  const built = buildPseudonymEntries(kind.findings(draft), earlier, {
    ...surroundings,
    materialRoute: item.selectedRouteKey,
    documentText,
    roleAliasSettings: roleAliasSettingsOf(profile),
    amountTier: amountActionKind(typeActionOf(actions, 'contract_amount')),
    amountDisplay: amountDisplayOf(profile),
    issued: item.issuedPseudonyms,
  });
  const reserved = reservedTokensOf(documentText, item.issuedPseudonyms);
  const entries = withInheritedTokens(byKey(built), (own) =>
    inheritedPseudonymRegistry.apply(own, byKey(earlier), reserved),
  );
  // In the selective style this overwrites the action of each entry, kept ones included. A caller
  // that wants the former actions has to put them back.
  return [...entries.values()].map((entry) =>
    draft.pseudonymStyle === 'selective'
      ? { ...entry, action: entryActionOf(entry, actions, kind.paintsMasks) }
      : entry,
  );
}

/**
 * Numbers a document by itself again. What was typed or merged stays, and so does what has left in a file, since that must
 * lead back to its names.
 */
export function numberAnew(item: BatchItem, mergedKeys: ReadonlySet<string>): void {
  const issued = new Set(item.issuedPseudonyms.map(([, token]) => token));
  // With an automatic value of P3, an entry that now reads Q stays because the two differ. One
  // that still reads P3 stays only if P3 was issued, under whatever key, or if its normalized key
  // was merged.
  const isKept = ({ key, autoValue, currentValue }: StoredPseudonymEntry) =>
    currentValue !== autoValue || issued.has(currentValue) || mergedKeys.has(normalizeEntityKey(key));
  // Figures of amounts are dropped even if they were typed or issued. The rest is locked before it
  // goes back in as earlier entries.
  const keptOf = ({ pseudonymEntries }: ReviewDraft) =>
    pseudonymEntries
      .filter((entry) => isKept(entry) && !isAmountFigure(entry.key, entry.currentValue))
      .map((entry) => completePseudonymEntry({ ...entry, locked: true }));
  const activeReview = useActiveReview();
  activeReview.editSheet(item, (draft) =>
    syncExcelPseudonymEntries(
      { ...draft, pseudonymEntries: keptOf(draft) },
      amountDisplayOf(resolveItemProfile(item)),
    ),
  );
  activeReview.editFindings(item, (draft) => {
    // Taken from all entries before the filter, so a finding whose token is dropped still keeps
    // its action. Only a key without an action gets the computed one.
    const actions = new Map(draft.pseudonymEntries.map(({ key, action }) => [key, action]));
    const surroundings = { batchState: createPseudonymBatchState(), isNamePart: useNameParts().inAll() };
    const entries = ownEntriesOf(item, draft, keptOf(draft), surroundings);
    return {
      ...draft,
      pseudonymEntries: entries.map((entry) => ({
        ...entry,
        action: actions.get(entry.key) ?? entry.action,
      })),
    };
  });
}

/**
 * Gives their pseudonyms to findings that no view has shown yet. Whatever has a token keeps it. In unified mode the
 * project does so for all documents.
 */
export function materializeBatchPseudonyms(items: readonly BatchItem[]): void {
  // The given items play no part here: the sync is only requested, and nothing below runs.
  if (useProjectModeStore().isUnifiedMode) {
    useMappingSync().requestUnifiedMappingSync();
    return;
  }
  const activeReview = useActiveReview();
  const pseudonymous = items.filter(({ reviewDraft }) => reviewDraft?.enablePseudonymization);
  const batchState = createPseudonymBatchState();
  const isNamePart = useNameParts().inAll();
  const isTellingIn = (item: BatchItem) => (entry: StoredPseudonymEntry) =>
    showsNamePart(entry, { isNamePart, issued: item.issuedPseudonyms });
  // This has to finish for all documents before the next loop builds any. In a single loop the
  // first document would be numbered before the counters had seen the tokens kept in the second.
  // Entries that show a part of a name are left out of the seeding.
  for (const item of pseudonymous) {
    const isTelling = isTellingIn(item);
    const kept = item.reviewDraft?.pseudonymEntries.filter((entry) => !isTelling(entry));
    seedSurnameTokenCounters(batchState, kept ?? []);
  }

  for (const item of pseudonymous) {
    // The marks of a spreadsheet get their entries as they come.
    const own = findingsDraftOf(item);
    const amounts = amountDisplayOf(resolveItemProfile(item));
    // A document with complete entries is still built again if one of them shows a part of a name.
    // Without a findings draft it is skipped.
    if (!own || !(lacksEntries(own, amounts) || own.pseudonymEntries.some(isTellingIn(item)))) continue;
    activeReview.editFindings(item, (draft) => ({
      ...draft,
      pseudonymEntries: ownEntriesOf(item, draft, draft.pseudonymEntries, { batchState, isNamePart }),
    }));
  }
  activeReview.syncActiveReviewIntoItem();
}
