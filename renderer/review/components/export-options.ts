// What one export of a reviewed document is to produce.

import type { MaskStyle } from '#shared/profiles/desensitization-profile.ts';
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
  /** Pseudonyms were chosen in the review; for Word and Markdown that settles the method. */
  initialPseudonym?: boolean;
  initialPseudonymMode?: string;
  /** Of pages that could also leave with plain masks. */
  initialPseudonymOnly?: boolean;
  initialFullMask?: boolean;
  initialExportDocx?: boolean;
  initialExportMarkdown?: boolean;
  defaultPseudonymTableName?: string;
}

/** Every field is there in every mode; the caller reads those of its kind. */
export interface ExportOptionsSelection {
  tableOutput: TableExportFormat;
  retainSourceWatermarks: boolean;
  pseudonym: boolean;
  fullMask: boolean;
  redact: boolean;
  redactPseudo: boolean;
  exportDocx: boolean;
  exportMarkdown: boolean;
  /** May be empty. */
  pseudonymTableName: string;
  maskStyle?: MaskStyle;
}

const isPainted = (mode: ExportOptionsMode) => mode === 'pdf' || mode === 'image';

export function openingSelection(offer: ExportOptionsOffer): ExportOptionsSelection {
  const pseudonym = offer.initialPseudonym ?? false;
  return {
    tableOutput: offer.initialTableOutput ?? offer.tableFormat ?? 'xlsx',
    retainSourceWatermarks: false,
    pseudonym,
    fullMask: !pseudonym && (offer.initialFullMask ?? false),
    redact: !offer.initialPseudonymOnly,
    redactPseudo: pseudonym && isPainted(offer.mode),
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
export function leavesWithPseudonyms(
  { mode, initialPseudonym }: ExportOptionsOffer,
  { pseudonym, redact, redactPseudo }: ExportOptionsSelection,
): boolean {
  if (!isPainted(mode)) return pseudonym;
  return redactPseudo || (!redact && initialPseudonym === true);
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
