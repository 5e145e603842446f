// Asks the PDF library for what the page analysis needs. The back end and the review must find the same watermarks.
import type { PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import type { PdfOperatorCodes, PdfOperatorList } from './operator-list.ts';
import { analyzePdfPageStructure, type PdfPageStructure } from './page-structure.ts';
import type { PdfTextContentItem } from './text-item-roles.ts';
import type { PdfLayers } from './text-runs.ts';

export interface PageReadingHints {
  /** Seen on other pages of the document. */
  watermarkHints?: string[];
  /** Repeated pictures that were read on other pages, and say nothing. */
  emptyTiles?: ReadonlySet<string>;
  /** Known from other pages; a few words on this one may not give such a font away. */
  garbledFontIds?: ReadonlySet<string>;
  /** Whether the text of `drawnFontIds` counts, since it will be compared with what they draw. */
  trustsDrawnFonts?: boolean;
  backdropKeys?: ReadonlyMap<string, string>;
  /** Pictures that hide what lies under them. */
  opaquePictures?: ReadonlySet<string>;
  layers?: PdfLayers;
}

/** Reads a page of an open document and says what is on it. */
export async function readPdfPageStructure(
  page: PDFPageProxy,
  OPS: PdfOperatorCodes,
  {
    watermarkHints,
    emptyTiles,
    garbledFontIds,
    trustsDrawnFonts,
    backdropKeys,
    opaquePictures,
    layers,
  }: PageReadingHints = {},
): Promise<PdfPageStructure> {
  const [{ items, styles }, operatorList, annotations] = await Promise.all([
    page.getTextContent(),
    page.getOperatorList(),
    page.getAnnotations({ intent: 'display' }),
  ]);
  const fonts = new Map<string, DrawnFont | undefined>();
  operatorList.fnArray.forEach((operator, index) => {
    const fontId = String(operatorList.argsArray[index]?.[0]);
    if (operator === OPS.setFont && !fonts.has(fontId)) fonts.set(fontId, findFont(page, fontId));
  });
  const drawnFontIds = [...fonts].flatMap(([id, font]) => (font && isDrawnAsOutlines(font, OPS) ? [id] : []));
  return analyzePdfPageStructure({
    pageNumber: page.pageNumber,
    viewport: page.getViewport({ scale: 1 }),
    pageView: Array.from(page.view),
    textContent: { items: items as PdfTextContentItem[], styles },
    operatorList,
    ops: OPS,
    annotations,
    layers,
    watermarkHints,
    emptyTiles,
    backdropKeys,
    opaquePictures,
    unsafeFontIds: [...fonts].flatMap(([id, font]) =>
      garbledFontIds?.has(id) || (isUnsafeFont(font) && !(trustsDrawnFonts && drawnFontIds.includes(id)))
        ? [id]
        : [],
    ),
    drawnFontIds,
    embeddedFontIds: [...fonts].flatMap(([id, font]) => (font && isEmbedded(font) ? [id] : [])),
    glyphUnits: new Map(
      [...fonts].flatMap(([id, font]) => (font?.fontMatrix ? [[id, font.fontMatrix[0]]] : [])),
    ),
    fontFamilies: new Map([...fonts].map(([id, font]) => [id, font?.name?.replace(SUBSET_TAG, '') || id])),
  });
}

interface DrawnFont {
  isType3Font?: boolean;
  /** The file only names it. */
  missingFile?: boolean;
  name?: string;
  /** From the units of its glyphs to its size. */
  fontMatrix?: ArrayLike<number>;
  /** What each glyph of a Type 3 font draws. */
  charProcOperatorList?: Record<string, PdfOperatorList>;
}

/** CAAAAA+SimSun: each part of a font has another one. */
const SUBSET_TAG = /^[A-Z]{6}\+/;

function findFont(page: PDFPageProxy, fontId: string): DrawnFont | undefined {
  try {
    return page.commonObjs.get(fontId);
  } catch {
    return undefined;
  }
}

/** The glyphs of a Type 3 font are free drawings: they needn't show what the text says. */
const isUnsafeFont = (font: DrawnFont | undefined): boolean => !font || Boolean(font.isType3Font);

const isEmbedded = ({ isType3Font, missingFile }: DrawnFont): boolean => !isType3Font && !missingFile;

/** As other fonts have: the size then tells how high the characters are. */
const USUAL_UNITS = 1000;

/** Browsers write many Chinese fonts so: each glyph is one shape without colour, as in any font. */
function isDrawnAsOutlines(
  { isType3Font, fontMatrix, charProcOperatorList }: DrawnFont,
  OPS: PdfOperatorCodes,
) {
  const ofOutlines = new Set([OPS.setCharWidthAndBounds, OPS.constructPath]);
  return (
    isType3Font === true &&
    Math.round(1 / (fontMatrix?.[0] ?? 0)) === USUAL_UNITS &&
    Object.values(charProcOperatorList ?? {}).every(({ fnArray }) =>
      Array.from(fnArray).every((operator) => ofOutlines.has(operator)),
    )
  );
}

/** A watermark stands on most pages: what two of three samples share is one. */
export async function sampleWatermarks(
  analyze: (pageNumber: number) => Promise<PdfPageStructure>,
  pageCount: number,
): Promise<string[]> {
  const seenOn = new Map<string, number>();
  for (const pageNumber of new Set([1, Math.floor(pageCount / 2) + 1, pageCount])) {
    const structure = await analyze(pageNumber).catch(() => undefined);
    for (const fingerprint of new Set(structure?.watermarkEvidence.map((found) => found.fingerprint))) {
      seenOn.set(fingerprint, (seenOn.get(fingerprint) ?? 0) + 1);
    }
  }
  return [...seenOn].flatMap(([fingerprint, count]) => (count >= 2 ? [fingerprint] : []));
}
