// What nobody has looked at in a document that leaves. The questions before an export, the result dialog, the papers
// beside the files and the hand-over to an assistant all know it from the notices that are made here.

import { incompletePagesNotice } from '#renderer/review/policy/recognition-progress.ts';
import { type BatchItem, sheetDraftOf } from '#renderer/workbench/documents/batch-item.ts';
import {
  missingRulesNoteOf,
  ONLY_RULES,
  onlyRulesNoteOf,
  traditionalNoteOf,
  turnedPagesNoteOf,
  uncertainPagesNoteOf,
  unreadKeptPagesOf,
  unreadNoteOf,
} from '#renderer/workbench/documents/unchecked-parts.ts';
import { type ExportNotice, unexaminedNotice } from './export-notices.ts';

export const UNREAD_TABLE = '表格未完成自动识别';

/** `uncheckedMarks`: only the back end knows them all. Titles go into the papers, so they quote no document. */
export function unexaminedNoticesOf(item: BatchItem, uncheckedMarks = ''): ExportNotice[] {
  const notices: ExportNotice[] = [];
  const warn = (title: string, text: string) => {
    if (text) notices.push(unexaminedNotice(title, text.replace(/。?$/, '。')));
  };
  warn('部分必遮内容未识别', missingRulesNoteOf(item));
  warn(ONLY_RULES, onlyRulesNoteOf(item));
  if (sheetDraftOf(item)?.automaticDetectionIncomplete)
    warn(UNREAD_TABLE, '未识别范围内的单元格只处理了人工标记的内容，请人工核查');
  const unread = unreadNoteOf(item);
  if (unread) warn('文字未能可靠识别', unread);
  else warn('部分页面未完成自动识别', incompletePagesNotice(unreadKeptPagesOf(item)));
  warn('繁体字可能识别有误', traditionalNoteOf(item));
  warn('旋转的页面未重新识别', turnedPagesNoteOf(item));
  warn('部分页面的文字识别存在差异', uncertainPagesNoteOf(item));
  if (uncheckedMarks) warn(`${uncheckedMarks}自动检查未完成`, '导出文件仅应用已有遮盖，请以人工检查结果为准');
  return notices;
}
