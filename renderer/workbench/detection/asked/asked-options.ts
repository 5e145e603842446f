// What an outside assistant asked for goes into the draft of its document, so that the review shows what will leave.

import { EXPORT_MODE_LABELS } from '#renderer/review/components/review-labels.ts';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import type { TypeActions } from '#renderer/review/policy/mask-actions.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { applyExcelExportMode } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import type { BatchItem, FindingsDraft } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { exportModeFromDraft, exportModeLabel } from '#renderer/workbench/documents/export-modes.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { useAiJob } from '#renderer/workbench/job/ai-job.ts';
import { aiJobExportMode, exportModeOf, starsBlockedBy } from '#renderer/workbench/job/export-mode.ts';
import { resolveItemProfile } from '#renderer/workbench/job/profile-in-force.ts';
import { setItemExportMode } from '#renderer/workbench/unified/document-settings.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import type { AiCollabRedactionOptions } from '#shared/aicollab/redaction-options.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { fileKindOf } from '#shared/file-kinds.ts';
import type { ExportMode, PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';
import { giveAskedNames } from './asked-names.ts';

/** Nobody looks at these in an automatic run, so they never leave. */
const WITHOUT_MARGINS = {
  removeHeaderFooter: true,
  removeComments: true,
  commentHandlingMode: 'remove',
} as const;

/** Documents that have been given what was asked for: from then on it is the user's to change. */
const given = new WeakSet<BatchItem>();

function leavingMode(asked: ExportMode, options: AiCollabRedactionOptions | null): ExportMode {
  // Pseudonyms that the user has chosen in the review are pseudonyms like any other.
  if (asked === 'default_pseudonym') return 'custom_pseudonym';
  // Nobody looks at what an automatic run masks, so no half of a number leaves in it.
  return asked === 'default_star' && options?.executionMode === 'automatic' ? 'full_star' : asked;
}

export const askedModeOf = (item: BatchItem): ExportMode =>
  leavingMode(aiJobExportMode(item), useAiJob().aiRedactionOptionsFor(item));

/** What the assistant is to get, for the question whether it may. */
export function askedCopiesOf(job: AiCollabJobView): string {
  const { redactionOptions: options = null, askedMasks = [], namedSettings, sourceRequest } = job;
  const kinds = sourceRequest?.paths.map(fileKindOf) ?? [];
  const arePainted = kinds.length > 0 && kinds.every((kind) => kind === 'pdf' || kind === 'image');
  const isOfProfile =
    options?.useProfileModeDefault &&
    options.taskMode !== 'ai_process_restore' &&
    !!namedSettings?.profiles.length;
  const modes = new Set(askedMasks.map((asked) => leavingMode(exportModeOf(asked), options)));
  // It only stands there because the assistant has named no other.
  if (isOfProfile) modes.delete('custom_pseudonym');
  const ways = [
    ...[...modes].map((mode) => exportModeLabel(mode, arePainted)),
    ...(isOfProfile
      ? [`按方案设置${options.executionMode === 'automatic' ? '，半 * 号改为全 * 号' : ''}`]
      : []),
  ];
  const isUsual = ways.every((way) => way === EXPORT_MODE_LABELS.custom_pseudonym);
  return isUsual ? '假名化稿' : `脱敏稿（${ways.join('、')}）`;
}

function askedActions({ advanced }: AiCollabRedactionOptions): Record<string, PseudonymTypeAction> {
  const rules = advanced?.pseudonymRules ?? [];
  // A text copy cannot be painted over, so a mask is stars everywhere.
  return Object.fromEntries(
    rules.map(({ entityType, action }) => [entityType, action === 'mask' ? 'full_star' : 'pseudonym']),
  );
}

/** For what the user's profile says of a type, as for the whole copy. */
const leavingAction = (action: PseudonymTypeAction, { executionMode }: AiCollabRedactionOptions) =>
  executionMode === 'automatic' && action === 'partial_star' ? 'full_star' : action;

function actionsWith(own: TypeActions, options: AiCollabRedactionOptions): TypeActions {
  const actions = Object.entries({ ...own, ...askedActions(options) });
  return Object.fromEntries(actions.map(([type, action]) => [type, leavingAction(action, options)]));
}

/** Only a Word file has these; the others answer nothing. */
function askedContentOf(draft: FindingsDraft, { advanced, executionMode }: AiCollabRedactionOptions) {
  if (!('removeImages' in draft)) return {};
  const {
    removeImages = draft.removeImages,
    removeHeaderFooter = draft.removeHeaderFooter,
    commentHandlingMode = draft.commentHandlingMode,
  } = advanced ?? {};
  const removeComments = commentHandlingMode === 'remove';
  const asked = { removeImages, removeHeaderFooter, removeComments, commentHandlingMode };
  if (executionMode !== 'automatic') return asked;
  // The assistant can add to what the user removes, never take away, also not by the name of another profile.
  const isOwnChoice = draft.removeImages || useProfilesStore().inUse?.docx.removeImages === true;
  return { ...asked, ...WITHOUT_MARGINS, removeImages: removeImages || isOwnChoice };
}

function withAskedLook(draft: FindingsDraft, options: AiCollabRedactionOptions): FindingsDraft {
  const { advanced, maskingMode } = options;
  const actions = askedActions(options);
  return {
    ...draft,
    ...askedContentOf(draft, options),
    maskStyle: advanced?.maskStyle ?? (maskingMode === 'purple_overlay' ? 'purple' : draft.maskStyle),
    pseudonymTypeActions: actionsWith(draft.pseudonymTypeActions, options),
    pseudonymEntries: draft.pseudonymEntries.map((entry) => {
      if (!entry.action) return entry;
      const action = actions[normalizeEntityType(entry.entityType)] ?? leavingAction(entry.action, options);
      return { ...entry, action };
    }),
  };
}

/** When the document has been recognised. Another run only brings findings that have no name yet. */
export async function takeAskedOptions(item: BatchItem): Promise<void> {
  const options = useAiJob().aiRedactionOptionsFor(item);
  if (!options) return;
  const apply = given.has(item) ? () => giveAskedNames([item]) : () => applyOptions(item, options);
  given.add(item);
  await useDocuments().unasked(apply);
}

function applyOptions(item: BatchItem, options: AiCollabRedactionOptions): Promise<void> {
  const review = useActiveReview();
  review.editFindings(item, (draft) => withAskedLook(draft, options));
  const mode = askedModeOf(item);
  review.editSheet(item, (draft) => {
    const pseudonymTypeActions = actionsWith(draft.pseudonymTypeActions, options);
    const amounts = amountDisplayOf(resolveItemProfile(item));
    return applyExcelExportMode({ ...draft, pseudonymTypeActions }, mode, amounts, true);
  });
  setItemExportMode(item, mode);
  return giveAskedNames([item]);
}

/** What the user was shown is what leaves, unless the names could not come back to it. */
function isMaskedAsShown(item: BatchItem): boolean {
  const { reviewDraft } = item;
  if (!given.has(item) && !reviewDraft?.hasVisitedPreview) return false;
  return !starsBlockedBy(item) || exportModeFromDraft(reviewDraft) === 'custom_pseudonym';
}

/** What the assistant was promised beside that holds whatever the review has made of it. */
export function keepPromisedOptions(item: BatchItem): void {
  useDocuments().unasked(() => {
    if (!isMaskedAsShown(item)) setItemExportMode(item, askedModeOf(item));
    if (useAiJob().aiRedactionOptionsFor(item)?.executionMode !== 'automatic') return;
    useActiveReview().editFindings(item, (draft) =>
      'removeImages' in draft ? { ...draft, ...WITHOUT_MARGINS } : draft,
    );
  });
}
