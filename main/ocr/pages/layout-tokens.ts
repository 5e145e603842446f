// Recognised lines as the tokens in which tables and diagrams are looked for.
import type { LayoutSource, LayoutToken } from '#main/canonical/document-tables/layout/layout-tokens.ts';
import { boundsOfPoints, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect, SourceCharBox } from '#shared/geometry/boxes.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { type OcrItem, toOcrRect } from './ocr-items.ts';
import type { OcrTextRange } from './page-text.ts';

interface OcrLineSegment {
  text: string;
  bbox: Rect;
  charBoxes?: SourceCharBox[];
  /** In the joined characters of the line's boxes. */
  rawStart: number;
  rawEnd: number;
}

const spell = (boxes: readonly SourceCharBox[]) => boxes.map(({ char }) => char).join('');

/** One line may run across two cells or columns; it is cut where a gap is much wider than a character. */
export function splitOcrLineByGaps({
  text,
  bbox,
  charBoxes,
}: Pick<OcrLineSegment, 'text' | 'bbox' | 'charBoxes'>): OcrLineSegment[] {
  const whole = [{ text, bbox, charBoxes, rawStart: 0, rawEnd: text.length }];
  if (!charBoxes || charBoxes.length < 2) return whole;
  const rects = charBoxes.map((box) => boundsOfPoints(box.bbox));
  const maxGap = Math.max(8, 2.4 * (medianWidth(rects) ?? Math.max(1, 0.55 * bbox.height)));
  const starts = [...rects.keys()].filter((at) => at === 0 || rects[at].x - rightOf(rects[at - 1]) > maxGap);
  const spelt = spell(charBoxes);
  if (starts.length === 1 || !spelt || !withoutSpace(text).includes(withoutSpace(spelt))) return whole;
  let rawEnd = 0;
  return starts
    .map((start, index) => {
      const boxes = charBoxes.slice(start, starts[index + 1]);
      const piece = spell(boxes);
      const rawStart = rawEnd;
      rawEnd += piece.length;
      const bounds = boundsOfPoints(boxes.flatMap((box) => box.bbox));
      return { text: piece, bbox: bounds, charBoxes: boxes, rawStart, rawEnd };
    })
    .filter((segment) => segment.text.trim());
}

function medianWidth(rects: readonly Rect[]): number | undefined {
  const widths = rects.flatMap(({ width }) => (width > 0 ? width : [])).sort((a, b) => a - b);
  if (widths.length === 0) return undefined;
  return (widths[(widths.length - 1) >> 1] + widths[widths.length >> 1]) / 2;
}

export function ocrLinesToLayoutTokens(
  lines: readonly OcrItem[],
  pageNumber: number,
  source: LayoutSource,
  ranges: readonly OcrTextRange[],
): LayoutToken[] {
  const starts = new Map(ranges.map(({ itemIndex, start }) => [itemIndex, start]));
  return lines.flatMap(({ text, confidence = 0, charBoxes, bbox: box, vectorTableCell }, lineIndex) => {
    const bbox = toOcrRect(box);
    if (!bbox || !text.trim()) return [];
    const start = starts.get(lineIndex) ?? 0;
    return splitOcrLineByGaps({ text, bbox, charBoxes }).map(({ rawStart, rawEnd, ...segment }, index) => ({
      id: `${source}-${pageNumber}-${lineIndex}-${index}`,
      source,
      pageNumber,
      confidence,
      ...segment,
      globalTextStart: start + rawStart,
      globalTextEnd: start + rawEnd,
      ...(vectorTableCell && { vectorTableCell }),
    }));
  });
}
