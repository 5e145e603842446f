// What detection has not looked at in a PDF file or a picture, so that a lack of findings there means nothing.

import type { VisualType } from '#bridge/contract/visual-check.ts';
import {
  turnedPagesNote,
  uncertainOcrPages,
  uncertainPagesNote,
} from '#renderer/review/pages/findings/doubtful-pages.ts';
import { maskedPageEntities } from '#renderer/review/pages/findings/masked-entities.ts';
import { visualIdOfDigest } from '#renderer/review/pages/tools/visual/visual-check-status.ts';
import { largePagesNote, pageListLabel } from '#renderer/review/policy/recognition-progress.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { entityTypeLabel } from '#shared/entities/entity-type.ts';
import { isTraditional } from '#shared/entities/traditional-script.ts';
import type { OcrCachePage } from '#shared/ocr-cache-pages.ts';
import { type BatchItem, pageDraftOf } from './batch-item.ts';
import { type PageReading, unclearPagesOf, unreadPagesOf } from './page-reading.ts';

const MARKS: readonly VisualType[] = ['seal', 'signature', 'face', 'qr'];

/** One page without a number, and no text but what was read there. */
const isPicture = ({ fileKind }: BatchItem) => fileKind === 'image';
/** Of its pages the back end keeps a record, and `sealProgress` tells of its seals. */
export const hasCheckRecord = ({ fileKind }: BatchItem): boolean => fileKind === 'pdf';

export const unreadKeptPagesOf = (item: BatchItem): number[] =>
  unreadPagesOf(item.pages, pageDraftOf(item)?.deletedPageNumbers);

/** Empty also while another run may still read some of the pages. */
export function unclearNoteOf(item: BatchItem): string {
  const unclear = unclearPagesOf(item.pages, pageDraftOf(item)?.deletedPageNumbers);
  if (unclear.length === 0 || unclear.length < unreadKeptPagesOf(item).length) return '';
  const subject = isPicture(item) ? '图片' : `第 ${pageListLabel(unclear)} 页`;
  return `${subject}不够清晰，文字未能可靠识别，请人工检查`;
}

const traditionalPages = new WeakMap<readonly OcrCachePage[], readonly number[]>();

function traditionalPagesOf({ cachePages, recognizedPages }: PageReading): number[] {
  let found = traditionalPages.get(cachePages);
  if (!found) {
    const textOf = ({ ocrText, lines }: OcrCachePage) => ocrText ?? lines.map(({ text }) => text).join('');
    found = cachePages.flatMap((page) => (isTraditional(textOf(page)) ? page.pageNumber : []));
    traditionalPages.set(cachePages, found);
  }
  return found.filter((page) => recognizedPages.includes(page));
}

/**
 * Recognition takes many a traditional character for another one and is sure of it, so that no page counts as unclear. A name
 * that was read wrongly may stay readable.
 */
export function traditionalNoteOf(item: BatchItem): string {
  const ofPictures = isPicture(item)
    ? item.documentText
    : item.ocrImageInfos.flatMap(({ lines }) => lines.map(({ text }) => text)).join('');
  const numbers = traditionalPagesOf(item.pages);
  if (numbers.length === 0 && !isTraditional(ofPictures)) return '';
  const subject = numbers.length > 0 ? `第 ${pageListLabel(numbers)} 页` : '图片';
  return `${subject}为繁体字，姓名和名称可能识别有误，请人工检查`;
}

export const lacksSealCheck = ({ pages }: BatchItem): boolean =>
  pages.sealProgress?.status === 'deferred' || pages.uncheckedVisualTypes.includes('seal');

/** Empty unless the only pages that are left are too large to be searched. */
export function largePagesNoteOf(item: BatchItem): string {
  const { sealProgress, totalPages } = item.pages;
  return sealProgress ? largePagesNote(sealProgress, totalPages, pageDraftOf(item)?.deletedPageNumbers) : '';
}

function uncheckedMarksNoteOf(item: BatchItem): string {
  const largePages = largePagesNoteOf(item);
  const types = new Set(item.pages.uncheckedVisualTypes);
  if (lacksSealCheck(item) && !largePages) types.add('seal');
  const names = MARKS.flatMap((type) => (types.has(type) ? entityTypeLabel(type) : [])).join('、');
  return [largePages, names && `${names}自动检查未完成，请以人工检查结果为准`].filter(Boolean).join('；');
}

/**
 * The back end keeps this record, so it also knows of a document that was never shown and of a repeated check. What
 * was open stays so until every page has been looked at.
 * @param isOwn It was made for this review just now.
 */
async function openChecksOf(item: BatchItem, isOwn: boolean): Promise<VisualType[]> {
  const { uncheckedVisualTypes, totalPages } = item.pages;
  const digest = hasCheckRecord(item) && item.canonicalDocument?.reviewSource?.sourceSha256;
  if (!digest) return [...uncheckedVisualTypes];
  const { matrix } = await pelno().desensitization.visualCheckMatrixGet({ docId: visualIdOfDigest(digest) });
  const deleted = new Set(pageDraftOf(item)?.deletedPageNumbers);
  const pages = Array.from({ length: totalPages }, (_, at) => at + 1);
  const keptPages = pages.filter((page) => !deleted.has(page));
  return MARKS.filter((type) => {
    const checks = matrix?.types[type]?.pages ?? {};
    const failed = Object.entries(checks).flatMap(([page, check]) =>
      check.status === 'failed' || (check.status === 'skipped' && check.reasonCode === 'check-disabled')
        ? Number(page)
        : [],
    );
    // Without a gap it may tell of another review of the same file, whose findings are not here.
    const isOfAnother = !isOwn && failed.length === 0 && pages.every((page) => checks[page]);
    const isDone = !isOfAnother && keptPages.every((page) => checks[page]);
    return failed.some((page) => !deleted.has(page)) || (uncheckedVisualTypes.includes(type) && !isDone);
  });
}

/** The back end's record ends with the application, while a review file has to go on warning. */
export async function keepOpenChecks(item: BatchItem): Promise<void> {
  if (!hasCheckRecord(item)) return;
  const open = await openChecksOf(item, true).catch(() => item.pages.uncheckedVisualTypes);
  item.pages = { ...item.pages, uncheckedVisualTypes: open.filter((type) => type !== 'seal') };
}

/** "印章、手写签名"; empty when every search for marks came to its end. */
export async function uncheckedMarksOf(item: BatchItem): Promise<string> {
  const types = new Set(await openChecksOf(item, false));
  if (lacksSealCheck(item)) types.add('seal');
  return [...types].map((type) => entityTypeLabel(type)).join('、');
}

export function missingRulesNoteOf({ missingRulePacks }: BatchItem): string {
  if (missingRulePacks.length === 0) return '';
  return `能力包 ${missingRulePacks.join('、')} 无法读取，其中指定的必遮内容未识别；请人工核查，并联系管理员修复后重启`;
}

export const ONLY_RULES = '人名、机构和地址未完整识别';
export const onlyRulesNoteOf = ({ hasOnlyRules }: BatchItem): string =>
  hasOnlyRules ? '人名、机构和地址的识别组件未能运行，仅按规则查找，可能有遗漏；请人工核查' : '';

/** Where the pages that are left need no naming: they could not be read well, or there is one picture. */
export function unreadNoteOf(item: BatchItem): string {
  const isUnreadPicture = isPicture(item) && unreadPagesOf(item.pages).length > 0;
  return unclearNoteOf(item) || (isUnreadPicture ? '图片文字未能识别，请人工检查' : '');
}

export function turnedPagesNoteOf(item: BatchItem): string {
  const { manualOnlyRotationPages = [], deletedPageNumbers = [] } = pageDraftOf(item) ?? {};
  return turnedPagesNote(manualOnlyRotationPages.filter((page) => !deletedPageNumbers.includes(page)));
}

export function uncertainPagesNoteOf(item: BatchItem): string {
  const draft = pageDraftOf(item);
  if (!draft) return '';
  const masked = () => maskedPageEntities(draft.entities, draft).entities;
  return uncertainPagesNote(uncertainOcrPages(item.canonicalDocument?.warnings ?? [], masked));
}

/** Empty when all was looked at. */
export function uncheckedPagesNoteOf(item: BatchItem): string {
  const unread = unreadKeptPagesOf(item).length;
  const unreadNote =
    unread > 0 && (unreadNoteOf(item) || `仍有 ${unread} 页目标 OCR 未完成；请核对未识别范围`);
  return [
    unreadNote || uncheckedMarksNoteOf(item) || traditionalNoteOf(item),
    turnedPagesNoteOf(item),
    uncertainPagesNoteOf(item),
  ]
    .filter(Boolean)
    .join('；');
}
