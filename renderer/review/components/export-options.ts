// What one export of a reviewed document is to produce.

import type { ExportMode, MaskStyle } from '#shared/profiles/desensitization-profile.ts';
import type { TableExportFormat, TableFormat } from '#shared/tables/table-format.ts';

export type ExportOptionsMode = 'excel' | 'docx' | 'markdown' | 'pdf' | 'image';

/** What the review has settled before the dialog opens. */
export interface ExportOptionsOffer {
  mode: ExportOptionsMode;
  /** Under which profile the document leaves, and for what it was searched. */
  inForceText?: string;
  tableFormat?: TableFormat;
  initialTableOutput?: TableExportFormat;
  hasSourceWatermarks?: boolean;
  maskStyle?: MaskStyle;
  /** The way of masking that was shown last. */
  shownMode: ExportMode;
  /** Of pages that leave with pseudonyms: also with plain masks. */
  initialRedact?: boolean;
  initialExportDocx?: boolean;
  initialExportMarkdown?: boolean;
  defaultPseudonymTableName?: string;
}

/** Every field is there in every mode; the caller reads those of its kind. */
export interface ExportOptionsSelection {
  tableOutput: TableExportFormat;
  retainSourceWatermarks: boolean;
  exportMode: ExportMode;
  /** Pages may leave in two versions: with plain masks, and with the pseudonyms of `exportMode`. */
  redact: boolean;
  redactPseudo: boolean;
  exportDocx: boolean;
  exportMarkdown: boolean;
  /** May be empty. */
  pseudonymTableName: string;
  maskStyle?: MaskStyle;
}

export const hasPseudonyms = (mode: ExportMode) => mode.endsWith('_pseudonym');
const isPainted = (mode: ExportOptionsMode) => mode === 'pdf' || mode === 'image';

export function openingSelection(offer: ExportOptionsOffer): ExportOptionsSelection {
  const isPseudonymous = hasPseudonyms(offer.shownMode);
  return {
    tableOutput: offer.initialTableOutput ?? offer.tableFormat ?? 'xlsx',
    retainSourceWatermarks: false,
    exportMode: offer.shownMode,
    redact: !isPseudonymous || (offer.initialRedact ?? true),
    redactPseudo: isPseudonymous && isPainted(offer.mode),
    exportDocx: offer.mode === 'pdf' && (offer.initialExportDocx ?? false),
    exportMarkdown: offer.initialExportMarkdown ?? false,
    pseudonymTableName: offer.defaultPseudonymTableName ?? '',
  };
}

export function hasOutput(mode: ExportOptionsMode, chosen: ExportOptionsSelection): boolean {
  return (
    !isPainted(mode) || chosen.redact || chosen.redactPseudo || chosen.exportDocx || chosen.exportMarkdown
  );
}

/** Text copies of pages follow the pages that leave with them; alone they follow the review. */
export function leavingModeOf(
  mode: ExportOptionsMode,
  { exportMode, redact, redactPseudo }: ExportOptionsSelection,
): ExportMode {
  return isPainted(mode) && redact && !redactPseudo ? 'default_star' : exportMode;
}

export function confirmedSelection(
  offer: ExportOptionsOffer,
  chosen: ExportOptionsSelection,
): ExportOptionsSelection {
  const hasWatermarkedOutput =
    offer.mode === 'pdf' && !!offer.hasSourceWatermarks && (chosen.redact || chosen.redactPseudo);
  return {
    ...chosen,
    retainSourceWatermarks: chosen.retainSourceWatermarks && hasWatermarkedOutput,
    pseudonymTableName: chosen.pseudonymTableName.trim(),
    maskStyle: offer.maskStyle,
  };
}
