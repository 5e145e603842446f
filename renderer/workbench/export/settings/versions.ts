// Which files an export makes of one document, and from which draft each.
import { type ExportOptionsSelection, leavingModeOf } from '#renderer/review/components/export-options.ts';
import {
  type BatchItem,
  type FindingsDraft,
  findingsDraftOf,
} from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { exportModeFlags, exportModeFromDraft } from '#renderer/workbench/documents/export-modes.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { leavesWithMarkdown, setMarkdownCopy } from '#renderer/workbench/kinds/export/markdown-copy.ts';
import type { CopyFormat } from '#renderer/workbench/kinds/export/text-copies.ts';
import { chooseExportMode } from '#renderer/workbench/unified/document-settings.ts';

export interface Version {
  draft: FindingsDraft | null;
  /** Tells apart the versions of one document that leave together. */
  suffix?: string;
  /** Absent for the document's own format. */
  copy?: CopyFormat;
}

const paintsMasks = (item: BatchItem) => kindOf(item).modeScope === 'visual';
const canLeaveAs = (item: BatchItem, copy: CopyFormat) => copy in kindOf(item).copies;

export const canHaveMarkdownCopy = (item: BatchItem): boolean => canLeaveAs(item, 'markdown');

/** A text leaves once, in the mode that was chosen. Pages may leave twice: with plain masks, and with pseudonyms. */
export function versionsOf(item: BatchItem, choice: ExportOptionsSelection): Version[] {
  const copies: CopyFormat[] = [];
  if (choice.exportDocx && canLeaveAs(item, 'docx')) copies.push('docx');
  if (canHaveMarkdownCopy(item)) {
    if (choice.exportMarkdown) copies.push('markdown');
    setMarkdownCopy(item, choice.exportMarkdown);
  }
  if (!paintsMasks(item)) {
    const { exportMode } = choice;
    if (exportMode !== exportModeFromDraft(item.reviewDraft)) chooseExportMode(item, exportMode);
    const draft = findingsDraftOf(item);
    return [{ draft }, ...copies.map((copy) => ({ draft, copy }))];
  }
  if (item.retainSourceWatermarks !== choice.retainSourceWatermarks) {
    item.retainSourceWatermarks = choice.retainSourceWatermarks;
    useDocuments().markChanged(item);
  }
  const draft = findingsDraftOf(item);
  const plain = draft && { ...draft, enablePseudonymization: false };
  const inCopies = exportModeFlags(leavingModeOf(item.fileKind, choice)).pseudonym ? draft : plain;
  const texts = copies.map((copy) => ({ draft: inCopies, copy, suffix: textSuffixOf(copy, inCopies) }));
  const pages: Version[] = [];
  if (choice.redact) pages.push({ draft: plain, suffix: choice.redactPseudo ? '_遮盖' : '_已脱敏' });
  // One that leaves alone has the name that every masked file has.
  const isAlone = !choice.redact && texts.length === 0;
  if (choice.redactPseudo) pages.push({ draft, suffix: isAlone ? '_已脱敏' : '_遮盖假名化' });
  return [...pages, ...texts];
}

const textSuffixOf = (copy: CopyFormat, draft: FindingsDraft | null) =>
  copy === 'markdown' && draft?.enablePseudonymization ? '_假名化文本' : '_默认脱敏';

/** In a batch a document leaves in its own format, whatever comes with it. */
export function batchVersionsOf(item: BatchItem): Version[] {
  const draft = findingsDraftOf(item);
  return canHaveMarkdownCopy(item) && leavesWithMarkdown(item)
    ? [{ draft }, { draft, copy: 'markdown' }]
    : [{ draft }];
}

/** In the form in which a profile remembers the last export of a kind. */
export function exportStateFromChoice(item: BatchItem, choice: ExportOptionsSelection) {
  const { redact, redactPseudo, maskStyle, exportDocx, exportMarkdown } = choice;
  const mode = leavingModeOf(item.fileKind, choice);
  const { pseudonym, fullStar: fullMask } = exportModeFlags(mode);
  const own = paintsMasks(item)
    ? { redact, redactPseudo, maskStyle, ...(canLeaveAs(item, 'docx') && { exportDocx }) }
    : { pseudonym, fullMask };
  return { kind: item.fileKind, mode, ...own, exportMarkdown };
}
