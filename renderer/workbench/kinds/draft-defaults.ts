// How a review starts, by the profile in force.

import { exportModesFromProfile } from '#renderer/review/policy/export-policy.ts';
import { normalizeTypeActions } from '#renderer/review/policy/mask-actions.ts';
import type { TextReviewDraft } from '#renderer/views/document-review/review-contract.ts';
import type { DesensitizationProfileV1, ExportMode } from '#shared/profiles/desensitization-profile.ts';
import type { ReviewableKind } from '../documents/batch-item.ts';
import { modeSettingsOf } from '../documents/export-modes.ts';

/**
 * Passed to each kind's `emptyDraft`. `profile` may be null, so whoever reads it has to cope with
 * none; `mode` is always settled.
 */
export interface DraftDefaults {
  profile: DesensitizationProfileV1 | null;
  mode: ExportMode;
}

export function draftDefaultsOf(
  kind: ReviewableKind,
  profile: DesensitizationProfileV1 | null,
  { isBatch, inheritsPseudonyms }: { isBatch: boolean; inheritsPseudonyms: boolean },
): DraftDefaults {
  const { singleMode, batchMode } = exportModesFromProfile(profile, kind);
  // Inherited pseudonyms win over the profile, in a batch or alone: a profile with another batch
  // mode still starts in 'custom_pseudonym'. Only without them does `isBatch` choose between the
  // two modes.
  return { profile, mode: inheritsPseudonyms ? 'custom_pseudonym' : isBatch ? batchMode : singleMode };
}

/**
 * Each call builds new lists and a new viewport, so drafts don't share them. Without a profile,
 * `normalizeTypeActions` gets undefined and decides the actions alone.
 */
export function emptyTextDraft({ profile, mode }: DraftDefaults): TextReviewDraft {
  return {
    entities: [],
    selectedEntityId: null,
    isPreviewMode: false,
    hasVisitedPreview: false,
    ...modeSettingsOf(mode),
    pseudonymEntries: [],
    pseudonymTypeActions: normalizeTypeActions(profile?.pseudonymTypeActions),
    maskStyle: 'black',
    removeHeaderFooter: false,
    removeImages: false,
    removeComments: false,
    commentHandlingMode: 'keep',
    viewport: { scrollTop: 0, scrollLeft: 0, zoom: 1, searchText: '' },
  };
}
