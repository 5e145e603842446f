// Gives the matches whose boxes are a first guess the boxes of the blocks that hold their characters.
import {
  buildPdfPageMappingIndex,
  findPdfPageIndexForOffset,
  type PdfPageMappingIndex,
} from '#main/canonical/pdf/page-offsets.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { compactText } from '#shared/pdf/compact-text.ts';
import type { PdfSourcePage, PdfTextBlock } from '#shared/pdf/source-page.ts';
import { type BlockSegment, nearest, occurrencesOf, segmentsInRange, streamOf } from './block-segments.ts';
import { proportionalSubBoxes, sanitizePageBox } from './proportional-boxes.ts';

/** The anchor reasons of a first guess. */
export const APPROXIMATE_BOX_NOTES = {
  unknown: 'PDF 图片层/OCR 未找到可靠文本块，回退默认框',
  estimated: 'PDF 图片层/OCR 按行宽比例裁切得到近似框',
  estimatedParts: 'PDF 图片层/OCR 按行裁切并拆成多个近似框',
};

/**
 * Admits `undefined` so that a match without a reason can be looked up, and is then left alone.
 */
const GUESSES = new Set<string | undefined>(Object.values(APPROXIMATE_BOX_NOTES));

/**
 * Keyed by the `bboxSource` written beside it. The line refinement later picks up just the matches
 * marked "block-proportional".
 */
const ANCHOR_REASONS = {
  'text-layer': 'PDF 文本层块内按字符偏移比例定位（R14-670 重锚）',
  'block-proportional': 'OCR 块级按字符偏移比例切分（MinerU basic 无行级坐标，R14-670 重锚）',
};

type Page = Pick<PdfSourcePage, 'text' | 'textBlocks' | 'pageWidth' | 'pageHeight'>;

/**
 * The result keeps the order and number of the matches. Sure ones come back as the same objects,
 * changed ones as copies. An index passed in must be built from these same pages, because its page
 * positions are used to pick from them.
 */
export function reanchorApproximateBoxes(
  matches: readonly PIIMatch[],
  pages: readonly Page[],
  index: PdfPageMappingIndex = buildPdfPageMappingIndex(pages),
): PIIMatch[] {
  return matches.map((match) => {
    if (!GUESSES.has(match.meta?.anchorReason)) return match;
    // The start alone decides the page, so a match is looked for on one page even if its end lies
    // on the next.
    const pageIndex = findPdfPageIndexForOffset(match.position.start, index);
    const page = pages[pageIndex];
    return page ? reanchor(match, page, index.pageOffsets[pageIndex] ?? 0) : match;
  });
}

function reanchor(match: PIIMatch, page: Page, pageOffset: number): PIIMatch {
  const from = Math.max(0, match.position.start - pageOffset);
  const to = Math.max(0, match.position.end - pageOffset);
  const segments = findSegments(match.original, page, from, to);
  // A box that can't be brought onto the page drops out alone, and the others still count.
  const boxes = segments
    .flatMap((segment) => proportionalSubBoxes(segment.block, segment.from, segment.to))
    .flatMap((box) => sanitizePageBox(box, page) ?? []);
  // The old box and anchor reason stay, so the match still counts as a guess if it is passed in
  // again.
  if (boxes.length === 0) return { ...match, meta: { ...match.meta, bboxSource: 'default' } };

  // A block without a quality source counts as native text. One block of another source is enough
  // to make the whole match "block-proportional".
  const isNative = segments.every(({ block }) => (block.qualitySource ?? 'native_text') === 'native_text');
  const bboxSource = isNative ? 'text-layer' : 'block-proportional';
  // Both old places go, since only one of the two is set again. Otherwise an old `bboxes` could
  // remain beside a new `bbox`.
  const { bbox: _box, bboxes: _boxes, ...fields } = match;
  const { bboxes: _metaBoxes, ...meta } = match.meta;
  const several = boxes.length > 1 ? { bboxes: boxes } : undefined;
  return {
    ...fields,
    ...(several ?? { bbox: boxes[0] }),
    meta: {
      ...meta,
      bbox: boxes[0],
      ...several,
      anchorStatus: 'approximate',
      anchorReason: ANCHOR_REASONS[bboxSource],
      bboxSource,
      blockType: segments.some(({ block }) => isHtmlTableBlock(block)) ? 'table' : 'text',
    },
  };
}

/**
 * Tries the offsets first and searches by text only when the characters found there differ. An
 * empty list means that neither way found the text.
 */
export function findSegments(text: string, page: Page, from: number, to: number): BlockSegment[] {
  const segments = blockSegmentsInRange(page.textBlocks, from, to);
  // The blocks are asked, not the page text: that may have been tidied since they got their offsets, and then
  // has the entity where they have its neighbours.
  const held = segments.map((segment) => segment.block.text.slice(segment.from, segment.to)).join('');
  if (segments.length > 0 && compactText(held) === compactText(text)) return segments;
  return findBlockSegmentsByText(text, page.textBlocks, from) ?? [];
}

/**
 * Blocks without both offsets can't be placed in a range and are left out here, though the search
 * by text still sees them.
 */
function blockSegmentsInRange(blocks: readonly PdfTextBlock[], from: number, to: number): BlockSegment[] {
  const placed = blocks
    .filter(({ textStart, textEnd }) => Number.isFinite(textStart) && Number.isFinite(textEnd))
    .map((block) => ({ block, start: block.textStart! }));
  return segmentsInRange(placed, from, to);
}

/** The occurrence nearest to an offset in the page text, one segment for each of its blocks. */
function findBlockSegmentsByText(
  text: string,
  blocks: readonly PdfTextBlock[],
  offset: number,
): BlockSegment[] | undefined {
  const target = compactText(text);
  const stream = streamOf(blocks, compactText);
  const placeOf = (at: number) => {
    const { block, index } = stream.units[at];
    // A unit's `index` counts within its own block, so adding the block's start gives a page
    // offset. A block without a start is ranked by its place in the compacted stream, which is
    // only a rough measure.
    return block.textStart === undefined ? at : block.textStart + index;
  };
  const hit = nearest(occurrencesOf(target, stream.text), placeOf, offset);
  if (hit === undefined) return undefined;
  const segments = new Map<PdfTextBlock, BlockSegment>();
  for (const { block, index } of stream.units.slice(hit, hit + target.length)) {
    // The first unit in a block sets `from` and each later one moves `to`: units 3 and 4 give the
    // range 3 to 5. Characters that compacting removed between them are covered too.
    segments.set(block, { block, from: segments.get(block)?.from ?? index, to: index + 1 });
  }
  return [...segments.values()];
}

/** Some OCR engines deliver a table as one block of HTML. */
export function isHtmlTableBlock({ text }: Pick<PdfTextBlock, 'text'>): boolean {
  return text.startsWith('<table');
}
