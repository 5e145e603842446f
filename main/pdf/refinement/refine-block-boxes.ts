// Some engines tell only where a whole paragraph or table stands. The blocks that hold findings are read again with
// the built-in one, which knows lines and characters.
import {
  buildPdfPageMappingIndex,
  findPdfPageIndexForOffset,
  type PdfPageMappingIndex,
} from '#main/canonical/pdf/page-offsets.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { PdfSourcePage, PdfTextBlock } from '#shared/pdf/source-page.ts';
import { sanitizePageBox } from '../location/proportional-boxes.ts';
import { findSegments, isHtmlTableBlock } from '../location/reanchor-approximate-boxes.ts';
import { type BlockRefineServices, type CropOptions, readBlockLines } from './block-reading.ts';
import { matchEntityOnOcrLines, type RecognizedLine } from './line-matcher.ts';

/**
 * "entities" reads the blocks that hold findings. "all" adds the coarse OCR blocks of the same
 * pages, but a page without a finding to refine isn't visited in either mode.
 */
export const BLOCK_REFINE_MODES = ['off', 'entities', 'all'] as const;
type BlockRefineMode = (typeof BLOCK_REFINE_MODES)[number];

const REFINED_REASON = 'MinerU 块内行级细化（裁块 + CPU Paddle 行级定位，R14-671）';

export interface BlockRefineOptions extends Partial<CropOptions> {
  mode?: BlockRefineMode;
  /**
   * Must be built from the pages passed along with it, since its positions index that list.
   */
  mappingIndex?: PdfPageMappingIndex;
  /** Without it, all. */
  eligiblePages?: ReadonlySet<number>;
  /**
   * Degrees by page number. Full turns count as none.
   */
  manualPageRotations?: Record<number, number>;
  /**
   * Awaited before the next page starts. It gets all matches of the page, including those that
   * were not refined.
   */
  onPageRefined?: (event: { pageNumber: number; matches: PIIMatch[] }) => void | Promise<void>;
}

/**
 * `index` is the place in the list of matches, so a result can be put back where it belongs. The
 * blocks may be empty if the text was not found.
 */
interface Candidate {
  index: number;
  blocks: PdfTextBlock[];
}

/** No failure to draw, cut or read fails the task: the finding keeps its box and is marked "block". */
export async function refineBlockBoxesByLineOcr(
  matches: readonly PIIMatch[],
  pages: readonly PdfSourcePage[],
  services: BlockRefineServices,
  options: BlockRefineOptions = {},
): Promise<PIIMatch[]> {
  const { mode = 'entities', dpi = 220, padPx = 3, tableDpiScale = 2, glmChannel = false } = options;
  // A copy, so the caller's list stays as it is and matches that aren't settled keep their place.
  const refined = [...matches];
  if (mode === 'off' || pages.length === 0) return refined;
  const { cancelSignal } = services;
  const mapping = options.mappingIndex ?? buildPdfPageMappingIndex(pages);
  const pageNumberOf = (match: PIIMatch) =>
    match.pageNumber ??
    match.meta?.pageNumber ??
    pages[findPdfPageIndexForOffset(match.position.start, mapping)]?.pageNumber;
  for (const [page, candidates] of candidatesByPage(matches, pages, mapping, options.eligiblePages)) {
    // A cancelled run returns what was refined so far, with the remaining matches unchanged.
    if (cancelSignal?.aborted) break;
    const { pageNumber } = page;
    const isTurned = (options.manualPageRotations?.[pageNumber] ?? 0) % 360 !== 0;
    const isSkipped = isTurned || !(page.pageWidth > 0 && page.pageHeight > 0);
    const blocks = isSkipped ? [] : blocksToCrop(page, candidates, mode);
    const lines = blocks.length
      ? await readBlockLines(page, blocks, services, { dpi, padPx, tableDpiScale, glmChannel })
      : new Map<PdfTextBlock, RecognizedLine[]>();
    // Asked again because a cancelled reading may return no lines, and every finding of the page
    // would then be marked "block" as if it had been tried.
    if (cancelSignal?.aborted) break;
    // On a skipped page the findings with blocks stay "block-proportional", as nothing was tried.
    // Those without blocks are settled all the same and become "block".
    const settled = isSkipped ? candidates.filter((candidate) => candidate.blocks.length === 0) : candidates;
    for (const { index, blocks: own } of settled) {
      refined[index] = placeOnLines(matches[index], own, lines, page, glmChannel);
    }
    if (settled.length === 0 || !options.onPageRefined) continue;
    try {
      await options.onPageRefined({
        pageNumber,
        matches: refined.filter((m) => pageNumberOf(m) === pageNumber),
      });
    } catch (error) {
      // A failing listener doesn't stop the refinement, unless the run was cancelled: then its
      // error is passed on.
      if (cancelSignal?.aborted) throw error;
    }
  }
  return refined;
}

function candidatesByPage(
  matches: readonly PIIMatch[],
  pages: readonly PdfSourcePage[],
  mapping: PdfPageMappingIndex,
  eligiblePages: ReadonlySet<number> | undefined,
): Map<PdfSourcePage, Candidate[]> {
  const byPage = new Map<PdfSourcePage, Candidate[]>();
  // Pages come out in the order in which their first finding appears, not by page number.
  for (const [index, match] of matches.entries()) {
    if (match.meta?.bboxSource !== 'block-proportional') continue;
    const pageIndex = findPdfPageIndexForOffset(match.position.start, mapping);
    const page = pages[pageIndex];
    // Compared with `false` because without a set the result is `undefined`, which has to let the
    // page through.
    if (!page || eligiblePages?.has(page.pageNumber) === false) continue;
    const onPage = (offset: number) => Math.max(0, offset - mapping.pageOffsets[pageIndex]);
    const segments = findSegments(
      match.original,
      page,
      onPage(match.position.start),
      onPage(match.position.end),
    );
    if (!byPage.has(page)) byPage.set(page, []);
    // A finding without blocks is entered too, so that it still gets its mark.
    byPage.get(page)!.push({ index, blocks: segments.map(({ block }) => block) });
  }
  return byPage;
}

function blocksToCrop(
  page: PdfSourcePage,
  candidates: readonly Candidate[],
  mode: BlockRefineMode,
): PdfTextBlock[] {
  const held = candidates.flatMap(({ blocks }) => blocks);
  // If no finding on the page has a block, nothing is cut, not even in mode "all".
  if (held.length === 0) return [];
  const isCoarse = (block: PdfTextBlock) => block.qualitySource === 'ocr' && !block.sourceCharBoxes?.length;
  // A coarse block that also holds a finding is in both lists, and the set keeps it from being cut
  // twice.
  return [...new Set([...(mode === 'all' ? page.textBlocks.filter(isCoarse) : []), ...held])];
}

function placeOnLines(
  match: PIIMatch,
  blocks: readonly PdfTextBlock[],
  linesOfBlock: ReadonlyMap<PdfTextBlock, RecognizedLine[]>,
  page: PdfSourcePage,
  glmChannel: boolean,
): PIIMatch {
  const blockType = blocks.some(isHtmlTableBlock) ? 'table' : 'text';
  // Blocks cut out together share their line objects. Without the set their lines would be strung
  // together twice, and text could seem to run on from the last line to the first.
  const lines = [...new Set(blocks.flatMap((block) => linesOfBlock.get(block) ?? []))];
  const refuseColumnJoins = blockType === 'table' || glmChannel;
  // The rough box picks among several occurrences. The blocks' own text tells how often the name
  // should appear, so that a misread mention isn't replaced by another one.
  const rects = matchEntityOnOcrLines(match.original, lines, match.bbox ?? match.bboxes?.[0], {
    refuseColumnJoins,
    firstReading: blocks.map(({ text }) => text).join(''),
  });
  // Boxes off the page or too large are dropped. If none is left, the finding is treated as not
  // found.
  const boxes = rects?.flatMap((rect) => sanitizePageBox(rect, page) ?? []) ?? [];
  if (boxes.length > 0) return markLineRefined(match, boxes, blockType);
  // The box and the anchor reason stay, and only the source and block type change.
  return { ...match, meta: { ...match.meta, bboxSource: 'block', blockType } };
}

function markLineRefined(match: PIIMatch, boxes: Rect[], blockType: 'table' | 'text'): PIIMatch {
  const { bbox: _box, bboxes: _boxes, ...fields } = match;
  const { bboxes: _metaBoxes, ...meta } = match.meta;
  // As in re-anchoring, one box goes to `bbox` and several go to `bboxes`, while `meta.bbox` holds
  // the first in both cases.
  const place = boxes.length > 1 ? { bboxes: boxes } : { bbox: boxes[0] };
  return {
    ...fields,
    ...place,
    meta: {
      ...meta,
      bbox: boxes[0],
      ...place,
      anchorStatus: 'ok',
      anchorReason: REFINED_REASON,
      bboxSource: 'line-refined',
      blockType,
    },
  };
}
