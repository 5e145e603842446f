// What nobody has looked at in a document that leaves. The questions before an export, the result dialog, the papers
// beside the files and the hand-over to an assistant all know it from the notices that are made here.

import { incompletePagesNotice } from '#renderer/review/policy/recognition-progress.ts';
import { type BatchItem, sheetDraftOf } from '#renderer/workbench/documents/batch-item.ts';
import { hasSourceWatermarks } from '#renderer/workbench/documents/page-reading.ts';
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
import { useReadableTexts } from '../settings/readable-texts.ts';
import { type ExportNotice, unexaminedNotice } from './export-notices.ts';

export const UNREAD_TABLE = '表格未完成自动识别';
/** Known only once the export has searched for texts that were missed. */
export const UNSEARCHED = '未能完整核对是否有遗漏';

const SHOWN_WATERMARKS = 5;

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
  warn(UNSEARCHED, useReadableTexts().gapsOf(item.id).join('；'));
  if (uncheckedMarks) warn(`${uncheckedMarks}自动检查未完成`, '导出文件仅应用已有遮盖，请以人工检查结果为准');
  return notices;
}

/** They lie in the pages as they were, and no search reads them. */
export function keptWatermarkNoticesOf({ pages, retainSourceWatermarks }: BatchItem): ExportNotice[] {
  if (!retainSourceWatermarks || !hasSourceWatermarks(pages)) return [];
  const texts = [...new Set(pages.watermarks?.pages.flatMap((page) => page.texts))].filter(Boolean);
  const shown = texts.length > 0 ? `水印文字：${texts.slice(0, SHOWN_WATERMARKS).join('、')}。` : '';
  const text = `${shown}其中如有姓名、号码等，在导出文件中仍可读到。如不应公开，请取消“保留原水印”后重新导出。`;
  return [{ tone: 'warning', title: '保留的原水印未经检查，也未脱敏', text }];
}
