// Documents made of lines with places, as the text layer of a PDF gives them.
import {
  CANONICAL_SIDECAR_VERSION,
  type CanonicalDocumentSidecar,
  type CanonicalSidecarUnit,
} from '#shared/pdf/canonical-sidecar.ts';

const TEXT_SIZE = 12;
/** So wide are lines from the left margin to the right one. */
export const LINE_LENGTH = 38;
const PAGE = { width: 595, height: 842 };
const LEFT = 72;
const TOP = 100;
const LINE_DISTANCE = 20;

export interface TextLine {
  text: string;
  x?: number;
  /** Without it, a line stands below the one before. */
  y?: number;
  page?: number;
  size?: number;
  /** False leaves it without a place. */
  hasRect?: boolean;
  unit?: Partial<CanonicalSidecarUnit>;
}

/** Ideographs are as wide as they are high, everything else takes half of that. */
export function widthOfText(text: string, size = TEXT_SIZE): number {
  return Array.from(text, (character) => (character > '\u2000' ? size : size / 2)).reduce((a, b) => a + b, 0);
}

export function documentOfLines(
  lines: readonly (string | TextLine)[],
  more: Partial<CanonicalDocumentSidecar> = {},
): CanonicalDocumentSidecar {
  const units: CanonicalSidecarUnit[] = [];
  let text = '';
  let last = { page: 1, y: TOP - LINE_DISTANCE };
  for (const [order, given] of lines.entries()) {
    const line = typeof given === 'string' ? { text: given } : given;
    const { x = LEFT, page: pageNumber = last.page, size = TEXT_SIZE, hasRect = true } = line;
    const { y = pageNumber === last.page ? last.y + LINE_DISTANCE : TOP } = line;
    last = { page: pageNumber, y };
    const rects = [{ x, y, width: widthOfText(line.text, size), height: size }];
    const anchor = { anchorId: `anchor-${order}`, status: 'ok' as const, coordinateSpace: 'pdf_text' };
    units.push({
      unitId: `unit-${order}`,
      order,
      text: line.text,
      kind: 'pdf_text_block',
      sourceRegion: 'body',
      globalStart: text.length,
      globalEnd: text.length + line.text.length,
      pageNumber,
      quality: { source: 'native_text' },
      anchors: [{ ...anchor, pageNumber, ...(hasRect && { rects }) }],
      ...line.unit,
    });
    text += `${line.text}\n`;
  }
  const pageNumbers = [...new Set(units.map(({ pageNumber }) => pageNumber ?? 1))];
  return {
    schemaVersion: CANONICAL_SIDECAR_VERSION,
    fileType: 'pdf',
    text,
    units,
    pages: pageNumbers.map((pageNumber) => ({
      pageId: `page-${pageNumber}`,
      pageNumber,
      assetType: 'rendered_page',
      coordinateSpace: 'pdf_text',
      ...PAGE,
    })),
    extractionMeta: { builtAt: '', builderVersion: '', adapter: '', sourceContracts: [] },
    ...more,
  };
}
