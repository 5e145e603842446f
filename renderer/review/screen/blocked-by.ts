// Why something can't be done in a review now, in the words of the tooltip over the greyed button. '' when it can.
import type { BlockedBy, ExportElementsState, VisualCheckKey } from '../components/toolbar/toolbar-types.ts';
import type { PdfReviewProps } from '../pages/page-review-contract.ts';

export const LAST_PAGE_STAYS = 'PDF 至少保留一页';
export const TURNED_PAGES_FIRST = '请先处理已旋转的页面';
const PAGES_NEEDED = '页面载入后可用';
export const READING = '正在识别';
const NO_CHECK = { fingerprint: '暂不支持' };
/** The pictures of a Word file are searched for faces and codes only; "none found" would mislead. */
const NOT_SEARCHED = '暂不支持，请框选补录';

export interface ReviewSituation {
  /** For the first time: its progress takes the toolbar's place. */
  isRecognising: boolean;
  /** No page is on the screen yet. */
  isLoading?: boolean;
  isPreview?: boolean;
  /** Turned pages wait for the user's decision. */
  hasTurnedPages?: boolean;
}

/** Whatever is done with the pages, also only to look at them. */
export function pagesBlockedBy({ isRecognising, isLoading }: ReviewSituation): string {
  if (isRecognising) return '识别完成后可用';
  return isLoading ? PAGES_NEEDED : '';
}

/** Adding, correcting and deleting findings. */
export function editingBlockedBy(now: ReviewSituation): string {
  if (pagesBlockedBy(now)) return pagesBlockedBy(now);
  if (now.isPreview) return '返回审查后可用';
  return now.hasTurnedPages ? TURNED_PAGES_FIRST : '';
}

/** All in percent. */
export function zoomBlockedBy(
  percent: number,
  bounds: { min: number; max: number },
  pages = '',
): BlockedBy<'in' | 'out' | 'reset'> {
  const [shown, min, max] = [percent, bounds.min, bounds.max].map(Math.round);
  return {
    reset: pages,
    out: pages || (shown <= min ? '已缩到最小' : ''),
    in: pages || (shown >= max ? '已放到最大' : ''),
  };
}

interface PdfSituation extends ReviewSituation {
  /** 0 until the file is loaded. */
  pageCount: number;
  deletedCount: number;
  /** Turned pages are being recognised again. */
  isRedetecting: boolean;
}

export type PdfBlockedBy = BlockedBy<'rotate' | 'remove' | 'restore' | VisualCheckKey>;

/** What the toolbar does with whole pages of a PDF file, and its checks. */
export function pdfBlockedBy(run: PdfReviewProps, now: PdfSituation): PdfBlockedBy {
  const { pageCount, deletedCount, isRedetecting } = now;
  const all = (run.sealSupplementActive && '印章补检完成后可用') || (pageCount === 0 && PAGES_NEEDED) || '';
  const turning = all || editingBlockedBy({ ...now, hasTurnedPages: false });
  const leavingOut = all || editingBlockedBy(now);
  const checking = run.addTypeLoading || run.sealSupplementActive ? '正在检查' : '';
  const reading = run.entityStreamActive || isRedetecting ? READING : '';
  return {
    ...NO_CHECK,
    rotate: turning || (isRedetecting ? '正在重新识别旋转的页面' : ''),
    remove: leavingOut || (pageCount - deletedCount <= 1 ? LAST_PAGE_STAYS : ''),
    restore: leavingOut || (deletedCount === 0 ? '没有已删除的页面' : ''),
    seal: checking || reading || (run.sealProgress?.status === 'complete' ? '已完成' : ''),
    signature: checking,
    qr_code: checking,
    face: checking,
  };
}

export function pictureChecksBlockedBy(isReading: boolean): BlockedBy<VisualCheckKey> {
  const reading = isReading ? READING : '';
  return { ...NO_CHECK, seal: reading, signature: reading, qr_code: reading, face: reading };
}

export function wordChecksBlockedBy(isReading: boolean): BlockedBy<VisualCheckKey> {
  return { ...pictureChecksBlockedBy(isReading), seal: NOT_SEARCHED, signature: NOT_SEARCHED };
}

type ElementsBlockedBy = BlockedBy<keyof ExportElementsState>;

const WATERMARK_STAYS = 'DOCX 暂不支持水印删除';

export function wordElementsBlockedBy(has: { headerFooter: boolean; comments: boolean }): ElementsBlockedBy {
  return {
    watermark: WATERMARK_STAYS,
    headerFooter: has.headerFooter ? '' : '本文档无页眉页脚',
    annotation: has.comments ? '' : '本文档无批注',
  };
}

export const MARKDOWN_ELEMENTS_BLOCKED_BY: ElementsBlockedBy = {
  watermark: WATERMARK_STAYS,
  headerFooter: 'Markdown 文档暂不支持',
  annotation: 'Markdown 文档暂不支持',
};

export const PDF_ELEMENTS_BLOCKED_BY: ElementsBlockedBy = {
  watermark: '导出时可选择保留原水印',
  headerFooter: 'PDF 暂不支持',
  annotation: 'PDF 暂不支持',
};
