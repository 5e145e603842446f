// Places a stretch of the page text on the page's picture by its offsets. Where text, offsets and geometry don't
// agree it names the reason and draws nothing.
import type { PIIMatch, PIIMatchMeta, TextSpan } from '#shared/entities/pii-match.ts';
import { bottomOf, clipRect, isValidRect, rightOf, unionRect } from '#shared/geometry/box-math.ts';
import type { PixelRect, Rect, Size } from '#shared/geometry/boxes.ts';
import { ocrCharacterWeight } from '#shared/geometry/char-ranges.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { type OcrItem, toOcrRect, transformBoxFromRotatedToOriginal } from './ocr-items.ts';
import type { OcrPageText, OcrTextRange } from './page-text.ts';

const BOX_PAD = 3;
/** Characters whose width is known well enough to spread a line over them. */
const MEASURABLE_LINE = /^[\u3400-\u9fff\s\x20-\x7e，。；：、（）《》“”‘’！？￥¥€£]*$/;
/** 住址： */
const ADDRESS_LABEL = /(?:住址|地址|居住地|户籍地|住所|工作单位|单位)[：:，,\s]*/g;
const UNCOUNTED = /[^\u3400-\u9fffA-Za-z0-9]/g;

export interface ScannedPageFrame extends Size {
  pageNumber: number;
  cropBoxX: number;
  cropBoxY: number;
  cropBoxWidthPts: number;
  cropBoxHeightPts: number;
}

export interface ScannedPageContext extends OcrPageText {
  items: readonly OcrItem[];
  /** By the user; the items are in the turned picture. */
  rotation: number;
  /** Not turned. */
  page: ScannedPageFrame;
  /** Of the picture that was read. */
  coordinateWidth: number;
  coordinateHeight: number;
}

type Refusal =
  | 'text_position_mismatch'
  | 'layout_boundary'
  | 'uncovered_text'
  | 'line_text_mismatch'
  | 'missing_line_box'
  | 'incomplete_wrapped_character_boxes'
  | 'unsupported_line_geometry'
  | 'ambiguous_line_geometry'
  | 'box_outside_page';

interface OcrSpanCoverage {
  complete: boolean;
  requiredFragments: number;
  coveredFragments: number;
  reason?: Refusal;
}

export interface BoxCapacity {
  valid: boolean;
  ratio: number;
  textLength: number;
  estimatedCapacity: number;
}

export function ocrImageFields(page: ScannedPageFrame): Partial<PIIMatchMeta> {
  return {
    ocrImageWidth: page.width,
    ocrImageHeight: page.height,
    ocrCropBoxX: page.cropBoxX,
    ocrCropBoxY: page.cropBoxY,
    ocrCropWidthPts: page.cropBoxWidthPts,
    ocrCropHeightPts: page.cropBoxHeightPts,
  };
}

export function toUnrotatedPage(box: Rect, { rotation, page }: ScannedPageContext): Rect {
  return transformBoxFromRotatedToOriginal(box, rotation, page.width, page.height);
}

export function mapScannedPositionMatch(match: PIIMatch, context: ScannedPageContext): PIIMatch {
  const { boxes: found, ...coverage } = coverSpan(match, context);
  const boxes = found.map((box) => toUnrotatedPage(box, context));
  const { bbox: _box, bboxes: _boxes, ...fields } = match;
  const { bbox: _metaBox, bboxes: _metaBoxes, ...meta } = match.meta;
  const { pageNumber } = context.page;
  const { complete } = coverage;
  return {
    ...fields,
    pageNumber,
    meta: {
      ...meta,
      ...ocrImageFields(context.page),
      pageNumber,
      ocrTextStart: match.position.start,
      ocrTextEnd: match.position.end,
      ocrSpanCoverage: coverage,
      bboxMappingStatus: complete ? 'mapped' : 'missing',
      anchorStatus: complete ? 'ok' : 'missing',
      anchorReason: complete ? 'ocr_position_fragments' : 'ocr_position_fragments_incomplete',
      ...(complete && { bbox: boxes[0] }),
      ...(boxes.length > 1 && { bboxes: boxes }),
    },
  };
}

export const overlapsSpan = (a: TextSpan, b: TextSpan): boolean => a.start < b.end && b.start < a.end;

/** What of a span lies in a line, counted from the line's start. */
export function localSpan(span: TextSpan, line: TextSpan): TextSpan {
  return {
    start: Math.max(span.start, line.start) - line.start,
    end: Math.min(span.end, line.end) - line.start,
  };
}

function coverSpan(
  { position, original }: PIIMatch,
  context: ScannedPageContext,
): OcrSpanCoverage & { boxes: Rect[] } {
  const { text, ranges } = context;
  const { start, end } = position;
  const partOf = (range: TextSpan) => text.slice(Math.max(start, range.start), Math.min(end, range.end));
  const fragments = ranges.filter((range) => overlapsSpan(range, position) && partOf(range).trim());
  const counts = { requiredFragments: fragments.length, coveredFragments: 0 };
  const refuse = (reason: Refusal) => ({ complete: false, ...counts, reason, boxes: [] });
  const wanted = withoutSpace(original);
  const isInText = Number.isInteger(start) && Number.isInteger(end) && start >= 0 && end <= text.length;
  if (!isInText || fragments.length === 0 || withoutSpace(text.slice(start, end)) !== wanted) {
    return refuse('text_position_mismatch');
  }
  if (fragments.some((range, index) => range.start > (fragments[index - 1]?.end ?? start))) {
    return refuse('layout_boundary');
  }
  if (withoutSpace(fragments.map(partOf).join('')) !== wanted) return refuse('uncovered_text');
  const boxes: Rect[] = [];
  for (const fragment of fragments) {
    const covered = coverFragment(position, fragment, context);
    if (typeof covered === 'string') return refuse(covered);
    boxes.push(...covered);
    counts.coveredFragments++;
  }
  return { complete: true, ...counts, boxes: joinNeighbours(boxes) };
}

function coverFragment(
  span: TextSpan,
  range: OcrTextRange,
  { text, items, coordinateWidth, coordinateHeight }: ScannedPageContext,
): Rect[] | Refusal {
  const item = items[range.itemIndex];
  if (item?.text !== text.slice(range.start, range.end)) return 'line_text_mismatch';
  const line = toOcrRect(item.bbox);
  if (!line) return 'missing_line_box';
  const local = localSpan(span, range);
  const boxes =
    characterBoxesOf(item, local) ??
    (spanWrapsInsideOcrLine(span, items, [range])
      ? 'incomplete_wrapped_character_boxes'
      : spreadOverLine(item.text, line, local));
  if (typeof boxes === 'string') return boxes;
  const isOutside = (box: Rect) =>
    box.x < -BOX_PAD ||
    box.y < 0 ||
    rightOf(box) > coordinateWidth + BOX_PAD ||
    bottomOf(box) > coordinateHeight;
  if (boxes.some(isOutside)) return 'box_outside_page';
  return boxes.map((box) => clipRect(widened(box), coordinateWidth, coordinateHeight));
}

export function widened(box: Rect): Rect {
  return { ...box, x: box.x - BOX_PAD, width: box.width + 2 * BOX_PAD };
}

function charactersIn({ charBoxes = [] }: OcrItem, local: TextSpan) {
  let end = 0;
  return charBoxes.flatMap(({ char, bbox }) => {
    const start = end;
    end += char.length;
    return overlapsSpan({ start, end }, local) ? { char, start, end, rect: toOcrRect(bbox) } : [];
  });
}

/** The box of each character of a part of a line; nothing unless every one of them has its own. */
export function characterBoxesOf(item: OcrItem, local: TextSpan): Rect[] | undefined {
  if (item.charBoxes?.map(({ char }) => char).join('') !== item.text) return undefined;
  const characters = charactersIn(item, local).filter(({ char }) => char.trim());
  const isExact = characters.every(
    ({ rect, start, end }) => rect && start >= local.start && end <= local.end,
  );
  return isExact ? characters.map(({ rect }) => rect!) : undefined;
}

function spreadOverLine(text: string, line: Rect, { start, end }: TextSpan): Rect[] | Refusal {
  if (!MEASURABLE_LINE.test(text)) return 'unsupported_line_geometry';
  const weigh = (part: string) =>
    [...part].reduce((sum, character) => sum + ocrCharacterWeight(character), 0);
  const unit = line.width / Math.max(1, weigh(text));
  if (unit < 0.35 * line.height || unit > 2.2 * line.height) return 'ambiguous_line_geometry';
  return [
    { ...line, x: line.x + weigh(text.slice(0, start)) * unit, width: weigh(text.slice(start, end)) * unit },
  ];
}

/** To the right, or along a line that runs up or down a page on its side. */
function goesOn(last: Rect, box: Rect): boolean {
  if (Math.abs(box.y - last.y) <= 0.4 * Math.min(box.height, last.height)) {
    if (box.x >= last.x && box.x <= rightOf(last) + BOX_PAD) return true;
  }
  const isSameColumn = Math.max(Math.abs(box.x - last.x), Math.abs(rightOf(box) - rightOf(last))) <= BOX_PAD;
  return isSameColumn && box.y <= bottomOf(last) + 1 && last.y <= bottomOf(box) + 1;
}

function joinNeighbours(boxes: readonly Rect[]): Rect[] {
  const joined: Rect[] = [];
  for (const box of boxes) {
    const last = joined.at(-1);
    if (last && goesOn(last, box)) joined[joined.length - 1] = unionRect(last, box);
    else joined.push(box);
  }
  return joined;
}

export function spanWrapsInsideOcrLine(
  span: TextSpan,
  items: readonly OcrItem[],
  ranges: readonly OcrTextRange[],
): boolean {
  return ranges.some((range) => {
    if (!overlapsSpan(range, span)) return false;
    const rects = charactersIn(items[range.itemIndex], localSpan(span, range)).flatMap(
      ({ rect }) => rect ?? [],
    );
    const [first] = rects;
    return rects.some(
      ({ y, height }) => Math.abs(y - first.y) > Math.max(8, 0.8 * Math.min(height, first.height)),
    );
  });
}

/** Whether the boxes are wide enough to hold the text; if not, they cover a part of it only. */
export function checkAddressBoxCapacity(text: string, boxes: readonly Rect[]): BoxCapacity {
  const textLength = text.replace(ADDRESS_LABEL, '').replace(UNCOUNTED, '').length;
  if (textLength < 8 || boxes.length === 0)
    return { valid: true, ratio: 1, textLength, estimatedCapacity: textLength };
  const estimatedCapacity = boxes
    .filter(isValidRect)
    .reduce((sum, { width, height }) => sum + width / Math.max(1, 0.55 * height), 0);
  const ratio = estimatedCapacity / textLength;
  return { valid: ratio >= 0.62, ratio, textLength, estimatedCapacity };
}

export function matchesToMaskRegions(
  matches: readonly PIIMatch[],
  size: Size,
): { regions: (PixelRect & { type: string })[]; unmapped: PIIMatch[] } {
  const unmapped: PIIMatch[] = [];
  const regions = matches.flatMap((match) => {
    const { bbox, bboxes } = match.meta;
    const boxes = (bboxes?.length ? bboxes : bbox ? [bbox] : [])
      .map((box) => clipRect(box, size.width, size.height))
      .filter(isValidRect);
    if (boxes.length === 0) unmapped.push(match);
    return boxes.map(({ x, y, width, height }) => ({
      left: Math.round(x),
      top: Math.round(y),
      width: Math.ceil(width),
      height: Math.ceil(height),
      type: match.type,
    }));
  });
  return { regions, unmapped };
}
