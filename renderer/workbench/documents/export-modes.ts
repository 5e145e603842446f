// A document has no export mode beside its draft: the mode is read from the draft, and set by changing it.
import { hasPseudonyms } from '#renderer/review/components/export-options.ts';
import {
  EXPORT_MODE_LABELS,
  MASK_ONLY_EXPORT_MODE_LABELS,
} from '#renderer/review/components/review-labels.ts';
import type { TextReviewDraft } from '#renderer/views/document-review/review-contract.ts';
import type { ExportMode } from '#shared/profiles/desensitization-profile.ts';

type ModeSettings = Pick<TextReviewDraft, 'enablePseudonymization' | 'pseudonymStyle' | 'exportMaskingMode'>;

export function exportModeFlags(mode: ExportMode) {
  return {
    pseudonym: hasPseudonyms(mode),
    selective: mode === 'selective_pseudonym',
    fullStar: mode === 'full_star',
  };
}

export function exportModeFromDraft(
  draft:
    | (Pick<ModeSettings, 'enablePseudonymization'> & {
        pseudonymStyle: string;
        exportMaskingMode?: string;
        exportMode?: ExportMode;
      })
    | null,
): ExportMode {
  if (draft?.enablePseudonymization) {
    return draft.pseudonymStyle === 'selective' ? 'selective_pseudonym' : 'custom_pseudonym';
  }
  // A spreadsheet's draft names its mode only.
  const isFull = draft?.exportMaskingMode
    ? draft.exportMaskingMode === 'full'
    : draft?.exportMode === 'full_star';
  return isFull ? 'full_star' : 'default_star';
}

export function modeSettingsOf(mode: ExportMode): ModeSettings {
  const { pseudonym, selective, fullStar } = exportModeFlags(mode);
  return {
    enablePseudonymization: pseudonym,
    pseudonymStyle: selective ? 'selective' : 'custom',
    exportMaskingMode: fullStar ? 'full' : 'partial',
  };
}

export function exportModeLabel(mode: ExportMode, paintsMasks: boolean): string {
  return (paintsMasks && MASK_ONLY_EXPORT_MODE_LABELS[mode]) || EXPORT_MODE_LABELS[mode];
}
