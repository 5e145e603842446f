// What the choice in the export options of one document comes to: which files, and from which draft each.
import type { ExportOptionsSelection } from '#renderer/review/components/export-options.ts';
import {
  type BatchItem,
  type FindingsDraft,
  findingsDraftOf,
  isSpreadsheet,
} from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { textKindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { exportModeFromChoice, exportModeFromDraft } from '../export-modes.ts';
import { setItemExportMode } from './document-settings.ts';

export interface Version {
  draft: FindingsDraft | null;
  suffix?: string;
}

const paintsMasks = (item: BatchItem) => !isSpreadsheet(item) && textKindOf(item).export.paintsMasks;

export const wantsPseudonyms = (item: BatchItem, choice: ExportOptionsSelection): boolean =>
  paintsMasks(item) ? choice.redactPseudo : choice.pseudonym;

/** A text leaves once, in the mode that was chosen. Pages may leave twice: with plain masks, and with pseudonyms. */
export function versionsOf(item: BatchItem, choice: ExportOptionsSelection): Version[] {
  if (!paintsMasks(item)) {
    setItemExportMode(item, exportModeFromChoice(choice, exportModeFromDraft(item.reviewDraft)));
    return [{ draft: findingsDraftOf(item) }];
  }
  if (item.retainSourceWatermarks !== choice.retainSourceWatermarks) {
    item.retainSourceWatermarks = choice.retainSourceWatermarks;
    useDocuments().markChanged(item);
  }
  const draft = findingsDraftOf(item);
  const plain = draft && { ...draft, enablePseudonymization: false };
  if (!choice.redact || !choice.redactPseudo) return [{ draft: choice.redact ? plain : draft }];
  return [
    { draft: plain, suffix: '_遮盖' },
    { draft, suffix: '_遮盖假名化' },
  ];
}

/** In the form in which a profile remembers the last export of a kind. */
export function exportStateFromChoice(item: BatchItem, choice: ExportOptionsSelection) {
  const { pseudonym, fullMask, redact, redactPseudo, maskStyle } = choice;
  const own = paintsMasks(item)
    ? { redact, redactPseudo, maskStyle, ...(item.fileKind === 'pdf' && { exportDocx: false }) }
    : { pseudonym, fullMask };
  const mode = exportModeFromChoice(
    { pseudonym: wantsPseudonyms(item, choice), fullMask },
    exportModeFromDraft(item.reviewDraft),
  );
  return { kind: item.fileKind, mode, ...own, exportMarkdown: false };
}
