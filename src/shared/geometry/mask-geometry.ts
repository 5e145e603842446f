import { codedError } from '../errors.ts';
import type { PageBox } from './boxes.ts';

/** Marks page boxes that are measured from the top of the PDF page. */
export const PDF_PAGE_TOP_ORIGIN = 'pdf-page-top';

/** What the masked export reads of a match as it comes back from review. */
export interface ReviewedMatch {
  pageNumber?: number;
  position?: { start: number; end: number };
  startOffset?: number;
  endOffset?: number;
  deleted?: boolean;
  reviewState?: { status?: string };
  anchors?: readonly { pageNumber?: number }[];
  meta?: {
    bbox?: PageBox;
    bboxes?: readonly PageBox[];
    pageNumber?: number;
    reviewState?: { status?: string };
    shape?: string;
  };
  /** Boxes of a match that review split. */
  _splitBboxes?: readonly PageBox[];
}

export function pdfMaskGeometryError(pageNumber?: number): Error & { code: string } {
  const page = pageNumber === undefined ? '' : ` 第 ${pageNumber} 页`;
  return codedError('PDF_MASK_GEOMETRY_REQUIRED', `PDF${page}遮盖范围无法定位，请重新校准后再导出。`);
}

type BoxFields = Pick<NonNullable<ReviewedMatch['meta']>, 'bbox' | 'bboxes'>;

/** The notes of a finding know its places better than its own fields, unless their list is empty. */
export function boxFieldsOf({ bbox, bboxes, meta }: BoxFields & { meta?: BoxFields }): BoxFields {
  return { bbox: meta?.bbox ?? bbox, bboxes: meta?.bboxes?.length ? meta.bboxes : bboxes };
}

export function matchBoxes(match: ReviewedMatch): readonly PageBox[] {
  if (match.meta?.bboxes?.length) return match.meta.bboxes;
  if (match._splitBboxes?.length) return match._splitBboxes;
  return match.meta?.bbox ? [match.meta.bbox] : [];
}

export function requireMatchPageNumber(box: PageBox | undefined, match: ReviewedMatch): number {
  const pageNumber = Number(box?.pageNumber ?? match.pageNumber ?? match.meta?.pageNumber);
  if (!isPageNumber(pageNumber)) throw pdfMaskGeometryError();
  return pageNumber;
}

export function maskShapeOf(box: PageBox | undefined, meta: ReviewedMatch['meta']): 'circle' | 'rect' {
  return (box?.shape ?? meta?.shape) === 'circle' ? 'circle' : 'rect';
}

/** Names one text item of a page by what it says and where it stands. */
export function textItemKey(item: { str: string; transform?: ArrayLike<number> }): string {
  return JSON.stringify([item.str, Array.from(item.transform ?? [])]);
}

/** A test for the page renderer that leaves out the watermark's drawing operators; nothing to leave out, no test. */
export function watermarkOperatorFilter(
  plan: { operators?: readonly number[] } | null | undefined,
  switchedOff = false,
): ((operatorIndex: number) => boolean) | undefined {
  if (switchedOff || !plan?.operators?.length) return undefined;
  const left = new Set(plan.operators);
  return (operatorIndex) => !left.has(operatorIndex);
}

export function isPageNumber(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 1;
}

function ascendingPages(values: Iterable<unknown>): number[] {
  return [...new Set([...values].filter(isPageNumber))].sort((a, b) => a - b);
}

export function normalizePageNumberList(value: unknown, pageCount?: number): number[] {
  if (!Array.isArray(value)) return [];
  const last = isPageNumber(pageCount) ? pageCount : Number.POSITIVE_INFINITY;
  return ascendingPages(value.map(Number)).filter((page) => page <= last);
}

export function singleMatchPageNumber(match: ReviewedMatch): number | undefined {
  if (isPageNumber(match.pageNumber)) return match.pageNumber;
  const pages = ascendingPages((match.anchors ?? []).map((anchor) => anchor.pageNumber));
  return pages.length === 1 ? pages[0] : undefined;
}

export function matchOffsets(match: ReviewedMatch): { start: number; end: number } | undefined {
  const start = Number(match.position?.start ?? match.startOffset);
  const end = Number(match.position?.end ?? match.endOffset);
  return Number.isFinite(start) && Number.isFinite(end) && start >= 0 && end > start
    ? { start, end }
    : undefined;
}

export function matchPageNumbers(match: ReviewedMatch): number[] {
  return ascendingPages([
    match.pageNumber,
    match.meta?.pageNumber,
    match.meta?.bbox?.pageNumber,
    ...(match.meta?.bboxes ?? []).map((box) => box.pageNumber ?? match.pageNumber),
  ]);
}

export function withMatchOffsets<M extends ReviewedMatch>(match: M, start: number, end: number): M {
  const moved = { ...match };
  if (match.position) moved.position = { ...match.position, start, end };
  if (match.startOffset !== undefined) moved.startOffset = start;
  if (match.endOffset !== undefined) moved.endOffset = end;
  return moved;
}
