// Asks the back end where a text stands on the pages that it has recognised.
import { codedError } from '#shared/errors.ts';
import { isValidRect, scaleRect } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { isWithinNumber } from '../geometry/amount-text.ts';
import type { MetricsByPage, OcrSource, TextPlace } from '../surface-contract.ts';
import { withTimeLimit } from '../time-limit.ts';
import { askOfPages } from './ask-of-pages.ts';

const TIME_LIMIT_MS = 15_000;

export interface OcrSearchResult {
  places: TextPlace[];
  checkedPageNumbers: number[];
}

/** Rejects with a text for the user. */
export async function searchOcrPages(
  source: OcrSource,
  query: string,
  metrics: MetricsByPage,
  pageNumber?: number | null,
): Promise<OcrSearchResult> {
  const { fileName } = source;
  if (!fileName) throw new Error('OCR 搜索暂不可用，请重试');
  const request = {
    searchText: query.trim(),
    ...(pageNumber ? { pageIndex: pageNumber - 1 } : {}),
  };
  const asking = askOfPages(source, (pages) =>
    window.ipc?.invoke('image-review:batch-search', { ...pages, ...request }),
  ).catch(() => undefined);
  const answer = await withTimeLimit(Promise.resolve(asking), TIME_LIMIT_MS, 'OCR 搜索超时，请重试');
  if (!answer?.success)
    throw codedError(answer?.errorCode ?? 'OCR_SEARCH_FAILED', answer?.error || 'OCR 搜索失败，请重试');

  const places = answer.results.flatMap((result): TextPlace[] => {
    const number = result.pageNumber || 1;
    const page = metrics[number];
    if (!page) return [];
    const across = page.width / (result.ocrImageWidth || page.width);
    const down = page.height / (result.ocrImageHeight || page.height);
    const lines: Rect[] = result.bboxes?.length ? result.bboxes : [result];
    const boxes = lines.map((line) => ({ ...scaleRect(line, across, down), pageNumber: number }));
    const { matchedLine, matchedLineSearchStart: start, matchedLineSearchEnd: end } = result;
    const text = withoutSpace(matchedLine);
    const withinNumber = isWithinNumber(text, start, end);
    return boxes.every(isValidRect)
      ? [{ pageNumber: number, boxes, within: { text, start, end }, ...(withinNumber && { withinNumber }) }]
      : [];
  });
  return { places, checkedPageNumbers: answer.checkedPageNumbers };
}
