// What the batch export dialog shows of the documents.

import {
  type BatchItem,
  type DetectStatus,
  isSheetDraft,
  isSpreadsheet,
  type ReviewableKind,
} from '#renderer/workbench/documents/batch-item.ts';
import { exportModeFromDraft, exportModeLabel } from '#renderer/workbench/documents/export-modes.ts';
import { hasSourceWatermarks } from '#renderer/workbench/documents/page-reading.ts';
import type { ModeScope } from '#renderer/workbench/kinds/document-kind.ts';
import { DOCUMENT_KINDS, kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { uncheckedNoteOf } from '#renderer/workbench/kinds/item-facts.ts';
import { excelOutputFormatOf } from '#renderer/workbench/kinds/tables/output-format.ts';
import { groupBy } from '#shared/group-by.ts';
import type { ExportMode } from '#shared/profiles/desensitization-profile.ts';
import { selectedExcelEntities } from '#shared/tables/table-entities.ts';
import type { TableExportFormat } from '#shared/tables/table-format.ts';

export interface BatchExportRow {
  id: string;
  fileName: string;
  fileKind: ReviewableKind;
  mode: ExportMode;
  modeLabel: string;
  hasSourceWatermarks: boolean;
  retainSourceWatermarks: boolean;
  pseudonymTableName: string;
  hasSelectivePseudonymReady: boolean;
  /**
   * Left out altogether, not set to an empty string, when there is nothing to report.
   */
  recognitionNote?: string;
  /**
   * Present for spreadsheets alone. headerModeSections takes it as the sign that a group holds a
   * spreadsheet, so setting it on another kind would change that group's title.
   */
  excelOutputFormat?: TableExportFormat;
  /** null: as nothing else, so that there is no choice. */
  leavesAsMarkdown: boolean | null;
}

export interface ModeOption {
  mode: ExportMode;
  label: string;
  checked: boolean;
  /**
   * Can be true for the mixed mode alone, see optionsFor.
   */
  blocked: boolean;
}

export interface ModeSection {
  scope: ModeScope;
  title?: string;
  options: ModeOption[];
}

/** In the order of the menus: that of one document, and that in the head of the table. */
type MenuModes = Record<'row' | 'head', ExportMode[]>;

/**
 * Both menus offer the same four modes. They differ in which of the two star modes comes first.
 */
const TEXT_MODES: MenuModes = {
  row: ['custom_pseudonym', 'selective_pseudonym', 'default_star', 'full_star'],
  head: ['custom_pseudonym', 'selective_pseudonym', 'full_star', 'default_star'],
};
/**
 * Has no full_star, so documents in the visual scope are never offered it in either menu.
 */
const PAGE_MODES: ExportMode[] = ['default_star', 'custom_pseudonym', 'selective_pseudonym'];

export const scopedModeLabel = (mode: ExportMode, scope: ModeScope) =>
  exportModeLabel(mode, scope === 'visual');

/** In the order of the menu. */
const GROUPS: Record<ModeScope, { title: string; modes: MenuModes; mixesWithoutSetUp: boolean }> = {
  docx: { title: '本批次全部 Word/WPS 文档', modes: TEXT_MODES, mixesWithoutSetUp: true },
  visual: {
    title: '本批次全部 PDF 文档和图片',
    modes: { row: PAGE_MODES, head: PAGE_MODES },
    mixesWithoutSetUp: false,
  },
  markdown: { title: '本批次全部 Markdown 文档', modes: TEXT_MODES, mixesWithoutSetUp: false },
};

/**
 * Statuses that share a label are counted together in the summary: two idle documents and one
 * queued give “3 份等待识别”. A ready document gets its label when it was taken out of the selection.
 */
const LEFT_OUT_LABELS: Record<DetectStatus, string> = {
  idle: '等待识别',
  queued: '等待识别',
  detecting: '识别中',
  streaming: '识别中',
  error: '识别失败',
  ready: '未选择',
  canceled: '条件不足',
};

/**
 * A sheet draft counts as ready once one of its selected entities is to be replaced by a
 * pseudonym. Other drafts need the selective style and at least one entry. Without a draft the
 * answer is false.
 */
export function hasSelectivePseudonymReady({ reviewDraft: draft }: BatchItem): boolean {
  if (draft && isSheetDraft(draft))
    return selectedExcelEntities(draft.entities).some(({ action }) => action === 'pseudonym');
  return draft?.pseudonymStyle === 'selective' && draft.pseudonymEntries.length > 0;
}

export function batchExportRowOf(item: BatchItem): BatchExportRow {
  const kind = kindOf(item);
  const images = kind.unreadPictures(item);
  const mode = exportModeFromDraft(item.reviewDraft);
  // A count of zero yields false, which the filter drops along with an empty note, so the
  // separator stands only between two real parts.
  const recognitionNote = [images > 0 && `${images} 张图片文字未完成识别；请人工核对`, uncheckedNoteOf(item)]
    .filter(Boolean)
    .join('；');
  return {
    id: item.id,
    fileName: item.file.relativePath ?? item.file.name,
    fileKind: item.fileKind,
    mode,
    modeLabel: scopedModeLabel(mode, kind.modeScope),
    hasSourceWatermarks: hasSourceWatermarks(item.pages),
    retainSourceWatermarks: item.retainSourceWatermarks,
    pseudonymTableName: item.pseudonymTableName,
    hasSelectivePseudonymReady: hasSelectivePseudonymReady(item),
    ...(isSpreadsheet(item) && { excelOutputFormat: excelOutputFormatOf(item) }),
    leavesAsMarkdown: kind.asMarkdown?.isChosen(item) ?? null,
    ...(recognitionNote && { recognitionNote }),
  };
}

/**
 * The tick of a mode needs every row to be in it, so a group with differing modes shows none. An
 * empty list of rows would tick all of them, so callers must pass at least one.
 */
function optionsFor(
  menu: keyof MenuModes,
  scope: ModeScope,
  rows: readonly BatchExportRow[],
  canMix: boolean,
): ModeOption[] {
  return GROUPS[scope].modes[menu].map((mode) => ({
    mode,
    label: scopedModeLabel(mode, scope),
    checked: rows.every((row) => row.mode === mode),
    blocked: mode === 'selective_pseudonym' && !canMix,
  }));
}

export function rowModeSection(row: BatchExportRow): ModeSection {
  const scope = DOCUMENT_KINDS[row.fileKind].modeScope;
  // In a row, the docx scope may take the mixed mode before it is set up. The head of the table
  // doesn't consult that flag.
  const canMix = row.hasSelectivePseudonymReady || GROUPS[scope].mixesWithoutSetUp;
  return { scope, options: optionsFor('row', scope, [row], canMix) };
}

export function headerModeSections(rows: readonly BatchExportRow[]): ModeSection[] {
  // The key order of GROUPS decides the order of the sections: docx, visual, markdown.
  return (Object.keys(GROUPS) as ModeScope[]).flatMap((scope) => {
    const group = rows.filter(({ fileKind }) => DOCUMENT_KINDS[fileKind].modeScope === scope);
    // One document that is set up unblocks the mixed mode for the whole group;
    // applyExportModeToScope then skips the ones that aren't.
    const canMix = group.some((row) => row.hasSelectivePseudonymReady);
    const title = group.some((row) => row.excelOutputFormat)
      ? '本批次全部 Word/Excel 文档'
      : GROUPS[scope].title;
    return group.length > 0 ? { scope, title, options: optionsFor('head', scope, group, canMix) } : [];
  });
}

export function batchExportSummary(all: readonly BatchItem[], selected: readonly BatchItem[]): string {
  // Compared by object identity, so both lists must hold the same item objects; a copy would count
  // as left out.
  const chosen = new Set(selected);
  const leftOut = groupBy(
    all.filter((item) => !chosen.has(item)),
    ({ detectStatus }) => LEFT_OUT_LABELS[detectStatus],
  );
  const counts = [...leftOut].map(([label, items]) => `${items.length} 份${label}`).join('、');
  // With 7 of 10 selected, two detecting and one failed, the second sentence reads “另有 2 份识别中、1
  // 份识别失败，不包含在本次导出中。”. With nothing left out, counts is empty and that sentence falls away.
  return `本次将导出 ${selected.length}/${all.length} 份文档。${counts && `另有 ${counts}，不包含在本次导出中。`}`;
}
