// Small PDFs made on the spot, and the page analysis of them, for tests that need real files.
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import {
  beginText,
  degrees,
  endText,
  PDFArray,
  PDFDict,
  PDFDocument,
  type PDFFont,
  PDFHexString,
  type PDFImage,
  PDFName,
  PDFOperator,
  PDFOperatorNames,
  type PDFPage,
  type PDFRef,
  PDFString,
  popGraphicsState,
  pushGraphicsState,
  StandardFonts,
  setFontAndSize,
  setTextMatrix,
  setTextRenderingMode,
  showText,
  TextRenderingMode,
} from '@cantoo/pdf-lib';
import { getDocument, OPS, VerbosityLevel } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { analyzePdfPageStructure, type PdfPageStructure } from '#shared/pdf/page-structure.ts';

export const PAGE_WIDTH = 600;
export const PAGE_HEIGHT = 800;

export interface PdfTools {
  document: PDFDocument;
  page: PDFPage;
  latin: PDFFont;
  chinese: PDFRef;
  picture: PDFImage;
}

interface TextPlace {
  x: number;
  y: number;
  size?: number;
}

// Two grey pixels: what a picture shows does not matter here, only where it stands.
const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAIAAAABCAAAAADRSSBWAAAAC0lEQVR4nGOoBwAAggCBKOOzRwAAAABJRU5ErkJggg==';

/** One page for each function, which draws it. Places count from the bottom left, as in PDF. */
export async function makePdf(...pages: ((tools: PdfTools) => void | Promise<void>)[]): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  const latin = await document.embedFont(StandardFonts.Helvetica);
  const picture = await document.embedPng(Buffer.from(PICTURE, 'base64'));
  const chinese = embedChineseFont(document);
  for (const draw of pages) {
    await draw({ document, page: document.addPage([PAGE_WIDTH, PAGE_HEIGHT]), latin, chinese, picture });
  }
  return document.save();
}

/** A font that every PDF reader knows by name, so that no font file is needed to write Chinese text. */
export function embedChineseFont({ context }: PDFDocument, ascent = 880): PDFRef {
  const descendant = context.register(
    context.obj({
      Type: 'Font',
      Subtype: 'CIDFontType0',
      BaseFont: 'STSong-Light',
      CIDSystemInfo: {
        Registry: PDFString.of('Adobe'),
        Ordering: PDFString.of('GB1'),
        Supplement: 5,
      },
      FontDescriptor: {
        Type: 'FontDescriptor',
        FontName: 'STSong-Light',
        Flags: 4,
        FontBBox: [0, -120, 1000, 880],
        ItalicAngle: 0,
        Ascent: ascent,
        Descent: -120,
        CapHeight: 880,
        StemV: 80,
      },
      DW: 1000,
    }),
  );
  return context.register(
    context.obj({
      Type: 'Font',
      Subtype: 'Type0',
      BaseFont: 'STSong-Light',
      Encoding: 'UniGB-UTF16-H',
      DescendantFonts: [descendant],
    }),
  );
}

export function drawChinese({ page, chinese }: PdfTools, text: string, { x, y, size = 12 }: TextPlace): void {
  const font = page.node.newFontDictionary('Song', chinese);
  const code = Buffer.from(text, 'utf16le').swap16().toString('hex');
  page.pushOperators(
    beginText(),
    setFontAndSize(font, size),
    setTextMatrix(1, 0, 0, 1, x, y),
    showText(PDFHexString.of(code)),
    endText(),
  );
}

/** Text as the OCR layer of a scanned page has it: there for searching, painted by nobody. */
export function drawHiddenText(
  { page, latin }: PdfTools,
  text: string,
  { x, y, size = 12 }: TextPlace,
): void {
  page.pushOperators(pushGraphicsState(), setTextRenderingMode(TextRenderingMode.Invisible));
  page.drawText(text, { x, y, size, font: latin });
  page.pushOperators(popGraphicsState());
}

export function drawWatermark(
  { page, latin }: PdfTools,
  text: string,
  { x, y, size = 30 }: TextPlace,
  opacity = 0.3,
  angle = 45,
): void {
  page.drawText(text, { x, y, size, font: latin, opacity, rotate: degrees(angle) });
}

/** A note or form field on the page; the fields are those of the PDF annotation dictionary. */
export function addAnnotation({ document, page }: PdfTools, fields: Record<string, unknown>): void {
  const annotation = document.context.obj({ Type: 'Annot', F: 4, ...fields } as never);
  page.node.addAnnot(document.context.register(annotation));
}

/** An appearance stream that shows a text, for annotations that a reader sees. */
export function textAppearance({ document, latin }: PdfTools, text: string): { N: PDFRef } {
  const stream = document.context.stream(`BT /F1 10 Tf 2 4 Td (${text}) Tj ET`, {
    Type: 'XObject',
    Subtype: 'Form',
    BBox: [0, 0, 100, 20],
    Resources: { Font: { F1: latin.ref } },
  });
  return { N: document.context.register(stream) };
}

/** Draws on a layer of the page that readers show, or do not show unless somebody switches it on. */
export function drawOnLayer({ document, page }: PdfTools, isShown: boolean, draw: () => void): PDFRef {
  const { context, catalog } = document;
  const layer = context.register(context.obj({ Type: 'OCG', Name: PDFString.of('Layer') }));
  const known = catalog.lookupMaybe(PDFName.of('OCProperties'), PDFDict);
  const layers = known ?? (context.obj({ OCGs: [], D: { OFF: [] } }) as PDFDict);
  catalog.set(PDFName.of('OCProperties'), layers);
  layers.lookup(PDFName.of('OCGs'), PDFArray).push(layer);
  if (!isShown) layers.lookup(PDFName.of('D'), PDFDict).lookup(PDFName.of('OFF'), PDFArray).push(layer);
  const name = `L${layer.objectNumber}`;
  const resources = page.node.Resources()!;
  const properties = resources.lookupMaybe(PDFName.of('Properties'), PDFDict) ?? context.obj({});
  resources.set(PDFName.of('Properties'), properties);
  properties.set(PDFName.of(name), layer);
  page.pushOperators(PDFOperator.of(PDFOperatorNames.BeginMarkedContentSequence, ['/OC', `/${name}`]));
  draw();
  page.pushOperators(PDFOperator.of(PDFOperatorNames.EndMarkedContent));
  return layer;
}

export const pdfText = (text: string): PDFHexString => PDFHexString.fromText(text);

async function openPdf(bytes: Uint8Array) {
  const library = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));
  return getDocument({
    data: bytes.slice(),
    cMapUrl: `${join(library, 'cmaps')}/`,
    cMapPacked: true,
    standardFontDataUrl: `${join(library, 'standard_fonts')}/`,
    verbosity: VerbosityLevel.ERRORS,
  }).promise;
}

/** The structure of each page of the file. */
export async function analysePages(
  bytes: Uint8Array,
  options: { watermarkHints?: string[]; trustFonts?: boolean } = {},
): Promise<PdfPageStructure[]> {
  const document = await openPdf(bytes);
  const structures: PdfPageStructure[] = [];
  for (let pageNumber = 1; pageNumber <= document.numPages; pageNumber++) {
    const page = await document.getPage(pageNumber);
    const operatorList = await page.getOperatorList();
    const fontIds = operatorList.fnArray.flatMap((operator, index) =>
      operator === OPS.setFont ? [String(operatorList.argsArray[index][0])] : [],
    );
    structures.push(
      analyzePdfPageStructure({
        pageNumber,
        viewport: page.getViewport({ scale: 1 }),
        pageView: page.view,
        textContent: (await page.getTextContent()) as never,
        operatorList,
        ops: OPS,
        annotations: await page.getAnnotations({ intent: 'display' }),
        layers: await document.getOptionalContentConfig(),
        watermarkHints: options.watermarkHints,
        unsafeFontIds: options.trustFonts === false ? fontIds : [],
      }),
    );
  }
  await document.destroy();
  return structures;
}
