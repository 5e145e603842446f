// What an outside assistant asked for goes into the draft of its document, so that the review shows what will leave.

import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { applyExcelExportMode } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import type { BatchItem, FindingsDraft } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { useAiJob } from '#renderer/workbench/job/ai-job.ts';
import { aiJobExportMode } from '#renderer/workbench/job/export-mode.ts';
import { resolveItemProfile } from '#renderer/workbench/job/profile-in-force.ts';
import { setItemExportMode } from '#renderer/workbench/unified/document-settings.ts';
import type { AiCollabRedactionOptions } from '#shared/aicollab/redaction-options.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { ExportMode, PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';
import { giveAskedNames } from './asked-names.ts';

/** Nobody looks at these in an automatic run, so they never leave. */
const WITHOUT_MARGINS = {
  removeHeaderFooter: true,
  removeComments: true,
  commentHandlingMode: 'remove',
} as const;

/** Pseudonyms that the user has chosen in the review are pseudonyms like any other. */
export function askedModeOf(item: BatchItem): ExportMode {
  const mode = aiJobExportMode(item);
  return mode === 'default_pseudonym' ? 'custom_pseudonym' : mode;
}

function askedActions({ advanced }: AiCollabRedactionOptions): Record<string, PseudonymTypeAction> {
  const rules = advanced?.pseudonymRules ?? [];
  // A text copy cannot be painted over, so a mask is stars everywhere.
  return Object.fromEntries(
    rules.map(({ entityType, action }) => [entityType, action === 'mask' ? 'full_star' : 'pseudonym']),
  );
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
  return {
    ...{ removeImages, removeHeaderFooter, removeComments, commentHandlingMode },
    ...(executionMode === 'automatic' && WITHOUT_MARGINS),
  };
}

function withAskedLook(draft: FindingsDraft, options: AiCollabRedactionOptions): FindingsDraft {
  const { advanced, maskingMode } = options;
  const actions = askedActions(options);
  return {
    ...draft,
    ...askedContentOf(draft, options),
    maskStyle: advanced?.maskStyle ?? (maskingMode === 'purple_overlay' ? 'purple' : draft.maskStyle),
    pseudonymTypeActions: { ...draft.pseudonymTypeActions, ...actions },
    pseudonymEntries: draft.pseudonymEntries.map((entry) => {
      const action = entry.action && actions[normalizeEntityType(entry.entityType)];
      return action ? { ...entry, action } : entry;
    }),
  };
}

/** Once, when the document has been recognised. From then on it is the user's to change, and only that his work. */
export async function takeAskedOptions(item: BatchItem): Promise<void> {
  const options = useAiJob().aiRedactionOptionsFor(item);
  if (options) await useDocuments().unasked(() => applyOptions(item, options));
}

function applyOptions(item: BatchItem, options: AiCollabRedactionOptions): Promise<void> {
  const review = useActiveReview();
  review.editFindings(item, (draft) => withAskedLook(draft, options));
  const mode = askedModeOf(item);
  const actions = askedActions(options);
  review.editSheet(item, (draft) => {
    const pseudonymTypeActions = { ...draft.pseudonymTypeActions, ...actions };
    const amounts = amountDisplayOf(resolveItemProfile(item));
    return applyExcelExportMode({ ...draft, pseudonymTypeActions }, mode, amounts, true);
  });
  setItemExportMode(item, mode);
  return giveAskedNames([item]);
}

/** What the assistant was promised holds whatever the review has made of it. */
export function keepPromisedOptions(item: BatchItem): void {
  useDocuments().unasked(() => {
    setItemExportMode(item, askedModeOf(item));
    if (useAiJob().aiRedactionOptionsFor(item)?.executionMode !== 'automatic') return;
    useActiveReview().editFindings(item, (draft) =>
      'removeImages' in draft ? { ...draft, ...WITHOUT_MARGINS } : draft,
    );
  });
}
