// One look at a PDF page, from which every later step learns which text is really there, which parts need
// OCR and which operators draw watermarks. The back end, the render process and the review page run it on
// the same pages and exchange fingerprints and operator indexes, so it must be a function of its input.

import { boundsOfPoints, clipRect } from '../geometry/box-math.ts';
import type { Rect } from '../geometry/boxes.ts';
import { type Backdrop, backdropsOf } from './backdrops.ts';
import { findGarbledFonts } from './garbled-fonts.ts';
import {
  buildTextPdfImageOcrPagePlan,
  pdfPageBounds,
  type TextPdfImageOcrPlan,
  type TextPdfImageRegion,
} from './image-ocr-plan.ts';
import { showsOnlyText } from './only-text.ts';
import {
  namedOperators,
  type PdfOperatorCodes,
  type PdfOperatorList,
  type PdfPageViewport,
} from './operator-list.ts';
import {
  applyTransform,
  IDENTITY_TRANSFORM,
  PDF_SOURCE_PIPELINE_VERSION,
  type PdfMatrix,
  readTransform6,
} from './page-geometry.ts';
import { joinStackedCharacters } from './stacked-characters.ts';
import {
  assignItemRoles,
  boxOfItem,
  type PdfStructureItem,
  type PdfTextContentItem,
} from './text-item-roles.ts';
import { type PdfLayers, readPageContent, type TextRun } from './text-runs.ts';
import { findFreeDrawings, withTextBeside } from './vector-content.ts';
import { settleWatermarks, type WatermarkEvidence } from './watermark-groups.ts';

export interface PdfTextStyle {
  fontFamily?: string;
  ascent?: number;
  descent?: number;
  vertical?: boolean;
}

interface PdfPageAnnotation {
  id?: string;
  subtype?: string;
  fieldType?: string | null;
  fieldValue?: unknown;
  contentsObj?: { str?: string };
  /** Two corners in PDF user space. */
  rect?: ArrayLike<number>;
  hasAppearance?: boolean;
}

export interface PdfPageStructureInput {
  pageNumber: number;
  viewport: PdfPageViewport;
  /** The crop box [x0, y0, x1, y1] in PDF user space. */
  pageView: ArrayLike<number>;
  textContent: { items: readonly PdfTextContentItem[]; styles?: Record<string, PdfTextStyle> };
  operatorList: PdfOperatorList;
  ops: PdfOperatorCodes;
  annotations?: readonly PdfPageAnnotation[];
  layers?: PdfLayers;
  /** Fingerprints that were seen on other pages of the document too. */
  watermarkHints?: Iterable<string>;
  /** By their keys: the repeated pictures that have been read, and say nothing. */
  emptyTiles?: ReadonlySet<string>;
  /** What is the same for the same pixels, by the names of backdrops. */
  backdropKeys?: ReadonlyMap<string, string>;
  /** Pictures that let nothing through, by their names. */
  opaquePictures?: ReadonlySet<string>;
  /** Fonts whose text cannot be trusted. */
  unsafeFontIds?: Iterable<string>;
  /** Fonts that are drawings, though as plain as any other: their text may be trusted once it has been compared. */
  drawnFontIds?: readonly string[];
  embeddedFontIds?: readonly string[];
  /** Of a font's size, one unit in which it measures its glyphs. */
  glyphUnits?: ReadonlyMap<string, number>;
  /** The name of the font that each font of the page is, or is a part of. */
  fontFamilies?: ReadonlyMap<string, string>;
}

interface PdfAnnotationText {
  text: string;
  sourceId: string;
  bbox: Rect;
}

type PdfPageWarning =
  | 'unmapped_text_provenance'
  | 'hidden_text_requires_visual_validation'
  | 'vector_content_requires_visual_check'
  | 'notes_left_out';

export interface PdfPageStructure {
  version: typeof PDF_SOURCE_PIPELINE_VERSION;
  pageNumber: number;
  width: number;
  height: number;
  viewportTransform: number[];
  cropBox: ArrayLike<number>;
  items: PdfStructureItem[];
  styles: Record<string, PdfTextStyle>;
  imagePlan: TextPdfImageOcrPlan | null;
  hiddenItemCount: number;
  annotationCount: number;
  signatureCount: number;
  annotationTexts: PdfAnnotationText[];
  /** Operators of watermarks that are wholly accounted for: a page can be drawn without them. */
  watermarkOperators: number[];
  watermarkEvidence: WatermarkEvidence[];
  warnings: PdfPageWarning[];
  /** Fonts that draw something else than the file says. */
  garbledFontIds: string[];
  /** Drawings whose text can be trusted once they have been compared with it. */
  drawnFontIds: readonly string[];
  /** Ordinary fonts that bring their own glyphs, which needn't be those of the characters that the file names. */
  embeddedFontIds: readonly string[];
  /** Fonts in which its text is written. A line may have several. */
  textFontIds: readonly string[];
  /** Neither a picture nor a drawing, so that nobody needs to look for seals and the like. */
  showsOnlyText: boolean;
  /** Under its text. */
  backdrops: readonly Backdrop[];
  /** Nothing else than text, its backdrops, and the pictures in the regions of the plan. */
  showsOnlyTextBesidePictures: boolean;
}

export function analyzePdfPageStructure(input: PdfPageStructureInput): PdfPageStructure {
  const { pageNumber, viewport, pageView, textContent, operatorList, ops, emptyTiles } = input;
  const annotations = input.annotations ?? [];
  const toViewport = readTransform6(viewport.transform) ?? IDENTITY_TRANSFORM;

  const styles = textContent.styles ?? {};
  const content = readPageContent(operatorList, ops, viewport, {
    unsafe: new Set(input.unsafeFontIds),
    vertical: new Set(Object.keys(styles).filter((fontId) => styles[fontId].vertical)),
    glyphUnits: input.glyphUnits,
    opaquePictures: input.opaquePictures,
    layers: input.layers,
  });
  const garbledFonts = findGarbledFonts(content.runs, (fontId) => input.fontFamilies?.get(fontId) ?? fontId);
  for (const run of content.runs) {
    if (garbledFonts.has(run.fontId) && run.role !== 'hidden_ocr' && run.role !== 'annotation')
      run.role = 'unknown';
  }
  const watermarks = settleWatermarks(content, new Set(input.watermarkHints));
  const { items, hasUnmappedText, coveredCharacters } = assignItemRoles({
    pageNumber,
    items: textContent.items,
    runs: content.runs,
    imageBoxes: content.imageBoxes,
    toViewport,
    styles,
  });

  const hiddenItemCount = Math.max(
    items.filter((item) => item.role === 'hidden_ocr').length,
    content.runs.filter((run) => run.role === 'hidden_ocr').length,
  );
  const pageOperators = withoutAnnotations(operatorList, ops);
  const drawings = findFreeDrawings(pageOperators, ops, toViewport);
  const hasVectors = drawings.length > 0;
  const lines = hasVectors ? items.map((item) => boxOfItem(item, toViewport)) : [];
  const backdrops = backdropsOf(pageOperators, ops, viewport).map((backdrop) => {
    const pixels = input.backdropKeys?.get(backdrop.name);
    return { ...backdrop, key: pixels && `${pixels} ${backdrop.matrix.map(Math.round)} ${backdrop.shownAs}` };
  });
  const emptyBackdrops = backdrops.filter(({ key }) => key !== undefined && emptyTiles?.has(key));
  const imagePlan = withAnnotationRegions(
    buildTextPdfImageOcrPagePlan({
      pageNumber,
      viewport,
      pageView,
      operatorList: pageOperators,
      ops,
      emptyTiles,
      emptyPictures: new Set(emptyBackdrops.map(({ operator }) => operator)),
      drawings: drawings === 'everywhere' ? [] : drawings.map((drawing) => withTextBeside(drawing, lines)),
    }),
    annotationRegions(
      annotations.filter((annotation) => mayShowText(annotation, content.ownContent)),
      pageNumber,
      viewport,
      toViewport,
    ),
    input,
  );
  const hasOnlyHiddenText = hiddenItemCount > 0 && !items.some((item) => item.role === 'body');
  const hasOnlyPaths = items.length === 0 && hasOperator(operatorList, ops.constructPath);
  const needsWholePage =
    hasUnmappedText ||
    drawings === 'everywhere' ||
    (hasVectors && items.length === 0) ||
    (!imagePlan && (hasOnlyHiddenText || hasOnlyPaths));

  const warnings: PdfPageWarning[] = [];
  if (hasUnmappedText) warnings.push('unmapped_text_provenance');
  if (hiddenItemCount > 0) warnings.push('hidden_text_requires_visual_validation');
  if (hasVectors) warnings.push('vector_content_requires_visual_check');
  if (annotations.some(hasNote)) warnings.push('notes_left_out');

  return {
    version: PDF_SOURCE_PIPELINE_VERSION,
    pageNumber,
    width: viewport.width,
    height: viewport.height,
    viewportTransform: Array.from(viewport.transform),
    cropBox: pageView,
    items: joinStackedCharacters(items),
    styles,
    imagePlan: needsWholePage
      ? {
          ...pdfPageBounds(pageNumber, viewport, pageView),
          mode: 'full-page',
          reason: 'corrupt-native-text',
          regions: [],
          detectedImageCount: 0,
          unreadTiles: imagePlan?.unreadTiles,
        }
      : imagePlan,
    hiddenItemCount,
    annotationCount: annotations.length,
    signatureCount: annotations.filter(isSignature).length,
    annotationTexts: annotationTexts(annotations, pageNumber, toViewport, content.partlySeen),
    watermarkOperators: [...watermarks.confirmed]
      .filter(([textObject, runs]) => {
        const length = runs.reduce((total, run) => total + charactersOnPage(run, toViewport, viewport), 0);
        return (coveredCharacters.get(textObject) ?? 0) >= length;
      })
      .flatMap(([, runs]) => runs.map((run) => run.operator))
      .sort((a, b) => a - b),
    watermarkEvidence: watermarks.evidence,
    warnings,
    garbledFontIds: [...garbledFonts],
    drawnFontIds: input.drawnFontIds ?? [],
    embeddedFontIds: input.embeddedFontIds ?? [],
    textFontIds: [...new Set(content.runs.flatMap(({ role, fontId }) => (role === 'body' ? [fontId] : [])))],
    showsOnlyText: showsOnlyText(operatorList, ops, toViewport, content.runs, { emptyTiles }),
    backdrops,
    showsOnlyTextBesidePictures:
      !needsWholePage &&
      (imagePlan ? imagePlan.mode === 'regions' : emptyBackdrops.length > 0) &&
      showsOnlyText(operatorList, ops, toViewport, content.runs, { emptyTiles, besidePictures: true }),
  };
}

/** The library is silent about the others. A tiled watermark runs over the edges of its page. */
function charactersOnPage(
  { places }: TextRun,
  toViewport: Readonly<PdfMatrix>,
  { width, height }: PdfPageViewport,
): number {
  return places.filter(([[from, base]]) => {
    const [x, y] = applyTransform(toViewport, from, base);
    return x >= 0 && x <= width && y >= 0 && y <= height;
  }).length;
}

const isSignature = (annotation: PdfPageAnnotation): boolean =>
  annotation.subtype === 'Widget' && annotation.fieldType === 'Sig';

/** The page itself shows what the others say. */
const hasNote = ({ subtype = '', contentsObj }: PdfPageAnnotation): boolean =>
  !['FreeText', 'Widget', 'Link'].includes(subtype) && !!contentsObj?.str?.trim();

function hasOperator({ fnArray }: PdfOperatorList, code: number): boolean {
  for (let index = 0; index < fnArray.length; index++) if (fnArray[index] === code) return true;
  return false;
}

function withoutAnnotations(operatorList: PdfOperatorList, ops: PdfOperatorCodes): PdfOperatorList {
  if (!hasOperator(operatorList, ops.beginAnnotation)) return operatorList;
  const fnArray: number[] = [];
  const argsArray: unknown[] = [];
  let depth = 0;
  for (const { index, name } of namedOperators(operatorList, ops)) {
    if (name === 'beginAnnotation') depth++;
    else if (name === 'endAnnotation') depth = Math.max(0, depth - 1);
    else if (depth === 0) {
      fnArray.push(operatorList.fnArray[index]);
      argsArray.push(operatorList.argsArray[index]);
    }
  }
  return { fnArray, argsArray };
}

/** The bounding box on the page of a rectangle in PDF user space. */
function rectOnPage(rect: ArrayLike<number>, toViewport: Readonly<PdfMatrix>): Rect {
  const [x1, y1, x2, y2] = Array.from(rect);
  return boundsOfPoints([
    applyTransform(toViewport, x1, y1),
    applyTransform(toViewport, x2, y1),
    applyTransform(toViewport, x1, y2),
    applyTransform(toViewport, x2, y2),
  ]);
}

/** In points. An electronic seal keeps its data, which names the firm in code, as the text of a spot on the page. */
const LEAST_SEEN = 2;

/** What no page shows is left out: the note on a highlight, what a screen reader is told of a link, a field under a bar. */
function annotationTexts(
  annotations: readonly PdfPageAnnotation[],
  pageNumber: number,
  toViewport: Readonly<PdfMatrix>,
  partlySeen: ReadonlyMap<unknown, string>,
): PdfAnnotationText[] {
  return annotations.flatMap((annotation, index) => {
    const { id, subtype, fieldType, fieldValue, contentsObj } = annotation;
    const whole = subtype === 'FreeText' ? contentsObj?.str : fieldType !== 'Sig' && fieldValue;
    const text = whole && (partlySeen.get(id) ?? whole);
    if (typeof text !== 'string' || text === '' || !annotation.rect?.length) return [];
    const bbox = rectOnPage(annotation.rect, toViewport);
    if (Math.min(bbox.width, bbox.height) < LEAST_SEEN) return [];
    return [{ text, sourceId: `p${pageNumber}:annotation${index}`, bbox }];
  });
}

/** They colour words that the page itself says, and few write beside them. Whoever reads a document may leave hundreds. */
const MARKS_ON_TEXT: readonly unknown[] = ['Highlight', 'Underline', 'StrikeOut', 'Squiggly'];

/** A form field that brings no appearance gets one from the library, with its value or its whole list of choices. */
const mayShowText = (
  { id, subtype, hasAppearance, fieldType }: PdfPageAnnotation,
  ownContent: ReadonlySet<unknown>,
): boolean =>
  (hasAppearance !== false && (!MARKS_ON_TEXT.includes(subtype) || ownContent.has(id))) ||
  fieldType === 'Tx' ||
  fieldType === 'Ch';

/** What an annotation shows is drawn by its appearance and can be read by OCR only. */
function annotationRegions(
  annotations: readonly PdfPageAnnotation[],
  pageNumber: number,
  viewport: PdfPageViewport,
  toViewport: Readonly<PdfMatrix>,
): TextPdfImageRegion[] {
  return annotations
    .flatMap(({ rect }) => (rect && rect.length >= 4 ? [rect] : []))
    .map((rect, index) => {
      const id = `p${pageNumber}:annotation${index}`;
      const box = clipRect(rectOnPage(rect, toViewport), viewport.width, viewport.height);
      return { id, sourceKey: id, ...box };
    })
    .filter((region) => region.width > 0 && region.height > 0);
}

function withAnnotationRegions(
  plan: TextPdfImageOcrPlan | null,
  regions: TextPdfImageRegion[],
  { pageNumber, viewport, pageView }: PdfPageStructureInput,
): TextPdfImageOcrPlan | null {
  if (regions.length === 0 || plan?.mode === 'full-page') return plan;
  if (plan) return { ...plan, regions: [...plan.regions, ...regions] };
  return {
    ...pdfPageBounds(pageNumber, viewport, pageView),
    mode: 'regions',
    reason: 'image-regions',
    regions,
    detectedImageCount: 0,
  };
}
