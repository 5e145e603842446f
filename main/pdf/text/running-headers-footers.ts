// Headers and footers of a text PDF: what stands in a narrow band at the top or bottom, the more surely where it recurs.
import { SOURCE_CONTRACT_VERSION } from '#main/canonical/contracts.ts';
import { centreYOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { ProjectionRegion, StructureProjection } from '#shared/pdf/structure-projection.ts';

export const HEADER_FOOTER_DEFAULTS = {
  /** Of the page height. */
  bandRatio: 0.08,
  confidenceThreshold: 0.7,
  minRepeatPages: 3,
  /** The greatest height of a block, of the page height. */
  maxBandLineRatio: 0.04,
};

const KINDS = ['header', 'footer'] as const;
const BLOCKS_PER_BAND = 2;
const MIN_COUNTED_LENGTH = 2;

export interface BandBlock extends Rect {
  unitId: string;
  text: string;
  fontSize?: number;
}

export interface HeaderFooterPage {
  pageNumber: number;
  pageWidth: number;
  pageHeight: number;
  blocks: readonly BandBlock[];
}

interface BandCandidate extends BandBlock {
  kind: (typeof KINDS)[number];
}

function bandCandidates(page: HeaderFooterPage, band: number, maxHeight: number): BandCandidate[] {
  return page.blocks.flatMap((block): BandCandidate[] => {
    if (block.height > maxHeight) return [];
    if (centreYOf(block) <= band) return [{ ...block, kind: 'header' }];
    return centreYOf(block) >= page.pageHeight - band ? [{ ...block, kind: 'footer' }] : [];
  });
}

/** "第 2 页" and "第 3 页" are the same footer. */
function normalizeBandText(text: string): string {
  return text.replace(/\d+/g, '#').replace(/\s+/g, ' ').trim().toLowerCase();
}

function countRepeatedTexts(texts: readonly string[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const text of texts) {
    if (text.length >= MIN_COUNTED_LENGTH) counts.set(text, (counts.get(text) ?? 0) + 1);
  }
  return counts;
}

export function detectRunningHeadersFooters(
  pages: readonly HeaderFooterPage[],
  sourceFingerprint: string,
  overrides: Partial<typeof HEADER_FOOTER_DEFAULTS> = {},
): StructureProjection {
  const projection = { schemaVersion: SOURCE_CONTRACT_VERSION, sourceFingerprint };
  try {
    const options = { ...HEADER_FOOTER_DEFAULTS, ...overrides };
    const [headers, footers] = KINDS.map((kind) => regionsPerPage(pages, kind, options));
    const found = pages.map(({ pageNumber }, index) => ({
      pageNumber,
      regions: [...headers[index], ...footers[index]],
    }));
    return { ...projection, pages: found.filter(({ regions }) => regions.length > 0) };
  } catch {
    // The projection only describes the document; nothing is masked or left unmasked for it.
    return { ...projection, pages: [] };
  }
}

function regionsPerPage(
  pages: readonly HeaderFooterPage[],
  kind: BandCandidate['kind'],
  { bandRatio, maxBandLineRatio, minRepeatPages, confidenceThreshold }: typeof HEADER_FOOTER_DEFAULTS,
): ProjectionRegion[][] {
  const bands = pages.map((page) =>
    bandCandidates(page, page.pageHeight * bandRatio, page.pageHeight * maxBandLineRatio)
      .filter((block) => block.kind === kind)
      .sort((a, b) => a.y - b.y),
  );
  const texts = bands.map((blocks) => normalizeBandText(blocks.map(({ text }) => text).join(' ')));
  const counts = countRepeatedTexts(texts);
  return bands.map((blocks, index) => {
    const isRepeated = (counts.get(texts[index]) ?? 0) >= minRepeatPages;
    const fromEdge = kind === 'header' ? blocks : blocks.toSorted((a, b) => b.y - a.y);
    return fromEdge
      .slice(0, BLOCKS_PER_BAND)
      .map(
        ({ x, y, width, height, unitId, fontSize }): ProjectionRegion => ({
          kind,
          bbox: { x, y, width, height },
          confidence: ((isRepeated ? 90 : 70) - (fontSize ? 0 : 5)) / 100,
          lineage: isRepeated ? 'repeat-pattern' : 'position-band',
          unitIds: [unitId],
        }),
      )
      .filter(({ confidence }) => confidence >= confidenceThreshold);
  });
}
